#include "Samples/Scripts/Parade.h"

#include "Host/ScriptClasses/Constraints.h"
#include "Samples/Scripts/Print.h"

#include <cmath>
#include <limits>
#include <map>

namespace Lanterns
{
namespace
{
/// The place where a bone begins in the T-pose, and the piece of wood around it.
struct BonePlan
{
    std::string_view name, parent;
    Vector3 place;
    Vector3 size;
    Vector3 center; ///< from its place
};
/// The right side is the left one in a mirror.
constexpr BonePlan kBones[] = {
    {"Hips", "", {0, 1, 0}, {0.3f, 0.18f, 0.2f}, {0, 0, 0}},
    {"Spine", "Hips", {0, 1.1f, 0}, {0.24f, 0.13f, 0.17f}, {0, 0.07f, 0}},
    {"Chest", "Spine", {0, 1.25f, 0}, {0.28f, 0.11f, 0.18f}, {0, 0.06f, 0}},
    {"UpperChest", "Chest", {0, 1.38f, 0}, {0.34f, 0.12f, 0.2f}, {0, 0.05f, 0}},
    {"Neck", "UpperChest", {0, 1.5f, 0}, {0.09f, 0.08f, 0.09f}, {0, 0.05f, 0}},
    {"Head", "Neck", {0, 1.6f, 0.02f}, {0.2f, 0.24f, 0.22f}, {0, 0.1f, 0}},
    {"LeftUpperLeg", "Hips", {-0.1f, 0.92f, 0}, {0.14f, 0.39f, 0.15f}, {0, -0.21f, 0}},
    {"LeftLowerLeg", "LeftUpperLeg", {-0.1f, 0.5f, 0.01f}, {0.12f, 0.39f, 0.13f}, {0, -0.21f, 0}},
    {"LeftFoot", "LeftLowerLeg", {-0.1f, 0.08f, 0}, {0.1f, 0.08f, 0.24f}, {0, -0.04f, 0.06f}},
    {"LeftShoulder", "UpperChest", {-0.05f, 1.45f, 0}, {0.12f, 0.1f, 0.12f}, {-0.06f, 0, 0}},
    {"LeftUpperArm", "LeftShoulder", {-0.18f, 1.45f, 0}, {0.25f, 0.1f, 0.1f}, {-0.13f, 0, 0}},
    {"LeftLowerArm", "LeftUpperArm", {-0.45f, 1.45f, -0.01f}, {0.23f, 0.08f, 0.08f}, {-0.12f, 0, 0}},
    {"LeftHand", "LeftLowerArm", {-0.7f, 1.45f, 0}, {0.14f, 0.04f, 0.1f}, {-0.06f, 0, 0}},
};

std::string OnTheRight(std::string_view name)
{
    return name.starts_with("Left") ? "Right" + std::string(name.substr(4)) : std::string(name);
}
Vector3 Mirrored(const Vector3& vector)
{
    return {-vector.x, vector.y, vector.z};
}
} // namespace

/// A crooked puppet's joints are turned anyhow. Nobody should see that when it moves.
Animator* Parade::Carve(const char* name, MeshRenderer* box, float height, float x, bool isCrooked)
{
    auto* puppet = New<GameObject>(name);
    std::map<std::string, Transform*, std::less<>> bones = {{"", puppet->GetTransform()}};
    const auto addBone = [&](const BonePlan& plan, bool isRight)
    {
        const std::string boneName = isRight ? OnTheRight(plan.name) : std::string(plan.name);
        const auto place = [&](const Vector3& left) { return (isRight ? Mirrored(left) : left) * height; };
        const float turn = isCrooked ? float(bones.size()) * 0.7f : 0;
        Transform* bone = New<GameObject>(boneName)->GetTransform();
        bone->SetPosition(place(plan.place));
        bone->SetRotation({std::sin(turn) * 0.6f, std::sin(turn) * 0.8f, 0, std::cos(turn)});
        const auto parent = bones.find(plan.parent);
        bone->SetParent(isRight ? bones.at(OnTheRight(plan.parent)) : parent->second);
        bones[boneName] = bone;

        Transform* wood = Object::Instantiate(box)->GetTransform();
        wood->GetGameObject()->SetActive(true);
        wood->SetPosition(place(plan.place + plan.center));
        wood->SetLocalScale(plan.size * height);
        wood->SetParent(bone);
    };
    for (const BonePlan& plan : kBones)
    {
        addBone(plan, false);
        if (plan.name.starts_with("Left"))
            addBone(plan, true);
    }

    HumanDescription description;
    description.human = Array<HumanBone>::New(bones.size() - 1);
    int32_t count = 0;
    for (const auto& [boneName, bone] : bones)
        if (!boneName.empty())
        {
            HumanBone& human = (*description.human)[count++];
            human.boneName = human.humanName = String::New(boneName);
            human.useDefaultValues = 1;
        }
    auto* animator = puppet->AddComponent<Animator>();
    animator->SetAvatar(AvatarBuilder::BuildHumanAvatar(puppet, description));
    animator->SetController(walk);
    animator->SetApplyRootMotion(true);
    puppet->GetTransform()->SetParent(GetTransform(), false);
    puppet->GetTransform()->SetLocalPosition({x, 0, 0});
    return animator;
}

void Gate::Open()
{
    auto* opening = New<AnimationClip>("open");
    opening->SetLegacy(true);
    opening->SetCurve<Transform>("", "localEulerAnglesRaw.y",
                                 New<AnimationCurve>(std::initializer_list<Keyframe>{{0, 0}, {1, -100}}));
    constexpr float kStep = std::numeric_limits<float>::infinity();
    auto* lighting = New<AnimationCurve>(std::initializer_list<Keyframe>{{0, 0, 0, kStep}, {0.8f, 1, kStep, 0}});
    opening->SetCurve<GameObject>("lamp", "m_IsActive", lighting);
    opening->AddEvent(New<AnimationEvent>(0.5f, "OnCreak"));
    auto* player = GetGameObject()->AddComponent<Animation>();
    player->AddClip(opening, "open");
    player->Play("open");
}

void Ascent::ProcessFrame(PlayableHandle playable, FrameData, System::Object*)
{
    const Vector3 start = lantern->GetLocalPosition();
    lantern->SetLocalPosition({start.x, 1 + 0.9f * float(playable.GetTime()), start.z});
}

PlayableHandle AscentAsset::CreatePlayable(PlayableGraph graph, GameObject* owner)
{
    PlayableHandle playable = graph.CreatePlayable<Ascent>();
    playable.GetBehaviour<Ascent>()->lantern = owner->GetTransform();
    graph.CreateScriptOutput("sky").SetSourcePlayable(playable);
    return playable;
}

PlayableDirector* Parade::SendUpLantern()
{
    Transform* things[2];
    for (int i = 0; i < 2; ++i)
    {
        things[i] = Object::Instantiate((*wood)[2 + i])->GetTransform();
        things[i]->GetGameObject()->SetActive(true);
        things[i]->SetParent(GetTransform(), false);
        things[i]->SetLocalPosition({1.6f, 1, -0.8f});
    }
    things[0]->SetLocalScale({0.3f, 0.4f, 0.3f});
    things[1]->SetLocalScale({0.12f, 0.02f, 0.08f});
    auto* wings = things[1]->GetGameObject()->AddComponent<Animations::PositionConstraint>();
    wings->AddSource({things[0], 1});
    wings->SetTranslationOffset({0, 0.1f, -0.35f});
    wings->SetConstraintActive(true);

    auto* director = things[0]->GetGameObject()->AddComponent<PlayableDirector>();
    constexpr int32_t kStop = 2;
    director->SetExtrapolationMode(kStop);
    director->stopped = [=]
    {
        const Vector3 way = things[1]->GetPosition() - things[0]->GetPosition();
        Tell("The lantern hangs high up. The moth is %s.", way.Length() < 0.4f ? "still with it" : "lost");
    };
    director->Play(ScriptableObject::CreateInstance<AscentAsset>());
    return director;
}

IEnumerator* Parade::March()
{
    Animator* const puppets[] = {Carve("small", (*wood)[0], 0.8f, 0.6f, false),
                                 Carve("tall", (*wood)[1], 1.2f, -0.6f, true)};
    Tell("Two puppets are ready: %s.",
         puppets[0]->IsHuman() && puppets[1]->IsHuman() ? "like people" : "lumps of wood");
    gate->Open();
    PlayableDirector* lantern = SendUpLantern();
    co_yield New<WaitForSeconds>(1.2f);
    for (Animator* puppet : puppets)
        puppet->SetTrigger("go");
    co_yield New<WaitForSeconds>(1.7f);
    TakePicture("the parade");
    co_yield New<WaitForSeconds>(0.1f);
    const float ways[] = {puppets[0]->GetTransform()->GetLocalPosition().z,
                          puppets[1]->GetTransform()->GetLocalPosition().z};
    Tell("The tall one has gone %.1f times as far.", ways[1] / ways[0]);

    while (lantern->GetState() == PlayState::Playing)
        co_yield nullptr;

    Rendering::SetRenderPipeline(ScriptableObject::CreateInstance<Print>());
    for (int frame = 0; frame < 3; ++frame) // it is drawn first
        co_yield nullptr;
    Tell("A printer makes a sheet of them.");
    TakePicture("the sheet");
    co_yield New<WaitForSeconds>(0.1f);
    Rendering::SetRenderPipeline(nullptr);
}

static const auto s_Step = Class<Step, StateMachineBehaviour>("Lanterns.Step");
static const auto s_Ascent = Class<Ascent, PlayableBehaviour>("Lanterns.Ascent")
                                 .Method("OnBehaviourPlay", &Ascent::OnBehaviourPlay)
                                 .Method("ProcessFrame", &Ascent::ProcessFrame);
static const auto s_AscentAsset = Class<AscentAsset, PlayableAsset>("Lanterns.AscentAsset");
static const auto s_Gate = Class<Gate, MonoBehaviour>("Lanterns.Gate").Method("OnCreak", &Gate::OnCreak);
static const auto s_GateLamp = Class<GateLamp, MonoBehaviour>("Lanterns.GateLamp");
static const auto s_Parade = Class<Parade, MonoBehaviour>("Lanterns.Parade")
                                 .Field("wood", &Parade::wood)
                                 .Field("walk", &Parade::walk)
                                 .Field("gate", &Parade::gate);
} // namespace Lanterns

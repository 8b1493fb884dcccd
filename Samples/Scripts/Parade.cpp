#include "Samples/Scripts/Parade.h"

#include "Samples/Scripts/Print.h"
#include "ScriptClasses/Constraints.h"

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
/// Bones of the right side are mirrored from the left side.
constexpr BonePlan kBones[] = {
    {"Hips", "", {0, 1, 0}, {0.3F, 0.18F, 0.2F}, {0, 0, 0}},
    {"Spine", "Hips", {0, 1.1F, 0}, {0.24F, 0.13F, 0.17F}, {0, 0.07F, 0}},
    {"Chest", "Spine", {0, 1.25F, 0}, {0.28F, 0.11F, 0.18F}, {0, 0.06F, 0}},
    {"UpperChest", "Chest", {0, 1.38F, 0}, {0.34F, 0.12F, 0.2F}, {0, 0.05F, 0}},
    {"Neck", "UpperChest", {0, 1.5F, 0}, {0.09F, 0.08F, 0.09F}, {0, 0.05F, 0}},
    {"Head", "Neck", {0, 1.6F, 0.02F}, {0.2F, 0.24F, 0.22F}, {0, 0.1F, 0}},
    {"LeftUpperLeg", "Hips", {-0.1F, 0.92F, 0}, {0.14F, 0.39F, 0.15F}, {0, -0.21F, 0}},
    {"LeftLowerLeg", "LeftUpperLeg", {-0.1F, 0.5F, 0.01F}, {0.12F, 0.39F, 0.13F}, {0, -0.21F, 0}},
    {"LeftFoot", "LeftLowerLeg", {-0.1F, 0.08F, 0}, {0.1F, 0.08F, 0.24F}, {0, -0.04F, 0.06F}},
    {"LeftShoulder", "UpperChest", {-0.05F, 1.45F, 0}, {0.12F, 0.1F, 0.12F}, {-0.06F, 0, 0}},
    {"LeftUpperArm", "LeftShoulder", {-0.18F, 1.45F, 0}, {0.25F, 0.1F, 0.1F}, {-0.13F, 0, 0}},
    {"LeftLowerArm", "LeftUpperArm", {-0.45F, 1.45F, -0.01F}, {0.23F, 0.08F, 0.08F}, {-0.12F, 0, 0}},
    {"LeftHand", "LeftLowerArm", {-0.7F, 1.45F, 0}, {0.14F, 0.04F, 0.1F}, {-0.06F, 0, 0}},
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
        const float turn = isCrooked ? float(bones.size()) * 0.7F : 0;
        Transform* bone = New<GameObject>(boneName)->GetTransform();
        bone->SetPosition(place(plan.place));
        bone->SetRotation({std::sin(turn) * 0.6F, std::sin(turn) * 0.8F, 0, std::cos(turn)});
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
    auto* lighting = New<AnimationCurve>(std::initializer_list<Keyframe>{{0, 0, 0, kStep}, {0.8F, 1, kStep, 0}});
    opening->SetCurve<GameObject>("lamp", "m_IsActive", lighting);
    opening->AddEvent(New<AnimationEvent>(0.5F, "OnCreak"));
    auto* player = GetGameObject()->AddComponent<Animation>();
    player->AddClip(opening, "open");
    player->Play("open");
}

void Ascent::ProcessFrame(PlayableHandle playable, FrameData, System::Object*)
{
    const Vector3 start = lantern->GetLocalPosition();
    lantern->SetLocalPosition({start.x, 1 + 0.9F * float(playable.GetTime()), start.z});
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
        things[i]->SetLocalPosition({1.6F, 1, -0.8F});
    }
    things[0]->SetLocalScale({0.3F, 0.4F, 0.3F});
    things[1]->SetLocalScale({0.12F, 0.02F, 0.08F});
    auto* wings = things[1]->GetGameObject()->AddComponent<Animations::PositionConstraint>();
    wings->AddSource({things[0], 1});
    wings->SetTranslationOffset({0, 0.1F, -0.35F});
    wings->SetConstraintActive(true);

    auto* director = things[0]->GetGameObject()->AddComponent<PlayableDirector>();
    constexpr int32_t kStop = 2;
    director->SetExtrapolationMode(kStop);
    director->stopped = [=]
    {
        const Vector3 way = things[1]->GetPosition() - things[0]->GetPosition();
        Tell("The lantern hangs high up. The moth is %s.", way.Length() < 0.4F ? "still with it" : "lost");
    };
    director->Play(ScriptableObject::CreateInstance<AscentAsset>());
    return director;
}

IEnumerator* Parade::March()
{
    Animator* const puppets[] = {Carve("small", (*wood)[0], 0.8F, 0.6F, false),
                                 Carve("tall", (*wood)[1], 1.2F, -0.6F, true)};
    Tell("Two puppets are ready: %s.",
         puppets[0]->IsHuman() && puppets[1]->IsHuman() ? "like people" : "lumps of wood");
    gate->Open();
    PlayableDirector* lantern = SendUpLantern();
    co_yield New<WaitForSeconds>(1.2F);
    for (Animator* puppet : puppets)
        puppet->SetTrigger("go");
    co_yield New<WaitForSeconds>(1.7F);
    TakePicture("the parade");
    co_yield New<WaitForSeconds>(0.1F);
    const float ways[] = {puppets[0]->GetTransform()->GetLocalPosition().z,
                          puppets[1]->GetTransform()->GetLocalPosition().z};
    Tell("The tall one has gone %s.", std::abs(ways[1] / ways[0] - 1.5F) < 0.2F ? "half as far again" : "its own way");

    while (lantern->GetState() == PlayState::Playing)
        co_yield nullptr;

    Rendering::SetRenderPipeline(ScriptableObject::CreateInstance<Print>());
    for (int frame = 0; frame < 3; ++frame) // wait until the place is drawn
        co_yield nullptr;
    Tell("A printer makes a sheet of them.");
    TakePicture("the sheet");
    co_yield New<WaitForSeconds>(0.1F);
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

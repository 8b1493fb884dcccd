#include "Modules/Animation/Animator/Tests/StoryPlay.h"

#include "GameData/AnimatorController.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"
#include "Modules/Animation/Avatar/AvatarMask.h"
#include "Modules/Animation/Avatar/Tests/People.h"
#include "Modules/Animation/ClipEvaluation/ClipPreparation.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Mono/MonoScript.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using GameData::AnimatorCondition;
using GameData::AnimatorParameter;
using GameData::NameID;

const std::string Play::kStates[kStateCount] = {"Rest", "Walk", "Wave", "Jump"};

Play::Play(ToldStory& story)
    : controller(CreateEngineObject<AnimatorController>())
    , writesDefaults(story.Toss())
    , movesRoot(story.Toss())
    , appliesRootMotion(story.Toss())
    , animatesTint(story.Toss() && writesDefaults)
{
    if (story.Pick(3) == 0)
        MakeAvatar();
    feetStand = avatar && story.Pick(3) == 0;
    for (Mesh*& mesh : m_Meshes)
        mesh = CreateEngineObject<Mesh>();
    GameData::AnimatorControllerDescription description = {.name = "Play",
                                                           .parameters = {{"speed", AnimatorParameter::kFloat, 0.5F},
                                                                          {"mood", AnimatorParameter::kInt, 1},
                                                                          {"busy", AnimatorParameter::kBool, 0},
                                                                          {"go", AnimatorParameter::kTrigger, 0}}};
    for (AnimationClip*& clip : clips)
    {
        clip = MakeClip(story, int(&clip - clips));
        description.clips.push_back({clip->GetInstanceID()});
    }
    description.layers.clear();
    uint32_t syncedCount = 0;
    for (int layer = 0, layerCount = 1 + story.Pick(3); layer < layerCount; ++layer)
    {
        GameData::AnimatorLayer& added = description.layers.emplace_back();
        added.name = "Layer " + std::to_string(layer);
        added.weight = 0.25F * float(story.Pick(5));
        added.isAdditive = layer && story.Pick(3) == 0;
        added.asksForGoals = story.Pick(3) == 0;
        if (story.Pick(3) == 0)
            MaskLayer(added, story);
        if (layer && story.Pick(4) == 0) // it plays the first one's states with motions of its own
        {
            added.slot = ++syncedCount;
            added.affectsTiming = story.Toss();
            continue;
        }
        added.stateMachine = uint32_t(description.stateMachines.size());
        GameData::AnimatorStateMachine& machine = description.stateMachines.emplace_back();
        for (const std::string& name : kStates)
        {
            GameData::AnimatorState& state = machine.states.emplace_back();
            state.name = name;
            // The lowest layer always has some: it shows the state that is left until a fade to none is over.
            state.motions = {MakeMotion(story, layer != 0), MakeMotion(story, true), MakeMotion(story, true)};
            state.speed = story.Pick({1.0F, 1.0F, 0.7F, -1.0F});
            state.speedParameter = story.Pick(5) == 0 ? "speed" : "";
            state.writesDefaults = writesDefaults;
            state.isMirrored = story.Pick(5) == 0;
            state.keepsFeetInPlace = story.Pick(3) == 0;
            for (int i = story.Pick(3); i > 0; --i)
                state.transitions.push_back(MakeTransition(story));
        }
        if (story.Toss())
            machine.anyStateTransitions.push_back(MakeTransition(story));
    }
    if (avatar)
        story.Tell("people%s", feetStand ? " whose feet stand" : "");
    for (const GameData::AnimatorLayer& layer : description.layers)
    {
        std::string transforms;
        for (const std::string& path : layer.transforms)
            transforms += " '" + path + "'";
        story.Tell("a layer %s %g%s%s, moves %x %x %x%s", layer.isAdditive ? "adds" : "weighs", layer.weight,
                   layer.slot ? ", synced" : "", layer.asksForGoals ? ", asks for goals" : "", layer.humanMask[0],
                   layer.humanMask[1], layer.humanMask[2], transforms.c_str());
    }
    if (drivesSpeed)
        story.Tell("a clip drives the speed");
    story.Tell("states %s defaults", writesDefaults ? "write" : "don't write");
    if (movesRoot)
        story.Tell("the root moves%s", appliesRootMotion ? " on and on" : "");
    ReadStored(*controller, GameData::AnimatorController(description));
    controller->AwakeFromLoad(kAwakeFromFile);
}

Play::~Play()
{
    DestroyObjectImmediate(controller);
    for (AnimationClip* clip : clips)
        DestroyObjectImmediate(clip);
    for (Mesh* mesh : m_Meshes)
        DestroyObjectImmediate(mesh);
    if (avatar)
        DestroyObjectImmediate(avatar);
}

void Play::MakeAvatar()
{
    HumanDescription description;
    GameObject& model = People::MakePerson(description);
    StoryFigure::AddLimbs(model);
    avatar = CreateEngineObject<Avatar>();
    EXPECT_EQ(BuildAvatar(*avatar, model, description, true), "");
    DestroyObjectImmediate(&model);
}

/// Adds curves for some muscles, for the body, and for where hands and feet want to be.
static void AddHumanCurves(AnimationClip& clip, ToldStory& story, float length, bool movesRoot)
{
    const auto add = [&](const core::string& name, float from, float to)
    {
        AnimationCurve curve;
        curve.AddKey({0, from});
        curve.AddKey({length, to});
        clip.AddFloatCurve(curve, "", &Animator::GetClassType(), name, {});
    };
    const auto addTransform = [&](const core::string& name, const Vector3f& from, const Vector3f& to, float turn)
    {
        const Quaternionf p = EulerToQuaternion(Vector3f(0, 0.3F * turn, 0)),
                          q = EulerToQuaternion(Vector3f(0.1F, turn, 0));
        const std::pair<float, float> numbers[] = {{from.x, to.x}, {from.y, to.y}, {from.z, to.z}, {p.x, q.x},
                                                   {p.y, q.y},     {p.z, q.z},     {p.w, q.w}};
        for (int i = 0; i < 7; ++i)
            add(name + (i < 3 ? "T." : "Q.") + core::string("xyzxyzw" + i, 1), numbers[i].first, numbers[i].second);
    };
    for (int32_t muscle = 0; muscle < kAllHumanMuscleCount; ++muscle)
        if (story.Pick(4) == 0)
            add(GetHumanMuscleName(muscle), 0.2F * float(story.Pick(9)) - 0.8F, 0.2F * float(story.Pick(9)) - 0.8F);
    const float step = movesRoot ? 0.5F * float(story.Pick(3)) : 0;
    addTransform("Root", Vector3f(0, 1, 0), Vector3f(0.1F, 0.9F, step), step);
    for (int32_t goal = 0; goal < kHumanGoalCount; ++goal)
        if (story.Pick(4) == 0)
        {
            const float side = goal % 2 ? 0.2F : -0.2F, height = goal < 2 ? -0.7F : 0.3F;
            addTransform(BodyBoneName(kGoalBones[goal].end), Vector3f(side, height, 0.1F),
                         Vector3f(side, height + 0.1F, 0.2F), 0.3F);
        }
}

static MonoScript* GetScript(const char* className)
{
    return GetMonoScriptManager().FindMonoScriptForClass(TestScripts::FindGameClass(className));
}

AnimationClip* Play::MakeClip(ToldStory& story, int number)
{
    auto* clip = CreateEngineObject<AnimationClip>();
    AddStoryCurves(*clip, story, false, movesRoot && !avatar);
    const float length = 0.137F * float(1 + story.Pick(12));
    if (avatar)
        AddHumanCurves(*clip, story, length, movesRoot);
    if (story.Pick(3) == 0)
        clip->AddPPtrCurve({{0, m_Meshes[story.Pick(3)]}, {0.2F, m_Meshes[story.Pick(3)]}}, "",
                           &MeshFilter::GetClassType(), "m_Mesh", {});
    const auto addValues =
        [&](const char* path, const NativeTypeRecord& type, const char* name, MonoScript* script, float from, float to)
    {
        AnimationCurve curve;
        curve.AddKey({0, from});
        curve.AddKey({length, to});
        clip->AddFloatCurve(curve, path, &type, name, script);
    };
    if (story.Pick(3) == 0)
        addValues("", MonoBehaviour::GetClassType(), "angle", GetScript("Game.Dial"), float(story.Pick(5)),
                  float(story.Pick(5)));
    if (story.Pick(5) == 0)
    {
        addValues("", Animator::GetClassType(), "speed", nullptr, 0.5F * float(story.Pick(4)),
                  0.5F * float(story.Pick(4)));
        drivesSpeed = true;
    }
    if (animatesTint)
        addValues("", Renderer::GetClassType(), "material._Tint.g", nullptr, float(story.Pick(5)),
                  float(story.Pick(5)));
    if (writesDefaults && story.Pick(4) == 0) // else it matters how much of a leg is there in the midst of a fade
        addValues("leg", GameObject::GetClassType(), "m_IsActive", nullptr, float(story.Pick(2)), float(story.Pick(2)));
    clip->GenerateMuscleClip();

    // What only authors can set.
    auto& constant = const_cast<ClipMuscleConstant&>(*clip->GetMuscleClip());
    constant.m_LoopTime = story.Pick(3) != 0;
    constant.m_LoopBlend = constant.m_LoopTime && story.Toss();

    AnimationEvent event;
    event.functionName = "OnStep";
    for (int i = story.Pick(3); i > 0; --i)
    {
        event.time = 0.061F * float(1 + story.Pick(20));
        event.intParameter = 10 * number + i;
        if (event.time < clip->GetLength())
            clip->AddEvent(event);
    }
    return clip;
}

/// Gives the layer a mask, so that it moves only some parts.
void Play::MaskLayer(GameData::AnimatorLayer& layer, ToldStory& story) const
{
    auto* mask = CreateEngineObject<AvatarMask>();
    for (uint32_t part = 0; part < kMaskBodyPartCount; ++part)
        mask->SetHumanoidBodyPartActive(part, story.Toss());
    std::copy_n(mask->GetHumanPoseMask().words, layer.humanMask.size(), layer.humanMask.begin());
    DestroyObjectImmediate(mask);
    for (const char* path : StoryFigure::kPaths)
        if (story.Toss())
            layer.transforms.emplace_back(path);
}

GameData::AnimatorTransition Play::MakeTransition(ToldStory& story)
{
    const AnimatorCondition conditions[] = {
        {"speed", AnimatorCondition::kGreater, 1}, {"speed", AnimatorCondition::kLess, 0.4F},
        {"mood", AnimatorCondition::kEquals, 2},   {"busy", AnimatorCondition::kIf},
        {"busy", AnimatorCondition::kIfNot},       {"go", AnimatorCondition::kIf}};
    GameData::AnimatorTransition transition = {.destination = uint32_t(story.Pick(kStateCount)),
                                               .duration = story.Pick({0.0F, 0.13F, 0.37F, 0.71F}),
                                               .offset = story.Pick({0.0F, 0.0F, 0.3F}),
                                               .hasFixedDuration = story.Toss(),
                                               .interruptionSource = story.Pick(5),
                                               .isOrdered = story.Toss(),
                                               .canTransitionToSelf = story.Toss()};
    if (story.Pick(3) == 0)
        transition.exitTime = story.Pick({0.31F, 0.77F, 1.43F});
    if (transition.exitTime < 0 || story.Toss())
        transition.conditions.push_back(story.Pick(conditions));
    return transition;
}

/// Makes a motion of one clip, or of several that follow a parameter.
std::vector<GameData::BlendTreeNode> Play::MakeMotion(ToldStory& story, bool mayBeNone)
{
    const auto pickClip = [&] { return GameData::BlendTreeNode{.clip = uint32_t(story.Pick(kClipCount))}; };
    switch (story.Pick(mayBeNone ? 8 : 7))
    {
    case 7:
        return {};
    case 1:
    case 2:
        return {{.parameter = "speed", .children = {1, 2}, .thresholds = {0, 1}}, pickClip(), pickClip()};
    default:
        return {pickClip()};
    }
}

// --- Puppets ---

static ScriptingObjectPtr FindScript(const GameObject& gameObject, const char* className)
{
    Component* script =
        FindComponentOfTypeOrScript(gameObject, MonoBehaviour::GetClassType(), GetScript(className), false);
    return static_cast<MonoBehaviour*>(script)->GetScriptHost().GetInstance();
}

Puppet::Puppet(GameObject& root)
    : StoryFigure(root)
    , animator(*root.GetComponent<Animator>())
    , filter(*root.GetComponent<MeshFilter>())
    , angle(AnimationSystem::GetField<float>(FindScript(root, "Game.Dial"), "angle"))
    , heard(AnimationSystem::GetField<int64_t>(FindScript(root, "Game.ClipListener"), "heard"))
    , isAwaited(AnimationSystem::GetField<bool>(FindScript(root, "Game.ClipListener"), "isAwaited"))
{
}

Puppet::Puppet(const Play& play) : Puppet(Make(play))
{
    animator.SetRuntimeAnimatorController(play.controller);
    if (!play.feetStand)
        animator.SetFeetPivotActive(0);
}

GameObject& Puppet::Make(const Play& play)
{
    HumanDescription description;
    GameObject& root = play.avatar ? People::MakePerson(description) : StoryFigure::Make();
    if (play.avatar)
        StoryFigure::AddLimbs(root);
    AnimatorSystem::Add<MeshFilter>(root);
    AnimatorSystem::Add<MeshRenderer>(root);
    AnimationSystem::AddScript(root, "Game.Dial");
    AnimationSystem::AddScript(root, "Game.ClipListener");
    if (play.avatar)
        AnimationSystem::GetField<Vector3f>(AnimationSystem::AddScript(root, "Game.ReachingArm"), "target") =
            Vector3f(-0.5F, 1.2F, 0.3F);
    auto& animator = AnimatorSystem::Add<Animator>(root);
    animator.SetAvatar(play.avatar);
    animator.SetApplyRootMotion(play.appliesRootMotion);
    return root;
}

void Puppet::TakeState(const Puppet& other) const
{
    AnimatorControllerPlayable &from = other.GetPlayable(), &to = GetPlayable();
    float speed = 0;
    int32_t mood = 0;
    bool busy = false, go = false;
    from.GetFloat(NameID("speed"), speed);
    from.GetInteger(NameID("mood"), mood);
    from.GetBool(NameID("busy"), busy);
    from.GetBool(NameID("go"), go);
    to.SetFloat(NameID("speed"), speed);
    to.SetInteger(NameID("mood"), mood);
    to.SetBool(NameID("busy"), busy);
    to.SetBool(NameID("go"), go);
    animator.SetSpeed(other.animator.GetSpeed());
    for (int32_t layer = 0; layer < from.GetLayerCount(); ++layer)
    {
        to.SetLayerWeight(layer, from.GetLayerWeight(layer));
        AnimatorStateInfo state;
        if (from.GetStateInfo(layer, kCurrentState, state)) // synced layers refuse it
            to.GotoState({uint32_t(state.name), layer, state.normalizedTime, 0, 0, false});
    }
}

static GameObject& GetLeg(const Puppet& puppet)
{
    return puppet.parts.back()->GetGameObject();
}

/// 0 when nobody drives it.
static float GetTint(const GameObject& gameObject)
{
    const ShaderPropertySheet* sheet = gameObject.GetComponent<Renderer>()->GetCustomProperties();
    const ShaderProperty tint =
        sheet ? sheet->FindProperty(FastPropertyName("_Tint"), kShaderPropVector) : ShaderProperty();
    return tint ? tint.GetVector().y : 0;
}

Pose::Pose(const Puppet& puppet)
    : StoryPose(puppet)
    , mesh(puppet.filter.GetSharedMesh())
    , angle(puppet.angle)
    , tint(GetTint(puppet.root))
    , hasLeg(GetLeg(puppet).IsSelfActive())
{
}

void Pose::ApplyTo(const Puppet& puppet) const
{
    StoryPose::ApplyTo(puppet);
    puppet.filter.SetSharedMesh(mesh);
    puppet.angle = angle;
    GetLeg(puppet).SetActive(hasLeg);
}

std::string Pose::Compare(const Pose& other) const
{
    if (std::fabs(angle - other.angle) > 2e-3F)
        return "its dial is at " + std::to_string(other.angle) + ", not " + std::to_string(angle);
    if (std::fabs(tint - other.tint) > 2e-3F)
        return "its tint is " + std::to_string(other.tint) + ", not " + std::to_string(tint);
    if (mesh != other.mesh)
        return kOtherMesh;
    if (hasLeg != other.hasLeg)
        return hasLeg ? "lacks a leg" : "has a leg";
    return StoryPose::Compare(other);
}

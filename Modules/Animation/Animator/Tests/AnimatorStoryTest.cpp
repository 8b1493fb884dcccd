#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Animator/Tests/StoryFigure.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Modules/Animation/Controller/AnimatorOverrideController.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameData/AnimatorController.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>
#include <map>
#include <optional>

using GameData::AnimatorCondition;
using GameData::AnimatorParameter;
using GameData::NameID;

namespace
{
constexpr int kClipCount = 5, kStateCount = 4;
const std::string kStates[kStateCount] = {"Rest", "Walk", "Wave", "Jump"};

/// Clips and a controller for them, different in each story.
class Play
{
public:
    explicit Play(ToldStory& story);
    ~Play();

    AnimatorController* controller = CreateEngineObject<AnimatorController>();
    AnimationClip* clips[kClipCount];
    bool writesDefaults;
    bool movesRoot;
    bool appliesRootMotion; ///< else the root is where clips say, as everything else
    int layerCount;

private:
    AnimationClip* MakeClip(ToldStory& story);
    GameData::AnimatorTransition MakeTransition(ToldStory& story);
    std::vector<GameData::BlendTreeNode> MakeMotion(ToldStory& story, bool mayBeNone);

    Mesh* m_Meshes[3];
};

Play::Play(ToldStory& story)
    : writesDefaults(story.Toss())
    , movesRoot(story.Toss())
    , appliesRootMotion(story.Toss())
    , layerCount(1 + story.Pick(3))
{
    for (Mesh*& mesh : m_Meshes)
        mesh = CreateEngineObject<Mesh>();
    GameData::AnimatorControllerDescription description = {.name = "Play",
                                                           .parameters = {{"speed", AnimatorParameter::kFloat, 0.5F},
                                                                          {"mood", AnimatorParameter::kInt, 1},
                                                                          {"busy", AnimatorParameter::kBool, 0},
                                                                          {"go", AnimatorParameter::kTrigger, 0}}};
    for (AnimationClip*& clip : clips)
    {
        clip = MakeClip(story);
        description.clips.push_back({clip->GetInstanceID()});
    }
    description.layers.clear();
    uint32_t syncedCount = 0;
    for (int layer = 0; layer < layerCount; ++layer)
    {
        GameData::AnimatorLayer& added = description.layers.emplace_back();
        added.name = "Layer " + std::to_string(layer);
        added.weight = 0.25F * float(story.Pick(5));
        added.isAdditive = layer && story.Pick(3) == 0;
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
            for (int i = story.Pick(3); i > 0; --i)
                state.transitions.push_back(MakeTransition(story));
        }
        if (story.Toss())
            machine.anyStateTransitions.push_back(MakeTransition(story));
    }
    for (const GameData::AnimatorLayer& layer : description.layers)
        story.Tell("a layer %s %g%s", layer.isAdditive ? "adds" : "weighs", layer.weight, layer.slot ? ", synced" : "");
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
}

AnimationClip* Play::MakeClip(ToldStory& story)
{
    auto* clip = CreateEngineObject<AnimationClip>();
    AddStoryCurves(*clip, story, false, movesRoot);
    if (story.Pick(3) == 0)
        clip->AddPPtrCurve({{0, m_Meshes[story.Pick(3)]}, {0.2F, m_Meshes[story.Pick(3)]}}, "",
                           &MeshFilter::GetClassType(), "m_Mesh", {});
    clip->GenerateMuscleClip();
    return clip;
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

/// One clip, or several that follow a parameter.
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

/// Who plays it.
struct Puppet : StoryFigure
{
    explicit Puppet(GameObject& root)
        : StoryFigure(root), animator(*root.GetComponent<Animator>()), filter(*root.GetComponent<MeshFilter>())
    {
    }
    explicit Puppet(const Play& play) : Puppet(Make())
    {
        animator.SetApplyRootMotion(play.appliesRootMotion);
        animator.SetRuntimeAnimatorController(play.controller);
    }

    static GameObject& Make()
    {
        GameObject& root = StoryFigure::Make();
        AnimatorSystem::Add<MeshFilter>(root);
        AnimatorSystem::Add<Animator>(root);
        return root;
    }

    AnimatorControllerPlayable& GetPlayable() const { return *animator.GetOwnControllerPlayable(); }
    template <class Test>
    bool HasMachineThat(Test test) const
    {
        const dynamic_array<StateMachineMemory>& machines = GetPlayable().GetControllerMemory()->stateMachines;
        return std::any_of(machines.begin(), machines.end(), test);
    }
    /// Whether it fades from a pose: no clip leads back to that.
    bool HasFrozenPose() const
    {
        return HasMachineThat([](const StateMachineMemory& machine) { return machine.hasFrozenSource; });
    }
    bool IsInTransition() const
    {
        return HasMachineThat([](const StateMachineMemory& machine) { return machine.isInTransition; });
    }
    /// Of another one that plays the same.
    void TakeState(const Puppet& other) const;

    Animator& animator;
    MeshFilter& filter;
};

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

struct Pose : StoryPose
{
    explicit Pose(const Puppet& puppet) : StoryPose(puppet), mesh(puppet.filter.GetSharedMesh()) {}

    std::string Compare(const Pose& other) const
    {
        const std::string difference = StoryPose::Compare(other);
        return difference.empty() && mesh != other.mesh ? "shows another mesh" : difference;
    }

    PPtr<Mesh> mesh;
};

/// What a game does with animators. Both puppets live through it.
struct Change
{
    const char* name;
    void (*apply)(const Puppet& puppet, int choice);
};
const Change kChanges[] = {
    {"wait", [](const Puppet&, int) {}},
    {"speed", [](const Puppet& puppet, int choice)
     { puppet.GetPlayable().SetFloat(NameID("speed"), 0.3F * float(choice % 5)); }},
    {"mood", [](const Puppet& puppet, int choice) { puppet.GetPlayable().SetInteger(NameID("mood"), choice % 3); }},
    {"busy", [](const Puppet& puppet, int choice) { puppet.GetPlayable().SetBool(NameID("busy"), choice % 2); }},
    {"go", [](const Puppet& puppet, int) { puppet.GetPlayable().SetBool(NameID("go"), true); }},
    {"layer weight",
     [](const Puppet& puppet, int choice)
     {
         if (const int32_t count = puppet.GetPlayable().GetLayerCount(); count > 1)
             puppet.GetPlayable().SetLayerWeight(1 + choice % (count - 1), 0.25F * float(choice / 2 % 5));
     }},
    {"play",
     [](const Puppet& puppet, int choice) {
         puppet.GetPlayable().GotoState({NameID(kStates[choice % 4]), -1, 0.1F * float(choice % 7), 0, 0, false});
     }},
    {"cross-fade",
     [](const Puppet& puppet, int choice) {
         puppet.GetPlayable().GotoState({NameID(kStates[choice % 4]), -1, 0.1F * float(choice % 7), 0.37F, 0, true});
     }},
    {"animator's speed", [](const Puppet& puppet, int choice) { puppet.animator.SetSpeed(0.5F * float(choice % 4)); }},
};

/// What must change nothing, whenever it happens.
struct Disturbance
{
    const char* name;
    bool writesDefaults; ///< where no state does, these stay
    void (*apply)(const Puppet& puppet);
    bool hidesPoses = false; ///< a fade that interrupts another one meanwhile begins from what was seen before
};
const Disturbance kDisturbances[] = {
    {"is asked", false,
     [](const Puppet& puppet)
     {
         AnimatorControllerPlayable& playable = puppet.GetPlayable();
         for (int32_t layer = 0; layer < playable.GetLayerCount(); ++layer)
         {
             AnimatorStateInfo state;
             AnimatorTransitionInfo transition;
             dynamic_array<AnimatorClipInfo> clips;
             for (const StateSlot slot : {kCurrentState, kNextState, kPreviousState, kInterruptedState})
                 playable.GetStateInfo(layer, slot, state);
             playable.GetTransitionInfo(layer, transition);
             playable.GetClipInfo(layer, true, clips);
             playable.GetClipInfo(layer, false, clips);
         }
         puppet.animator.GetStats();
         puppet.animator.GetAvatarRoot();
         puppet.animator.GetBoneTransform(0);
     }},
    {"is disabled and enabled", false,
     [](const Puppet& puppet)
     {
         puppet.animator.SetEnabled(false);
         puppet.animator.SetEnabled(true);
     }},
    {"is off and on, and keeps its state", false,
     [](const Puppet& puppet)
     {
         puppet.animator.SetKeepAnimatorStateOnDisable(true);
         puppet.root.SetActive(false);
         puppet.root.SetActive(true);
     }},
    {"is culled for a moment", false,
     [](const Puppet& puppet)
     {
         puppet.animator.SetCullingMode(kAnimatorCullsCompletely);
         puppet.animator.SetCullingMode(kAnimatorAlwaysAnimates);
     }},
    {"is not seen for some frames", true, // there is no renderer
     [](const Puppet& puppet)
     {
         puppet.animator.SetCullingMode(kAnimatorCullsTransforms);
         AnimatorSystem::RunFrame();
         AnimatorSystem::RunFrame();
         puppet.animator.SetCullingMode(kAnimatorAlwaysAnimates);
     },
     true},
    {"follows another clock for a moment", false,
     [](const Puppet& puppet)
     {
         puppet.animator.SetUpdateMode(kAnimatorIgnoresTimeScale);
         puppet.animator.SetUpdateMode(kAnimatorFollowsFrames);
     }},
    {"is recorded", false,
     [](const Puppet& puppet)
     {
         puppet.animator.StartRecording(0);
         AnimatorSystem::RunFrame();
         puppet.animator.StopRecording();
     }},
    {"moves by hand", false,
     [](const Puppet& puppet)
     {
         puppet.animator.SetEnabled(false);
         AnimatorSystem::RunFrame();
         puppet.animator.Update(0.1F);
         puppet.animator.SetEnabled(true);
     }},
    {"is copied", false,
     [](const Puppet& puppet)
     {
         auto& copy = static_cast<GameObject&>(*CloneObject(puppet.root));
         AnimatorSystem::RunFrame();
         DestroyObjectImmediate(&copy);
     }},
    {"gets an override controller that overrides nothing", true,
     [](const Puppet& puppet)
     {
         RuntimeAnimatorController* controller = puppet.animator.GetRuntimeAnimatorController();
         auto* overrides = CreateEngineObject<AnimatorOverrideController>();
         overrides->SetController(GetBaseAnimatorController(controller));
         puppet.animator.SetRuntimeAnimatorController(overrides);
         if (controller->Is<AnimatorOverrideController>())
             DestroyObjectImmediate(controller);
     }},
    {"hangs elsewhere for a moment", false,
     [](const Puppet& puppet)
     {
         GameObject& nail = AnimatorSystem::MakeGameObject("nail", Vector3f::kZero);
         puppet.root.GetTransform()->SetParent(nail.GetTransform());
         AnimatorSystem::RunFrame();
         puppet.root.GetTransform()->SetParent(nullptr);
         DestroyObjectImmediate(&nail);
     }},
};

struct AnimatorStoryTest : testing::Test, AnimatorSystem
{
    /// One step of a story.
    static void Tell(ToldStory& story, std::initializer_list<const Puppet*> puppets)
    {
        const Change& change = story.Pick(kChanges);
        const int choice = story.Pick(1000);
        story.Tell("%s %d", change.name, choice);
        for (const Puppet* puppet : puppets)
            change.apply(*puppet, choice);
    }

    CapturedLog log;
};
} // namespace

TEST_F(AnimatorStoryTest, WhatChangesNothingIsNotSeen)
{
    TellStories({.count = 300, .length = 15},
                [](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const Play play(story);
                    const Puppet calm(play), disturbed(play);
                    RunFrame();
                    bool hasHiddenPoses = false;
                    while (story.NextStep())
                    {
                        Tell(story, {&calm, &disturbed});
                        const Disturbance& disturbance = story.Pick(kDisturbances);
                        if (story.Toss() && (play.writesDefaults || !disturbance.writesDefaults))
                        {
                            story.Tell("one %s", disturbance.name);
                            disturbance.apply(disturbed);
                            hasHiddenPoses |= disturbance.hidesPoses;
                        }
                        for (int frames = story.Pick(3); frames >= 0; --frames)
                        {
                            RunFrame();
                            hasHiddenPoses &= disturbed.HasFrozenPose();
                            const std::string difference = Pose(calm).Compare(Pose(disturbed));
                            if (!difference.empty() && !hasHiddenPoses)
                                return difference;
                        }
                    }
                    return "";
                });
}

TEST_F(AnimatorStoryTest, GoesOnLikeANewOneInTheSameState)
{
    TellStories({.count = 300, .length = 15},
                [](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const Play play(story);
                    const Puppet old(play);
                    RunFrame();
                    while (story.NextStep())
                    {
                        Tell(story, {&old});
                        for (int frames = story.Pick(5); frames >= 0; --frames)
                            RunFrame();
                    }
                    // States that don't write defaults show what went before; a transition can't be entered in its
                    // middle.
                    if (!play.writesDefaults || old.IsInTransition())
                        return "";
                    const Puppet fresh(play);
                    fresh.root.GetTransform()->SetLocalPosition(old.root.GetTransform()->GetLocalPosition());
                    fresh.root.GetTransform()->SetLocalRotation(old.root.GetTransform()->GetLocalRotation());
                    fresh.TakeState(old);
                    fresh.animator.Update(0);
                    for (int frame = 0; frame < 5; ++frame, RunFrame())
                        if (const std::string difference = Pose(fresh).Compare(Pose(old)); !difference.empty())
                            return "after " + std::to_string(frame) + " frames " + difference;
                    return "";
                });
}

TEST_F(AnimatorStoryTest, RecordingsShowWhatWasShown)
{
    TellStories({.count = 300, .length = 15},
                [](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const Play play(story);
                    if (!play.writesDefaults) // what went before isn't recorded
                        return "";
                    const Puppet puppet(play);
                    RunFrame();
                    std::map<float, std::optional<Pose>> shown;
                    puppet.animator.StartRecording(0);
                    while (story.NextStep())
                    {
                        Tell(story, {&puppet});
                        for (int frames = story.Pick(3); frames >= 0; --frames)
                        {
                            RunFrame();
                            std::optional<Pose>& pose = shown[puppet.animator.GetRecorder().GetStopTime()];
                            pose.reset();
                            if (!puppet.HasFrozenPose())
                                pose.emplace(puppet);
                        }
                    }
                    puppet.animator.StopRecording();
                    puppet.animator.StartPlayback();
                    for (auto frame = shown.rbegin(); frame != shown.rend(); ++frame)
                    {
                        puppet.animator.SetPlaybackTime(frame->first);
                        RunFrame();
                        const std::string difference =
                            frame->second ? frame->second->Compare(Pose(puppet)) : std::string();
                        if (!difference.empty())
                            return "at " + std::to_string(frame->first) + " " + difference;
                    }
                    return "";
                });
}

TEST_F(AnimatorStoryTest, ClonesBeginLikeNewOnes)
{
    TellStories({.count = 200, .length = 10},
                [](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const Play play(story);
                    const Puppet original(play);
                    while (story.NextStep())
                    {
                        Tell(story, {&original});
                        RunFrame();
                    }
                    const Puppet fresh(Puppet::Make());
                    const Pose pose(original); // is what the clone finds
                    pose.ApplyTo(fresh);
                    fresh.filter.SetSharedMesh(pose.mesh);
                    fresh.animator.SetApplyRootMotion(play.appliesRootMotion);
                    fresh.animator.SetRuntimeAnimatorController(play.controller);
                    const Puppet clone(static_cast<GameObject&>(*CloneObject(original.root)));
                    for (int frame = 0; frame < 10; ++frame)
                    {
                        RunFrame();
                        if (const std::string difference = Pose(fresh).Compare(Pose(clone)); !difference.empty())
                            return "after " + std::to_string(frame) + " frames " + difference;
                    }
                    return "";
                });
}

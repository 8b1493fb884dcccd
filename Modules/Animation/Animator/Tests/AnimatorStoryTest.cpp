#include "GameData/AnimatorController.h"
#include "Modules/Animation/Animator/Tests/StoryPlay.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Modules/Animation/Controller/AnimatorOverrideController.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>
#include <map>
#include <optional>

using GameData::NameID;

namespace
{
/// A new override controller, with the same overrides if there are any.
AnimatorOverrideController& GiveOverrides(const Puppet& puppet)
{
    RuntimeAnimatorController* controller = puppet.animator.GetRuntimeAnimatorController();
    auto* last = dynamic_object_cast<AnimatorOverrideController>(controller);
    auto& overrides = *CreateEngineObject<AnimatorOverrideController>();
    overrides.SetController(GetBaseAnimatorController(controller));
    if (last)
        for (const PPtr<AnimationClip>& clip : dynamic_array<PPtr<AnimationClip>>(last->GetOriginalClips()))
            overrides.SetClip(clip, last->GetOverrideClip(clip), false);
    puppet.animator.SetRuntimeAnimatorController(&overrides);
    if (last)
        DestroyObjectImmediate(last);
    return overrides;
}

/// Something that a game does with animators. It happens to both puppets.
struct Change
{
    const char* name;
    void (*apply)(const Puppet& puppet, int choice);
    bool isNoAnswer = false; ///< to an event: it changes a clip for all, or holds up the frame
};
constexpr char kOtherClip[] = "other clip";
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
         puppet.GetPlayable().GotoState({NameID(Play::kStates[choice % 4]), -1, 0.1F * float(choice % 7), 0, 0, false});
     }},
    {"cross-fade",
     [](const Puppet& puppet, int choice) {
         puppet.GetPlayable().GotoState(
             {NameID(Play::kStates[choice % 4]), -1, 0.1F * float(choice % 7), 0.37F, 0, true});
     }},
    {"animator's speed", [](const Puppet& puppet, int choice) { puppet.animator.SetSpeed(0.5F * float(choice % 4)); }},
    {kOtherClip,
     [](const Puppet& puppet, int choice)
     {
         auto& overrides = static_cast<AnimatorOverrideController&>(*puppet.animator.GetRuntimeAnimatorController());
         const dynamic_array<PPtr<AnimationClip>> clips = overrides.GetOriginalClips();
         overrides.SetClip(clips[size_t(choice) % clips.size()], clips[size_t(choice / 7) % clips.size()], true);
     },
     true},
    {"rebind", [](const Puppet& puppet, int) { puppet.animator.Rebind(true); }, true},
    {"begin anew",
     [](const Puppet& puppet, int)
     {
         RuntimeAnimatorController* controller = puppet.animator.GetRuntimeAnimatorController();
         puppet.animator.SetRuntimeAnimatorController(nullptr);
         puppet.animator.SetRuntimeAnimatorController(controller);
     },
     true},
    {"events of a clip",
     [](const Puppet& puppet, int choice)
     {
         const auto& clips = puppet.animator.GetRuntimeAnimatorController()->GetAnimationClips();
         AnimationClip* clip = clips[size_t(choice) % clips.size()];
         AnimationEvent event;
         event.functionName = "OnStep";
         event.intParameter = choice;
         event.time = std::min(0.093F * float(choice / 7 % 10), clip->GetLength());
         choice % 3 ? clip->AddEvent(event) : clip->SetEvents({});
     },
     true},
    {"events", [](const Puppet& puppet, int choice) { puppet.animator.SetFireEvents(choice % 3); }},
    {"blended speeds", [](const Puppet& puppet, int choice) { puppet.animator.SetLinearVelocityBlending(choice % 2); }},
    {"match a target",
     [](const Puppet& puppet, int choice)
     {
         const float start = 0.1F * float(choice / 5 % 10);
         puppet.animator.MatchTarget({.position = Vector3f(1, 0, float(choice % 3)),
                                      .rotation = Quaternionf::kIdentity,
                                      .bodyPart = choice % 5,
                                      .weights = {.position = Vector3f(1, 0, 1), .rotation = 0.5F},
                                      .startTime = start,
                                      .targetTime = start + 0.2F},
                                     false); // one that ends early goes by the pose before, which may be gone
     }},
};

/// Tells a puppet whether it is seen, since there are no cameras.
void Show(const Puppet& puppet, bool isSeen)
{
    auto& renderer = *puppet.root.GetComponent<MeshRenderer>();
    isSeen ? renderer.BecameVisible() : renderer.BecameInvisible();
}

/// Something that must make no difference, whenever it happens.
struct Disturbance
{
    const char* name;
    bool writesDefaults; ///< where no state does, these stay
    void (*apply)(const Puppet& puppet);
    bool hidesPoses = false; ///< a fade that interrupts another one meanwhile begins from what was seen before
    bool forgetsFeet = false;
};
constexpr char kEntrance[] = "comes into view again";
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
     },
     false, true},
    {"is culled for a moment", false,
     [](const Puppet& puppet)
     {
         puppet.animator.SetCullingMode(kAnimatorCullsCompletely);
         puppet.animator.SetCullingMode(kAnimatorAlwaysAnimates);
     }},
    {"is not seen for some frames", true,
     [](const Puppet& puppet)
     {
         puppet.animator.SetCullingMode(kAnimatorCullsTransforms);
         Show(puppet, false);
         AnimatorSystem::RunFrame();
         AnimatorSystem::RunFrame();
         puppet.animator.SetCullingMode(kAnimatorAlwaysAnimates);
         Show(puppet, true);
     },
     true},
    {kEntrance, true,
     [](const Puppet& puppet)
     {
         puppet.animator.SetCullingMode(kAnimatorCullsTransforms);
         Show(puppet, false);
         AnimatorSystem::RunFrame();
         AnimatorSystem::RunFrame();
         Show(puppet, true);
         puppet.animator.SetCullingMode(kAnimatorAlwaysAnimates);
     },
     true, true},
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
         puppet.animator.Update(GetTimeManager().GetDeltaTime());
         puppet.animator.SetEnabled(true);
     }},
    {"is copied", false,
     [](const Puppet& puppet)
     {
         auto& copy = *CloneObject(puppet.root);
         AnimatorSystem::RunFrame();
         DestroyObjectImmediate(&copy);
     }},
    {"gets an override controller that overrides nothing else", true,
     [](const Puppet& puppet) { GiveOverrides(puppet); }},
    {"hears that its clips have changed", false,
     [](const Puppet& puppet)
     {
         if (auto* overrides =
                 dynamic_object_cast<AnimatorOverrideController>(puppet.animator.GetRuntimeAnimatorController()))
             overrides->SendNotification();
     }},
    {"is lent to another graph for a moment", false,
     [](const Puppet& puppet)
     {
         PlayableGraph& graph = AnimatorSystem::MakeGraph();
         auto& output = graph.CreateOutput<AnimationPlayableOutput>();
         output.SetTarget(&puppet.animator);
         output.SetSourcePlayable(&graph.CreatePlayable<AnimationClipPlayable>(), 0);
         graph.Destroy();
     }},
    {"has a script's job bound to a value of its own", false,
     [](const Puppet& puppet)
     {
         puppet.animator.ChangeHandles([](AnimatorHandleBindings& handles)
                                       { handles.BindCustomStreamProperty("warmth", kFloatField); });
     }},
    {"has a script's job bound to another transform", false,
     [](const Puppet& puppet)
     {
         if (dynamic_object_cast<AnimatorOverrideController>(puppet.animator.GetRuntimeAnimatorController()))
             return; // what the next clips don't move stays there, but not what jobs may move
         puppet.animator.ChangeHandles(
             [&](AnimatorHandleBindings& handles)
             { handles.BindStreamTransform(*puppet.parts.back(), puppet.animator.GetAvatarRoot()); });
     }},
    {"has its limbs in another order", false, [](const Puppet& puppet) { puppet.parts.back()->SetSiblingIndex(0); }},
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
    AnimatorStoryTest()
    {
        scripting_add_internal_call(
            "Game.ClipListener::Answer",
            +[](ScriptingObjectPtr listener)
            {
                auto& script = *static_cast<MonoBehaviour*>(GetCachedPtrFromScriptingWrapper(listener));
                s_Answer->apply(*s_Waiting.at(&script.GetGameObject()), s_AnswersChoice);
            });
    }

    static void PickFrameTime(ToldStory& story)
    {
        const float time = story.Pick({0.1F, 0.1F, 0.1F, 0.03F, 0.27F});
        story.Tell("frames of %g s", time);
        GetTimeManager().SetCaptureDeltaTime(time);
    }

    /// One step of a story. Some scripts wait for the next event of a clip, and act then.
    static void Tell(ToldStory& story, std::initializer_list<const Puppet*> puppets, bool haveOverrides = false)
    {
        const Change& change = story.Pick(kChanges);
        const int choice = story.Pick(1000);
        const bool isAnswer = story.Pick(4) == 0 && !change.isNoAnswer;
        if (change.name == kOtherClip && !haveOverrides)
            return;
        story.Tell("%s%s %d", isAnswer ? "at the next event, " : "", change.name, choice);
        if (isAnswer)
        {
            s_Answer = &change;
            s_AnswersChoice = choice;
        }
        for (const Puppet* puppet : puppets)
        {
            s_Waiting[&puppet->root] = puppet;
            puppet->isAwaited |= isAnswer;
            if (!isAnswer)
                change.apply(*puppet, choice);
        }
    }

    static bool GoesOnWithoutTime(const Puppet& puppet)
    {
        const Vector3f place = puppet.root.GetTransform()->GetLocalPosition();
        const bool isMatching = puppet.animator.GetTargetMatch().IsRunning(); // it may end at once, and be there
        GetTimeManager().SetTimeScale(0);
        RunFrame();
        GetTimeManager().SetTimeScale(1);
        return !isMatching && Magnitude(puppet.root.GetTransform()->GetLocalPosition() - place) > 1e-4F;
    }

    /// Unseen, both stand still. Whoever comes into view shows what he was told meanwhile, as one who is woken by hand.
    static std::string CompareEntrance(ToldStory& story, const Puppet& woken, const Puppet& entering)
    {
        for (const Puppet* puppet : {&woken, &entering})
        {
            puppet->animator.SetCullingMode(kAnimatorCullsCompletely);
            Show(*puppet, false);
        }
        RunFrame();
        Tell(story, {&woken, &entering});
        RunFrame();
        woken.animator.SetCullingMode(kAnimatorAlwaysAnimates);
        woken.animator.Update(0);
        Show(entering, true);
        const std::string difference = Pose(woken).Compare(Pose(entering));
        return difference.empty() ? "" : "coming into view, " + difference;
    }

    static inline std::map<const GameObject*, const Puppet*> s_Waiting;
    static inline const Change* s_Answer;
    static inline int s_AnswersChoice;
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
                    PickFrameTime(story);
                    const Puppet calm(play), disturbed(play);
                    disturbed.animator.SetAllowConstantClipSamplingOptimization(false);
                    const bool haveOverrides = story.Toss();
                    if (haveOverrides)
                        for (const Puppet* puppet : {&calm, &disturbed})
                            GiveOverrides(*puppet);
                    for (const Puppet* puppet : {&calm, &disturbed})
                        Show(*puppet, true);
                    RunFrame();
                    bool hasHiddenPoses = false;
                    while (story.NextStep())
                    {
                        Tell(story, {&calm, &disturbed}, haveOverrides);
                        const Disturbance& disturbance = story.Pick(kDisturbances);
                        if (story.Toss() && (play.writesDefaults || !disturbance.writesDefaults) &&
                            !(play.feetStand && disturbance.forgetsFeet) &&
                            !(haveOverrides && disturbance.hidesPoses)) // what the next clips don't move stays there
                        {
                            story.Tell("one %s", disturbance.name);
                            disturbance.apply(disturbed);
                            hasHiddenPoses |= disturbance.hidesPoses;
                            const std::string difference = Pose(calm).Compare(Pose(disturbed));
                            if (disturbance.name == kEntrance && !difference.empty() && !disturbed.HasFrozenPose())
                                return "at once, " + difference;
                        }
                        if (play.appliesRootMotion && !play.feetStand && story.Pick(4) == 0 && GoesOnWithoutTime(calm))
                            return "goes on while time stands still";
                        for (int frames = story.Pick(3); frames >= 0; --frames)
                        {
                            RunFrame();
                            hasHiddenPoses &= disturbed.HasFrozenPose();
                            const std::string difference = Pose(calm).Compare(Pose(disturbed));
                            if (!difference.empty() && !hasHiddenPoses)
                                return difference;
                            if (hasHiddenPoses && play.drivesSpeed)
                                return ""; // such a pose has a speed of its own, and so other times
                            if (calm.heard != disturbed.heard)
                                return "hears other events";
                        }
                    }
                    return hasHiddenPoses || play.feetStand ? "" : CompareEntrance(story, calm, disturbed);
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
                    PickFrameTime(story);
                    const Puppet old(play);
                    RunFrame();
                    while (story.NextStep())
                    {
                        Tell(story, {&old});
                        for (int frames = story.Pick(5); frames >= 0; --frames)
                            RunFrame();
                    }
                    old.isAwaited = false;
                    RunFrame(); // what was done at the last event begins
                    // States that don't write defaults show what went before; a transition can't be entered in its
                    // middle. Where a clip drives the speed, a new one follows it from its second frame on.
                    if (!play.writesDefaults || play.feetStand || play.drivesSpeed || old.IsInTransition() ||
                        old.animator.GetTargetMatch().IsRunning())
                        return "";
                    const Puppet fresh(play);
                    fresh.root.GetTransform()->SetLocalPosition(old.root.GetTransform()->GetLocalPosition());
                    fresh.root.GetTransform()->SetLocalRotation(old.root.GetTransform()->GetLocalRotation());
                    fresh.TakeState(old);
                    fresh.animator.Update(0);
                    for (int frame = 0; frame < 5; ++frame, RunFrame())
                        if (const std::string difference = Pose(fresh).Compare(Pose(old)); !difference.empty())
                        {
                            RunFrame(); // a mesh may be exchanged right at the end of a frame
                            return Pose(fresh).mesh != Pose(old).mesh || difference != Pose::kOtherMesh
                                       ? "after " + std::to_string(frame) + " frames " + difference
                                       : "";
                        }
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
                    PickFrameTime(story);
                    // What went before isn't recorded, nor the speed that a curve drove until then.
                    if (!play.writesDefaults || play.drivesSpeed)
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
                            const bool wasAwaited = puppet.isAwaited;
                            RunFrame();
                            std::optional<Pose>& pose = shown[puppet.animator.GetRecorder().GetStopTime()];
                            pose.reset();
                            // What a script does at an event is recorded in that frame, and seen in the next one.
                            if (!puppet.HasFrozenPose() && puppet.isAwaited == wasAwaited)
                                pose.emplace(puppet);
                        }
                    }
                    if (puppet.animator.GetRecorderMode() != kRecorderRecord)
                        return ""; // another controller ends it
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
                    PickFrameTime(story);
                    if (!play.writesDefaults)
                        return ""; // what no state drives stays as the clone found it
                    const Puppet original(play);
                    while (story.NextStep())
                    {
                        Tell(story, {&original});
                        RunFrame();
                    }
                    const Puppet fresh(Puppet::Make(play));
                    const Transform& place = *original.root.GetTransform();
                    fresh.parts[0]->SetLocalPosition(place.GetLocalPosition());
                    fresh.parts[0]->SetLocalRotation(place.GetLocalRotation());
                    fresh.animator.SetRuntimeAnimatorController(play.controller);
                    const Puppet clone(*CloneObject(original.root));
                    for (int frame = 0; frame < 10; ++frame)
                    {
                        RunFrame();
                        if (const std::string difference = Pose(fresh).Compare(Pose(clone)); !difference.empty())
                            return "after " + std::to_string(frame) + " frames " + difference;
                    }
                    return "";
                });
}

/// They come in their order, however long the frames are and wherever they end.
TEST_F(AnimatorStoryTest, LoopsTellEachEventOnce)
{
    TellStories({.count = 300, .length = 15},
                [](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    AnimationClip& clip = MakeClip("beat", "arm", 0, 1); // lasts for a second
                    const_cast<ClipMuscleConstant*>(clip.GetMuscleClip())->m_LoopTime = true;
                    std::vector<int> events; // in twentieths of a second
                    for (int i = 0; i <= 20; ++i)
                        if (story.Pick(5) == 0)
                        {
                            events.push_back(i);
                            AnimationEvent event;
                            event.functionName = "OnStep";
                            event.time = float(i) / 20;
                            event.intParameter = i;
                            clip.AddEvent(event);
                            story.Tell("an event at %g", event.time);
                        }
                    auto* controller = CreateEngineObject<AnimatorController>();
                    ReadStored(*controller,
                               GameData::AnimatorController(
                                   {.stateMachines = {{.states = {{.name = "Beat", .motions = {{{.clip = 0}}}}}}},
                                    .clips = {{clip.GetInstanceID()}}}));
                    const StoryFigure figure;
                    const int64_t& heard = GetField<int64_t>(AddScript(figure.root, "Game.ClipListener"), "heard");
                    auto& animator = Add<Animator>(figure.root);
                    animator.SetRuntimeAnimatorController(controller);

                    std::string difference;
                    double time = 0;
                    while (difference.empty() && story.NextStep())
                    {
                        const float step = story.Pick({0.05F, 0.1F, 0.1F, 0.016F, 0.37F, 1.0F, 2.3F});
                        const float speed = story.Pick({1.0F, 1.0F, 0.5F, 0.7F, 0.0F});
                        story.Tell("%g seconds at speed %g", step, speed);
                        GetTimeManager().SetCaptureDeltaTime(step);
                        animator.SetSpeed(speed);
                        RunFrame();
                        time += step * speed;

                        constexpr double kMoment = 1e-4; // what happens right now may be heard in the next frame, too
                        uint64_t expected = 0;
                        bool isRight = false;
                        for (int loop = 0; loop <= time + 1; ++loop)
                            for (const int event : events)
                            {
                                const double eventTime = loop + event / 20.0;
                                isRight |= expected == uint64_t(heard) && eventTime > time - kMoment;
                                if (eventTime <= time + kMoment)
                                    expected = expected * 31 + uint64_t(event + 1);
                            }
                        if (!isRight && expected != uint64_t(heard))
                            difference = "wrong after " + std::to_string(time) + " seconds";
                    }
                    GetTimeManager().SetCaptureDeltaTime(0.1F);
                    DestroyObjectImmediate(controller);
                    DestroyObjectImmediate(&clip);
                    return difference;
                });
}

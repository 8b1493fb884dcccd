#include "Modules/Animation/Animator/Tests/StoryFigure.h"
#include "Modules/Animation/Legacy/AnimationManager.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

namespace
{
constexpr const char* kNames[] = {"stand", "walk", "wave", "nod", "jump"}; // the first moves all, below the others

struct Clips
{
    explicit Clips(ToldStory& story)
    {
        for (AnimationClip*& clip : list)
        {
            clip = CreateEngineObject<AnimationClip>();
            clip->SetLegacy(true);
            clip->SetName(kNames[&clip - list]);
            AddStoryCurves(*clip, story, &clip == list);
            AnimationEvent event;
            event.functionName = "OnStep";
            event.intParameter = int(&clip - list);
            event.time = 0.0571F * float(story.Pick(10));
            clip->AddEvent(event);
        }
    }
    ~Clips()
    {
        for (AnimationClip* clip : list)
            DestroyObjectImmediate(clip);
    }

    AnimationClip* list[std::size(kNames)];
};

struct Dancer : StoryFigure
{
    explicit Dancer(const Clips& clips) : animation(AnimationSystem::Add<Animation>(root))
    {
        for (AnimationClip* clip : clips.list)
            animation.AddClip(*clip, clip->GetName());
        AnimationState& stand = GetState(0);
        stand.SetWrapMode(kWrapLoop);
        stand.SetLayer(-5);
        stand.SetWeight(1);
        stand.SetEnabled(true);
    }
    Dancer(const Dancer&) = delete;
    AnimationState& GetState(int i) const { return *animation.GetState(kNames[i]); }
    /// Rounding decides whether a clip has ended, or has begun anew.
    bool IsAtAnEnd(const Clips& clips) const
    {
        for (size_t i = 0; i < std::size(kNames); ++i)
        {
            const double time = GetState(int(i)).GetTime();
            if (time != 0 && std::abs(std::remainder(time, double(clips.list[i]->GetRange().second))) < 1e-5)
                return true;
        }
        return false;
    }

    Animation& animation;
    ScriptingObjectPtr const listener = AnimationSystem::AddScript(root, "Game.ClipListener");
    int64_t& heard = AnimationSystem::GetField<int64_t>(listener, "heard");   // the numbers of all events, in order
    bool& isAwaited = AnimationSystem::GetField<bool>(listener, "isAwaited"); // the next event
};

/// Something that a game does with animations.
struct Change
{
    const char* name;
    void (*apply)(const Dancer& dancer, const char* clip, int choice);
};
const Change kChanges[] = {
    {"play", [](const Dancer& dancer, const char* clip, int) { dancer.animation.Play(clip, kStopSameLayer); }},
    {"cross-fade", [](const Dancer& dancer, const char* clip, int choice)
     { dancer.animation.CrossFade(clip, 0.13F * float(choice % 5), kStopSameLayer); }},
    {"blend", [](const Dancer& dancer, const char* clip, int choice)
     { dancer.animation.Blend(clip, 0.3F * float(choice % 4), 0.17F * float(choice % 3)); }},
    {"queue",
     [](const Dancer& dancer, const char* clip, int choice)
     {
         dancer.animation.PlayQueued(clip, choice % 2 ? kPlayNow : kQueueUntilOthersEnd, kStopSameLayer,
                                     0.11F * float(choice % 3));
     }},
    {"stop", [](const Dancer& dancer, const char* clip, int) { dancer.animation.Stop(clip); }},
    {"rewind", [](const Dancer& dancer, const char* clip, int) { dancer.animation.Rewind(clip); }},
    {"mix", [](const Dancer& dancer, const char* clip, int choice)
     { dancer.animation.GetState(clip)->AddMixingTransform(*dancer.parts[size_t(choice % 4)], choice / 4 % 2); }},
    {"no longer mix", [](const Dancer& dancer, const char* clip, int choice)
     { dancer.animation.GetState(clip)->RemoveMixingTransform(*dancer.parts[size_t(choice % 4)]); }},
    {"renew",
     [](const Dancer& dancer, const char* clip, int)
     {
         AnimationClip& renewed = *dancer.animation.GetState(clip)->GetClip();
         dancer.animation.RemoveClip(renewed);
         dancer.animation.AddClip(renewed, clip);
     }},
};
/// The settings that a game may change directly: all that a state consists of. With these speeds and times no frame
/// ends just where a clip does, since rounding would decide whether that has ended.
const Change kSettings[] = {
    {"enable", [](const Dancer& dancer, const char* clip, int choice)
     { dancer.animation.GetState(clip)->SetEnabled(choice % 4 != 0); }},
    {"weight", [](const Dancer& dancer, const char* clip, int choice)
     { dancer.animation.GetState(clip)->SetWeight(0.3F * float(choice % 5)); }},
    {"layer",
     [](const Dancer& dancer, const char* clip, int choice) { dancer.animation.GetState(clip)->SetLayer(choice % 3); }},
    {"speed", [](const Dancer& dancer, const char* clip, int choice)
     { dancer.animation.GetState(clip)->SetSpeed(choice % 6 == 2 ? 0 : 0.5F * float(choice % 6) - 0.97F); }},
    {"time", [](const Dancer& dancer, const char* clip, int choice)
     { dancer.animation.GetState(clip)->SetTime(0.1313F * float(choice % 20)); }},
    {"wrap mode",
     [](const Dancer& dancer, const char* clip, int choice)
     {
         constexpr int32_t kModes[] = {kWrapLoop, kWrapPingPong, kWrapClampForever};
         dancer.animation.GetState(clip)->SetWrapMode(kModes[choice % 3]);
     }},
    {"add", [](const Dancer& dancer, const char* clip, int choice)
     { dancer.animation.GetState(clip)->SetBlendMode(choice % 2 ? kAddState : kBlendStates); }},
};

/// Something that must make no difference, whenever it happens.
struct Disturbance
{
    const char* name;
    void (*apply)(const Dancer& dancer);
};
const Disturbance kDisturbances[] = {
    {"is asked",
     [](const Dancer& dancer)
     {
         for (const auto& state : dancer.animation.GetStates())
             dancer.animation.IsPlaying(state->GetName());
     }},
    {"is sampled", [](const Dancer& dancer) { dancer.animation.Sample(); }},
    {"is disabled and enabled",
     [](const Dancer& dancer)
     {
         dancer.animation.SetEnabled(false);
         dancer.animation.SetEnabled(true);
     }},
    {"gets a clip and loses it",
     [](const Dancer& dancer)
     {
         auto* clip = CreateEngineObject<AnimationClip>();
         clip->SetLegacy(true);
         clip->SetName("sleep");
         dancer.animation.AddClip(*clip, "sleep");
         dancer.animation.Sample();
         dancer.animation.RemoveClip("sleep");
         DestroyObjectImmediate(clip);
     }},
    {"is copied", [](const Dancer& dancer) { DestroyObjectImmediate(CloneObject(dancer.root)); }},
    {"has its limbs in another order", [](const Dancer& dancer) { dancer.parts.back()->SetSiblingIndex(0); }},
    {"hangs elsewhere",
     [](const Dancer& dancer)
     {
         GameObject& nail = GameObjectSystem::MakeGameObject("nail", Vector3f(1, 2, 3));
         dancer.root.GetTransform()->SetParent(nail.GetTransform());
         dancer.animation.Sample();
         dancer.root.GetTransform()->SetParent(nullptr);
         DestroyObjectImmediate(&nail);
     }},
    {"is watched",
     [](const Dancer& dancer)
     {
         dancer.animation.SetCullingType(kAnimateWhenVisible);
         dancer.animation.SetCullingType(kAlwaysAnimate);
     }},
};

struct AnimationStoryTest : testing::Test, AnimationSystem
{
    AnimationStoryTest()
    {
        GetTimeManager().SetCaptureDeltaTime(0.1F);
        Advance({}); // takes no time: the clock begins
        scripting_add_internal_call(
            "Game.ClipListener::Answer",
            +[](ScriptingObjectPtr listener)
            {
                for (const Dancer* dancer : s_Waiting)
                    if (dancer->listener == listener)
                        s_Answer(*dancer);
            });
    }

    /// Some scripts wait for the next event of a clip, and act then.
    template <size_t kCount>
    static void Tell(ToldStory& story, const Change (&changes)[kCount], std::initializer_list<const Dancer*> dancers,
                     bool mayAnswer = true)
    {
        const Change& change = story.Pick(changes);
        const char* clip = kNames[1 + story.Pick(std::size(kNames) - 1)];
        const int choice = story.Pick(1000);
        const bool isAnswer = mayAnswer && story.Pick(4) == 0;
        story.Tell("%s%s %s %d", isAnswer ? "at the next event, " : "", change.name, clip, choice);
        if (isAnswer)
        {
            s_Waiting.assign(dancers.begin(), dancers.end());
            s_Answer = [&change, clip, choice](const Dancer& dancer) { change.apply(dancer, clip, choice); };
        }
        for (const Dancer* dancer : dancers)
        {
            dancer->isAwaited |= isAnswer;
            if (!isAnswer)
                change.apply(*dancer, clip, choice);
        }
    }
    static void Advance(std::initializer_list<const Dancer*> dancers)
    {
        GetTimeManager().Update(0);
        bool poseMayWait = false; // of every other one
        for (const Dancer* dancer : dancers)
            dancer->animation.UpdateAnimation(GetTimeManager().GetCurTime(), std::exchange(poseMayWait, !poseMayWait));
        AnimationManager::Get().WritePoses();
    }

    static inline std::vector<const Dancer*> s_Waiting;
    static inline std::function<void(const Dancer&)> s_Answer;
    CapturedLog log;
};
} // namespace

TEST_F(AnimationStoryTest, WhatChangesNothingIsNotSeen)
{
    TellStories({.count = 300, .length = 15},
                [](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const Clips clips(story);
                    const Dancer calm(clips), disturbed(clips);
                    const bool countEvents = story.Toss();
                    while (story.NextStep())
                    {
                        GetTimeManager().SetCaptureDeltaTime(story.Pick({0.1F, 0.1F, 0.0303F, 0.2707F}));
                        if (story.Toss())
                            Tell(story, kChanges, {&calm, &disturbed}, countEvents);
                        else
                            Tell(story, kSettings, {&calm, &disturbed}, countEvents);
                        if (story.Toss())
                        {
                            const Disturbance& disturbance = story.Pick(kDisturbances);
                            story.Tell("one %s", disturbance.name);
                            disturbance.apply(disturbed);
                        }
                        if (countEvents)
                            for (const Dancer* dancer : {&calm, &disturbed})
                                dancer->animation.Sample(); // which puts the states in order: events come in it, too
                        for (int frames = story.Pick(3); frames >= 0; --frames)
                        {
                            Advance({&calm, &disturbed});
                            const std::string difference = StoryPose(calm).Compare(StoryPose(disturbed));
                            if (!difference.empty())
                                return difference;
                            if (countEvents && calm.heard != disturbed.heard)
                                return "hears other events";
                        }
                    }
                    return "";
                });
}

TEST_F(AnimationStoryTest, GoesOnLikeANewOneInTheSameState)
{
    TellStories({.count = 300, .length = 15},
                [](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const Clips clips(story);
                    const Dancer old(clips);
                    while (story.NextStep())
                    {
                        Tell(story, kSettings, {&old});
                        for (int frames = story.Pick(3); frames >= 0; --frames)
                            Advance({&old});
                    }
                    old.isAwaited = false;
                    const Dancer fresh(clips);
                    for (int i = 0; i < int(std::size(kNames)); ++i)
                    {
                        const AnimationState& from = old.GetState(i);
                        AnimationState& to = fresh.GetState(i);
                        to.SetWrapMode(from.GetWrapMode());
                        to.SetLayer(from.GetLayer());
                        to.SetBlendMode(from.GetBlendMode());
                        to.SetSpeed(from.GetSpeed());
                        to.SetWeight(from.GetWeight());
                        to.SetTime(float(from.GetTime()));
                        to.SetEnabled(from.IsEnabled());
                    }
                    for (int frame = 0; frame < 5; ++frame)
                    {
                        Advance({&old, &fresh});
                        if (old.IsAtAnEnd(clips) || fresh.IsAtAnEnd(clips))
                            return "";
                        const std::string difference = StoryPose(fresh).Compare(StoryPose(old));
                        if (!difference.empty())
                            return "after " + std::to_string(frame) + " frames " + difference;
                    }
                    return "";
                });
}

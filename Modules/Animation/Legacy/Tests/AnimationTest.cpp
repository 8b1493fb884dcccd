#include "GameData/SerializedFile.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/AnimationManager.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace
{
struct AnimationTest : testing::Test, AnimationSystem
{
    static AnimationClip& MakeClip(const char* name)
    {
        auto* clip = CreateEngineObject<AnimationClip>();
        clip->SetLegacy(true);
        clip->SetName(name);
        return *clip;
    }
    static AnimationCurve MakeLine(float from, float to, float length = 1)
    {
        const float slope = (to - from) / length;
        AnimationCurve curve;
        curve.AddKey({0, from, slope});
        curve.AddKey({length, to, slope});
        return curve;
    }
    /// Drives one number of a transform from `from` to `to`, within a second.
    static AnimationClip& MakeClip(const char* name, const char* path, const char* property, float from, float to)
    {
        AnimationClip& clip = MakeClip(name);
        const AnimationCurve curve = MakeLine(from, to);
        clip.SetCurve(path, &Transform::GetClassType(), {}, property, &curve);
        return clip;
    }

    static GameObject& MakeChild(GameObject& parent, const char* name)
    {
        GameObject& child = MakeGameObject(name, Vector3f::kZero);
        child.GetTransform()->SetParent(parent.GetTransform());
        return child;
    }

    void Advance(float time) { puppet.UpdateAnimation(now += time); }

    GameObject& root = MakeGameObject("puppet", Vector3f::kZero);
    Animation& puppet = Add<Animation>(root);
    double now = 0;
};
} // namespace

TEST_F(AnimationTest, MovesTransforms)
{
    GameObject& arm = MakeChild(root, "arm");
    AnimationClip& clip = MakeClip("wave", "arm", "m_LocalPosition.x", 0, 2);
    const AnimationCurve turn = MakeLine(0, 90), growth = MakeLine(1, 3);
    clip.SetCurve("arm", &Transform::GetClassType(), {}, "m_LocalEuler.y", &turn);
    clip.SetCurve("", &Transform::GetClassType(), {}, "m_LocalScale.z", &growth);
    clip.SetCurve("lost", &Transform::GetClassType(), {}, "m_LocalScale.z", &growth);
    puppet.AddClip(clip, "wave");
    puppet.Play("wave", kStopSameLayer);

    Advance(0.5F);
    EXPECT_EQ(arm.GetTransform()->GetLocalPosition(), Vector3f(1, 0, 0));
    EXPECT_NEAR(arm.GetTransform()->GetLocalEulerAngles().y, 45, 0.001F);
    EXPECT_FLOAT_EQ(root.GetTransform()->GetLocalScale().z, 2);
    Advance(0.6F); // behind its end: stops in the last pose
    EXPECT_EQ(arm.GetTransform()->GetLocalPosition(), Vector3f(2, 0, 0));
    EXPECT_FALSE(puppet.IsPlaying());
}

TEST_F(AnimationTest, ClipsGoWithTheLastWhoPlaysThem)
{
    puppet.AddClip(MakeClip("wave", "", "m_LocalPosition.x", 0, 2), "walk"); // under another name: a clip of its own
    AnimationClip& clip = *puppet.GetState("walk")->GetClip();
    const int32_t clipID = clip.GetInstanceID();
    GameObject& friendly = MakeGameObject("friend", Vector3f::kZero);
    Add<Animation>(friendly).AddClip(clip, "walk");
    GameObject* others[] = {CloneObject(root), &friendly};
    DestroyObjectImmediate(&root);
    for (GameObject* other : others)
    {
        auto& animation = *other->GetComponent<Animation>();
        animation.Play("walk", kStopSameLayer);
        animation.UpdateAnimation(0.5);
        EXPECT_EQ(other->GetTransform()->GetLocalPosition().x, 1);
        DestroyObjectImmediate(other);
    }
    EXPECT_FALSE(Object::FindLoaded(clipID));
}

TEST_F(AnimationTest, GoesOnWhenItsClipsAreUnloaded)
{
    for (const char* name : {"wave", "rest"})
    {
        GameData::SerializedFile file;
        file.Add(TakeStored(MakeClip(name, "", "m_LocalPosition.x", 0, 8)));
        folder.Write(name, file.Bytes());
        puppet.AddClip(*GetStoredAsset<AnimationClip>(name), name);
    }
    puppet.SetClip(GetStoredAsset<AnimationClip>("wave"));
    puppet.Play("wave", kStopSameLayer);
    const int32_t restID = GetStoredAsset("rest")->GetInstanceID();
    UnloadAsset(GetStoredAsset("rest"));
    for (const float expected : {1, 2, 3})
    {
        UnloadAsset(GetStoredAsset("wave"));
        Advance(0.125F);
        EXPECT_EQ(root.GetTransform()->GetLocalPosition().x, expected);
    }
    EXPECT_FALSE(Object::FindLoaded(restID)) << "nobody plays it";
    puppet.Play("rest", kStopSameLayer);
    Advance(0.125F);
    EXPECT_TRUE(Object::FindLoaded(restID));
    puppet.Stop();
    UnloadAsset(GetStoredAsset("wave"));
    EXPECT_TRUE(puppet.PlayDefaultAnimation(kStopSameLayer));
}

TEST_F(AnimationTest, ClipsEndInTheirLastPoseHoweverTheyBegan)
{
    puppet.AddClip(MakeClip("open", "", "m_LocalPosition.x", 0, 2), "open");
    const auto play = [&]
    {
        for (int i = 0; i < 5; ++i)
            Advance(0.3F);
        return root.GetTransform()->GetLocalPosition().x;
    };
    puppet.PlayQueued("open", kQueueUntilOthersEnd, kStopSameLayer, 0);
    EXPECT_EQ(play(), 2);
    ASSERT_EQ(puppet.GetStates().size(), 1u);

    AnimationState& state = *puppet.GetStates()[0];
    puppet.Play("open", kStopSameLayer);
    state.SetTime(1);
    state.SetNormalizedSpeed(-1);
    EXPECT_EQ(play(), 0);
}

/// As by a script that divides by 0.
TEST_F(AnimationTest, EndlessSpeedTakesNobodyToNowhere)
{
    puppet.AddClip(MakeClip("walk", "", "m_LocalPosition.x", 0, 2), "walk");
    AnimationState& walk = *puppet.GetState("walk");
    for (const int32_t wrapMode : {kWrapLoop, kWrapPingPong})
        for (const float speed : {INFINITY, -INFINITY, NAN})
        {
            walk.SetWrapMode(wrapMode);
            puppet.Play("walk", kStopSameLayer);
            walk.SetSpeed(speed);
            Advance(0.1F);
            walk.SetSpeed(1);
            Advance(0.1F);
            const float before = root.GetTransform()->GetLocalPosition().x;
            Advance(0.01F);
            EXPECT_NEAR(std::abs(root.GetTransform()->GetLocalPosition().x - before), 0.02F, 0.001F) << speed;
        }
}

/// A door that is opened by a cross-fade must not stay ajar.
TEST_F(AnimationTest, ClipsThatWereFadedInEndWithTheirLastPose)
{
    AnimationClip& clip = MakeClip("open", "", "m_LocalPosition.x", 0, 90);
    for (const float speed : {0.25F, 1.0F, 2.0F})
        for (const float step : {0.1F, 0.07F, 1 / 60.0F})
        {
            GameObject& door = MakeGameObject("door", Vector3f::kZero);
            auto& animation = Add<Animation>(door);
            animation.AddClip(clip, "open");
            animation.GetState("open")->SetSpeed(speed);
            animation.CrossFade("open", 0.3F, kStopSameLayer);
            for (int frame = 1; animation.IsPlaying(); ++frame)
                animation.UpdateAnimation(frame * step);
            EXPECT_NEAR(door.GetTransform()->GetLocalPosition().x, 90, 0.01F) << speed << ", steps of " << step;
        }
}

TEST_F(AnimationTest, FadesTakeTheirTime)
{
    puppet.AddClip(MakeClip("walk", "", "m_LocalPosition.x", 0, 2), "walk");
    puppet.AddClip(MakeClip("run", "", "m_LocalPosition.x", 0, 2), "run");
    AnimationState &walk = *puppet.GetState("walk"), &run = *puppet.GetState("run");
    puppet.SetWrapMode(kWrapLoop);
    puppet.Play("walk", kStopSameLayer);
    puppet.CrossFade("run", 0.4F, kStopSameLayer);
    Advance(0.1F);
    EXPECT_NEAR(walk.GetWeight(), 0.75F, 0.001F);
    EXPECT_NEAR(run.GetWeight(), 0.25F, 0.001F);
    puppet.CrossFade("run", 4, kStopSameLayer); // as scripts do in each frame: the faster fade goes on
    Advance(0.1F);
    EXPECT_NEAR(run.GetWeight(), 0.5F, 0.001F);
    puppet.CrossFade("walk", 0.1F, kStopSameLayer); // back again
    Advance(0.05F);
    EXPECT_NEAR(walk.GetWeight(), 0.75F, 0.001F);
    Advance(0.06F);
    EXPECT_EQ(walk.GetWeight(), 1);
    EXPECT_FALSE(run.IsEnabled());
    EXPECT_EQ(run.GetTime(), 0); // begins anew next time

    run.SetEnabled(true); // weighs nothing: there is no way to fade
    puppet.CrossFade("walk", 0.4F, kStopSameLayer);
    Advance(0.01F);
    EXPECT_FALSE(run.IsEnabled());
}

TEST_F(AnimationTest, WhatAScriptSwitchesOnAfterACrossFadePlays)
{
    puppet.AddClip(MakeClip("walk", "", "m_LocalPosition.x", 0, 2), "walk");
    puppet.AddClip(MakeClip("wave", "", "m_LocalPosition.y", 0, 2), "wave");
    puppet.CrossFade("walk", 0.3F, kStopSameLayer);
    Advance(0.1F);
    AnimationState& wave = *puppet.GetState("wave");
    wave.SetEnabled(true);
    wave.SetWeight(1);
    Advance(0.5F);
    Advance(0.1F);
    EXPECT_NEAR(root.GetTransform()->GetLocalPosition().y, 0.7F, 0.001F); // half of each

    // Stopped while it fades out at its end, it ends again the next time.
    puppet.CrossFade("wave", 0.4F, kStopSameLayer);
    Advance(0.1F);
    puppet.Stop();
    wave.SetEnabled(true);
    wave.SetWeight(1);
    for (int i = 0; i < 20; ++i)
        Advance(0.1F);
    EXPECT_FALSE(puppet.IsPlaying());
}

TEST_F(AnimationTest, OneEndlessWeightOrTimeLeavesTheOthersAlone)
{
    puppet.AddClip(MakeClip("walk", "", "m_LocalPosition.x", 0, 2), "walk");
    puppet.AddClip(MakeClip("wave", "", "m_LocalPosition.x", 5, 5), "wave");
    AnimationState &walk = *puppet.GetState("walk"), &wave = *puppet.GetState("wave");
    walk.SetWrapMode(kWrapLoop);
    wave.SetWrapMode(kWrapLoop);
    for (const float number : {INFINITY, NAN})
    {
        puppet.Play("walk", kStopSameLayer);
        wave.SetEnabled(true);
        wave.SetWeight(number);
        Advance(0.1F);
        puppet.Blend("wave", number, 0.3F);
        Advance(0.1F);
        walk.SetTime(number);
        puppet.CrossFade("walk", 0.1F, kStopSameLayer);
        Advance(0.2F);
        const float before = root.GetTransform()->GetLocalPosition().x;
        Advance(0.01F);
        EXPECT_NEAR(std::abs(root.GetTransform()->GetLocalPosition().x - before), 0.02F, 0.001F) << number;
    }
}

TEST_F(AnimationTest, TheQueueWaitsForWhatRunsBackwards)
{
    puppet.AddClip(MakeClip("open", "", "m_LocalPosition.x", 0, 2), "open");
    puppet.AddClip(MakeClip("lock", "", "m_LocalPosition.x", 5, 5), "lock");
    puppet.Play("open", kStopSameLayer);
    puppet.GetState("open")->SetTime(1);
    puppet.GetState("open")->SetSpeed(-1);
    puppet.PlayQueued("lock", kQueueUntilOthersEnd, kStopSameLayer, 0);
    Advance(0.5F);
    EXPECT_EQ(root.GetTransform()->GetLocalPosition().x, 1);
    Advance(0.6F);
    EXPECT_NEAR(root.GetTransform()->GetLocalPosition().x, 5, 0.001F);
}

TEST_F(AnimationTest, StatesThatLeaveASyncedLayerHaveTheirOwnPace)
{
    for (const char* name : {"walk", "run"})
        puppet.AddClip(MakeClip(name, "", "m_LocalPosition.x", 0, 2), name);
    AnimationState &walk = *puppet.GetState("walk"), &run = *puppet.GetState("run");
    run.SetSpeed(3);
    puppet.SyncLayer(0);
    for (AnimationState* state : {&walk, &run})
    {
        state->SetWeight(1);
        state->SetEnabled(true);
    }
    Advance(0.1F);
    EXPECT_NEAR(walk.GetTime(), 0.2F, 1e-5F);
    walk.SetLayer(1);
    Advance(0.1F);
    EXPECT_NEAR(walk.GetTime(), 0.3F, 1e-5F);
}

namespace
{
/// A state, and how it takes part.
struct Part
{
    const char* name;
    float value;
    int32_t layer;
    float weight;
};
struct Mix
{
    std::vector<Part> parts;
    float expected;
};
} // namespace

TEST_F(AnimationTest, BlendsByLayersAndWeights)
{
    const Mix mixes[] = {
        {{{"a", 1, 0, 0.5F}}, 1},
        {{{"a", 3, 0, 0.5F}, {"b", 6, 0, 0.25F}}, 4},
        {{{"a", 1, 0, 1}, {"b", 5, 2, 1}}, 5},
        {{{"a", 1, 0, 1}, {"b", 6, 2, 0.6F}}, 4},
        {{{"a", 1, 0, 3}, {"b", 5, 0, 1}}, 2},
    };
    for (const Mix& mix : mixes)
    {
        for (const Part& part : mix.parts)
        {
            puppet.AddClip(MakeClip(part.name, "", "m_LocalPosition.y", part.value, part.value), part.name);
            AnimationState& state = *puppet.GetState(part.name);
            state.SetEnabled(true);
            state.SetLayer(part.layer);
            state.SetWeight(part.weight);
        }
        Advance(0.1F);
        EXPECT_FLOAT_EQ(root.GetTransform()->GetLocalPosition().y, mix.expected);
        for (const Part& part : mix.parts)
            puppet.RemoveClip(part.name);
    }

    // A state without a curve for the value does not come between two layers.
    AnimationClip& wink = MakeClip("wink", "", "m_LocalScale.x", 1, 1);
    for (AnimationClip* clip :
         {&MakeClip("wave", "", "m_LocalPosition.y", 8, 8), &wink, &MakeClip("walk", "", "m_LocalPosition.y", 2, 2)})
    {
        puppet.AddClip(*clip, clip->GetName());
        AnimationState& state = *puppet.GetState(clip->GetName());
        state.SetEnabled(true);
        state.SetWeight(1);
        state.SetLayer(clip->GetName() == core::string("wave") ? 2 : 1);
    }
    Advance(0.1F);
    EXPECT_EQ(root.GetTransform()->GetLocalPosition().y, 8);
}

TEST_F(AnimationTest, MovesOnlyThePartsThatScriptsChoose)
{
    GameObject &leg = MakeChild(root, "leg"), &arm = MakeChild(root, "arm"), &hand = MakeChild(arm, "hand");
    AnimationClip& clip = MakeClip("wave", "leg", "m_LocalPosition.x", 0, 2);
    const AnimationCurve curve = MakeLine(0, 2);
    for (const char* path : {"arm", "arm/hand"})
        clip.SetCurve(path, &Transform::GetClassType(), {}, "m_LocalPosition.x", &curve);
    puppet.AddClip(clip, "wave");
    puppet.Play("wave", kStopSameLayer);
    AnimationState& wave = *puppet.GetState("wave");
    const auto getMoved = [&]
    {
        for (GameObject* part : {&leg, &arm, &hand})
            part->GetTransform()->SetLocalPosition(Vector3f::kZero);
        Advance(0.1F);
        std::string moved;
        for (GameObject* part : {&leg, &arm, &hand})
            if (part->GetTransform()->GetLocalPosition().x > 0)
                moved += std::string(part->GetName()) + ' ';
        return moved;
    };
    EXPECT_EQ(getMoved(), "leg arm hand ");
    wave.AddMixingTransform(*arm.GetTransform(), true);
    EXPECT_EQ(getMoved(), "arm hand ");
    wave.AddMixingTransform(*leg.GetTransform(), false);
    EXPECT_EQ(getMoved(), "leg arm hand ");
    wave.RemoveMixingTransform(*arm.GetTransform());
    EXPECT_EQ(getMoved(), "leg ");
    wave.AddMixingTransform(*arm.GetTransform(), false);
    EXPECT_EQ(getMoved(), "leg arm ");
}

TEST_F(AnimationTest, AdditiveStatesComeOnTop)
{
    for (const char* name : {"lean", "walk"})
        puppet.AddClip(MakeClip(name, "", "m_LocalPosition.y", 10, 12), name);
    AnimationState& lean = *puppet.GetState("lean");
    lean.SetBlendMode(kAddState);
    lean.SetEnabled(true);
    lean.SetWeight(0.5F);
    lean.SetWrapMode(kWrapClampForever);
    lean.SetTime(1);

    const Transform& transform = *root.GetTransform();
    root.GetTransform()->SetLocalPosition(Vector3f(0, 3, 0));
    for (int frame = 0; frame < 3; ++frame) // and not more and more
    {
        Advance(0.1F);
        EXPECT_FLOAT_EQ(transform.GetLocalPosition().y, 4);
    }
    root.GetTransform()->SetLocalPosition(Vector3f(0, 5, 0));
    Advance(0.1F);
    EXPECT_FLOAT_EQ(transform.GetLocalPosition().y, 6);
    puppet.GetState("walk")->SetEnabled(true);
    puppet.GetState("walk")->SetWeight(1);
    Advance(0.1F);
    EXPECT_FLOAT_EQ(transform.GetLocalPosition().y, 10 + 2 * puppet.GetState("walk")->GetWrappedTime() + 1);
}

TEST_F(AnimationTest, DrivesPropertiesOfScripts)
{
    const ScriptingObjectPtr dial = AddScript(root, "Game.Dial");
    GameObject& lamp = MakeChild(root, "lamp");
    AnimationClip& clip = MakeClip("turn");
    const auto set = [&](const char* path, const NativeTypeRecord& type, const char* property, float from, float to)
    {
        const AnimationCurve curve = MakeLine(from, to);
        const PPtr<MonoScript> script(root.GetComponent<MonoBehaviour>()->GetScriptHost().GetScriptID());
        clip.SetCurve(path, &type, script, property, &curve);
    };
    const NativeTypeRecord& script = MonoBehaviour::GetClassType();
    set("", script, "angle", 0, 10);
    set("", script, "isLit", 0, 1);
    set("", script, "count", 0, -3);
    set("", script, "secret", 1, 1);
    set("", script, "engine.heat", 5, 7);
    set("lamp", GameObject::GetClassType(), "m_IsActive", 0, 0);
    set("", script, "m_Enabled", 1, 1);
    // The bits of whole numbers go through the curve unchanged, though they are no sensible floats.
    const float gear = std::bit_cast<float>(-1), step = std::bit_cast<float>(300);
    set("", script, "gear", gear, gear);
    set("", script, "step", step, step);

    puppet.AddClip(clip, "turn");
    puppet.Play("turn", kStopSameLayer);
    Advance(0.5F);
    EXPECT_EQ(GetField<float>(dial, "angle"), 5);
    EXPECT_TRUE(GetField<bool>(dial, "isLit"));
    EXPECT_EQ(GetField<int32_t>(dial, "count"), -1);
    EXPECT_EQ(GetField<int32_t>(dial, "gear"), -1);
    EXPECT_EQ(GetField<int32_t>(dial, "step"), 300);
    EXPECT_EQ(GetField<float>(dial, "secret"), 0);
    EXPECT_EQ(GetField<float>(dial, "engine"), 6); // its first field, the heat
    EXPECT_EQ(GetField<int32_t>(dial, "applied"), 1);
    EXPECT_FALSE(lamp.IsSelfActive());
}

namespace
{
/// A state that plays a clip from 1 to 1 + length, told in the simplest way.
struct EventModel
{
    struct Event
    {
        float time;
        int32_t number; ///< in hundreds what the script does then: see Game.ClipListener
    };

    double GetPlace(const Event& event, int lap) const
    {
        const double start = 1 + lap * length;
        const bool isBackwards = wrapMode == kWrapPingPong && lap % 2 != 0;
        return isBackwards ? start + length - (event.time - 1) : start + (event.time - 1);
    }

    /// Passes all events up to the time `target`, in their order. The time ends there, or at an event that has turned
    /// or stopped the state.
    int64_t AdvanceTo(double target)
    {
        std::vector<std::pair<double, int32_t>> passed;
        const int laps = wrapMode == kWrapLoop || wrapMode == kWrapPingPong ? 60 : 0;
        for (int lap = -laps; lap <= laps; ++lap)
            for (const Event& event : events)
                if (const double place = GetPlace(event, lap);
                    std::abs(place - time) > 1e-4 && (place > time) != (place > target))
                    passed.emplace_back(place, event.number);
        std::sort(passed.begin(), passed.end());
        if (target < time)
            std::reverse(passed.begin(), passed.end());

        int64_t heard = 0;
        time = target;
        for (const auto& [place, number] : passed)
        {
            heard = heard * 31 + number + 1;
            if (number < 100)
                continue;
            time = place;
            speed = number < 200 ? -speed : 0;
            break;
        }
        return heard;
    }
    bool IsNearEvent(double place) const
    {
        return std::any_of(events.begin(), events.end(),
                           [&](const Event& event)
                           {
                               const double toEvent = std::abs(std::remainder(place - GetPlace(event, 0), length));
                               const double toOther = std::abs(std::remainder(place - GetPlace(event, 1), length));
                               return std::min(toEvent, toOther) < 1e-3;
                           });
    }

    int32_t wrapMode;
    double length;
    std::vector<Event> events;
    double time;
    float speed;
};
} // namespace

TEST_F(AnimationTest, FiresEachEventOnceWhenItIsPassed)
{
    const ScriptingObjectPtr listener = AddScript(root, "Game.ClipListener");
    std::mt19937 random(7);
    const auto pick = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
    for (int run = 0; run < 1000; ++run)
    {
        EventModel model = {.wrapMode = std::array{kWrapDefault, kWrapOnce, kWrapLoop, kWrapPingPong}[run % 4],
                            .length = pick(0.5F, 3)};
        AnimationClip& clip = MakeClip("noise");
        AnimationCurve curve;
        curve.AddKey({1, 0, 0});
        curve.AddKey({float(1 + model.length), 0, 0});
        clip.SetCurve("", &Transform::GetClassType(), {}, "m_LocalScale.x", &curve);
        std::vector<float> times;
        for (uint32_t i = 0; i < 1 + random() % 4; ++i)
            times.push_back(pick(1.01F, float(1 + model.length) - 0.01F));
        std::sort(times.begin(), times.end());
        for (const float time : times)
        {
            const int32_t reaction = random() % 5 == 0 ? 1 + random() % 2 : 0;
            model.events.push_back({time, reaction * 100 + int32_t(model.events.size())});
            AnimationEvent event;
            event.time = time;
            event.functionName = "OnStep";
            event.intParameter = model.events.back().number;
            clip.AddEvent(event);
        }
        puppet.AddClip(clip, "noise");
        AnimationState& state = *puppet.GetState("noise");
        state.SetWrapMode(model.wrapMode);
        state.SetSpeed(0);
        state.SetEnabled(true);
        Advance(0); // takes up the time
        state.SetWeight(1);
        model.speed = pick(0.5F, 1.5F) * (random() % 2 ? 1 : -1);
        state.SetSpeed(model.speed);
        state.SetTime(pick(1.01F, float(model.length) + 0.99F));
        model.time = state.GetTime();

        for (int frame = 0; frame < 12 && state.IsEnabled(); ++frame)
        {
            if (model.speed == 0)
                state.SetSpeed(model.speed = pick(0.5F, 1) * (random() % 2 ? 1 : -1));
            const float step = pick(0.01F, 0.45F * float(model.length));
            if (model.IsNearEvent(model.time + step * model.speed))
                continue; // either would be right
            GetField<int64_t>(listener, "heard") = 0;
            const int64_t expected = model.AdvanceTo(model.time + step * model.speed);
            Advance(step);
            ASSERT_EQ(GetField<int64_t>(listener, "heard"), expected) << "run " << run << ", frame " << frame;
            if (!state.IsEnabled())
                break;
            ASSERT_NEAR(state.GetTime(), model.time, 0.001) << "run " << run << ", frame " << frame;
            model.time = state.GetTime();
        }
        puppet.RemoveClip("noise");
        DestroyObjectImmediate(&clip);
    }
}

TEST_F(AnimationTest, SurvivesWhatScriptsDoToIt)
{
    // Each of these scripts is called by the clip while it plays.
    GameObject& arm = MakeChild(root, "arm");
    const ScriptingObjectPtr saboteur = AddScript(root, "Game.Saboteur");
    for (int32_t deed = 0; deed < 8; ++deed)
    {
        AnimationClip& clip = MakeClip("wave", "arm", "m_LocalPosition.x", 0, 2);
        const AnimationCurve lit = MakeLine(0, 1);
        clip.SetCurve("arm", &GameObject::GetClassType(), {}, "m_IsActive", &lit);
        for (const float time : {0.1F, 0.2F})
        {
            AnimationEvent event;
            event.time = time;
            event.functionName = "Do";
            event.intParameter = deed;
            clip.AddEvent(event);
        }
        puppet.AddClip(clip, "wave");
        puppet.Play("wave", kStopSameLayer);
        puppet.PlayQueued("wave", kQueueUntilOthersEnd, kStopSameLayer, 0.1F);
        for (int frame = 0; frame < 12; ++frame)
            Advance(0.15F);
        root.SetActive(true);
        puppet.RemoveClip("wave");
        EXPECT_EQ(puppet.GetStates().size(), 0u) << deed;
    }
    EXPECT_GE(GetField<int32_t>(saboteur, "count"), 8);
    EXPECT_NE(arm.GetTransform()->GetLocalPosition().x, 0);
}

TEST_F(AnimationTest, WhatIsPlayedBeforeItIsShownBeginsThen)
{
    GetTimeManager().SetCaptureDeltaTime(0.25F);
    puppet.AddClip(MakeClip("open", "", "m_LocalPosition.x", 0, 4), "open");
    puppet.SetClip(puppet.GetState("open")->GetClip());
    for (const bool isAutomatic : {false, true})
    {
        root.SetActive(false);
        puppet.SetPlayAutomatically(isAutomatic);
        puppet.Play("open", kStopSameLayer);
        for (int frame = 0; frame < 20; ++frame)
            GetTimeManager().Update(0);
        root.SetActive(true);
        GetTimeManager().Update(0);
        puppet.UpdateAnimation(GetTimeManager().GetCurTime());
        EXPECT_EQ(root.GetTransform()->GetLocalPosition().x, 1) << isAutomatic;
    }
}

TEST_F(AnimationTest, ScriptsSeeWhatMovedBefore)
{
    GameObject& seat = MakeChild(root, "seat");
    Animation& rider = Add<Animation>(seat);
    const ScriptingObjectPtr witness = AddScript(seat, "Game.Saboteur");
    AnimationClip &ride = MakeClip("ride", "", "m_LocalPosition.x", 0, 2),
                  &wave = MakeClip("wave", "", "m_LocalPosition.y", 0, 1);
    AnimationEvent event;
    event.time = 0.1F;
    event.functionName = "Do";
    event.intParameter = 8;
    wave.AddEvent(event);
    puppet.AddClip(ride, "ride");
    puppet.Play("ride", kStopSameLayer);
    rider.AddClip(wave, "wave");
    rider.Play("wave", kStopSameLayer);

    now += 0.5;
    for (Animation* animation : {&puppet, &rider})
        animation->UpdateAnimation(now, true);
    EXPECT_EQ(GetField<float>(witness, "seen"), 1);
    EXPECT_EQ(seat.GetTransform()->GetLocalPosition().y, 0); // waits, as nobody needs it yet
    AnimationManager::Get().WritePoses();
    EXPECT_EQ(seat.GetTransform()->GetLocalPosition().y, 0.5F);
}

/// The next face has its shapes in another order, and others.
TEST_F(AnimationTest, FacesSmileOnWhenTheyAreExchanged)
{
    const auto makeFace = [](std::initializer_list<const char*> shapes)
    {
        auto* face = CreateEngineObject<Mesh>();
        face->SetVertices(&Vector3f::kZero, 1);
        ScriptingExceptionPtr exception = nullptr;
        for (const char* shape : shapes)
            face->AddBlendShapeFrame(shape, 100, {&Vector3f::kOne, 1}, {}, {}, &exception);
        return PPtr<Mesh>(face);
    };
    AnimationClip& clip = MakeClip("smile");
    const AnimationCurve curve = MakeLine(0, 100);
    clip.SetCurve("", &SkinnedMeshRenderer::GetClassType(), {}, "blendShape.Smile", &curve);
    puppet.AddClip(clip, "smile");
    puppet.Play("smile", kStopSameLayer);
    auto& renderer = Add<SkinnedMeshRenderer>(root);
    const auto getWeights = [&]
    {
        Advance(0.25F);
        return std::array{renderer.GetBlendShapeWeight(0), renderer.GetBlendShapeWeight(1)};
    };
    EXPECT_EQ(getWeights(), (std::array{0.0F, 0.0F})); // there is no face yet
    renderer.SetMesh(makeFace({"Blink", "Smile"}));
    EXPECT_EQ(getWeights(), (std::array{0.0F, 50.0F}));
    renderer.SetMesh(makeFace({"Smile", "Frown"}));
    renderer.SetBlendShapeWeight(1, 0);
    EXPECT_EQ(getWeights(), (std::array{75.0F, 0.0F}));
    renderer.SetMesh(makeFace({"Frown"}));
    renderer.SetBlendShapeWeight(0, 0);
    EXPECT_EQ(getWeights(), (std::array{0.0F, 0.0F}));
}

TEST_F(AnimationTest, TargetsMayGoAtAnyTime)
{
    std::vector<GameObject*> limbs;
    AnimationClip& clip = MakeClip("wave");
    const AnimationCurve curve = MakeLine(0, 1);
    for (const char* name : {"arm", "leg", "head", "tail"})
    {
        limbs.push_back(&MakeChild(root, name));
        AddScript(*limbs.back(), "Game.Dial");
        clip.SetCurve(name, &Transform::GetClassType(), {}, "m_LocalPosition.x", &curve);
        clip.SetCurve(name, &MonoBehaviour::GetClassType(),
                      PPtr<MonoScript>(limbs[0]->GetComponent<MonoBehaviour>()->GetScriptHost().GetScriptID()), "angle",
                      &curve);
    }
    puppet.AddClip(clip, "wave");
    puppet.Play("wave", kStopSameLayer);
    Advance(0.1F);
    DestroyObjectImmediate(limbs[0]->GetComponent<MonoBehaviour>());
    AddComponentByName(root, "RectTransform"); // in place of its transform
    Advance(0.1F);
    DestroyObjectImmediate(limbs[1]);
    DestroyObjectImmediate(limbs[2]);
    Advance(0.1F);
    EXPECT_FLOAT_EQ(limbs[3]->GetTransform()->GetLocalPosition().x, 0.3F);
    DestroyObjectImmediate(&clip);
    Advance(0.1F);
    EXPECT_FLOAT_EQ(limbs[3]->GetTransform()->GetLocalPosition().x, 0.3F);
}

TEST_F(AnimationTest, CompressedTurnsAreAllThereOrLeftOut)
{
    GameData::StoredObject stored = TakeStored(MakeClip("turn"));
    stored["m_Compressed"] = true;
    AnimationClip& clip = MakeClip("turn");
    ReadStored(clip, stored);
    AnimationCurveQuat curve;
    curve.AddKeyWithTangents(0, Quaternionf::kIdentity);
    curve.AddKeyWithTangents(1, Quaternionf(0, 1, 0, 0));
    clip.AddRotationCurve(curve, "");
    stored = TakeStored(clip);
    for (const char* const damaged : {"", "m_Times", "m_Slopes"})
    {
        GameData::StoredObject copy = stored;
        if (*damaged)
            copy["m_CompressedRotationCurves"][0][damaged]["m_BitSize"] = 32;
        ReadStored(clip, copy);
        EXPECT_EQ(clip.GetRotationCurves()[0].curve.GetKeyCount(), *damaged ? 0 : 2) << damaged;
    }
}

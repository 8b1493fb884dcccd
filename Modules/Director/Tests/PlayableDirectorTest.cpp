#include "Modules/Director/PlayableDirector.h"

#include "GameData/SceneComponents.h"
#include "Modules/Audio/AudioManager.h"
#include "Runtime/Director/Tests/DirectorSystem.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Mono/Scripting.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/ToldStory.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{
struct PlayableDirectorTest : testing::Test, DirectorSystem
{
    PlayableDirectorTest()
    {
        scripting_add_internal_call(
            "Game.PlayableTracer::Call", +[] {});
        TakeEvents();
    }

    /// Makes a director whose asset lasts for 5 seconds.
    static PlayableDirector& MakeDirector()
    {
        return static_cast<PlayableDirector&>(
            *GetCachedPtrFromScriptingWrapper(RunScript("Game.PlayableCalls", "MakeDirector")));
    }
    static std::string TakeEvents()
    {
        const ScriptingObjectPtr events = RunScript("Game.PlayableCalls", "TakeEvents");
        return ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(events)).c_str();
    }
    static void RunFrames(int count)
    {
        for (int i = 0; i < count; ++i)
        {
            RunFrame();
            GetLateBehaviourManager().Update();
        }
    }

    ScriptingExceptionPtr exception = nullptr;
};
} // namespace

TEST_F(PlayableDirectorTest, PlaysToTheEnd)
{
    PlayableDirector& director = MakeDirector();
    director.SetInitialTime(4.55);
    director.Play(&exception);
    director.Play(&exception);
    EXPECT_EQ(TakeEvents(), "played ");
    RunFrames(3);
    EXPECT_NEAR(director.GetTime(), 4.75, 0.001); // the first frame shows the time that was set
    director.Pause();
    RunFrames(3);
    EXPECT_FALSE(director.IsPlaying());
    director.Resume();
    EXPECT_EQ(TakeEvents(), "paused played ");
    RunFrames(2);
    EXPECT_NEAR(director.GetTime(), 4.95, 0.001);
    RunFrames(1);
    EXPECT_EQ(TakeEvents(), "stopped ");
    EXPECT_EQ(director.GetTime(), 4.55);
    EXPECT_FALSE(director.GetGraphHandle().IsValid());

    director.SetWrapMode(kTimeWrapHold);
    director.Play(&exception);
    RunFrames(20);
    EXPECT_TRUE(director.IsPlaying());
    EXPECT_EQ(director.GetTime(), 5);
}

TEST_F(PlayableDirectorTest, GoesOnWhereItWasSwitchedOff)
{
    PlayableDirector& director = MakeDirector();
    director.Play(&exception);
    RunFrames(3);
    director.SetEnabled(false);
    EXPECT_TRUE(director.GetGraphHandle().IsValid());
    RunFrames(3);
    director.SetEnabled(true);
    RunFrames(1);
    EXPECT_NEAR(director.GetTime(), 0.3, 0.001);
    EXPECT_EQ(TakeEvents(), "played played ");
    director.GetGameObject().SetActive(false);
    EXPECT_FALSE(director.GetGraphHandle().IsValid());
    RunFrames(3);
    director.GetGameObject().SetActive(true);
    RunFrames(1);
    EXPECT_NEAR(director.GetTime(), 0.3, 0.001);
    EXPECT_EQ(TakeEvents(), "played ");
    director.RebuildGraph(&exception);
    EXPECT_TRUE(director.IsPlaying());
    EXPECT_EQ(TakeEvents(), "");
}

TEST_F(PlayableDirectorTest, PlaysOnAwakeAsWasSaidBefore)
{
    for (const bool plays : {false, true})
    {
        PlayableDirector& director = MakeDirector();
        director.GetGameObject().SetActive(false);
        director.SetPlayOnAwake(!plays);
        director.AwakeFromLoad(kAwakeFromFile);
        director.SetPlayOnAwake(plays);
        director.GetGameObject().SetActive(true);
        EXPECT_EQ(director.IsPlaying(), plays);
        director.Stop();
        director.SetEnabled(false);
        director.Evaluate(&exception); // shows how it begins
        director.SetPlayOnAwake(!plays);
        director.SetEnabled(true);
        EXPECT_EQ(director.IsPlaying(), !plays);
    }
}

namespace
{
struct Deed
{
    const char* name;
    void (*apply)(PlayableDirector& director, ScriptingExceptionPtr* exception, int choice);
};
const Deed kChanges[] = {
    {"wait", [](PlayableDirector&, ScriptingExceptionPtr*, int) {}},
    {"play", [](PlayableDirector& director, ScriptingExceptionPtr* exception, int) { director.Play(exception); }},
    {"pause", [](PlayableDirector& director, ScriptingExceptionPtr*, int) { director.Pause(); }},
    {"resume", [](PlayableDirector& director, ScriptingExceptionPtr*, int) { director.Resume(); }},
    {"stop", [](PlayableDirector& director, ScriptingExceptionPtr*, int) { director.Stop(); }},
    {"time",
     [](PlayableDirector& director, ScriptingExceptionPtr*, int choice) { director.SetTime(0.27 * (choice % 20)); }},
    {"initial time", [](PlayableDirector& director, ScriptingExceptionPtr*, int choice)
     { director.SetInitialTime(0.27 * (choice % 20)); }},
    {"wrap mode", [](PlayableDirector& director, ScriptingExceptionPtr*, int choice)
     { director.SetWrapMode(TimeWrapMode(choice % 3)); }},
    {"enable",
     [](PlayableDirector& director, ScriptingExceptionPtr*, int choice) { director.SetEnabled(choice % 3 != 0); }},
    {"activate", [](PlayableDirector& director, ScriptingExceptionPtr*, int choice)
     { director.GetGameObject().SetActive(choice % 3 != 0); }},
};
/// Deeds that must make no difference.
const Deed kDisturbances[] = {
    {"is disabled and enabled",
     [](PlayableDirector& director, ScriptingExceptionPtr*, int)
     {
         if (!director.GetEnabled())
             return;
         director.SetEnabled(false);
         director.SetEnabled(true);
     }},
    {"gets its bindings anew", [](PlayableDirector& director, ScriptingExceptionPtr* exception, int)
     { director.RebindPlayableGraphOutputs(exception); }},
};
} // namespace

TEST_F(PlayableDirectorTest, WhatChangesNothingIsNotSeen)
{
    TellStories({.count = 200, .length = 20},
                [&](ToldStory& story) -> std::string
                {
                    PlayableDirector &calm = MakeDirector(), &disturbed = MakeDirector();
                    for (PlayableDirector* director : {&calm, &disturbed})
                    {
                        director->SetPlayOnAwake(false); // else a stopped one plays when it is enabled
                        director->Stop();
                    }
                    std::string difference;
                    while (story.NextStep() && difference.empty())
                    {
                        const Deed& change = story.Pick(kChanges);
                        const int choice = story.Pick(1000);
                        story.Tell("%s %d", change.name, choice);
                        change.apply(calm, &exception, choice);
                        change.apply(disturbed, &exception, choice);
                        if (story.Toss())
                        {
                            const Deed& disturbance = story.Pick(kDisturbances);
                            story.Tell("one %s", disturbance.name);
                            disturbance.apply(disturbed, &exception, 0);
                        }
                        RunFrames(1 + story.Pick(4));
                        if (std::abs(calm.GetTime() - disturbed.GetTime()) > 1e-4)
                            difference = "is at " + std::to_string(disturbed.GetTime()) + ", not at " +
                                         std::to_string(calm.GetTime());
                        else if (calm.IsPlaying() != disturbed.IsPlaying())
                            difference = disturbed.IsPlaying() ? "plays" : "doesn't play";
                    }
                    DestroyObjectImmediate(&calm.GetGameObject());
                    DestroyObjectImmediate(&disturbed.GetGameObject());
                    return difference;
                });
}

TEST_F(PlayableDirectorTest, EvaluatesWithoutPlaying)
{
    PlayableDirector& director = MakeDirector();
    director.SetTimeUpdateMode(kManual);
    director.SetTime(2);
    director.Evaluate(&exception);
    ASSERT_TRUE(director.GetGraphHandle().IsValid());
    EXPECT_EQ(director.GetGraphHandle().Get()->GetRootPlayableCount(), 1);
    EXPECT_EQ(director.GetGraphHandle().Get()->GetOutputCount(), 1); // made for an asset without any
    EXPECT_EQ(director.GetTime(), 2);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(PlayableDirectorTest, AnswersScripts)
{
    SetManagerPtrInContext(kAudioManager, MakeObject<AudioManager>()); // which is silent
    RunScript("Game.PlayableCalls", "CheckDirector");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(PlayableDirectorTest, IsStoredAsGamesExpectIt)
{
    GameData::StoredObject stored = GameData::AsBehaviour(GameData::PlayableDirector());
    PlayableDirector& director = *MakeObject<PlayableDirector>();
    EXPECT_EQ(DescribeLayout(director), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(director), StoredBytes(stored));

    GameObject &track = MakeGameObject("track", {}), &hero = MakeGameObject("hero", {});
    GameData::Field& binding = stored["m_SceneBindings"].Append();
    binding["key"] = GameData::ObjectRef{track.GetInstanceID()};
    binding["value"] = GameData::ObjectRef{hero.GetInstanceID()};
    for (const int name : {3, -5, 12})
    {
        GameData::Field& reference = stored["m_ExposedReferences"]["m_References"].Append();
        reference["first"] = std::to_string(name);
        reference["second"] = GameData::ObjectRef{name == 3 ? hero.GetInstanceID() : 0};
    }
    ReadStored(director, stored);
    EXPECT_EQ(director.GetGenericBinding(&track), &hero);
    bool isKnown = false;
    EXPECT_EQ(director.GetExposedReferences().Get({3}, isKnown), &hero);
    director.GetExposedReferences().Get({-5}, isKnown);
    EXPECT_TRUE(isKnown);

    stored = GameData::AsBehaviour(GameData::PlayableDirector());
    stored.version = 1;
    stored["m_WrapMode"].name = "m_ExtrapolationMode";
    stored["m_ExtrapolationMode"] = 1;
    stored["m_SceneBindings"] = GameData::Vector(
        "m_SceneReferences", std::vector<int>{0, 1},
        [&](int index)
        {
            return GameData::Struct(
                "data", "DirectorSceneReferences",
                {GameData::Reference("asset", "Object", {(index ? track : hero).GetInstanceID()}),
                 GameData::References("sceneReferences", "GameObject",
                                      std::vector<GameData::ObjectRef>(index, {hero.GetInstanceID()}))});
        });
    PlayableDirector& old = *MakeObject<PlayableDirector>();
    ReadStoredWithTypeTree(old, stored);
    EXPECT_EQ(old.GetWrapMode(), kTimeWrapLoop);
    EXPECT_EQ(old.GetGenericBinding(&track), &hero);
    EXPECT_FALSE(old.HasGenericBinding(&hero));
}

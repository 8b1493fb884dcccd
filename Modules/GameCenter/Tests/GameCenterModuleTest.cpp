/*
 * Runs the Game Center module against a fake GameKit and compares, line by line, what the script
 * class Game.GameCenter has heard. A test sets the fake's data, runs script methods, lets the fake
 * answer through kit.Answer and then calls Hear. Direct calls are heard at once, while queued ones
 * take a frame each, so the number of frames and the order of the lines matter in the expected
 * texts.
 */
#include "Runtime/Input/InputManager.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Tests/Support/FakeGameKit.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct GameCenterModuleTest : testing::Test, ScriptingSystem
{
    // The ScriptingSystem base is built before this body runs and torn down after the destructor's
    // body, so modules start and stop while it exists.
    GameCenterModuleTest()
    {
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
    }
    ~GameCenterModuleTest() { ModuleCallbacks::Get().cleanup.Invoke(); }

    static void Run(const char* method) { RunScript("Game.GameCenter", method); }

    /// Returns what scripts have heard since the last call, at the end of so many frames.
    static core::string Hear(int frames = 0)
    {
        // Calls the module's step straight from the table instead of running a whole frame. With 0
        // frames, queued calls stay out of the result.
        for (; frames > 0; --frames)
            g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_ExecuteGameCenterCallbacks)]();
        return ScriptingStringToCppString(
            reinterpret_cast<ScriptingStringPtr>(RunScript("Game.GameCenter", "TakeWhatWasHeard")));
    }
};

TEST_F(GameCenterModuleTest, ScriptsLearnThatThereIsNone)
{
    for (const char* method : {"Authenticate", "AskWhoPlays", "LoadPlayers", "LoadAchievements", "ReportProgress",
                               "AskForScores", "LoadLeaderboard", "DisposeLeaderboard"})
        Run(method);
    EXPECT_EQ(Hear(), "AuthenticateCallbackWrapper 0 GameCenter is not supported\nplayer 0  \nloading 0\n");
    // Three frames for one expected line also show that none of the other methods queued an
    // answer.
    EXPECT_EQ(Hear(3), "TriggerUsersCallbackWrapper nobody\n") << "who asks for nobody gets nobody";
}

TEST_F(GameCenterModuleTest, PlayersSignInAndSeeEachOther)
{
    FakeGameKit kit;
    kit.localPlayer = {"Ada", "t0", "g0", "p0"};
    SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
    SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
    Run("Authenticate");
    const Host::GameDialog dialog;
    kit.onAuthenticate(&dialog, "");
    // Two dialogs have now been shown and one reported closed, so the application must still be
    // without focus. The next call, without a dialog, closes the second.
    kit.onAuthenticate(&dialog, ""); // the player has come back to it
    EXPECT_EQ(kit.shownDialog->kind, Host::GameDialog::kSignIn);
    EXPECT_FALSE(IsApplicationFocused());
    kit.onAuthenticate(nullptr, "no network");
    EXPECT_TRUE(IsApplicationFocused());
    EXPECT_EQ(Hear(1), "AuthenticateCallbackWrapper 0 no network\n");
    kit.isAuthenticated = true;
    kit.onAuthenticate(nullptr, "");
    kit.Answer();
    Run("Authenticate");
    Run("AskWhoPlays");
    // The first line comes from the second Authenticate, answered directly because the player is
    // signed in by then. The last one answers the sign-in itself and waited in the queue for this
    // frame.
    EXPECT_EQ(Hear(1), "AuthenticateCallbackWrapper 1 null\nplayer 1 Ada p0\nAuthenticateCallbackWrapper 1 null\n");

    kit.friends = {{"Ben", "t1", "g1", "p1"}, {"Cleo", "t2", "", ""}};
    // Ben is a friend too and gets flag 1 as a user; Dora is not and gets 0.
    kit.players = {{"Ben", "t1", "g1", "p1"}, {"Dora", "t9", "g9", "p9"}, {"Emil", "t5", "g5", "p5"}};
    Run("LoadPlayers");
    kit.Answer();
    EXPECT_EQ(Hear(), "ClearFriends 2\n"
                      "SetFriends 0 Ben t1 g1 1\n"
                      "SetFriends 1 Cleo t2 null 1\n"
                      "SetFriendImage 0\n"
                      "SetFriendImage 1\n"
                      "ClearUsers 2\n"
                      "SetUser 0 Ben t1 g1 1\n"
                      "SetUser 1 Dora t9 g9 0\n"
                      "SetUserImage 0\n"
                      "SetUserImage 1\n");
    // The request for nobody was queued during Run, the other two callbacks only after their
    // photos had come.
    EXPECT_EQ(Hear(1), "TriggerUsersCallbackWrapper nobody\n") << "one a frame, the oldest first";
    EXPECT_EQ(Hear(2), "TriggerFriendsCallbackWrapper friends 1\nTriggerUsersCallbackWrapper users\n");
}

TEST_F(GameCenterModuleTest, AchievementsAreReportedWhenThePlayerGetsFurther)
{
    FakeGameKit kit;
    kit.descriptions = {{"climber", "Climber", "You were up.", "Go up.", false, 10}};
    kit.achievements = {{.identifier = "climber", .percentComplete = 50, .lastReported = 1700000000}};
    Run("LoadAchievements");
    kit.Answer();
    // The direct calls are heard first, then the two queued callbacks, one for each frame.
    EXPECT_EQ(Hear(2), "ClearAchievementDescriptions 1\n"
                       "SetAchievementDescription 0 climber Climber You were up. Go up. 0 10\n"
                       "SetAchievementDescriptionImage 0\n"
                       "AchievementCallbackWrapper achievements 1\n"
                       "  climber 50 0 0 1700000000\n"
                       "TriggerAchievementDescriptionCallback descriptions\n");

    Run("ReportProgress");
    // climber is known at 50, so a report of 50 is dropped and 60 goes out; diver is new.
    EXPECT_EQ(kit.reports, "climber 60\ndiver 10\n");
    kit.Answer();
    // The refusal was queued at once, ahead of the two that had to wait for GameKit.
    EXPECT_EQ(Hear(3), "ProgressCallbackWrapper no further 0\n"
                       "ProgressCallbackWrapper further 1\n"
                       "ProgressCallbackWrapper new 1\n");

    Run("ResetAchievements");
    kit.Answer();
    EXPECT_EQ(Hear(1), "TriggerResetAchievementCallback 1\n");
    for (const char* error : {"no connection", ""}) // what has failed is reported again
    {
        SCOPED_TRACE(error);
        kit.reports.clear();
        kit.error = error;
        Run("ReportProgress");
        // Nothing is known after the reset, so 50 goes out as well, and 60 is further than the 50
        // just recorded. The failed answers erase the entries, so the second round sends the same
        // three.
        EXPECT_EQ(kit.reports, "climber 50\nclimber 60\ndiver 10\n");
        kit.Answer();
        // Takes the three answers out of the queue, so they don't spill into the next round.
        Hear(3);
    }
}

TEST_F(GameCenterModuleTest, ScoresAreReportedAndListed)
{
    FakeGameKit kit;
    kit.players = {{"Ben", "t1", "g1", "p1"}};
    // The value needs more than 32 bits, so it comes back whole only if both halves are right.
    kit.scores = {.scores = {{"height", 5000000000, "5 km", 1700000000, kit.players[0], 1}},
                  .maximumRange = 7,
                  .title = "Height"};
    Run("AskForScores");
    EXPECT_EQ(kit.reports, "height 5000000000\n");
    EXPECT_EQ(kit.scoreRequest.count, 1);
    kit.Answer();
    // Top scores are told directly, the answer to the report through the queue.
    EXPECT_EQ(Hear(1), "ScoreLoaderCallbackWrapper 1\n"
                       "  1 t1 5000000000 5 km 1700000000 height\n"
                       "ScoreCallbackWrapper reported 1\n");

    Run("LoadLeaderboard");
    // Deletes the script's handle while the answer still has its share of the flag. The
    // leaderboard and the callback must then outlive the collection.
    Run("DisposeLeaderboard"); // its scores still come
    scripting_gc_collect(0);
    kit.Answer();
    EXPECT_EQ(kit.scoreRequest.players->size(), 1u);
    EXPECT_EQ(kit.scoreRequest.firstRank, 3);
    // SetLocalScore is missing because the fake was given no score of the local player.
    EXPECT_EQ(Hear(1), "loading 0\n"
                       "SetScores 1\n"
                       "  1 t1 5000000000 5 km 1700000000 height\n"
                       "SetMaxRange 7\n"
                       "SetTitle Height\n"
                       "LeaderboardCallbackWrapper leaderboard 1\n");

    kit.error = "no network";
    Run("AskForScores");
    kit.Answer();
    EXPECT_EQ(Hear(1), "ScoreLoaderCallbackWrapper 0\nScoreCallbackWrapper reported 0\n");
}

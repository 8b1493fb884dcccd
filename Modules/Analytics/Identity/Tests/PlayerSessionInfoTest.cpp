/*
 * Checks when sessions begin, pause and end, and how the player's ID outlasts deleted preferences
 * and is taken over from an older file. The tests don't call the session's setters: they invoke
 * the global callbacks that Attach made it listen to, as the engine would. The clock stands still
 * and moves only through Wait, so elapsed times are exact. Each notification becomes a line in
 * heard, and the whole record is compared at the end.
 */
#include "Modules/Analytics/Identity/PlayerSessionInfo.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/ApplicationPaths.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>

namespace
{
struct PlayerSessionInfoTest : testing::Test, ObjectSystem, TemporaryFileSystem
{
    PlayerSessionInfoTest()
    {
        // Removes the stored count, so that the first session of the test is also the first run.
        PlayerPrefs::DeleteAll();
        Wait(1000);
        GlobalCallbacks::Get().playerSessionStateChanged.Register(&Write, this);
        session.Attach();
    }
    ~PlayerSessionInfoTest() override
    {
        // The callback holds a pointer to this fixture and the clock is shared by the process, so
        // both must be put back before the next test.
        GlobalCallbacks::Get().playerSessionStateChanged.Unregister(&Write, this);
        AnalyticsClock::Continue();
    }

    static void Write(void* self, uint32_t state, uint64_t id, uint64_t elapsed, uint64_t count, uint32_t reason)
    {
        auto& test = *static_cast<PlayerSessionInfoTest*>(self);
        // The session must have its new ID before it tells the listeners, or this fails for each
        // new session.
        EXPECT_EQ(id, test.session.GetSessionId());
        test.heard += std::to_string(state) + " after " + std::to_string(elapsed) + " in " + std::to_string(count) +
                      " since " + std::to_string(reason) + "\n";
    }
    // Adds to the total and stops the clock there, in seconds: 1000 from the constructor and 500
    // more make 1.5.
    void Wait(uint64_t milliseconds)
    {
        time += milliseconds;
        AnalyticsClock::Stop(0, double(time) / 1000);
    }
    static void SetPause(bool isPaused) { GlobalCallbacks::Get().pauseChanged.Invoke(isPaused); }
    static void LoadScene(LoadSceneMode mode)
    {
        AwakeFromLoadQueue queue;
        GlobalCallbacks::Get().sceneAwake.Invoke(1, queue, mode, 0);
    }

    uint64_t time = 0;
    PlayerSessionInfo session;
    std::string heard;
};
} // namespace

TEST_F(PlayerSessionInfoTest, FollowsThePlayer)
{
    // Neither a pause nor an ordinary scene begins a session. That takes the first scene.
    SetPause(true);
    SetPause(false);
    LoadScene(kLoadSceneSingle);
    EXPECT_EQ(heard, "") << "nobody plays yet";
    LoadScene(kLoadSceneFirst);
    const uint64_t first = session.GetSessionId();
    EXPECT_TRUE(session.IsFirstRun());

    Wait(500);
    EXPECT_EQ(session.GetSessionElapsedTime(), 500U);
    SetPause(true);
    // Exactly half an hour is still the same session. The pause further down is one millisecond
    // longer and leads to a new one.
    Wait(1800000);
    SetPause(false);
    EXPECT_EQ(session.GetSessionId(), first);
    Wait(20);
    SetPause(true);
    Wait(1800001);
    SetPause(false);
    EXPECT_NE(session.GetSessionId(), first);
    EXPECT_EQ(session.GetPreviousSessionId(), first);
    EXPECT_FALSE(session.IsFirstRun());

    Wait(7);
    SetPause(true);
    // These 100 ms fall into a pause, so the session still ends with 7.
    Wait(100);
    GlobalCallbacks::Get().playerCleanup.Invoke();
    GlobalCallbacks::Get().playerCleanup.Invoke();
    // Pauses don't count: 500 before the first and 20 after it make 520. The return after the long
    // pause is told as state 3, not 1, and only the elapsed 0 and the count 2 show the new
    // session. Both cleanups reach this listener, though the second changes nothing.
    EXPECT_EQ(heard, "1 after 0 in 1 since 5\n"
                     "2 after 500 in 1 since 0\n"
                     "3 after 500 in 1 since 1\n"
                     "2 after 520 in 1 since 0\n"
                     "3 after 0 in 2 since 1\n"
                     "2 after 7 in 2 since 0\n"
                     "0 after 7 in 2 since 2\n"
                     "0 after 7 in 2 since 2\n");
}

TEST_F(PlayerSessionInfoTest, KnowsThePlayerAgain)
{
    const core::string player = GetCloudUserId();
    EXPECT_EQ(player.size(), 32U);
    LoadScene(kLoadSceneFirst);
    // The session is told before the deletion (false) and after it (true), so that it can put back
    // what must survive.
    GlobalCallbacks::Get().playerPrefsDeleted.Invoke(false);
    PlayerPrefs::DeleteAll();
    GlobalCallbacks::Get().playerPrefsDeleted.Invoke(true);
    EXPECT_EQ(GetCloudUserId(), player);
    LoadScene(kLoadSceneFirst);
    SetPause(true);
    LoadScene(kLoadSceneRestart);
    // The three scene loads of this test, with the pause before the last, must add up to two
    // sessions.
    EXPECT_EQ(session.GetSessionCount(), 2U);
}

TEST_F(PlayerSessionInfoTest, TakesThePlayerOverFromEarlierVersions)
{
    const std::string oldHome = getenv("HOME") ? getenv("HOME") : "";
    // Moves the persistent data path into the test's temporary folder. The old value is put back
    // at the end.
    setenv("HOME", m_Folder.c_str(), 1);
    auto& settings = *MakeObject<PlayerSettings>();
    SetManagerPtrInContext(kPlayerSettings, &settings);
    // The project's ID is part of the path of the old file, so it must match the folder created
    // below.
    settings.cloudProjectId = "lamps";

    const core::string folder = AppendPathName(GetPersistentDataPath(), "Quarn/lamps/Cloud/Analytics");
    ASSERT_TRUE(CreateDirectoryRecursive(folder));
    const auto write = [&](core::string_ref text)
    { ASSERT_TRUE(WriteBytesToFile(text.data(), text.size(), AppendPathName(folder, "values"))); };
    // The text breaks off inside the value, and half an ID must not be taken for a whole one.
    write("{\"a\":1,\"userid\":\"open");
    EXPECT_EQ(ReadLegacyAnalyticsUserId(), "");
    // With two members of the same name the first one counts.
    write("{\"a\":1,\"userid\":\"old player\",\"userid\":\"x\"}");
    PlayerPrefs::SetString(kCloudUserIdKey, "00000000000000000000000000000000");
    // The ID from the old file wins over what the preferences hold here, and is stored there for
    // the next time.
    EXPECT_EQ(GetCloudUserId(), "old player");
    EXPECT_EQ(PlayerPrefs::GetString(kCloudUserIdKey, ""), "old player");
    setenv("HOME", oldHome.c_str(), 1);
}

/*
 * Records the side effects of pausing, focus changes and memory reports. The fake screen, the fake
 * audio and the pause callback append words to one shared string, so an expected text such as
 * "silence free " fixes both what happened and its order. Trace empties that string, runs an
 * action and then updates the cursor lock as the next frame would, which is why the cursor's words
 * come last. The mouse and memory tests compare values and count calls instead.
 */
#include "Runtime/Player/PlayerPause.h"
#include "Host/Application.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Player/MemoryUsage.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
std::string s_Trace;

struct FakeScreen : ScreenManager
{
    void ApplyCursorLock(int32_t state) override { s_Trace += state == kCursorLocked ? "locked " : "free "; }
};

struct PausedAudio final : FakeAudio
{
    void SetPaused(bool paused) override { s_Trace += paused ? "silence " : "sound "; }
};

void OnPauseChanged(bool paused)
{
    s_Trace += paused ? "paused " : "running ";
}

struct PlayerPauseTest : testing::Test, ScriptingSystem
{
    PlayerPauseTest()
    {
        SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
        SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
        SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
        SetScreenManager(&screen);
        GlobalCallbacks::Get().pauseChanged.Register(&OnPauseChanged);
        // Starts from a locked cursor that is already applied, so that "free" or "locked" in a
        // trace marks a change.
        screen.SetCursorLockState(kCursorLocked);
        screen.UpdateCursorLock();
        s_Trace.clear();
    }
    ~PlayerPauseTest()
    {
        GlobalCallbacks::Get().pauseChanged.Unregister(&OnPauseChanged);
        SetScreenManager(nullptr);
    }

    /// What happens until the next frame.
    template <class Function>
    std::string Trace(Function function)
    {
        s_Trace.clear();
        function();
        screen.UpdateCursorLock();
        return s_Trace;
    }

    FakeScreen screen;
    PausedAudio audio;
};
} // namespace

TEST_F(PlayerPauseTest, StopsWhatGoesOnAndTellsWhoMustKnow)
{
    const auto pause = [&](PlayerPauseState state) { return Trace([&] { SetPlayerPause(state, true); }); };
    EXPECT_EQ(pause(kPlayerPausedByFocusLoss), "silence free ");
    // The cursor is free since the focus was lost, hence no second "free". The callback runs now,
    // which the focus loss alone did not cause.
    EXPECT_EQ(pause(kPlayerPaused), "silence paused ");
    EXPECT_EQ(pause(kPlayerPausedByFocusLoss), "") << "a pause outlasts the lost focus";
    EXPECT_EQ(Trace([] { SetRunInBackground(true); }), "sound running locked ");

    // The game runs in the background by now, so losing the focus frees the cursor but neither
    // silences nor pauses.
    EXPECT_EQ(Trace([] { SetApplicationFocus(false); }), "free ");
    EXPECT_FALSE(IsApplicationFocused());
    EXPECT_EQ(Trace([] { SetApplicationFocus(true); }), "locked ");

    SetManagerPtrInContext(kBuildSettings, nullptr);
    EXPECT_EQ(pause(kPlayerPaused), "") << "nothing is loaded yet";
}

TEST_F(PlayerPauseTest, ForgetsHowTheMouseMovedBefore)
{
    struct ActiveApplication : Host::Application
    {
        using Application::Application;
        bool IsActive() const override { return true; }
    };
    Host::ApplicationDelegate delegate;
    const ActiveApplication application(delegate);
    InitLegacyInput();
    const auto moveMouse = [] { SendEventToInputManager({.type = Host::kMouseMoved, .delta = {8, 4}}); };

    moveMouse();
    UpdateMouseDelta();
    // A movement of 8, 4 arrives as 2, -1: a quarter of it, with the vertical sign turned.
    EXPECT_EQ(GetInputManager().GetMouseDelta(), Vector2f(2, -1));

    // This movement is still waiting when the focus goes, and it must not come out of the next
    // update.
    moveMouse();
    SetApplicationFocus(false);
    SetApplicationFocus(true);
    UpdateMouseDelta();
    EXPECT_EQ(GetInputManager().GetMouseDelta(), Vector2f(0, 0)) << "that was before the user went elsewhere";
}

TEST_F(PlayerPauseTest, LowMemoryIsToldOnceAFrame)
{
    static int s_Calls;
    s_Calls = 0;
    const auto count = [] { ++s_Calls; };
    GlobalCallbacks::Get().lowMemory.Register(+count);
    RequestSimulatedMemoryUsage(1);
    RequestSimulatedMemoryUsage(2);
    DeliverPendingMemoryUsage();
    DeliverPendingMemoryUsage();
    // Level 2 was delivered already, so asking for it again adds no call. Passing true below makes
    // the same level count once more, which brings s_Calls from 1 to 2.
    RequestSimulatedMemoryUsage(2);
    DeliverPendingMemoryUsage();
    EXPECT_EQ(s_Calls, 1);
    RequestSimulatedMemoryUsage(2, true);
    DeliverPendingMemoryUsage();
    EXPECT_EQ(s_Calls, 2);
    GlobalCallbacks::Get().lowMemory.Unregister(+count);
}

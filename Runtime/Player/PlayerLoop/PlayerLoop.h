#pragma once

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

#include <cstdint>

// The work of a frame: eight phases, each a list of systems, which the engine's parts fill with their steps (see
// PlayerLoopSystems.h). Scripts may put a loop of their own in its place. The host calls, for every frame:
//
//     BeginPlayerLoopFrame();
//     ... tells the InputManager what the player did ...
//     PlayerLoop();
//
// Main thread only. A frame without anything to do allocates nothing.

/// Puts the engine's own steps into the loop. Once, while the engine starts, after the modules have registered.
void InstallPlayerLoopCallbacks();

/// Begins a frame: takes up a loop that scripts have set, waits until the frame is due, and advances the time.
void BeginPlayerLoopFrame();
/// Runs everything else.
void PlayerLoop();

/// Drops the loops that scripts have set. Call it before the scripts themselves are unloaded.
void ShutdownPlayerLoop();

// --- The frame that runs ---

constexpr bool IsPlayingThisFrame()
{
    return IsPlaying();
}
/// Scripts can leave out the rendering of some frames.
bool WillCurrentFrameRender();

// --- What becomes of the rendered image ---

/// Cleared once the first frame has been shown.
inline bool s_PresentAfterDrawPending = true;
inline bool GetPresentAfterDrawPending()
{
    return s_PresentAfterDrawPending;
}
inline void SetPresentAfterDrawPending(bool pending)
{
    s_PresentAfterDrawPending = pending;
}

/// Set while a frame is drawn but not yet shown.
inline bool s_FrameAwaitingPresent = true;
inline bool GetFrameAwaitingPresent()
{
    return s_FrameAwaitingPresent;
}
inline void SetFrameAwaitingPresent(bool awaiting)
{
    s_FrameAwaitingPresent = awaiting;
}

// --- Pause ---

enum PlayerPauseState : uint32_t
{
    kPlayerRunning = 0,
    kPlayerPausedByFocusLoss = 1,
    kPlayerPaused = 2,
};
inline PlayerPauseState s_PlayerPauseState = kPlayerRunning;
inline PlayerPauseState GetPlayerPauseState()
{
    return s_PlayerPauseState;
}
inline void SetPlayerPauseState(PlayerPauseState state)
{
    s_PlayerPauseState = state;
}

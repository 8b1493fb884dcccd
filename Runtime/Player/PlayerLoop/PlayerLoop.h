#pragma once

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

// The work of a frame: eight phases, each a list of systems, which the engine's parts fill with their steps (see
// PlayerLoopSystems.h). Scripts may put a loop of their own in its place. The host calls, for every frame:
//
//     BeginPlayerLoopFrame();
//     ... tells the InputManager what the player did ...
//     PlayerLoop();
//
// Main thread only. A frame without anything to do allocates nothing.

/// Puts the engine's own steps into the loop. Called once, while the engine starts, after the modules have registered.
void InstallPlayerLoopCallbacks();

/// Begins a frame: takes up a loop that scripts have set, waits until the frame is due, and advances the time.
void BeginPlayerLoopFrame();
/// Runs the rest of the frame.
void PlayerLoop();

/// Drops the loops that scripts have set. Call it before the scripts themselves are unloaded.
void ShutdownPlayerLoop();

// --- The frame that runs ---

constexpr bool IsPlayingThisFrame()
{
    return IsPlaying();
}
/// Returns false in frames whose rendering scripts leave out.
bool WillCurrentFrameRender();

#pragma once

#include <cstdint>

// Whether the game goes on, and whether it has the user's attention. The platform tells; scripts hear of it and may ask
// to go on in the background. Main thread only.

enum PlayerPauseState : uint32_t
{
    kPlayerRunning = 0,
    kPlayerPausedByFocusLoss = 1,
    kPlayerPaused = 2,
};
PlayerPauseState GetPlayerPauseState();

/// While the game is paused, losing the focus changes nothing. With `notify`, scripts are told, unless the game pauses
/// for the lost focus.
void SetPlayerPause(PlayerPauseState state, bool notify);

/// With `force`, scripts are told although nothing changes.
void SetApplicationFocus(bool focused, bool force = false);
bool IsApplicationFocused();

/// Tells scripts how things stand, once the first scene is there.
void SendInitialPauseAndFocus();

/// Whether the game goes on while the application is inactive, because the player settings or a VR device want it.
bool ShouldRunInBackground();
bool GetRunInBackground(); ///< the player settings alone
void SetRunInBackground(bool value);

#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// Joysticks and game pads, for the input manager. The first one has number 1. Main thread only.

/// Once. Until then there are none.
void StartHIDInput();

/// Hands what happened since the last frame to the input manager. A button that was pressed is down for a frame at
/// least. After one was plugged in or out, all buttons count as let go until they are pressed again; sticks are where
/// they are.
void PollJoysticks();
/// Forgets what happened since the last frame.
void FlushJoystickQueues();

int32_t GetJoystickCount(); ///< that are plugged in
/// Theirs, by number.
void GetJoystickNames(dynamic_array<core::string>& names);

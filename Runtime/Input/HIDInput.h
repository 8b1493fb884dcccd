#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// Joysticks and game pads, for the input manager. The first one has number 1. Main thread only.

/// Call it once. Before that there are no joysticks.
void StartHIDInput();

/// Tells the input manager where sticks are, and which buttons were pressed or let go since the last frame. One that
/// was pressed is down for a frame at least. After a joystick was plugged in or out, all buttons count as let go until
/// they are pressed again.
void PollJoysticks();
/// Forgets which buttons were pressed since the last frame.
void FlushJoystickQueues();

int32_t GetJoystickCount(); ///< that are plugged in
/// Appends the joysticks' names, by their numbers.
void GetJoystickNames(dynamic_array<core::string>& names);

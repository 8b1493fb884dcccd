#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// Joysticks and game pads. A thread of its own hears when one is plugged in; what their users do is looked at once a
// frame. Main thread only.
//
// Provisional: nobody looks for them yet.

inline void StartHIDInput() {}

/// Hands what happened since the last frame to the input manager.
inline void PollJoysticks() {}

/// Of the joysticks that are plugged in, by number.
inline void GetJoystickNames(dynamic_array<core::string>& names)
{
    names.clear();
}

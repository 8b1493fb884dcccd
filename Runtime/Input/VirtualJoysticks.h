#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// The controllers of an XR device appear as joysticks, too: their numbers follow those of the machine's own. Code that
// reads a controller hands on what it does:
//
//     const int32_t joystick = GetVirtualJoystickIndex("Left controller") + 1; // the input manager's 0 is all of them
//     GetInputManager().SetJoystickPosition(joystick, axis, position);
//
// One that comes back has its old number. Main thread only.

/// With `create`, a new name is registered as connected; otherwise it gives -1. So does null.
int32_t FindVirtualJoystick(const char* name, bool create);
inline int32_t GetVirtualJoystickIndex(const char* name)
{
    return FindVirtualJoystick(name, true);
}

void SetVirtualJoystickConnected(core::string_ref name, bool connected);

/// Gives the names in their order; they are empty for joysticks that are not connected.
void GetVirtualJoystickNames(dynamic_array<core::string>& names);

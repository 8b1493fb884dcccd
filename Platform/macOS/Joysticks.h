#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// Of the joysticks that are plugged in, by number.
// Provisional: nobody looks for joysticks yet.
inline void GetJoystickNames(dynamic_array<core::string>& names)
{
    names.clear();
}

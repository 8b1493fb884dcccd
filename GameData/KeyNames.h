#pragma once

#include <string_view>

namespace GameData
{

/// Whether the axes of the InputManager can name a key like that: "a", "f1", "space", "left ctrl", "page up", "[0]" and
/// "enter" of the keypad, "mouse 0", "joystick button 0" of any game pad, "joystick 2 button 0" of the second.
bool IsKeyName(std::string_view name);

} // namespace GameData

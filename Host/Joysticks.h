#pragma once

#include <string>
#include <vector>

namespace Host
{
/// A joystick or game pad, with what its user has done. Whoever has read one of the marks takes it away.
struct Joystick
{
    struct Axis
    {
        float position = 0; ///< from -1 to 1, to the right and down
        bool hasMoved = false;
    };
    struct Button
    {
        bool isDown = false;
        bool wasPressed = false;
    };

    std::string name;
    std::vector<Axis> axes; ///< hats, which know 8 directions, have the last ones, two each
    std::vector<Button> buttons;
};

/// Those that are plugged in.
///
///     StartJoysticks();
///     if (UpdateJoysticks()) ... // others than before
///     for (Joystick& joystick : GetJoysticks())
///         for (Joystick::Button& button : joystick.buttons)
///             if (std::exchange(button.wasPressed, false)) ...
///
/// There are none until they are started. Main thread only.
std::vector<Joystick>& GetJoysticks();

void StartJoysticks();

/// Hears what has happened. True when joysticks came or went: then all are as new.
bool UpdateJoysticks();
} // namespace Host

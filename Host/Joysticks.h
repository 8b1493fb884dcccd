#pragma once

#include <string>
#include <vector>

namespace Host
{
/// A joystick or game pad, with what its user has done.
struct Joystick
{
    struct Button
    {
        bool isDown = false;
        uint32_t presses = 0; ///< so far: some are over before anybody looks
    };

    int32_t id = 0; ///< stays the same until it is unplugged
    std::string name;
    std::string serialNumber;
    uint16_t vendorId = 0;
    uint16_t productId = 0;
    uint16_t productVersion = 0;
    bool isGamepad = false;
    /// The axes, from -1 to 1, to the right and down. The last ones are those of the hats, which know 8 directions and
    /// have two axes each.
    std::vector<float> axes;
    std::vector<Button> buttons;
};

/// Those that are plugged in.
///
///     StartJoysticks();
///     UpdateJoysticks();
///     if (GetJoystickGeneration() != m_Generation) ... // others than before
///     for (const Joystick& joystick : GetJoysticks())
///         for (const Joystick::Button& button : joystick.buttons)
///             if (button.isDown) ...
///
/// There are none until they are started. Main thread only.
const std::vector<Joystick>& GetJoysticks();

void StartJoysticks();

/// Hears what has happened.
void UpdateJoysticks();
/// Another number when joysticks have come or gone: others may stand in their places then.
uint32_t GetJoystickGeneration();
} // namespace Host

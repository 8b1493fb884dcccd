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
        uint32_t presses = 0; ///< how often it went down: a short press may be over before anybody looks
    };

    int32_t id = 0; ///< stays the same until it is unplugged
    std::string name;
    std::string serialNumber;
    uint16_t vendorId = 0;
    uint16_t productId = 0;
    uint16_t productVersion = 0;
    bool isGamepad = false;
    /// The axes, from -1 to 1, to the right and down. Each hat adds two axes at the end, which are always -1, 0 or 1.
    std::vector<float> axes;
    std::vector<Button> buttons;
};

/// The joysticks that are plugged in.
///
///     StartJoysticks();
///     UpdateJoysticks();
///     if (GetJoystickGeneration() != m_Generation) ... // others than before
///     for (const Joystick& joystick : GetJoysticks())
///         for (const Joystick::Button& button : joystick.buttons)
///             if (button.isDown) ...
///
/// The list is empty before StartJoysticks. Main thread only.
const std::vector<Joystick>& GetJoysticks();

void StartJoysticks();

/// Takes over everything that has happened since the last call.
void UpdateJoysticks();
/// Changes whenever joysticks have come or gone. The list may then have others in the same places.
uint32_t GetJoystickGeneration();
} // namespace Host

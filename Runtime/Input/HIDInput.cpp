/*
 * Turns the host's joystick state into axis positions and button changes for the input manager.
 * PollJoysticks updates the host, forgets everything if the set of joysticks has changed, and then
 * compares each button's press counter with the one remembered in s_Buttons. Through the counters,
 * even a press that began and ended between two polls is noticed. FlushJoystickQueues works on the
 * same memory and brings the counters up to date without reporting.
 */
#include "Runtime/Input/HIDInput.h"

#include "Host/Joysticks.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/KeyCodes.h"
#include "Runtime/Input/LegacyInput.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <utility>

namespace
{
/// The joystick's buttons as the input manager knows them.
struct ReportedButtons
{
    std::bitset<kJoystickButtonCount> pressed;
    std::bitset<kJoystickButtonCount> released;              ///< to be told in the next frame
    std::array<uint32_t, kJoystickButtonCount> presses = {}; ///< that it has heard of, or never will
};
// Numbers start at 1, hence the extra entry.
ReportedButtons s_Buttons[kJoystickCount + 1]; // by number
uint32_t s_Generation;                         // of the joysticks that they belong to

void ReportButton(InputManager& input, int32_t joystick, int32_t button, bool isDown)
{
    s_Buttons[joystick].pressed[button] = isDown;
    input.SetKeyState(GetJoystickButtonKeyCode(joystick, button), isDown);
    input.SetAnyJoystickButton(button, isDown);
}

void PollJoystick(InputManager& input, int32_t number, const Host::Joystick& joystick)
{
    for (size_t axis = 0; axis < joystick.axes.size(); ++axis)
        input.SetJoystickPosition(number, int32_t(axis), joystick.axes[axis]);

    ReportedButtons& reported = s_Buttons[number];
    const size_t buttonCount = std::min(joystick.buttons.size(), size_t(kJoystickButtonCount));
    for (size_t i = 0; i < buttonCount; ++i)
    {
        const Host::Joystick::Button& button = joystick.buttons[i];
        // The counter tells of a press even if the button is up again. If it goes from 4 to 5 and
        // isDown is false, the button is reported down now and up in the next poll.
        const bool wasPressed = std::exchange(reported.presses[i], button.presses) != button.presses;
        // A button that was still down is let go first, so that a second press counts as a new
        // one.
        if (reported.released[i] || (reported.pressed[i] && wasPressed))
            ReportButton(input, number, int32_t(i), false);
        if (wasPressed)
            ReportButton(input, number, int32_t(i), true);
        // This needs the state after the reports above: what is down for the input manager but not
        // in the hand gets its release next time.
        reported.released[i] = reported.pressed[i] && !button.isDown;
    }
}
} // namespace

void StartHIDInput()
{
    Host::StartJoysticks();
}

void PollJoysticks()
{
    Host::UpdateJoysticks();
    // The generation is compared only after the update, and before any button is looked at, so old
    // states are never applied to other joysticks.
    if (std::exchange(s_Generation, Host::GetJoystickGeneration()) != Host::GetJoystickGeneration())
    {
        std::fill(std::begin(s_Buttons), std::end(s_Buttons), ReportedButtons());
        ResetLegacyInputState();
    }
    const std::vector<Host::Joystick>& joysticks = Host::GetJoysticks();
    const size_t count = std::min(joysticks.size(), size_t(kJoystickCount));
    for (size_t i = 0; i < count; ++i)
        PollJoystick(GetInputManager(), int32_t(i + 1), joysticks[i]);
}

void FlushJoystickQueues()
{
    const std::vector<Host::Joystick>& joysticks = Host::GetJoysticks();
    for (size_t i = 0; i < std::min(joysticks.size(), size_t(kJoystickCount)); ++i)
    {
        const std::vector<Host::Joystick::Button>& buttons = joysticks[i].buttons;
        // With equal counters, the next poll sees no new press. The pressed and released bits
        // stay, so buttons that are down still get their release.
        for (size_t button = 0; button < std::min(buttons.size(), size_t(kJoystickButtonCount)); ++button)
            s_Buttons[i + 1].presses[button] = buttons[button].presses;
    }
}

int32_t GetJoystickCount()
{
    // Unlike polling, this does not stop at kJoystickCount.
    return int32_t(Host::GetJoysticks().size());
}

void GetJoystickNames(dynamic_array<core::string>& names)
{
    names.clear();
    for (const Host::Joystick& joystick : Host::GetJoysticks())
        names.emplace_back(joystick.name.c_str());
}

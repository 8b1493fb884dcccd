/*
 * Keeps a list of the joysticks opened through SDL, with the current state of their axes and
 * buttons. UpdateJoysticks makes SDL poll the devices, and the events this raises reach OnEvent,
 * which writes them into s_Joysticks at once. Added or removed devices just set a flag there, and
 * OpenAll rebuilds the list afterwards. Until StartJoysticks has succeeded, updates do nothing and
 * the list stays empty.
 */
#include "Host/Joysticks.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <utility>

namespace
{
bool s_IsStarted;
bool s_HaveChanged;
uint32_t s_Generation;
std::vector<Host::Joystick> s_Joysticks;
std::vector<SDL_Joystick*> s_Open; // of the same numbers

// Gives null for a device that is not in s_Open. The pointer leads into s_Joysticks, so it holds
// only until OpenAll replaces that list.
Host::Joystick* Find(SDL_JoystickID id)
{
    const auto found = std::find_if(s_Open.begin(), s_Open.end(),
                                    [id](SDL_Joystick* joystick) { return SDL_JoystickInstanceID(joystick) == id; });
    return found != s_Open.end() ? &s_Joysticks[size_t(found - s_Open.begin())] : nullptr;
}

void Move(SDL_JoystickID id, size_t axis, float position)
{
    if (Host::Joystick* const joystick = Find(id); joystick && axis < joystick->axes.size())
        joystick->axes[axis] = position;
}

void MoveHat(const SDL_JoyHatEvent& hat)
{
    const Host::Joystick* const joystick = Find(hat.which);
    if (!joystick)
        return;
    const auto getPosition = [&hat](uint8_t back, uint8_t forth)
    { return float((hat.value & forth) != 0) - float((hat.value & back) != 0); };
    const int hatCount = SDL_JoystickNumHats(s_Open[size_t(joystick - s_Joysticks.data())]);
    // Hats lie behind the real axes, two places each, so this counts back from the end: with 2
    // axes and 2 hats the size is 6, hat 0 starts at 6 - 4 = 2 and hat 1 at 4.
    const size_t axis = joystick->axes.size() - size_t(2 * (hatCount - hat.hat));
    Move(hat.which, axis, getPosition(SDL_HAT_LEFT, SDL_HAT_RIGHT));
    Move(hat.which, axis + 1, getPosition(SDL_HAT_UP, SDL_HAT_DOWN));
}

void Press(const SDL_JoyButtonEvent& event)
{
    Host::Joystick* const joystick = Find(event.which);
    if (!joystick || event.button >= joystick->buttons.size())
        return;
    Host::Joystick::Button& button = joystick->buttons[event.button];
    button.isDown = event.state == SDL_PRESSED;
    // Adds 1 for a press and 0 for a release, so a press that is over before anyone looks still
    // shows in the count.
    button.presses += button.isDown;
}

/// SDL has one queue for all events, which the desktop empties.
int OnEvent(void*, SDL_Event* event)
{
    switch (event->type)
    {
    case SDL_JOYAXISMOTION:
        // Maps -32768 to -1, and 32767 to 65535 / 32767.5 - 1 = 1.
        Move(event->jaxis.which, event->jaxis.axis, float(event->jaxis.value - SDL_JOYSTICK_AXIS_MIN) / 32767.5F - 1);
        break;
    case SDL_JOYHATMOTION:
        MoveHat(event->jhat);
        break;
    case SDL_JOYBUTTONDOWN:
    case SDL_JOYBUTTONUP:
        Press(event->jbutton);
        break;
    case SDL_JOYDEVICEADDED:
    case SDL_JOYDEVICEREMOVED:
        s_HaveChanged = true;
        break;
    default:
        break;
    }
    return 0;
}

Host::Joystick Describe(SDL_Joystick* joystick)
{
    const char* const name = SDL_JoystickName(joystick);
    const char* const serialNumber = SDL_JoystickGetSerial(joystick);
    const int axisCount = SDL_JoystickNumAxes(joystick) + 2 * SDL_JoystickNumHats(joystick);
    return {.id = SDL_JoystickInstanceID(joystick),
            .name = name ? name : "",
            .serialNumber = serialNumber ? serialNumber : "",
            .vendorId = SDL_JoystickGetVendor(joystick),
            .productId = SDL_JoystickGetProduct(joystick),
            .productVersion = SDL_JoystickGetProductVersion(joystick),
            .isGamepad = SDL_JoystickGetType(joystick) == SDL_JOYSTICK_TYPE_GAMECONTROLLER,
            .axes = std::vector<float>(size_t(axisCount)),
            .buttons = std::vector<Host::Joystick::Button>(size_t(SDL_JoystickNumButtons(joystick)))};
}

/// Opens all joysticks. Buttons that are held stay so, whatever is plugged in beside them.
void OpenAll()
{
    std::vector<SDL_Joystick*> open;
    std::vector<Host::Joystick> joysticks;
    for (int i = 0; i < SDL_NumJoysticks(); ++i)
    {
        SDL_Joystick* const joystick = SDL_JoystickOpen(i);
        if (!joystick)
            continue;
        // Has to look while s_Open and s_Joysticks still hold the old devices.
        const Host::Joystick* const known = Find(SDL_JoystickInstanceID(joystick));
        joysticks.push_back(known ? *known : Describe(joystick));
        open.push_back(joystick);
    }
    // Closing comes after opening: a joystick that stays drops from two opens to one, where the
    // reverse order would really close it.
    for (SDL_Joystick* joystick : s_Open) // of those that stay it counts how often they were opened
        SDL_JoystickClose(joystick);
    s_Open = std::move(open);
    s_Joysticks = std::move(joysticks);
}
} // namespace

const std::vector<Host::Joystick>& Host::GetJoysticks()
{
    return s_Joysticks;
}

void Host::StartJoysticks()
{
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1"); // or the player could not be interrupted
    // A failed start leaves s_IsStarted unset, so a later call tries again.
    if (s_IsStarted || SDL_InitSubSystem(SDL_INIT_JOYSTICK) != 0)
        return;
    s_IsStarted = true;
    SDL_AddEventWatch(&OnEvent, nullptr);
    OpenAll();
}

void Host::UpdateJoysticks()
{
    if (!s_IsStarted)
        return;
    SDL_JoystickUpdate();
    // OnEvent has seen these events by now, as SDL calls a watch when an event is queued.
    SDL_FlushEvents(SDL_JOYAXISMOTION, SDL_JOYDEVICEREMOVED); // without a desktop nobody empties the queue
    if (!std::exchange(s_HaveChanged, false))
        return;
    OpenAll();
    ++s_Generation;
}

// Goes up once the list has been rebuilt for added or removed devices, not for motion or presses.
// The first opening leaves it at 0.
uint32_t Host::GetJoystickGeneration()
{
    return s_Generation;
}

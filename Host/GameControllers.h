#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace Host
{
/// The state of a game pad's buttons, sticks and triggers. Sticks go from -1 to 1, to the right and up; triggers from 0
/// to 1.
struct GameControllerState
{
    enum Button : uint32_t
    {
        kUp = 1 << 0,
        kDown = 1 << 1,
        kLeft = 1 << 2,
        kRight = 1 << 3,
        kY = 1 << 4,
        kB = 1 << 5,
        kA = 1 << 6,
        kX = 1 << 7,
        kLeftShoulder = 1 << 8,
        kRightShoulder = 1 << 9,
    };
    uint32_t buttons = 0;
    float leftStick[2] = {};
    float rightStick[2] = {};
    float leftTrigger = 0;
    float rightTrigger = 0;
};

/// A joystick whose buttons and axes are known by their meaning.
class GameController
{
public:
    virtual ~GameController() = default;
    virtual const std::string& GetName() const = 0;
    /// Any thread may ask. An unplugged controller has everything at rest.
    virtual GameControllerState GetState() const = 0;
};

/// All game controllers that are plugged in. A controller that stays is the same object each time. Main thread only.
std::vector<std::shared_ptr<GameController>> FindGameControllers();
/// Whether a controller may have come or gone since the last call. The first call returns true.
bool HaveGameControllersChanged();
} // namespace Host

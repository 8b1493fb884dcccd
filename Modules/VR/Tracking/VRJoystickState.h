#pragma once

#include <algorithm>
#include <cstdint>

/// The state of a controller of a VR device, as the device's plug-in tells it.
struct VRJoystickState
{
    static constexpr uint32_t kAxisCount = 28, kButtonCount = 20;
    static constexpr float kNoAxis = 255;
    static constexpr uint8_t kNoButton = 255;

    VRJoystickState()
    {
        std::ranges::fill(axes, kNoAxis);
        std::ranges::fill(buttons, kNoButton);
    }

    char name[64] = {}; ///< empty: there is none
    uint32_t id = 0;
    float axes[kAxisCount];        ///< from kNoAxis on: it has no such axis
    uint8_t buttons[kButtonCount]; ///< 0, or pressed, or kNoButton
};
static_assert(sizeof(VRJoystickState) == 200);

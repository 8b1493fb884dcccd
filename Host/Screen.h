#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Host
{
/// In points, from the lower left corner of the main screen; y grows upwards.
struct ScreenRect
{
    double x, y, width, height;
};

struct ScreenMode
{
    int32_t width; ///< in pixels
    int32_t height;
};

/// Value / scale seconds. A scale of 0: unknown.
struct RefreshPeriod
{
    int32_t value;
    int32_t scale;
};

struct Screen
{
    uint32_t id; ///< stays the same while the display is connected
    std::string name;
    bool isBuiltIn;
    ScreenRect frame;
    ScreenRect visibleFrame; ///< what menu bar and dock leave free
    double backingScale;     ///< pixels a point
    RefreshPeriod refreshPeriod;
    std::vector<ScreenMode> modes;
};

/// The displays, the main one first, whose frame begins at (0, 0). None at all without a display server.
std::vector<Screen> GetScreens();
} // namespace Host

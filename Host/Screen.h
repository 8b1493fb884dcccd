#pragma once

#include "Host/Geometry.h"

#include <cstdint>
#include <string>
#include <vector>

namespace Host
{
/// A size of the screen in pixels.
struct ScreenMode
{
    int32_t width;
    int32_t height;
};

/// A period of value / scale seconds. It is unknown when the scale is 0.
struct RefreshPeriod
{
    int32_t value = 1;
    int32_t scale = 0;
};

struct Screen
{
    uint32_t id = 0; ///< stays the same while the display is connected, and is never 0
    std::string name;
    bool isBuiltIn = false;
    Rect frame;
    Rect visibleFrame;              ///< without the menu bar and the dock
    Insets safeArea;                ///< what a camera housing or round corners take away from the frame
    double backingScale = 1;        ///< pixels a point
    double width = 0;               ///< in millimetres; 0: unknown
    double brightness = 1;          ///< of the brightest colour that it can show at present, where white has 1
    double potentialBrightness = 1; ///< the same, once the engine asks for more
    bool hasWideGamut = false;      ///< shows the colours of Display P3
    RefreshPeriod refreshPeriod;
    std::vector<ScreenMode> modes; ///< with true colours
};
} // namespace Host

#pragma once

#include <cstdint>

/// The colours that a display can show. The player settings and scripts know further ones, with numbers up to 5.
enum ColorGamut : int32_t
{
    kColorGamutSRGB = 0, ///< every display's
    kColorGamutP3 = 3
};

/// The gamut that the game is shown in: that of an HDR display, or else the first of the project's list that the
/// display has. It can change from one frame to the next. Main thread only.
ColorGamut GetActiveColorGamut();
ColorGamut ComputeActiveColorGamut();

bool IsColorGamutSupported(ColorGamut gamut);

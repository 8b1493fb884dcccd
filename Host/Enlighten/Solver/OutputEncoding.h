#pragma once

#include "Host/Enlighten/Solver/Color.h"

// How light lies in the texels of the output textures.

namespace Enlighten
{
/// Nine bits for each color, and five for an exponent that they share.
uint32_t EncodeRGB9E5(Color light);
/// Four bytes: the light is red, green and blue times alpha times 5.
uint32_t EncodeRGBM(Color light);
/// Four bytes: from -1 to 1, and 255.
uint32_t EncodeDirection(Color direction);
} // namespace Enlighten

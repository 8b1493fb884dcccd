#pragma once

#include <cstddef>
#include <cstdint>

/// The input from which a routine makes one row of pixels. Those that convert need the first three fields alone.
struct BlitScanline
{
    uint8_t* destination = nullptr;
    const uint8_t* source = nullptr;
    size_t pixelCount = 0; ///< to be written

    // For scaling. Positions are counted in source pixels, with 16 bits behind the point.
    const uint8_t* nextSource = nullptr; ///< the row that comes after `source`; the same one at the end of the image
    size_t sourceWidth = 0;
    uint64_t position = 0; ///< of the first pixel to be written
    uint64_t step = 0;
    uint32_t rowFraction = 0; ///< how far between the two rows, below 0x10000
};

/// Writes as many pixels as the row asks for, and nothing else. Pointers need no alignment. A source that begins where
/// the destination does is fine when pixels don't grow.
using BlitRoutine = void (*)(const BlitScanline& row);

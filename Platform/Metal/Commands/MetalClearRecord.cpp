/*
 * Fills a clear record so that each colour sits at the index of its target.
 */
#include "Platform/Metal/Commands/MetalClearRecord.h"

#include "Runtime/GfxDevice/GfxDevice.h"

#include <algorithm>
#include <iterator>

void MetalClearRecord::Set(uint32_t clearFlags, const ColorRGBAf* givenColors, uint32_t colorCount, uint32_t mask,
                           uint32_t newStencil, float newDepth)
{
    *this = {};
    flags = clearFlags;
    depth = newDepth;
    stencil = newStencil;
    if (!(clearFlags & kGfxClearColor))
        return;
    colorMask = mask;
    if (!givenColors || colorCount == 0)
        return;
    if (colorCount == 1 && mask == ~0U)
    {
        std::fill(std::begin(colors), std::end(colors), givenColors[0]);
        return;
    }
    // Mask 0b101 with two colours fills entries 0 and 2; targets without a given colour keep the
    // default.
    for (uint32_t i = 0, used = 0; i < std::size(colors) && used < colorCount; ++i)
        if (mask >> i & 1)
            colors[i] = givenColors[used++];
}

#pragma once

#include "Runtime/GfxDevice/GfxStates.h"
#include "Runtime/Math/ColorRGBAf.h"

#include <cstdint>

/// A clear that waits for its targets.
struct MetalClearRecord
{
    /// A single colour with all bits of the mask clears every target. Otherwise the colours go, in order, to the
    /// targets that the mask names.
    void Set(uint32_t clearFlags, const ColorRGBAf* givenColors, uint32_t colorCount, uint32_t mask,
             uint32_t newStencil, float newDepth);

    uint32_t flags = 0; ///< GfxClearFlags
    ColorRGBAf colors[kMaxSupportedRenderTargets];
    uint32_t colorMask = 0;
    float depth = 0; ///< as the engine counts it: 1 is far away
    uint32_t stencil = 0;
};

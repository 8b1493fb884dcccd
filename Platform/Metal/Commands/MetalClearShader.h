#pragma once

#include "Runtime/Math/ColorRGBAf.h"

#include <cstdint>

class GfxDeviceMetal;

/// Clears targets that are being drawn into already, with a quad that covers them.
// Provisional: it has no programs yet.
class MetalClearShader
{
public:
    void DrawClearQuad(GfxDeviceMetal& device, uint32_t clearFlags, const ColorRGBAf& color, uint32_t stencil,
                       float depth)
    {
    }
};

#pragma once

#include "Runtime/GfxDevice/GfxStates.h"

#include <compare>
#include <cstdint>

struct RenderTargetSetup;

/// The formats of the targets that a pipeline draws into. They are values of Gpu::PixelFormat.
struct AttachmentFormatKey
{
    auto operator<=>(const AttachmentFormatKey&) const = default;

    uint16_t colorFormats[kMaxSupportedRenderTargets] = {};
    uint16_t depthFormat = 0;
    uint8_t sampleCount = 1;
    uint8_t colorCount = 0;
};

AttachmentFormatKey BuildAttachmentFormatKey(const RenderTargetSetup& setup);

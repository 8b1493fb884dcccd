#pragma once

#include <cstddef>
#include <cstdint>

// Descriptions of textures for a display's plug-in. They are part of the interface for plug-ins.

enum QuarnXRRenderTextureFormat : uint32_t
{
    kXRFormatRgba8 = 0,
    kXRFormatBgra8 = 1,
    kXRFormatRgb565 = 2,
    kXRFormatRgbaHalf = 3,
    kXRFormatShareReference = 4, ///< draws into another texture's colours
    kXRFormatMatchReference = 5, ///< has colours of its own, like those of another texture
    kXRFormatNone = 6
};

enum QuarnXRDepthTextureFormat : uint32_t
{
    kXRDepthDefaultDepthStencil = 0,
    kXRDepth16 = 1,
    kXRDepthReference = 2, ///< another texture's
    kXRDepthNone = 3
};

enum QuarnXRRenderTextureFlags : uint32_t
{
    kXRTextureUsesMSAA = 0x2, ///< as many samples as the display has at the time
    kXRTextureSRGB = 0x10,
    kXRTextureMemoryless = 0x20,
    kXRTextureFoveated = 0x80
};

struct QuarnXRRenderTextureDesc
{
    uint32_t colorFormat;
    void* nativeColorTexPtr; ///< the plug-in's own. Null: the engine makes it
    uint32_t referenceColorTextureId;
    alignas(8) uint32_t depthFormat;
    void* nativeDepthTexPtr;
    uint32_t referenceDepthTextureId;
    alignas(8) uint32_t shadingRateFormat; ///< 1: there is a picture that tells how finely is drawn
    void* nativeShadingRateTexPtr;
    uint64_t shadingRateReserved;
    uint32_t width;
    uint32_t height;
    uint32_t textureArrayLength; ///< 2 or more: an array
    uint32_t flags;
};
static_assert(sizeof(QuarnXRRenderTextureDesc) == 88 && offsetof(QuarnXRRenderTextureDesc, depthFormat) == 24 &&
              offsetof(QuarnXRRenderTextureDesc, nativeShadingRateTexPtr) == 56 &&
              offsetof(QuarnXRRenderTextureDesc, width) == 72);

#pragma once

#include "Runtime/GfxDevice/GraphicsFormat.h"

/// The formats that scripts give render textures. Some stand for whatever the device has: see
/// GetGraphicsFormatForRenderTextureFormat.
enum RenderTextureFormat : int32_t
{
    kRenderTextureFormatARGB32,
    kRenderTextureFormatDepth,
    kRenderTextureFormatARGBHalf,
    kRenderTextureFormatShadowMap,
    kRenderTextureFormatRGB565,
    kRenderTextureFormatARGB4444,
    kRenderTextureFormatARGB1555,
    kRenderTextureFormatDefault,
    kRenderTextureFormatARGB2101010,
    kRenderTextureFormatDefaultHDR,
    kRenderTextureFormatARGB64,
    kRenderTextureFormatARGBFloat,
    kRenderTextureFormatRGFloat,
    kRenderTextureFormatRGHalf,
    kRenderTextureFormatRFloat,
    kRenderTextureFormatRHalf,
    kRenderTextureFormatR8,
    kRenderTextureFormatARGBInt,
    kRenderTextureFormatRGInt,
    kRenderTextureFormatRInt,
    kRenderTextureFormatBGRA32,
    kRenderTextureFormatVideo,
    kRenderTextureFormatRGB111110Float,
    kRenderTextureFormatRG32,
    kRenderTextureFormatRGBAUShort,
    kRenderTextureFormatRG16,
    kRenderTextureFormatBGRA10101010XR,
    kRenderTextureFormatBGR101010XR,
    kRenderTextureFormatR16,
    kRenderTextureFormatCount, ///< also means none
};
static_assert(kRenderTextureFormatCount == 29);

/// Whether colours are stored with the sRGB curve.
enum RenderTextureReadWrite : int32_t
{
    kRenderTextureReadWriteDefault, ///< with the curve in projects of linear colour space
    kRenderTextureReadWriteLinear,
    kRenderTextureReadWriteSRGB
};

inline RenderTextureFormat GetRenderTextureFormat(GraphicsFormat format)
{
    return RenderTextureFormat(GetGraphicsFormatDesc(format).renderTextureFormat);
}

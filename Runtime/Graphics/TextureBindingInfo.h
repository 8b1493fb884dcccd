#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/Math/Vector4f.h"

class Texture;

/// All that a property sheet wants to know of a texture, without the object: for light cookies, and for those who draw
/// on other threads.
struct TextureBindingInfo
{
    TextureID textureID = kNoTextureID; ///< without one, the rest means nothing
    TextureDimension dimension = kTexDimNone;
    uint32_t vrUsage = 0;
    uint32_t isMultiSampled = 0;
    Vector4f texelSize;    ///< of a texel, then of the texture
    Vector4f decodeValues; ///< see TextureDecodeValues.h
};
static_assert(sizeof(TextureBindingInfo) == 48);

/// The texture may be null.
void FillTextureBindingInfo(TextureBindingInfo& info, const Texture* texture);

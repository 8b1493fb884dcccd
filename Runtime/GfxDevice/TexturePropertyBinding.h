#pragma once

#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/GfxDevice/VRTextureUsage.h"

/// A texture as the value of a shader property.
struct TexturePropertyBinding
{
    TextureID textureID = kNoTextureID;
    TextureDimension dimension = kTexDimNone;
    TextureDimension declaredDimension = kTexDimAny; ///< what the shader expects
    uint32_t vrUsage = kVRUsageNone;                 ///< a VRTextureUsage
    uint32_t isMultiSampled = 0;
    FastPropertyName defaultTexture; ///< what to take while there is none

    /// Whether a shader that asks for the dimension, which may be any, can be given this texture.
    bool Suits(TextureDimension wanted) const
    {
        return textureID != kNoTextureID && (wanted == kTexDimAny || wanted == dimension);
    }
    bool operator==(const TexturePropertyBinding&) const = default;
};
static_assert(sizeof(TexturePropertyBinding) == 24);

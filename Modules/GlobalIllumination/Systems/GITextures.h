#pragma once

#include <cstdint>

class Texture2D;

/// The kinds of textures that global illumination has of a system. Scripts use the numbers.
enum GITextureType : int32_t
{
    kGITextureCharting,
    kGITextureAlbedo,
    kGITextureEmissive,
    kGITextureIrradiance,
    kGITextureDirectionality,
    kGITextureBaked,
    kGITextureBakedDirectionality,
    kGITextureInputWorkspace, ///< the points that pass light on, each with what it sends
    kGITextureBakedAlbedo = 9,
    kGITextureBakedEmissive,
    kGITextureBakedCharting,
    kGITextureBakedTexelValidity,
    kGITextureBakedUVOverlap,
    kGITextureBakedLightmapCulling
};

/// Whether the device samples RGB9e5Float: then real-time lightmaps have that format, else RGBA32.
bool IsIrradianceFormatRGB9e5();

/// A black texture that the engine keeps for itself: the caller destroys it. Null when it can't be made.
Texture2D* BuildSystemTexture(uint32_t width, uint32_t height, GITextureType type);

/*
 * Holds the settings for sampling a texture; left at its defaults, a description reads a 2D
 * texture without mip levels, filters bilinearly, repeats in every direction and compares no
 * depths.
 */
#pragma once

#include "Runtime/GfxDevice/TextureDimension.h"

// The values run from 0 to 2, so 3 in a two-bit field names no filter.
enum TextureFilterMode : int32_t
{
    kTexFilterPoint,
    kTexFilterBilinear,
    kTexFilterTrilinear
};

enum TextureWrapMode : int32_t
{
    kTexWrapRepeat,
    kTexWrapClamp,
    kTexWrapMirror,
    kTexWrapMirrorOnce
};

enum ShadowSamplingMode : int32_t
{
    kShadowSamplingCompareDepths,
    kShadowSamplingRawDepth,
    kShadowSamplingNone
};

/// How the device reads a texture.
struct TextureSamplerDesc
{
    TextureDimension dimension = kTexDim2D;
    TextureFilterMode filterMode = kTexFilterBilinear;
    TextureWrapMode wrapU = kTexWrapRepeat;
    TextureWrapMode wrapV = kTexWrapRepeat;
    TextureWrapMode wrapW = kTexWrapRepeat;
    int32_t anisoLevel = 1;
    float mipBias = 0.0F;
    bool hasMipMaps = false;
    uint32_t isSRGB = 0;
    ShadowSamplingMode shadowSampling = kShadowSamplingNone;
};

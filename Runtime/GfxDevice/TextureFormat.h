#pragma once

#include "Runtime/GfxDevice/GraphicsFormat.h"

/// The older formats, in which texture files tell theirs. Each stands for two of the GraphicsFormats, one with the sRGB
/// curve and one without.
enum TextureFormat : int32_t
{
    kTextureFormatNone = 0,
    kTextureFormatAlpha8,
    kTextureFormatARGB4444,
    kTextureFormatRGB24,
    kTextureFormatRGBA32,
    kTextureFormatARGB32,
    kTextureFormatARGBFloat,
    kTextureFormatRGB565,
    kTextureFormatBGR24,
    kTextureFormatR16,
    kTextureFormatDXT1,
    kTextureFormatDXT3,
    kTextureFormatDXT5,
    kTextureFormatRGBA4444,
    kTextureFormatBGRA32,
    kTextureFormatRHalf,
    kTextureFormatRGHalf,
    kTextureFormatRGBAHalf,
    kTextureFormatRFloat,
    kTextureFormatRGFloat,
    kTextureFormatRGBAFloat,
    kTextureFormatYUY2,
    kTextureFormatRGB9e5Float,
    kTextureFormatRGBFloat,
    kTextureFormatBC6H,
    kTextureFormatBC7,
    kTextureFormatBC4,
    kTextureFormatBC5,
    kTextureFormatDXT1Crunched,
    kTextureFormatDXT5Crunched,
    kTextureFormatPVRTC_RGB2,
    kTextureFormatPVRTC_RGBA2,
    kTextureFormatPVRTC_RGB4,
    kTextureFormatPVRTC_RGBA4,
    kTextureFormatETC_RGB4,
    kTextureFormatEAC_R = 41,
    kTextureFormatEAC_R_Signed,
    kTextureFormatEAC_RG,
    kTextureFormatEAC_RG_Signed,
    kTextureFormatETC2_RGB,
    kTextureFormatETC2_RGBA1,
    kTextureFormatETC2_RGBA8,
    kTextureFormatASTC_4x4,
    kTextureFormatASTC_5x5,
    kTextureFormatASTC_6x6,
    kTextureFormatASTC_8x8,
    kTextureFormatASTC_10x10,
    kTextureFormatASTC_12x12,
    // 54 to 59 are the ASTC formats of old files: see CanonicalizeTextureFormat.
    kTextureFormatRG16 = 62,
    kTextureFormatR8,
    kTextureFormatETC_RGB4Crunched,
    kTextureFormatETC2_RGBA8Crunched,
    kTextureFormatASTC_HDR_4x4,
    kTextureFormatASTC_HDR_5x5,
    kTextureFormatASTC_HDR_6x6,
    kTextureFormatASTC_HDR_8x8,
    kTextureFormatASTC_HDR_10x10,
    kTextureFormatASTC_HDR_12x12,
    kTextureFormatRG32,
    kTextureFormatRGB48,
    kTextureFormatRGBA64,
    kTextureFormatCount
};
static_assert(kTextureFormatETC_RGB4 == 34 && kTextureFormatASTC_12x12 == 53 && kTextureFormatCount == 75);

// Numbers that name no format are taken for kTextureFormatNone.

/// The format without the sRGB curve, or with it where there is one. kFormatNone for unknown formats.
GraphicsFormat GetGraphicsFormat(TextureFormat format, bool sRGB);

bool IsValidTextureFormat(TextureFormat format);
bool IsCompressedTextureFormat(TextureFormat format);
bool IsHDRTextureFormat(TextureFormat format);
bool HasAlphaTextureFormat(TextureFormat format);
constexpr bool IsAlphaOnlyTextureFormat(TextureFormat format)
{
    return format == kTextureFormatAlpha8;
}
/// Crunch packs block formats once more.
constexpr bool IsCrunchedTextureFormat(TextureFormat format)
{
    return format == kTextureFormatDXT1Crunched || format == kTextureFormatDXT5Crunched ||
           format == kTextureFormatETC_RGB4Crunched || format == kTextureFormatETC2_RGBA8Crunched;
}
TextureFormat ConvertToAlphaFormat(TextureFormat format);
/// Gives the ASTC formats of old files their present numbers.
constexpr TextureFormat CanonicalizeTextureFormat(TextureFormat format)
{
    return format >= 54 && format <= 59 ? TextureFormat(format - 6) : format;
}

/// Bytes of a pixel; 0 for compressed formats.
int GetBytesFromTextureFormat(TextureFormat format);
inline int GetRowBytesFromWidthAndFormat(int width, TextureFormat format)
{
    return width * GetBytesFromTextureFormat(format);
}
/// The name for people: "RGBA 32 bit".
const char* GetTextureFormatString(TextureFormat format);

inline TextureFormat GetTextureFormatFromDesc(GraphicsFormat format)
{
    return TextureFormat(GetGraphicsFormatDesc(format).textureFormat);
}
/// Returns kTextureFormatNone when there is no crunched form.
TextureFormat GetTextureFormat(GraphicsFormat format, bool crunched);

/// Scripts must give textures sizes that are multiples of it. 1 for formats whose last blocks may be cut.
constexpr int GetDecompressionBlockDimension(GraphicsFormat format)
{
    return IsBCFormat(format) || IsETCFormat(format) || IsEACFormat(format) ? 4 : 1;
}
/// The least width and height of a mip level on the device.
constexpr int GetMinimumMipDimension(GraphicsFormat format)
{
    if (!IsPVRTCFormat(format))
        return GetDecompressionBlockDimension(format);
    const bool hasTwoBits = format <= kFormatRGB_PVRTC_2BPP_UNorm ||
                            (format >= kFormatRGBA_PVRTC_2BPP_SRGB && format <= kFormatRGBA_PVRTC_2BPP_UNorm);
    return hasTwoBits ? 16 : 8;
}

/// Devices call it when they must unpack a texture because they lack its format.
void LogUnsupportedFormat(GraphicsFormat format);

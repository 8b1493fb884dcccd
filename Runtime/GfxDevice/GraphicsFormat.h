#pragma once

#include "Runtime/Core/String.h"

#include <cstdint>

/// How the pixels of a texture, an image or a render target lie in memory. Stored files and scripts use the numbers.
///
/// Channels are named in memory order, except in the packed formats, where they go from the high bits down.
///
/// A new format comes last. Its row in GraphicsFormat.cpp says what it is like; each device has a table of what it is
/// there: GLTranslationTables.cpp, MetalFormats.cpp.
enum GraphicsFormat : int32_t
{
    kFormatNone = 0,
    kFormatR8_SRGB,
    kFormatRG8_SRGB,
    kFormatRGB8_SRGB,
    kFormatRGBA8_SRGB,
    kFormatR8_UNorm,
    kFormatRG8_UNorm,
    kFormatRGB8_UNorm,
    kFormatRGBA8_UNorm,
    kFormatR8_SNorm,
    kFormatRG8_SNorm,
    kFormatRGB8_SNorm,
    kFormatRGBA8_SNorm,
    kFormatR8_UInt,
    kFormatRG8_UInt,
    kFormatRGB8_UInt,
    kFormatRGBA8_UInt,
    kFormatR8_SInt,
    kFormatRG8_SInt,
    kFormatRGB8_SInt,
    kFormatRGBA8_SInt,
    kFormatR16_UNorm,
    kFormatRG16_UNorm,
    kFormatRGB16_UNorm,
    kFormatRGBA16_UNorm,
    kFormatR16_SNorm,
    kFormatRG16_SNorm,
    kFormatRGB16_SNorm,
    kFormatRGBA16_SNorm,
    kFormatR16_UInt,
    kFormatRG16_UInt,
    kFormatRGB16_UInt,
    kFormatRGBA16_UInt,
    kFormatR16_SInt,
    kFormatRG16_SInt,
    kFormatRGB16_SInt,
    kFormatRGBA16_SInt,
    kFormatR32_UInt,
    kFormatRG32_UInt,
    kFormatRGB32_UInt,
    kFormatRGBA32_UInt,
    kFormatR32_SInt,
    kFormatRG32_SInt,
    kFormatRGB32_SInt,
    kFormatRGBA32_SInt,
    kFormatR16_SFloat,
    kFormatRG16_SFloat,
    kFormatRGB16_SFloat,
    kFormatRGBA16_SFloat,
    kFormatR32_SFloat,
    kFormatRG32_SFloat,
    kFormatRGB32_SFloat,
    kFormatRGBA32_SFloat,
    kFormatLuminance8_UNorm,
    kFormatAlpha8_UNorm,
    kFormatAlpha16_UNorm,
    kFormatBGR8_SRGB,
    kFormatBGRA8_SRGB,
    kFormatBGR8_UNorm,
    kFormatBGRA8_UNorm,
    kFormatBGR8_SNorm,
    kFormatBGRA8_SNorm,
    kFormatBGR8_UInt,
    kFormatBGRA8_UInt,
    kFormatBGR8_SInt,
    kFormatBGRA8_SInt,
    kFormatRGBA4_UNorm,
    kFormatBGRA4_UNorm,
    kFormatR5G6B5_UNorm,
    kFormatB5G6B5_UNorm,
    kFormatRGB5A1_UNorm,
    kFormatBGR5A1_UNorm,
    kFormatA1RGB5_UNorm,
    kFormatRGB9E5_UFloat,
    kFormatRG11B10_UFloat,
    kFormatRGB10A2_UNorm,
    kFormatRGB10A2_UInt,
    kFormatRGB10A2_SInt,
    kFormatBGR10A2_UNorm,
    kFormatBGR10A2_UInt,
    kFormatBGR10A2_SInt,
    kFormatBGR10A2XR_SRGB,
    kFormatBGR10A2XR_UNorm,
    kFormatBGR10XR_SRGB,
    kFormatBGR10XR_UNorm,
    kFormatBGRA10XR_SRGB,
    kFormatBGRA10XR_UNorm,
    kFormatARGB8_SRGB,
    kFormatARGB8_UNorm,
    kFormatARGB32_SFloat,
    kFormatD16_UNorm,
    kFormatD24_UNorm,
    kFormatD24_UNorm_S8_UInt,
    kFormatD32_SFloat,
    kFormatD32_SFloat_S8_UInt,
    kFormatS8_UInt,
    kFormatBC1_SRGB,
    kFormatBC1_UNorm,
    kFormatBC2_SRGB,
    kFormatBC2_UNorm,
    kFormatBC3_SRGB,
    kFormatBC3_UNorm,
    kFormatBC4_UNorm,
    kFormatBC4_SNorm,
    kFormatBC5_UNorm,
    kFormatBC5_SNorm,
    kFormatBC6H_UFloat,
    kFormatBC6H_SFloat,
    kFormatBC7_SRGB,
    kFormatBC7_UNorm,
    kFormatRGB_PVRTC_2BPP_SRGB,
    kFormatRGB_PVRTC_2BPP_UNorm,
    kFormatRGB_PVRTC_4BPP_SRGB,
    kFormatRGB_PVRTC_4BPP_UNorm,
    kFormatRGBA_PVRTC_2BPP_SRGB,
    kFormatRGBA_PVRTC_2BPP_UNorm,
    kFormatRGBA_PVRTC_4BPP_SRGB,
    kFormatRGBA_PVRTC_4BPP_UNorm,
    kFormatETC_UNorm,
    kFormatRGB_ETC2_SRGB,
    kFormatRGB_ETC2_UNorm,
    kFormatETC2_Punchthrough_SRGB,
    kFormatETC2_Punchthrough_UNorm,
    kFormatRGBA_ETC2_SRGB,
    kFormatRGBA_ETC2_UNorm,
    kFormatR_EAC_UNorm,
    kFormatR_EAC_SNorm,
    kFormatRG_EAC_UNorm,
    kFormatRG_EAC_SNorm,
    kFormatASTC4X4_SRGB,
    kFormatASTC4X4_UNorm,
    kFormatASTC5X5_SRGB,
    kFormatASTC5X5_UNorm,
    kFormatASTC6X6_SRGB,
    kFormatASTC6X6_UNorm,
    kFormatASTC8X8_SRGB,
    kFormatASTC8X8_UNorm,
    kFormatASTC10X10_SRGB,
    kFormatASTC10X10_UNorm,
    kFormatASTC12X12_SRGB,
    kFormatASTC12X12_UNorm,
    kFormatYUV,
    kFormatDepthAuto,
    kFormatShadowAuto,
    kFormatVideoAuto,
    kFormatASTC4X4_UFloat,
    kFormatASTC5X5_UFloat,
    kFormatASTC6X6_UFloat,
    kFormatASTC8X8_UFloat,
    kFormatASTC10X10_UFloat,
    kFormatASTC12X12_UFloat,
    kFormatD16_UNorm_S8_UInt,
    kGraphicsFormatCount
};
static_assert(kFormatBGRA8_UNorm == 59 && kFormatD16_UNorm == 90 && kFormatYUV == 141 && kGraphicsFormatCount == 152);

enum GraphicsFormatFlags : uint16_t
{
    kFormatFlagCompressed = 1 << 0,
    kFormatFlagPacked = 1 << 1, ///< several components share an integer
    kFormatFlagSRGB = 1 << 2,
    kFormatFlagNormalized = 1 << 3,
    kFormatFlagUnsigned = 1 << 4,
    kFormatFlagSigned = 1 << 5,
    kFormatFlagInteger = 1 << 6,
    kFormatFlagFloat = 1 << 7,
    kFormatFlagDepth = 1 << 8,
    kFormatFlagStencil = 1 << 9,
    kFormatFlagWholeBlocks = 1 << 10, ///< small mip levels are as large as a block, those of PVRTC as two by two
    kFormatFlagAlphaTest = 1 << 12,   ///< alpha has one or two bits
    kFormatFlagExtendedRange = 1 << 13,
    kFormatFlagSubstitutes = 1 << 14,
    kFormatFlagDeprecated = 1 << 15
};

/// The properties of a format. The formats, texture formats and render texture formats in it are numbers, to keep it
/// small.
struct GraphicsFormatDesc
{
    uint8_t blockSize; ///< in bytes
    uint8_t blockWidth;
    uint8_t blockHeight;
    uint8_t blockDepth;
    char swizzle[5]; ///< where red, green, blue and alpha come from: a channel, 0 or 1
    uint8_t colorComponents;
    uint8_t alphaComponents;
    uint16_t flags;
    uint8_t linearFormat; ///< the twin without the sRGB curve, or the format itself
    uint8_t sRGBFormat;
    uint8_t alphaFormat;    ///< a relative that has alpha
    uint8_t fallbackFormat; ///< the next to try when a device lacks this one
    uint8_t textureFormat;
    uint8_t renderTextureFormat;
    const char* name;
    const uint8_t* substitutes; ///< tried instead of the fallbacks, up to a 0. Mostly null.
};

extern const GraphicsFormatDesc g_GraphicsFormatDescs[kGraphicsFormatCount];

constexpr bool IsValidGraphicsFormat(GraphicsFormat format)
{
    return uint32_t(format) < kGraphicsFormatCount;
}

/// Numbers that name no format are taken for kFormatNone, here and in everything below.
inline const GraphicsFormatDesc& GetGraphicsFormatDesc(GraphicsFormat format)
{
    return g_GraphicsFormatDescs[IsValidGraphicsFormat(format) ? format : kFormatNone];
}

/// Bytes of a block; a pixel is the block of an uncompressed format. The Metal device packs D32 with S8 into 5.
int GetBlockSize(GraphicsFormat format);
inline int GetBlockWidth(GraphicsFormat format)
{
    return GetGraphicsFormatDesc(format).blockWidth;
}
inline int GetBlockHeight(GraphicsFormat format)
{
    return GetGraphicsFormatDesc(format).blockHeight;
}
inline int GetColorComponentCount(GraphicsFormat format)
{
    return GetGraphicsFormatDesc(format).colorComponents;
}
inline int GetAlphaComponentCount(GraphicsFormat format)
{
    return GetGraphicsFormatDesc(format).alphaComponents;
}
inline int GetComponentCount(GraphicsFormat format)
{
    return GetColorComponentCount(format) + GetAlphaComponentCount(format);
}

enum FormatSwizzle : uint32_t
{
    kFormatSwizzleR,
    kFormatSwizzleG,
    kFormatSwizzleB,
    kFormatSwizzleA,
    kFormatSwizzle0,
    kFormatSwizzle1
};
FormatSwizzle GetSwizzleR(GraphicsFormat format);
FormatSwizzle GetSwizzleG(GraphicsFormat format);
FormatSwizzle GetSwizzleB(GraphicsFormat format);
FormatSwizzle GetSwizzleA(GraphicsFormat format);

inline GraphicsFormat GetLinearFormat(GraphicsFormat format)
{
    return GraphicsFormat(GetGraphicsFormatDesc(format).linearFormat);
}
inline GraphicsFormat GetSRGBFormat(GraphicsFormat format)
{
    return GraphicsFormat(GetGraphicsFormatDesc(format).sRGBFormat);
}
inline GraphicsFormat GetLinearOrSRGBFormat(GraphicsFormat format, bool sRGB)
{
    return sRGB ? GetSRGBFormat(format) : GetLinearFormat(format);
}
inline GraphicsFormat ConvertToAlphaFormat(GraphicsFormat format)
{
    return GraphicsFormat(GetGraphicsFormatDesc(format).alphaFormat);
}

/// Returns 0 for formats without depth.
int GetDepthBits(GraphicsFormat format);

/// The name for people: "RGBA8 UNorm".
core::string GetFormatString(GraphicsFormat format);

inline bool HasFormatFlags(GraphicsFormat format, uint32_t allOf)
{
    return (GetGraphicsFormatDesc(format).flags & allOf) == allOf;
}
inline bool IsCompressedFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagCompressed);
}
inline bool IsPackedFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagPacked);
}
inline bool IsSRGBFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagSRGB);
}
inline bool IsNormFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagNormalized);
}
inline bool IsUnsignedFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagUnsigned);
}
inline bool IsSignedFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagSigned);
}
inline bool IsIntegerFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagInteger);
}
inline bool IsIEEE754Format(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagFloat);
}
inline bool IsDepthFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagDepth);
}
inline bool IsStencilFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagStencil);
}
inline bool IsAlphaTestFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagAlphaTest);
}
inline bool IsXRFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagExtendedRange);
}
inline bool IsUNormFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagNormalized | kFormatFlagUnsigned);
}
inline bool IsSNormFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagNormalized | kFormatFlagSigned);
}
inline bool IsUIntFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagInteger | kFormatFlagUnsigned);
}
inline bool IsSIntFormat(GraphicsFormat format)
{
    return HasFormatFlags(format, kFormatFlagInteger | kFormatFlagSigned);
}
inline bool IsDepthStencilFormat(GraphicsFormat format)
{
    return IsDepthFormat(format) || IsStencilFormat(format);
}
inline bool HasAlphaChannel(GraphicsFormat format)
{
    return GetAlphaComponentCount(format) != 0;
}
inline bool IsAlphaOnlyFormat(GraphicsFormat format)
{
    return HasAlphaChannel(format) && GetColorComponentCount(format) == 0;
}

/// Whether it is uncompressed, with 32 or 16 bits for each component.
bool IsFloatFormat(GraphicsFormat format);
bool IsHalfFormat(GraphicsFormat format);
/// Whether it has at least three components in two bytes.
bool Is16BitPackedFormat(GraphicsFormat format);
/// Whether it holds colours above 1.
bool IsHDRFormat(GraphicsFormat format);
/// Whether a channel comes from another one.
bool IsSwizzleFormat(GraphicsFormat format);

constexpr bool IsDXTCFormat(GraphicsFormat format)
{
    return format >= kFormatBC1_SRGB && format <= kFormatBC3_UNorm;
}
constexpr bool IsRGTCFormat(GraphicsFormat format)
{
    return format >= kFormatBC4_UNorm && format <= kFormatBC5_SNorm;
}
constexpr bool IsBPTCFormat(GraphicsFormat format)
{
    return format >= kFormatBC6H_UFloat && format <= kFormatBC7_UNorm;
}
constexpr bool IsBCFormat(GraphicsFormat format)
{
    return format >= kFormatBC1_SRGB && format <= kFormatBC7_UNorm;
}
constexpr bool IsPVRTCFormat(GraphicsFormat format)
{
    return format >= kFormatRGB_PVRTC_2BPP_SRGB && format <= kFormatRGBA_PVRTC_4BPP_UNorm;
}
constexpr bool IsETC1Format(GraphicsFormat format)
{
    return format == kFormatETC_UNorm;
}
constexpr bool IsETC2Format(GraphicsFormat format)
{
    return format >= kFormatRGB_ETC2_SRGB && format <= kFormatRGBA_ETC2_UNorm;
}
constexpr bool IsETCFormat(GraphicsFormat format)
{
    return format >= kFormatETC_UNorm && format <= kFormatRGBA_ETC2_UNorm;
}
constexpr bool IsEACFormat(GraphicsFormat format)
{
    return format >= kFormatR_EAC_UNorm && format <= kFormatRG_EAC_SNorm;
}
constexpr bool IsASTCLDRFormat(GraphicsFormat format)
{
    return format >= kFormatASTC4X4_SRGB && format <= kFormatASTC12X12_UNorm;
}
constexpr bool IsASTCHDRFormat(GraphicsFormat format)
{
    return format >= kFormatASTC4X4_UFloat && format <= kFormatASTC12X12_UFloat;
}
constexpr bool IsASTCFormat(GraphicsFormat format)
{
    return IsASTCLDRFormat(format) || IsASTCHDRFormat(format);
}
/// Whether the engine has a decompressor of its own.
constexpr bool CanDecompressFormat(GraphicsFormat format)
{
    return IsBCFormat(format);
}

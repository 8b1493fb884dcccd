/*
 * Answers questions about texture formats from one constant table: name, pixel size, matching
 * graphics formats, a substitute with alpha, and a few yes-or-no properties. The lookups go
 * through GetDesc, which maps numbers outside the table to the entry for no format, so they need
 * no check by the caller. The way back, from a graphics format to a texture format, does not use
 * the table; it handles crunched formats with a switch and leaves the rest to another function.
 * Nothing here changes state, apart from the console line for unsupported formats.
 */
#include "Runtime/GfxDevice/TextureFormat.h"

#include "Runtime/Logging/Console.h"

namespace
{
// Bits that are combined in one byte. A format without kValid may still have other data in its
// row, so validity has to be asked for separately.
enum Properties : uint8_t
{
    kValid = 1,
    kCompressed = 2,
    kHDR = 4,
    kAlpha = 8
};

struct TextureFormatDesc
{
    const char* name;
    // Zero for block-compressed formats, where a single pixel has no size of its own, and for
    // unsupported ones. Sizes cannot be computed from it without checking for that.
    uint8_t bytes; // of a pixel
    // Graphics formats are kept in one byte each. A constant that does not fit would not compile
    // in the braced rows below.
    uint8_t linearFormat;
    // Zero makes GetGraphicsFormat fall back to the linear format, which relies on kFormatNone
    // being 0.
    uint8_t sRGBFormat; // or 0
    // The format to use when alpha is needed. Formats that have alpha name themselves; DXT1 names
    // DXT5, and RGB 16 bit names ARGB4444. Some without alpha, such as BC4, BC5 and BC6H, also
    // name themselves, so the result need not have any.
    uint8_t alphaFormat;
    uint8_t properties;
};

// The position of a row is the number of its format, so rows must not be moved or removed. The
// unsupported ones from 35 to 40 and 54 to 61 hold the places of unused numbers and name their own
// number as the alpha format. Those from 54 on still have graphics formats although they are not
// valid. Crunched formats share the graphics formats of their plain counterparts. A missing row at
// the end would be filled with zeros and have a null name.
constexpr TextureFormatDesc kDescs[kTextureFormatCount] = {
    {"Unsupported", 0, kFormatNone, kFormatNone, kTextureFormatNone, 0},
    {"Alpha 8", 1, kFormatAlpha8_UNorm, kFormatNone, kTextureFormatAlpha8, kValid | kAlpha},
    {"ARGB 16 bit", 2, kFormatBGRA4_UNorm, kFormatNone, kTextureFormatARGB4444, kValid | kAlpha},
    {"RGB 24 bit", 3, kFormatRGB8_UNorm, kFormatRGB8_SRGB, kTextureFormatARGB32, kValid},
    {"RGBA 32 bit", 4, kFormatRGBA8_UNorm, kFormatRGBA8_SRGB, kTextureFormatRGBA32, kValid | kAlpha},
    {"ARGB 32 bit", 4, kFormatARGB8_UNorm, kFormatARGB8_SRGB, kTextureFormatARGB32, kValid | kAlpha},
    {"ARGB float", 16, kFormatARGB32_SFloat, kFormatNone, kTextureFormatARGBFloat, kValid | kHDR | kAlpha},
    {"RGB 16 bit", 2, kFormatB5G6B5_UNorm, kFormatNone, kTextureFormatARGB4444, kValid},
    {"BGR 24 bit", 3, kFormatBGR8_UNorm, kFormatBGR8_SRGB, kTextureFormatARGB32, kValid},
    {"R 16 bit", 2, kFormatR16_UNorm, kFormatNone, kTextureFormatRGBA64, kValid},
    {"RGB Compressed DXT1|BC1", 0, kFormatBC1_UNorm, kFormatBC1_SRGB, kTextureFormatDXT5, kValid | kCompressed},
    {"RGBA Compressed DXT3|BC2", 0, kFormatBC2_UNorm, kFormatBC2_SRGB, kTextureFormatDXT3,
     kValid | kCompressed | kAlpha},
    {"RGBA Compressed DXT5|BC3", 0, kFormatBC3_UNorm, kFormatBC3_SRGB, kTextureFormatDXT5,
     kValid | kCompressed | kAlpha},
    {"RGBA 16 bit", 2, kFormatRGBA4_UNorm, kFormatNone, kTextureFormatRGBA4444, kValid | kAlpha},
    {"BGRA 32 bit", 4, kFormatBGRA8_UNorm, kFormatBGRA8_SRGB, kTextureFormatBGRA32, kValid | kAlpha},
    {"R Half", 2, kFormatR16_SFloat, kFormatNone, kTextureFormatRGBAHalf, kValid | kHDR},
    {"RG Half", 4, kFormatRG16_SFloat, kFormatNone, kTextureFormatRGBAHalf, kValid | kHDR},
    {"RGBA Half", 8, kFormatRGBA16_SFloat, kFormatNone, kTextureFormatRGBAHalf, kValid | kHDR | kAlpha},
    {"R Float", 4, kFormatR32_SFloat, kFormatNone, kTextureFormatRGBAFloat, kValid | kHDR},
    {"RG Float", 8, kFormatRG32_SFloat, kFormatNone, kTextureFormatRGBAFloat, kValid | kHDR},
    {"RGBA Float", 16, kFormatRGBA32_SFloat, kFormatNone, kTextureFormatRGBAFloat, kValid | kHDR | kAlpha},
    {"YUY2 Video Picture Encoding", 2, kFormatYUV, kFormatNone, kTextureFormatYUY2, kValid},
    {"RGB9e5 32 bit Shared Exponent Float", 4, kFormatRGB9E5_UFloat, kFormatNone, kTextureFormatRGBAHalf,
     kValid | kHDR},
    {"RGB Float", 12, kFormatRGB32_SFloat, kFormatNone, kTextureFormatRGBAFloat, kValid | kHDR},
    {"RGB HDR Compressed BC6H", 0, kFormatBC6H_UFloat, kFormatNone, kTextureFormatBC6H, kValid | kCompressed | kHDR},
    {"RGB(A) Compressed BC7", 0, kFormatBC7_UNorm, kFormatBC7_SRGB, kTextureFormatBC7, kValid | kCompressed | kAlpha},
    {"R Compressed BC4", 0, kFormatBC4_UNorm, kFormatNone, kTextureFormatBC4, kValid | kCompressed},
    {"RG Compressed BC5", 0, kFormatBC5_UNorm, kFormatNone, kTextureFormatBC5, kValid | kCompressed},
    {"RGB Crunched DXT1|BC1", 0, kFormatBC1_UNorm, kFormatBC1_SRGB, kTextureFormatDXT5, kValid | kCompressed},
    {"RGBA Crunched DXT5|BC3", 0, kFormatBC3_UNorm, kFormatBC3_SRGB, kTextureFormatDXT5Crunched,
     kValid | kCompressed | kAlpha},
    {"RGB Compressed PVRTC 2 bits", 0, kFormatRGB_PVRTC_2BPP_UNorm, kFormatRGB_PVRTC_2BPP_SRGB,
     kTextureFormatPVRTC_RGBA2, kValid | kCompressed},
    {"RGBA Compressed PVRTC 2 bits", 0, kFormatRGBA_PVRTC_2BPP_UNorm, kFormatRGBA_PVRTC_2BPP_SRGB,
     kTextureFormatPVRTC_RGBA2, kValid | kCompressed | kAlpha},
    {"RGB Compressed PVRTC 4 bits", 0, kFormatRGB_PVRTC_4BPP_UNorm, kFormatRGB_PVRTC_4BPP_SRGB,
     kTextureFormatPVRTC_RGBA4, kValid | kCompressed},
    {"RGBA Compressed PVRTC 4 bits", 0, kFormatRGBA_PVRTC_4BPP_UNorm, kFormatRGBA_PVRTC_4BPP_SRGB,
     kTextureFormatPVRTC_RGBA4, kValid | kCompressed | kAlpha},
    {"RGB Compressed ETC 4 bits", 0, kFormatETC_UNorm, kFormatRGB_ETC2_SRGB, kTextureFormatARGB4444,
     kValid | kCompressed},
    {"Unsupported", 0, kFormatNone, kFormatNone, 35, 0},
    {"Unsupported", 0, kFormatNone, kFormatNone, 36, 0},
    {"Unsupported", 0, kFormatNone, kFormatNone, 37, 0},
    {"Unsupported", 0, kFormatNone, kFormatNone, 38, 0},
    {"Unsupported", 0, kFormatNone, kFormatNone, 39, 0},
    {"Unsupported", 0, kFormatNone, kFormatNone, 40, 0},
    {"R Compressed EAC 4 bit", 0, kFormatR_EAC_UNorm, kFormatNone, kTextureFormatEAC_R, kValid | kCompressed},
    {"Signed R Compressed EAC 4 bit", 0, kFormatR_EAC_SNorm, kFormatNone, kTextureFormatEAC_R_Signed,
     kValid | kCompressed},
    {"RG Compressed EAC 8 bit", 0, kFormatRG_EAC_UNorm, kFormatNone, kTextureFormatEAC_RG, kValid | kCompressed},
    {"Signed RG Compressed EAC 8 bit", 0, kFormatRG_EAC_SNorm, kFormatNone, kTextureFormatEAC_RG_Signed,
     kValid | kCompressed},
    {"RGB Compressed ETC2 4 bits", 0, kFormatRGB_ETC2_UNorm, kFormatRGB_ETC2_SRGB, kTextureFormatETC2_RGBA8,
     kValid | kCompressed},
    {"RGB + 1-bit Alpha Compressed ETC2 4 bits", 0, kFormatETC2_Punchthrough_UNorm, kFormatETC2_Punchthrough_SRGB,
     kTextureFormatETC2_RGBA8, kValid | kCompressed | kAlpha},
    {"RGBA Compressed ETC2 8 bits", 0, kFormatRGBA_ETC2_UNorm, kFormatRGBA_ETC2_SRGB, kTextureFormatETC2_RGBA8,
     kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 4x4 block", 0, kFormatASTC4X4_UNorm, kFormatASTC4X4_SRGB, kTextureFormatASTC_4x4,
     kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 5x5 block", 0, kFormatASTC5X5_UNorm, kFormatASTC5X5_SRGB, kTextureFormatASTC_5x5,
     kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 6x6 block", 0, kFormatASTC6X6_UNorm, kFormatASTC6X6_SRGB, kTextureFormatASTC_6x6,
     kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 8x8 block", 0, kFormatASTC8X8_UNorm, kFormatASTC8X8_SRGB, kTextureFormatASTC_8x8,
     kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 10x10 block", 0, kFormatASTC10X10_UNorm, kFormatASTC10X10_SRGB, kTextureFormatASTC_10x10,
     kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 12x12 block", 0, kFormatASTC12X12_UNorm, kFormatASTC12X12_SRGB, kTextureFormatASTC_12x12,
     kValid | kCompressed | kAlpha},
    {"Unsupported", 0, kFormatASTC4X4_UNorm, kFormatASTC4X4_SRGB, 54, 0},
    {"Unsupported", 0, kFormatASTC5X5_UNorm, kFormatASTC5X5_SRGB, 55, 0},
    {"Unsupported", 0, kFormatASTC6X6_UNorm, kFormatASTC6X6_SRGB, 56, 0},
    {"Unsupported", 0, kFormatASTC8X8_UNorm, kFormatASTC8X8_SRGB, 57, 0},
    {"Unsupported", 0, kFormatASTC10X10_UNorm, kFormatASTC10X10_SRGB, 58, 0},
    {"Unsupported", 0, kFormatASTC12X12_UNorm, kFormatASTC12X12_SRGB, 59, 0},
    {"Unsupported", 0, kFormatETC_UNorm, kFormatNone, 60, 0},
    {"Unsupported", 0, kFormatRGBA_ETC2_UNorm, kFormatNone, 61, 0},
    {"RG 16", 2, kFormatRG8_UNorm, kFormatNone, kTextureFormatRGBA32, kValid},
    {"R 8", 1, kFormatR8_UNorm, kFormatNone, kTextureFormatRGBA32, kValid},
    {"RGB Crunched ETC", 0, kFormatETC_UNorm, kFormatRGB_ETC2_SRGB, kTextureFormatARGB4444, kValid | kCompressed},
    {"RGBA Crunched ETC2", 0, kFormatRGBA_ETC2_UNorm, kFormatRGBA_ETC2_SRGB, kTextureFormatETC2_RGBA8Crunched,
     kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC HDR 4x4 block", 0, kFormatASTC4X4_UFloat, kFormatNone, kTextureFormatASTC_HDR_4x4,
     kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 5x5 block", 0, kFormatASTC5X5_UFloat, kFormatNone, kTextureFormatASTC_HDR_5x5,
     kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 6x6 block", 0, kFormatASTC6X6_UFloat, kFormatNone, kTextureFormatASTC_HDR_6x6,
     kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 8x8 block", 0, kFormatASTC8X8_UFloat, kFormatNone, kTextureFormatASTC_HDR_8x8,
     kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 10x10 block", 0, kFormatASTC10X10_UFloat, kFormatNone, kTextureFormatASTC_HDR_10x10,
     kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 12x12 block", 0, kFormatASTC12X12_UFloat, kFormatNone, kTextureFormatASTC_HDR_12x12,
     kValid | kCompressed | kHDR | kAlpha},
    {"RG 32 bit", 4, kFormatRG16_UNorm, kFormatNone, kTextureFormatRGBA64, kValid},
    {"RGB 48 bit", 6, kFormatRGB16_UNorm, kFormatNone, kTextureFormatRGBA64, kValid},
    {"RGBA 64 bit", 8, kFormatRGBA16_UNorm, kFormatNone, kTextureFormatRGBA64, kValid | kAlpha},
};

// The cast to unsigned turns negative numbers into very large ones, so one comparison covers both
// ends: -1 becomes 4294967295 and gets the row of kTextureFormatNone. The reference points into
// the constant table and stays valid.
const TextureFormatDesc& GetDesc(TextureFormat format)
{
    return kDescs[uint32_t(format) < kTextureFormatCount ? format : kTextureFormatNone];
}
} // namespace

// Asking for sRGB is a wish, not a demand: RGBA 32 bit gives kFormatRGBA8_SRGB, but RGBA Half has
// no such variant and gives its linear format without notice. Formats that are not valid can give
// a result other than kFormatNone, such as 54 with ASTC 4x4.
GraphicsFormat GetGraphicsFormat(TextureFormat format, bool sRGB)
{
    const TextureFormatDesc& desc = GetDesc(format);
    return GraphicsFormat(sRGB && desc.sRGBFormat ? desc.sRGBFormat : desc.linearFormat);
}

// False for the placeholder rows and for numbers outside the table.
bool IsValidTextureFormat(TextureFormat format)
{
    return GetDesc(format).properties & kValid;
}

// Crunched formats count as compressed too.
bool IsCompressedTextureFormat(TextureFormat format)
{
    return GetDesc(format).properties & kCompressed;
}

// True for the float formats, the shared exponent one, BC6H and the ASTC HDR blocks. More bits
// alone do not count: RGBA 64 bit is normalized and gives false.
bool IsHDRTextureFormat(TextureFormat format)
{
    return GetDesc(format).properties & kHDR;
}

// Tells whether the format can hold alpha, not whether a texture makes use of it. BC7 and ASTC
// count for that reason, while DXT1 does not.
bool HasAlphaTextureFormat(TextureFormat format)
{
    return GetDesc(format).properties & kAlpha;
}

// May change more than the channels: crunched DXT1 becomes plain DXT5, and RGB ETC becomes
// uncompressed ARGB4444. The data has to be converted to match. Placeholder numbers within the
// table come back as they are; numbers outside it become kTextureFormatNone.
TextureFormat ConvertToAlphaFormat(TextureFormat format)
{
    return TextureFormat(GetDesc(format).alphaFormat);
}

// Gives 0 for compressed and unsupported formats, so check before dividing by it or computing a
// size.
int GetBytesFromTextureFormat(TextureFormat format)
{
    return GetDesc(format).bytes;
}

// The text is a constant that the caller must not free. It does not identify a format, as the
// placeholders share the name "Unsupported".
const char* GetTextureFormatString(TextureFormat format)
{
    return GetDesc(format).name;
}

// The graphics format alone cannot tell crunched data from plain, since both have the same one:
// BC1 may be DXT1 or crunched DXT1. The caller has to say which it is.
TextureFormat GetTextureFormat(GraphicsFormat format, bool crunched)
{
    if (!crunched)
        return GetTextureFormatFromDesc(format);
    switch (format)
    {
    case kFormatBC1_SRGB:
    case kFormatBC1_UNorm:
        return kTextureFormatDXT1Crunched;
    case kFormatBC3_SRGB:
    case kFormatBC3_UNorm:
        return kTextureFormatDXT5Crunched;
    // The sRGB variant of ETC is the ETC2 one, as in the table, so both lead back to the same
    // crunched format. The linear RGB ETC2 format does not belong to a crunched one and ends in
    // the default.
    case kFormatETC_UNorm:
    case kFormatRGB_ETC2_SRGB:
        return kTextureFormatETC_RGB4Crunched;
    case kFormatRGBA_ETC2_SRGB:
    case kFormatRGBA_ETC2_UNorm:
        return kTextureFormatETC2_RGBA8Crunched;
    // Crunching exists for these four formats only; for others the caller gets kTextureFormatNone
    // and has to handle it.
    default:
        return kTextureFormatNone;
    }
}

// Only writes the message; decompressing is up to the caller.
void LogUnsupportedFormat(GraphicsFormat format)
{
    // The temporary string lives until the end of the statement, so the pointer is valid during
    // the call.
    PrintfConsole("WARNING: %s format is not supported, decompressing texture\n", GetFormatString(format).c_str());
}

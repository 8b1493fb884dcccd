#include "Runtime/GfxDevice/TextureFormat.h"

#include "Runtime/Logging/Console.h"

namespace
{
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
    uint8_t bytes; // of a pixel
    uint8_t linearFormat;
    uint8_t sRGBFormat; // or 0
    uint8_t alphaFormat;
    uint8_t properties;
};

// clang-format off
constexpr TextureFormatDesc kDescs[kTextureFormatCount] = {
    {"Unsupported", 0, 0, 0, 0, 0},
    {"Alpha 8", 1, 54, 0, 1, kValid | kAlpha},
    {"ARGB 16 bit", 2, 67, 0, 2, kValid | kAlpha},
    {"RGB 24 bit", 3, 7, 3, 5, kValid},
    {"RGBA 32 bit", 4, 8, 4, 4, kValid | kAlpha},
    {"ARGB 32 bit", 4, 88, 87, 5, kValid | kAlpha},
    {"ARGB float", 16, 89, 0, 6, kValid | kHDR | kAlpha},
    {"RGB 16 bit", 2, 69, 0, 2, kValid},
    {"BGR 24 bit", 3, 58, 56, 5, kValid},
    {"R 16 bit", 2, 21, 0, 74, kValid},
    {"RGB Compressed DXT1|BC1", 0, 97, 96, 12, kValid | kCompressed},
    {"RGBA Compressed DXT3|BC2", 0, 99, 98, 11, kValid | kCompressed | kAlpha},
    {"RGBA Compressed DXT5|BC3", 0, 101, 100, 12, kValid | kCompressed | kAlpha},
    {"RGBA 16 bit", 2, 66, 0, 13, kValid | kAlpha},
    {"BGRA 32 bit", 4, 59, 57, 14, kValid | kAlpha},
    {"R Half", 2, 45, 0, 17, kValid | kHDR},
    {"RG Half", 4, 46, 0, 17, kValid | kHDR},
    {"RGBA Half", 8, 48, 0, 17, kValid | kHDR | kAlpha},
    {"R Float", 4, 49, 0, 20, kValid | kHDR},
    {"RG Float", 8, 50, 0, 20, kValid | kHDR},
    {"RGBA Float", 16, 52, 0, 20, kValid | kHDR | kAlpha},
    {"YUY2 Video Picture Encoding", 2, 141, 0, 21, kValid},
    {"RGB9e5 32 bit Shared Exponent Float", 4, 73, 0, 17, kValid | kHDR},
    {"RGB Float", 12, 51, 0, 20, kValid | kHDR},
    {"RGB HDR Compressed BC6H", 0, 106, 0, 24, kValid | kCompressed | kHDR},
    {"RGB(A) Compressed BC7", 0, 109, 108, 25, kValid | kCompressed | kAlpha},
    {"R Compressed BC4", 0, 102, 0, 26, kValid | kCompressed},
    {"RG Compressed BC5", 0, 104, 0, 27, kValid | kCompressed},
    {"RGB Crunched DXT1|BC1", 0, 97, 96, 12, kValid | kCompressed},
    {"RGBA Crunched DXT5|BC3", 0, 101, 100, 29, kValid | kCompressed | kAlpha},
    {"RGB Compressed PVRTC 2 bits", 0, 111, 110, 31, kValid | kCompressed},
    {"RGBA Compressed PVRTC 2 bits", 0, 115, 114, 31, kValid | kCompressed | kAlpha},
    {"RGB Compressed PVRTC 4 bits", 0, 113, 112, 33, kValid | kCompressed},
    {"RGBA Compressed PVRTC 4 bits", 0, 117, 116, 33, kValid | kCompressed | kAlpha},
    {"RGB Compressed ETC 4 bits", 0, 118, 119, 2, kValid | kCompressed},
    {"Unsupported", 0, 0, 0, 35, 0},
    {"Unsupported", 0, 0, 0, 36, 0},
    {"Unsupported", 0, 0, 0, 37, 0},
    {"Unsupported", 0, 0, 0, 38, 0},
    {"Unsupported", 0, 0, 0, 39, 0},
    {"Unsupported", 0, 0, 0, 40, 0},
    {"R Compressed EAC 4 bit", 0, 125, 0, 41, kValid | kCompressed},
    {"Signed R Compressed EAC 4 bit", 0, 126, 0, 42, kValid | kCompressed},
    {"RG Compressed EAC 8 bit", 0, 127, 0, 43, kValid | kCompressed},
    {"Signed RG Compressed EAC 8 bit", 0, 128, 0, 44, kValid | kCompressed},
    {"RGB Compressed ETC2 4 bits", 0, 120, 119, 47, kValid | kCompressed},
    {"RGB + 1-bit Alpha Compressed ETC2 4 bits", 0, 122, 121, 47, kValid | kCompressed | kAlpha},
    {"RGBA Compressed ETC2 8 bits", 0, 124, 123, 47, kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 4x4 block", 0, 130, 129, 48, kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 5x5 block", 0, 132, 131, 49, kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 6x6 block", 0, 134, 133, 50, kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 8x8 block", 0, 136, 135, 51, kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 10x10 block", 0, 138, 137, 52, kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC 12x12 block", 0, 140, 139, 53, kValid | kCompressed | kAlpha},
    {"Unsupported", 0, 130, 129, 54, 0},
    {"Unsupported", 0, 132, 131, 55, 0},
    {"Unsupported", 0, 134, 133, 56, 0},
    {"Unsupported", 0, 136, 135, 57, 0},
    {"Unsupported", 0, 138, 137, 58, 0},
    {"Unsupported", 0, 140, 139, 59, 0},
    {"Unsupported", 0, 118, 0, 60, 0},
    {"Unsupported", 0, 124, 0, 61, 0},
    {"RG 16", 2, 6, 0, 4, kValid},
    {"R 8", 1, 5, 0, 4, kValid},
    {"RGB Crunched ETC", 0, 118, 119, 2, kValid | kCompressed},
    {"RGBA Crunched ETC2", 0, 124, 123, 65, kValid | kCompressed | kAlpha},
    {"RGB(A) Compressed ASTC HDR 4x4 block", 0, 145, 0, 66, kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 5x5 block", 0, 146, 0, 67, kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 6x6 block", 0, 147, 0, 68, kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 8x8 block", 0, 148, 0, 69, kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 10x10 block", 0, 149, 0, 70, kValid | kCompressed | kHDR | kAlpha},
    {"RGB(A) Compressed ASTC HDR 12x12 block", 0, 150, 0, 71, kValid | kCompressed | kHDR | kAlpha},
    {"RG 32 bit", 4, 22, 0, 74, kValid},
    {"RGB 48 bit", 6, 23, 0, 74, kValid},
    {"RGBA 64 bit", 8, 24, 0, 74, kValid | kAlpha},
};
// clang-format on

const TextureFormatDesc& GetDesc(TextureFormat format)
{
    return kDescs[uint32_t(format) < kTextureFormatCount ? format : kTextureFormatNone];
}
} // namespace

GraphicsFormat GetGraphicsFormat(TextureFormat format, bool sRGB)
{
    const TextureFormatDesc& desc = GetDesc(format);
    return GraphicsFormat(sRGB && desc.sRGBFormat ? desc.sRGBFormat : desc.linearFormat);
}

bool IsValidTextureFormat(TextureFormat format)
{
    return GetDesc(format).properties & kValid;
}

bool IsCompressedTextureFormat(TextureFormat format)
{
    return GetDesc(format).properties & kCompressed;
}

bool IsHDRTextureFormat(TextureFormat format)
{
    return GetDesc(format).properties & kHDR;
}

bool HasAlphaTextureFormat(TextureFormat format)
{
    return GetDesc(format).properties & kAlpha;
}

TextureFormat ConvertToAlphaFormat(TextureFormat format)
{
    return TextureFormat(GetDesc(format).alphaFormat);
}

int GetBytesFromTextureFormat(TextureFormat format)
{
    return GetDesc(format).bytes;
}

const char* GetTextureFormatString(TextureFormat format)
{
    return GetDesc(format).name;
}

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
    case kFormatETC_UNorm:
    case kFormatRGB_ETC2_SRGB:
        return kTextureFormatETC_RGB4Crunched;
    case kFormatRGBA_ETC2_SRGB:
    case kFormatRGBA_ETC2_UNorm:
        return kTextureFormatETC2_RGBA8Crunched;
    default:
        return kTextureFormatNone;
    }
}

void LogUnsupportedFormat(GraphicsFormat format)
{
    PrintfConsole("WARNING: %s format is not supported, decompressing texture\n", GetFormatString(format).c_str());
}

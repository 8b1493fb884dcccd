/*
 * Holds a constant table with a row of facts for each graphics format, and answers questions about
 * a format, mostly from its row. A row has no key but its place, so the rows have to follow the
 * order of the enum; a format added at the end without a row would get zeros and no compile error.
 * The fallback fields lead from row to row until kFormatNone, as from kFormatAlpha16_UNorm by
 * kFormatAlpha8_UNorm to kFormatRGBA8_UNorm. GetBlockSize also asks which graphics device is
 * running, and Is16BitPackedFormat goes through it.
 */
#include "Runtime/GfxDevice/GraphicsFormat.h"

#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/RenderTextureFormat.h"
#include "Runtime/GfxDevice/TextureFormat.h"

namespace
{
// Set on the BC, PVRTC, ETC, EAC and ASTC rows, whose bytes belong to a whole block of texels:
// kFormatBC1_UNorm has 8 bytes for 4 x 4 texels, which is 4 bits a texel. A block larger than one
// texel doesn't imply this flag, as kFormatYUV and kFormatVideoAuto are 2 x 2 x 2 without it.
constexpr int kCompressed = kFormatFlagCompressed;
// Marks rows whose bit layout can't be relied on to follow from block size and component count:
// kFormatB5G6B5_UNorm has 16 bits for components of 5, 6 and 5. GetFormatString takes the name of
// such a row whole, so the name has to spell out the layout. The depth and stencil rows carry the
// flag too.
constexpr int kPacked = kFormatFlagPacked;
// Appears only together with kUNorm. The linear field of such a row names its _UNorm twin, which
// names it back in the sRGB field. A format without a twin, such as kFormatR16_UNorm, names itself
// in both fields.
constexpr int kSRGB = kFormatFlagSRGB;
// Used without a sign flag on the D16 and D24 rows, as kInteger is on kFormatS8_UInt and kFloat on
// the D32 rows. Such rows match none of the pairs of kind and sign below, as long as both flags of
// a pair are asked for.
constexpr int kNormalized = kFormatFlagNormalized;
constexpr int kInteger = kFormatFlagInteger;
constexpr int kFloat = kFormatFlagFloat;
// Also set on kFormatDepthAuto and kFormatShadowAuto, whose rows otherwise look like a 2-byte
// colour format with four components. GetDepthBits gives 0 for those two, so the flag doesn't
// promise a known number of depth bits.
constexpr int kDepth = kFormatFlagDepth;
// Comes with kDepth on the three combined formats and without it on kFormatS8_UInt. The combined
// rows count two components, one for depth and one for stencil.
constexpr int kStencil = kFormatFlagStencil;
// Set on the eight PVRTC rows and no others. Their blocks all have 8 bytes, so the rate comes from
// the block's width: 64 bits over 8 x 4 texels is 2 bits a texel, and over 4 x 4 it is 4.
constexpr int kWholeBlocks = kFormatFlagWholeBlocks;
// Marks formats whose alpha has just one or two bits. The BC1 rows have it although they count no
// alpha component and their swizzle ends in 1, so the flag can't be used to ask whether a format
// has an alpha component.
constexpr int kAlphaTest = kFormatFlagAlphaTest;
// Set on the XR rows, which are also packed and kUNorm. IsHDRFormat doesn't name these rows or
// test this flag itself.
constexpr int kExtendedRange = kFormatFlagExtendedRange;
// Goes together with the last field of a row: the eight 16-bit UNorm and SNorm rows with this flag
// point to a list, and the other rows hold nullptr. Change both or neither, or the flag would
// announce a list that isn't there.
constexpr int kSubstitutes = kFormatFlagSubstitutes;
// Set on the three Auto rows. They keep their place and their block data, so a lookup on one of
// them still gives an answer.
constexpr int kDeprecated = kFormatFlagDeprecated;
// Pairs one number kind with one sign. A row has at most one such pair, and a test for it has to
// ask for both bits: kUNorm and kUFloat share the unsigned flag, so a test for either bit would
// take one for the other.
constexpr int kUNorm = kFormatFlagNormalized | kFormatFlagUnsigned;
constexpr int kSNorm = kFormatFlagNormalized | kFormatFlagSigned;
constexpr int kUInt = kFormatFlagInteger | kFormatFlagUnsigned;
constexpr int kSInt = kFormatFlagInteger | kFormatFlagSigned;
constexpr int kUFloat = kFormatFlagFloat | kFormatFlagUnsigned;
constexpr int kSFloat = kFormatFlagFloat | kFormatFlagSigned;

// Lists formats that can stand in for kFormatR16_UNorm, finest first, closed by kFormatNone
// because the row keeps no length. A 32-bit float has 24 significant bits and keeps all 65536
// steps apart; a half has 11, so just below 1 about 32 steps fall together; 8 bits leave 256. At
// equal precision the narrower format stands first. The elements are uint8_t, and braces don't
// allow narrowing, so a format value above 255 would stop the build here.
constexpr uint8_t kSubstitutesOfR16_UNorm[] = {kFormatR32_SFloat, kFormatR16_SFloat,  kFormatRGBA16_SFloat,
                                               kFormatR8_UNorm,   kFormatRGBA8_UNorm, kFormatNone};
constexpr uint8_t kSubstitutesOfRG16_UNorm[] = {kFormatRG32_SFloat, kFormatRG16_SFloat, kFormatRGBA16_SFloat,
                                                kFormatRG8_UNorm,   kFormatRGBA8_UNorm, kFormatNone};
// Both float sizes come with three and with four channels, since GPUs often don't support
// three-channel formats. The four-channel ones cost more memory, 16 bytes a texel against 12 at 32
// bits, and bring an alpha that the source doesn't have.
constexpr uint8_t kSubstitutesOfRGB16_UNorm[] = {kFormatRGB32_SFloat,  kFormatRGBA32_SFloat, kFormatRGB16_SFloat,
                                                 kFormatRGBA16_SFloat, kFormatRGBA8_UNorm,   kFormatNone};
// The source already has four channels, so only the precision steps down: 16, 8 and then 4 bytes a
// texel.
constexpr uint8_t kSubstitutesOfRGBA16_UNorm[] = {kFormatRGBA32_SFloat, kFormatRGBA16_SFloat, kFormatRGBA8_UNorm,
                                                  kFormatNone};
// Floats come first here for the sign as well as for the precision. The 8-bit signed formats still
// hold -1 to 1, while kFormatRGBA8_UNorm, the last resort, holds 0 to 1 and has no place for
// negative values unless they are remapped.
constexpr uint8_t kSubstitutesOfR16_SNorm[] = {kFormatR32_SFloat, kFormatR16_SFloat,  kFormatRGBA16_SFloat,
                                               kFormatR8_SNorm,   kFormatRGBA8_SNorm, kFormatRGBA8_UNorm,
                                               kFormatNone};
constexpr uint8_t kSubstitutesOfRG16_SNorm[] = {kFormatRG32_SFloat, kFormatRG16_SFloat, kFormatRGBA16_SFloat,
                                                kFormatRG8_UNorm,   kFormatRGBA8_SNorm, kFormatRGBA8_UNorm,
                                                kFormatNone};
constexpr uint8_t kSubstitutesOfRGB16_SNorm[] = {kFormatRGB32_SFloat,  kFormatRGBA32_SFloat, kFormatRGB16_SFloat,
                                                 kFormatRGBA16_SFloat, kFormatRGBA8_SNorm,   kFormatRGBA8_UNorm,
                                                 kFormatNone};
// Four channels are kept throughout, so what is given up along the list is first precision and,
// only with the last format, the sign.
constexpr uint8_t kSubstitutesOfRGBA16_SNorm[] = {kFormatRGBA32_SFloat, kFormatRGBA16_SFloat, kFormatRGBA8_SNorm,
                                                  kFormatRGBA8_UNorm, kFormatNone};
} // namespace

// clang-format off
const GraphicsFormatDesc g_GraphicsFormatDescs[kGraphicsFormatCount] = {
    // block size, width, height, depth, swizzle, colour and alpha components, flags, then the formats: linear, sRGB,
    // with alpha, fallback, texture format, render texture format
    {0, 0, 0, 0, "0001", 0, 0, 0, // kFormatNone
     kFormatNone, kFormatNone, kFormatNone, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "None", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kUNorm | kSRGB, // kFormatR8_SRGB
     kFormatR8_UNorm, kFormatR8_SRGB, kFormatRGBA8_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatR8, kRenderTextureFormatR8, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kUNorm | kSRGB, // kFormatRG8_SRGB
     kFormatRG8_UNorm, kFormatRG8_SRGB, kFormatRGBA8_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatRG16, kRenderTextureFormatRG16, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kUNorm | kSRGB, // kFormatRGB8_SRGB
     kFormatRGB8_UNorm, kFormatRGB8_SRGB, kFormatRGBA8_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatRGB24, kRenderTextureFormatCount, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUNorm | kSRGB, // kFormatRGBA8_SRGB
     kFormatRGBA8_UNorm, kFormatRGBA8_SRGB, kFormatRGBA8_SRGB, kFormatRGBA8_UNorm,
     kTextureFormatRGBA32, kRenderTextureFormatARGB32, "R8B8G8A8", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kUNorm, // kFormatR8_UNorm
     kFormatR8_UNorm, kFormatR8_SRGB, kFormatRGBA8_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatR8, kRenderTextureFormatR8, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kUNorm, // kFormatRG8_UNorm
     kFormatRG8_UNorm, kFormatRG8_SRGB, kFormatRGBA8_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatRG16, kRenderTextureFormatRG16, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kUNorm, // kFormatRGB8_UNorm
     kFormatRGB8_UNorm, kFormatRGB8_SRGB, kFormatRGBA8_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatRGB24, kRenderTextureFormatCount, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUNorm, // kFormatRGBA8_UNorm
     kFormatRGBA8_UNorm, kFormatRGBA8_SRGB, kFormatRGBA8_UNorm, kFormatNone,
     kTextureFormatRGBA32, kRenderTextureFormatARGB32, "R8B8G8A8", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kSNorm, // kFormatR8_SNorm
     kFormatR8_SNorm, kFormatR8_SNorm, kFormatRGBA8_SNorm, kFormatRGBA8_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kSNorm, // kFormatRG8_SNorm
     kFormatRG8_SNorm, kFormatRG8_SNorm, kFormatRGBA8_SNorm, kFormatRGBA8_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kSNorm, // kFormatRGB8_SNorm
     kFormatRGB8_SNorm, kFormatRGB8_SNorm, kFormatRGBA8_SNorm, kFormatRGBA8_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kSNorm, // kFormatRGBA8_SNorm
     kFormatRGBA8_SNorm, kFormatRGBA8_SNorm, kFormatRGBA8_SNorm, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "R8B8G8A8", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kUInt, // kFormatR8_UInt
     kFormatR8_UInt, kFormatR8_UInt, kFormatRGBA8_UInt, kFormatRGBA8_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kUInt, // kFormatRG8_UInt
     kFormatRG8_UInt, kFormatRG8_UInt, kFormatRGBA8_UInt, kFormatRGBA8_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kUInt, // kFormatRGB8_UInt
     kFormatRGB8_UInt, kFormatRGB8_UInt, kFormatRGBA8_UInt, kFormatRGBA8_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUInt, // kFormatRGBA8_UInt
     kFormatRGBA8_UInt, kFormatRGBA8_UInt, kFormatRGBA8_UInt, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "R8B8G8A8", nullptr},
    {1, 1, 1, 1, "R001", 1, 0, kSInt, // kFormatR8_SInt
     kFormatR8_SInt, kFormatR8_SInt, kFormatRGBA8_SInt, kFormatRGBA8_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R8", nullptr},
    {2, 1, 1, 1, "RG01", 2, 0, kSInt, // kFormatRG8_SInt
     kFormatRG8_SInt, kFormatRG8_SInt, kFormatRGBA8_SInt, kFormatRGBA8_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R8G8", nullptr},
    {3, 1, 1, 1, "RGB1", 3, 0, kSInt, // kFormatRGB8_SInt
     kFormatRGB8_SInt, kFormatRGB8_SInt, kFormatRGBA8_SInt, kFormatRGBA8_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R8G8B8", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kSInt, // kFormatRGBA8_SInt
     kFormatRGBA8_SInt, kFormatRGBA8_SInt, kFormatRGBA8_SInt, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "R8B8G8A8", nullptr},
    {2, 1, 1, 1, "R001", 1, 0, kUNorm | kSubstitutes, // kFormatR16_UNorm
     kFormatR16_UNorm, kFormatR16_UNorm, kFormatRGBA16_UNorm, kFormatRGBA16_UNorm,
     kTextureFormatR16, kRenderTextureFormatR16, "R16", kSubstitutesOfR16_UNorm},
    {4, 1, 1, 1, "RG01", 2, 0, kUNorm | kSubstitutes, // kFormatRG16_UNorm
     kFormatRG16_UNorm, kFormatRG16_UNorm, kFormatRGBA16_UNorm, kFormatRGBA16_UNorm,
     kTextureFormatRG32, kRenderTextureFormatRG32, "R16G16", kSubstitutesOfRG16_UNorm},
    {6, 1, 1, 1, "RGB1", 3, 0, kUNorm | kSubstitutes, // kFormatRGB16_UNorm
     kFormatRGB16_UNorm, kFormatRGB16_UNorm, kFormatRGBA16_UNorm, kFormatRGBA16_UNorm,
     kTextureFormatRGB48, kRenderTextureFormatCount, "R16G16B16", kSubstitutesOfRGB16_UNorm},
    {8, 1, 1, 1, "RGBA", 3, 1, kUNorm | kSubstitutes, // kFormatRGBA16_UNorm
     kFormatRGBA16_UNorm, kFormatRGBA16_UNorm, kFormatRGBA16_UNorm, kFormatNone,
     kTextureFormatRGBA64, kRenderTextureFormatARGB64, "R16G16B16A16", kSubstitutesOfRGBA16_UNorm},
    {2, 1, 1, 1, "R001", 1, 0, kSNorm | kSubstitutes, // kFormatR16_SNorm
     kFormatR16_SNorm, kFormatR16_SNorm, kFormatRGBA16_SNorm, kFormatRGBA16_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "R16", kSubstitutesOfR16_SNorm},
    {4, 1, 1, 1, "RG01", 2, 0, kSNorm | kSubstitutes, // kFormatRG16_SNorm
     kFormatRG16_SNorm, kFormatRG16_SNorm, kFormatRGBA16_SNorm, kFormatRGBA16_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "R16G16", kSubstitutesOfRG16_SNorm},
    {6, 1, 1, 1, "RGB1", 3, 0, kSNorm | kSubstitutes, // kFormatRGB16_SNorm
     kFormatRGB16_SNorm, kFormatRGB16_SNorm, kFormatRGBA16_SNorm, kFormatRGBA16_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "R16G16B16", kSubstitutesOfRGB16_SNorm},
    {8, 1, 1, 1, "RGBA", 3, 1, kSNorm | kSubstitutes, // kFormatRGBA16_SNorm
     kFormatRGBA16_SNorm, kFormatRGBA16_SNorm, kFormatRGBA16_SNorm, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "R16G16B16A16", kSubstitutesOfRGBA16_SNorm},
    {2, 1, 1, 1, "R001", 1, 0, kUInt, // kFormatR16_UInt
     kFormatR16_UInt, kFormatR16_UInt, kFormatRGBA16_UInt, kFormatRGBA16_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R16", nullptr},
    {4, 1, 1, 1, "RG01", 2, 0, kUInt, // kFormatRG16_UInt
     kFormatRG16_UInt, kFormatRG16_UInt, kFormatRGBA16_UInt, kFormatRGBA16_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R16G16", nullptr},
    {6, 1, 1, 1, "RGB1", 3, 0, kUInt, // kFormatRGB16_UInt
     kFormatRGB16_UInt, kFormatRGB16_UInt, kFormatRGBA16_UInt, kFormatRGBA16_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R16G16B16", nullptr},
    {8, 1, 1, 1, "RGBA", 3, 1, kUInt, // kFormatRGBA16_UInt
     kFormatRGBA16_UInt, kFormatRGBA16_UInt, kFormatRGBA16_UInt, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatRGBAUShort, "R16G16B16A16", nullptr},
    {2, 1, 1, 1, "R001", 1, 0, kSInt, // kFormatR16_SInt
     kFormatR16_SInt, kFormatR16_SInt, kFormatRGBA16_SInt, kFormatRGBA16_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R16", nullptr},
    {4, 1, 1, 1, "RG01", 2, 0, kSInt, // kFormatRG16_SInt
     kFormatRG16_SInt, kFormatRG16_SInt, kFormatRGBA16_SInt, kFormatRGBA16_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R16G16", nullptr},
    {6, 1, 1, 1, "RGB1", 3, 0, kSInt, // kFormatRGB16_SInt
     kFormatRGB16_SInt, kFormatRGB16_SInt, kFormatRGBA16_SInt, kFormatRGBA16_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R16G16B16", nullptr},
    {8, 1, 1, 1, "RGBA", 3, 1, kSInt, // kFormatRGBA16_SInt
     kFormatRGBA16_SInt, kFormatRGBA16_SInt, kFormatRGBA16_SInt, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "R16G16B16A16", nullptr},
    {4, 1, 1, 1, "R001", 1, 0, kUInt, // kFormatR32_UInt
     kFormatR32_UInt, kFormatR32_UInt, kFormatRGBA32_UInt, kFormatRGBA32_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R32", nullptr},
    {8, 1, 1, 1, "RG01", 2, 0, kUInt, // kFormatRG32_UInt
     kFormatRG32_UInt, kFormatRG32_UInt, kFormatRGBA32_UInt, kFormatRGBA32_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R32G32", nullptr},
    {12, 1, 1, 1, "RGB1", 3, 0, kUInt, // kFormatRGB32_UInt
     kFormatRGB32_UInt, kFormatRGB32_UInt, kFormatRGBA32_UInt, kFormatRGBA32_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R32G32B32", nullptr},
    {16, 1, 1, 1, "RGBA", 3, 1, kUInt, // kFormatRGBA32_UInt
     kFormatRGBA32_UInt, kFormatRGBA32_UInt, kFormatRGBA32_UInt, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "R32G32B32A32", nullptr},
    {4, 1, 1, 1, "R001", 1, 0, kSInt, // kFormatR32_SInt
     kFormatR32_SInt, kFormatR32_SInt, kFormatRGBA32_SInt, kFormatRGBA32_SInt,
     kTextureFormatNone, kRenderTextureFormatRInt, "R32", nullptr},
    {8, 1, 1, 1, "RG01", 2, 0, kSInt, // kFormatRG32_SInt
     kFormatRG32_SInt, kFormatRG32_SInt, kFormatRGBA32_SInt, kFormatRGBA32_SInt,
     kTextureFormatNone, kRenderTextureFormatRGInt, "R32G32", nullptr},
    {12, 1, 1, 1, "RGB1", 3, 0, kSInt, // kFormatRGB32_SInt
     kFormatRGB32_SInt, kFormatRGB32_SInt, kFormatRGBA32_SInt, kFormatRGBA32_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "R32G32B32", nullptr},
    {16, 1, 1, 1, "RGBA", 3, 1, kSInt, // kFormatRGBA32_SInt
     kFormatRGBA32_SInt, kFormatRGBA32_SInt, kFormatRGBA32_SInt, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatARGBInt, "R32G32B32A32", nullptr},
    {2, 1, 1, 1, "R001", 1, 0, kSFloat, // kFormatR16_SFloat
     kFormatR16_SFloat, kFormatR16_SFloat, kFormatRGBA16_SFloat, kFormatRGBA16_SFloat,
     kTextureFormatRHalf, kRenderTextureFormatRHalf, "RHalf", nullptr},
    {4, 1, 1, 1, "RG01", 2, 0, kSFloat, // kFormatRG16_SFloat
     kFormatRG16_SFloat, kFormatRG16_SFloat, kFormatRGBA16_SFloat, kFormatRGBA16_SFloat,
     kTextureFormatRGHalf, kRenderTextureFormatRGHalf, "RGHalf", nullptr},
    {6, 1, 1, 1, "RGB1", 3, 0, kSFloat, // kFormatRGB16_SFloat
     kFormatRGB16_SFloat, kFormatRGB16_SFloat, kFormatRGBA16_SFloat, kFormatRGBA16_SFloat,
     kTextureFormatNone, kRenderTextureFormatCount, "RGBHalf", nullptr},
    {8, 1, 1, 1, "RGBA", 3, 1, kSFloat, // kFormatRGBA16_SFloat
     kFormatRGBA16_SFloat, kFormatRGBA16_SFloat, kFormatRGBA16_SFloat, kFormatRGBA32_SFloat,
     kTextureFormatRGBAHalf, kRenderTextureFormatARGBHalf, "RGBAHalf", nullptr},
    {4, 1, 1, 1, "R001", 1, 0, kSFloat, // kFormatR32_SFloat
     kFormatR32_SFloat, kFormatR32_SFloat, kFormatRGBA32_SFloat, kFormatRGBA32_SFloat,
     kTextureFormatRFloat, kRenderTextureFormatRFloat, "RFloat", nullptr},
    {8, 1, 1, 1, "RG01", 2, 0, kSFloat, // kFormatRG32_SFloat
     kFormatRG32_SFloat, kFormatRG32_SFloat, kFormatRGBA32_SFloat, kFormatRGBA32_SFloat,
     kTextureFormatRGFloat, kRenderTextureFormatRGFloat, "RGFloat", nullptr},
    {12, 1, 1, 1, "RGB1", 3, 0, kSFloat, // kFormatRGB32_SFloat
     kFormatRGB32_SFloat, kFormatRGB32_SFloat, kFormatRGBA32_SFloat, kFormatRGBA32_SFloat,
     kTextureFormatRGBFloat, kRenderTextureFormatCount, "RGBFloat", nullptr},
    {16, 1, 1, 1, "RGBA", 3, 1, kSFloat, // kFormatRGBA32_SFloat
     kFormatRGBA32_SFloat, kFormatRGBA32_SFloat, kFormatRGBA32_SFloat, kFormatNone,
     kTextureFormatRGBAFloat, kRenderTextureFormatARGBFloat, "RGBAFloat", nullptr},
    {1, 1, 1, 1, "000R", 1, 0, kUNorm, // kFormatLuminance8_UNorm
     kFormatLuminance8_UNorm, kFormatLuminance8_UNorm, kFormatRGBA8_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "L8", nullptr},
    {1, 1, 1, 1, "000R", 0, 1, kUNorm, // kFormatAlpha8_UNorm
     kFormatAlpha8_UNorm, kFormatAlpha8_UNorm, kFormatAlpha8_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatAlpha8, kRenderTextureFormatCount, "A8", nullptr},
    {2, 1, 1, 1, "000R", 0, 1, kUNorm, // kFormatAlpha16_UNorm
     kFormatAlpha16_UNorm, kFormatAlpha16_UNorm, kFormatAlpha16_UNorm, kFormatAlpha8_UNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "A16", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kUNorm | kSRGB, // kFormatBGR8_SRGB
     kFormatBGR8_UNorm, kFormatBGR8_SRGB, kFormatBGRA8_SRGB, kFormatRGB8_SRGB,
     kTextureFormatBGR24, kRenderTextureFormatCount, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm | kSRGB, // kFormatBGRA8_SRGB
     kFormatBGRA8_UNorm, kFormatBGRA8_SRGB, kFormatBGRA8_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatBGRA32, kRenderTextureFormatBGRA32, "B8G8R8A8", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kUNorm, // kFormatBGR8_UNorm
     kFormatBGR8_UNorm, kFormatBGR8_SRGB, kFormatBGRA8_UNorm, kFormatRGB8_UNorm,
     kTextureFormatBGR24, kRenderTextureFormatCount, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm, // kFormatBGRA8_UNorm
     kFormatBGRA8_UNorm, kFormatBGRA8_SRGB, kFormatBGRA8_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatBGRA32, kRenderTextureFormatBGRA32, "B8G8R8A8", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kSNorm, // kFormatBGR8_SNorm
     kFormatBGR8_SNorm, kFormatBGR8_SNorm, kFormatBGRA8_SNorm, kFormatRGB8_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kSNorm, // kFormatBGRA8_SNorm
     kFormatBGRA8_SNorm, kFormatBGRA8_SNorm, kFormatBGRA8_SNorm, kFormatRGBA8_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "B8G8R8A8", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kUInt, // kFormatBGR8_UInt
     kFormatBGR8_UInt, kFormatBGR8_UInt, kFormatBGRA8_UInt, kFormatRGB8_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUInt, // kFormatBGRA8_UInt
     kFormatBGRA8_UInt, kFormatBGRA8_UInt, kFormatBGRA8_UInt, kFormatRGBA8_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "B8G8R8A8", nullptr},
    {3, 1, 1, 1, "BGR1", 3, 0, kSInt, // kFormatBGR8_SInt
     kFormatBGR8_SInt, kFormatBGR8_SInt, kFormatBGRA8_SInt, kFormatRGB8_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "B8G8R8", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kSInt, // kFormatBGRA8_SInt
     kFormatBGRA8_SInt, kFormatBGRA8_SInt, kFormatBGRA8_SInt, kFormatRGBA8_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "B8G8R8A8", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked, // kFormatRGBA4_UNorm
     kFormatRGBA4_UNorm, kFormatRGBA4_UNorm, kFormatRGBA4_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatRGBA4444, kRenderTextureFormatCount, "RGBA4", nullptr},
    {2, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked, // kFormatBGRA4_UNorm
     kFormatBGRA4_UNorm, kFormatBGRA4_UNorm, kFormatBGRA4_UNorm, kFormatRGBA4_UNorm,
     kTextureFormatARGB4444, kRenderTextureFormatARGB4444, "BGRA4", nullptr},
    {2, 1, 1, 1, "RGB1", 3, 0, kUNorm | kPacked, // kFormatR5G6B5_UNorm
     kFormatR5G6B5_UNorm, kFormatR5G6B5_UNorm, kFormatRGBA4_UNorm, kFormatRGB8_UNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "R5G6B5", nullptr},
    {2, 1, 1, 1, "RGB1", 3, 0, kUNorm | kPacked, // kFormatB5G6B5_UNorm
     kFormatB5G6B5_UNorm, kFormatB5G6B5_UNorm, kFormatBGRA4_UNorm, kFormatR5G6B5_UNorm,
     kTextureFormatRGB565, kRenderTextureFormatRGB565, "B5G6B5", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kAlphaTest, // kFormatRGB5A1_UNorm
     kFormatRGB5A1_UNorm, kFormatRGB5A1_UNorm, kFormatRGBA4_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "RGB5A1", nullptr},
    {2, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked | kAlphaTest, // kFormatBGR5A1_UNorm
     kFormatBGR5A1_UNorm, kFormatBGR5A1_UNorm, kFormatBGRA4_UNorm, kFormatRGB5A1_UNorm,
     kTextureFormatNone, kRenderTextureFormatARGB1555, "BGR5A1", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kAlphaTest, // kFormatA1RGB5_UNorm
     kFormatA1RGB5_UNorm, kFormatA1RGB5_UNorm, kFormatRGBA4_UNorm, kFormatBGR5A1_UNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "A1RGB5", nullptr},
    {4, 1, 1, 1, "RGB1", 3, 0, kUFloat | kPacked, // kFormatRGB9E5_UFloat
     kFormatRGB9E5_UFloat, kFormatRGB9E5_UFloat, kFormatRGBA16_SFloat, kFormatRGB16_SFloat,
     kTextureFormatRGB9e5Float, kRenderTextureFormatCount, "RGB9E5", nullptr},
    {4, 1, 1, 1, "RGB1", 3, 0, kUFloat | kPacked, // kFormatRG11B10_UFloat
     kFormatRG11B10_UFloat, kFormatRG11B10_UFloat, kFormatRGBA16_SFloat, kFormatRGB16_SFloat,
     kTextureFormatNone, kRenderTextureFormatRGB111110Float, "RG11B10", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kAlphaTest, // kFormatRGB10A2_UNorm
     kFormatRGB10A2_UNorm, kFormatRGB10A2_UNorm, kFormatRGB10A2_UNorm, kFormatRGBA16_UNorm,
     kTextureFormatNone, kRenderTextureFormatARGB2101010, "RGB10A2", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kUInt | kPacked | kAlphaTest, // kFormatRGB10A2_UInt
     kFormatRGB10A2_UInt, kFormatRGB10A2_UInt, kFormatRGB10A2_UInt, kFormatRGBA16_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "RGB10A2", nullptr},
    {4, 1, 1, 1, "RGBA", 3, 1, kSInt | kPacked | kAlphaTest, // kFormatRGB10A2_SInt
     kFormatRGB10A2_SInt, kFormatRGB10A2_SInt, kFormatRGB10A2_SInt, kFormatRGBA16_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "RGB10A2", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked | kAlphaTest, // kFormatBGR10A2_UNorm
     kFormatBGR10A2_UNorm, kFormatBGR10A2_UNorm, kFormatBGR10A2_UNorm, kFormatRGB10A2_UNorm,
     kTextureFormatNone, kRenderTextureFormatARGB2101010, "BGR10A2", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUInt | kPacked | kAlphaTest, // kFormatBGR10A2_UInt
     kFormatBGR10A2_UInt, kFormatBGR10A2_UInt, kFormatBGR10A2_UInt, kFormatRGB10A2_UInt,
     kTextureFormatNone, kRenderTextureFormatCount, "BGR10A2", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kSInt | kPacked | kAlphaTest, // kFormatBGR10A2_SInt
     kFormatBGR10A2_SInt, kFormatBGR10A2_SInt, kFormatBGR10A2_SInt, kFormatRGB10A2_SInt,
     kTextureFormatNone, kRenderTextureFormatCount, "BGR10A2", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm | kSRGB | kPacked | kAlphaTest | kExtendedRange, // kFormatBGR10A2XR_SRGB
     kFormatBGR10A2XR_UNorm, kFormatBGR10A2XR_SRGB, kFormatBGR10A2XR_SRGB, kFormatRGBA16_UNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "BGR10A2XR", nullptr},
    {4, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked | kAlphaTest | kExtendedRange, // kFormatBGR10A2XR_UNorm
     kFormatBGR10A2XR_UNorm, kFormatBGR10A2XR_SRGB, kFormatBGR10A2XR_UNorm, kFormatRGBA16_UNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "BGR10A2XR", nullptr},
    {4, 1, 1, 1, "BGR1", 3, 0, kUNorm | kSRGB | kPacked | kExtendedRange, // kFormatBGR10XR_SRGB
     kFormatBGR10XR_UNorm, kFormatBGR10XR_SRGB, kFormatBGRA10XR_SRGB, kFormatRGBA16_UNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "BGR10XR", nullptr},
    {4, 1, 1, 1, "BGR1", 3, 0, kUNorm | kPacked | kExtendedRange, // kFormatBGR10XR_UNorm
     kFormatBGR10XR_UNorm, kFormatBGR10XR_SRGB, kFormatBGRA10XR_UNorm, kFormatRGBA16_UNorm,
     kTextureFormatNone, kRenderTextureFormatBGR101010XR, "BGR10XR", nullptr},
    {8, 1, 1, 1, "BGRA", 3, 1, kUNorm | kSRGB | kPacked | kExtendedRange, // kFormatBGRA10XR_SRGB
     kFormatBGRA10XR_UNorm, kFormatBGRA10XR_SRGB, kFormatBGRA10XR_SRGB, kFormatRGBA16_UNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "BGRA10XR", nullptr},
    {8, 1, 1, 1, "BGRA", 3, 1, kUNorm | kPacked | kExtendedRange, // kFormatBGRA10XR_UNorm
     kFormatBGRA10XR_UNorm, kFormatBGRA10XR_SRGB, kFormatBGRA10XR_UNorm, kFormatRGBA16_UNorm,
     kTextureFormatNone, kRenderTextureFormatBGRA10101010XR, "BGRA10XR", nullptr},
    {4, 1, 1, 1, "ARGB", 3, 1, kUNorm | kSRGB, // kFormatARGB8_SRGB
     kFormatARGB8_UNorm, kFormatARGB8_SRGB, kFormatARGB8_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatARGB32, kRenderTextureFormatBGRA32, "A8R8G8B8", nullptr},
    {4, 1, 1, 1, "ARGB", 3, 1, kUNorm, // kFormatARGB8_UNorm
     kFormatARGB8_UNorm, kFormatARGB8_SRGB, kFormatARGB8_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatARGB32, kRenderTextureFormatBGRA32, "A8R8G8B8", nullptr},
    {16, 1, 1, 1, "ARGB", 3, 1, kSFloat, // kFormatARGB32_SFloat
     kFormatARGB32_SFloat, kFormatARGB32_SFloat, kFormatARGB32_SFloat, kFormatRGBA32_SFloat,
     kTextureFormatARGBFloat, kRenderTextureFormatCount, "ARGB Float", nullptr},
    {2, 1, 1, 1, "RGBA", 1, 0, kPacked | kNormalized | kDepth, // kFormatD16_UNorm
     kFormatD16_UNorm, kFormatD16_UNorm, kFormatNone, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "D16 UNorm", nullptr},
    {3, 1, 1, 1, "RGBA", 1, 0, kPacked | kNormalized | kDepth, // kFormatD24_UNorm
     kFormatD24_UNorm, kFormatD24_UNorm, kFormatNone, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "D24 UNorm", nullptr},
    {4, 1, 1, 1, "RGBA", 2, 0, kPacked | kNormalized | kDepth | kStencil, // kFormatD24_UNorm_S8_UInt
     kFormatD24_UNorm_S8_UInt, kFormatD24_UNorm_S8_UInt, kFormatNone, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "D24 UNorm S8 UInt", nullptr},
    {4, 1, 1, 1, "RGBA", 1, 0, kPacked | kFloat | kDepth, // kFormatD32_SFloat
     kFormatD32_SFloat, kFormatD32_SFloat, kFormatNone, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "D32 SFloat", nullptr},
    {8, 1, 1, 1, "RGBA", 2, 0, kPacked | kFloat | kDepth | kStencil, // kFormatD32_SFloat_S8_UInt
     kFormatD32_SFloat_S8_UInt, kFormatD32_SFloat_S8_UInt, kFormatNone, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "D32 SFloat S8 UInt", nullptr},
    {1, 1, 1, 1, "RGBA", 1, 0, kPacked | kInteger | kStencil, // kFormatS8_UInt
     kFormatS8_UInt, kFormatS8_UInt, kFormatNone, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "S8 UInt", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kSRGB | kCompressed | kAlphaTest, // kFormatBC1_SRGB
     kFormatBC1_UNorm, kFormatBC1_SRGB, kFormatBC3_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatDXT1, kRenderTextureFormatCount, "DXT1|BC1", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed | kAlphaTest, // kFormatBC1_UNorm
     kFormatBC1_UNorm, kFormatBC1_SRGB, kFormatBC3_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatDXT1, kRenderTextureFormatCount, "DXT1|BC1", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatBC2_SRGB
     kFormatBC2_UNorm, kFormatBC2_SRGB, kFormatBC2_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatDXT3, kRenderTextureFormatCount, "DXT3|BC2", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatBC2_UNorm
     kFormatBC2_UNorm, kFormatBC2_SRGB, kFormatBC2_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatDXT3, kRenderTextureFormatCount, "DXT3|BC2", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatBC3_SRGB
     kFormatBC3_UNorm, kFormatBC3_SRGB, kFormatBC3_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatDXT5, kRenderTextureFormatCount, "DXT5|BC3", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatBC3_UNorm
     kFormatBC3_UNorm, kFormatBC3_SRGB, kFormatBC3_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatDXT5, kRenderTextureFormatCount, "DXT5|BC3", nullptr},
    {8, 4, 4, 1, "R001", 1, 0, kUNorm | kCompressed, // kFormatBC4_UNorm
     kFormatBC4_UNorm, kFormatBC4_UNorm, kFormatNone, kFormatRGBA8_UNorm,
     kTextureFormatBC4, kRenderTextureFormatCount, "BC4", nullptr},
    {8, 4, 4, 1, "R001", 1, 0, kSNorm | kCompressed, // kFormatBC4_SNorm
     kFormatBC4_SNorm, kFormatBC4_SNorm, kFormatNone, kFormatRGBA8_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "BC4", nullptr},
    {16, 4, 4, 1, "RG01", 2, 0, kUNorm | kCompressed, // kFormatBC5_UNorm
     kFormatBC5_UNorm, kFormatBC5_UNorm, kFormatNone, kFormatRGBA8_UNorm,
     kTextureFormatBC5, kRenderTextureFormatCount, "BC5", nullptr},
    {16, 4, 4, 1, "RG01", 2, 0, kSNorm | kCompressed, // kFormatBC5_SNorm
     kFormatBC5_SNorm, kFormatBC5_SNorm, kFormatNone, kFormatRGBA8_SNorm,
     kTextureFormatNone, kRenderTextureFormatCount, "BC5", nullptr},
    {16, 4, 4, 1, "RGB1", 3, 0, kUFloat | kCompressed, // kFormatBC6H_UFloat
     kFormatBC6H_UFloat, kFormatBC6H_UFloat, kFormatNone, kFormatRGBA16_SFloat,
     kTextureFormatBC6H, kRenderTextureFormatCount, "BC6H", nullptr},
    {16, 4, 4, 1, "RGB1", 3, 0, kSFloat | kCompressed, // kFormatBC6H_SFloat
     kFormatBC6H_SFloat, kFormatBC6H_SFloat, kFormatNone, kFormatRGBA16_SFloat,
     kTextureFormatNone, kRenderTextureFormatCount, "BC6H", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatBC7_SRGB
     kFormatBC7_UNorm, kFormatBC7_SRGB, kFormatBC7_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatBC7, kRenderTextureFormatCount, "BC7", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatBC7_UNorm
     kFormatBC7_UNorm, kFormatBC7_SRGB, kFormatBC7_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatBC7, kRenderTextureFormatCount, "BC7", nullptr},
    {8, 8, 4, 1, "RGB1", 3, 0, kUNorm | kSRGB | kCompressed | kWholeBlocks, // kFormatRGB_PVRTC_2BPP_SRGB
     kFormatRGB_PVRTC_2BPP_UNorm, kFormatRGB_PVRTC_2BPP_SRGB, kFormatRGBA_PVRTC_2BPP_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatPVRTC_RGB2, kRenderTextureFormatCount, "PVRTC 2BPP", nullptr},
    {8, 8, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed | kWholeBlocks, // kFormatRGB_PVRTC_2BPP_UNorm
     kFormatRGB_PVRTC_2BPP_UNorm, kFormatRGB_PVRTC_2BPP_SRGB, kFormatRGBA_PVRTC_2BPP_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatPVRTC_RGB2, kRenderTextureFormatCount, "PVRTC 2BPP", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kSRGB | kCompressed | kWholeBlocks, // kFormatRGB_PVRTC_4BPP_SRGB
     kFormatRGB_PVRTC_4BPP_UNorm, kFormatRGB_PVRTC_4BPP_SRGB, kFormatRGBA_PVRTC_4BPP_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatPVRTC_RGB4, kRenderTextureFormatCount, "PVRTC 4BPP", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed | kWholeBlocks, // kFormatRGB_PVRTC_4BPP_UNorm
     kFormatRGB_PVRTC_4BPP_UNorm, kFormatRGB_PVRTC_4BPP_SRGB, kFormatRGBA_PVRTC_4BPP_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatPVRTC_RGB4, kRenderTextureFormatCount, "PVRTC 4BPP", nullptr},
    {8, 8, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed | kWholeBlocks, // kFormatRGBA_PVRTC_2BPP_SRGB
     kFormatRGBA_PVRTC_2BPP_UNorm, kFormatRGBA_PVRTC_2BPP_SRGB, kFormatRGBA_PVRTC_2BPP_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatPVRTC_RGBA2, kRenderTextureFormatCount, "PVRTC 2BPP", nullptr},
    {8, 8, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed | kWholeBlocks, // kFormatRGBA_PVRTC_2BPP_UNorm
     kFormatRGBA_PVRTC_2BPP_UNorm, kFormatRGBA_PVRTC_2BPP_SRGB, kFormatRGBA_PVRTC_2BPP_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatPVRTC_RGBA2, kRenderTextureFormatCount, "PVRTC 2BPP", nullptr},
    {8, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed | kWholeBlocks, // kFormatRGBA_PVRTC_4BPP_SRGB
     kFormatRGBA_PVRTC_4BPP_UNorm, kFormatRGBA_PVRTC_4BPP_SRGB, kFormatRGBA_PVRTC_4BPP_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatPVRTC_RGBA4, kRenderTextureFormatCount, "PVRTC 4BPP", nullptr},
    {8, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed | kWholeBlocks, // kFormatRGBA_PVRTC_4BPP_UNorm
     kFormatRGBA_PVRTC_4BPP_UNorm, kFormatRGBA_PVRTC_4BPP_SRGB, kFormatRGBA_PVRTC_4BPP_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatPVRTC_RGBA4, kRenderTextureFormatCount, "PVRTC 4BPP", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed, // kFormatETC_UNorm
     kFormatETC_UNorm, kFormatETC_UNorm, kFormatRGBA_ETC2_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatETC_RGB4, kRenderTextureFormatCount, "ETC", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kSRGB | kCompressed, // kFormatRGB_ETC2_SRGB
     kFormatRGB_ETC2_UNorm, kFormatRGB_ETC2_SRGB, kFormatRGBA_ETC2_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatETC2_RGB, kRenderTextureFormatCount, "ETC2", nullptr},
    {8, 4, 4, 1, "RGB1", 3, 0, kUNorm | kCompressed, // kFormatRGB_ETC2_UNorm
     kFormatRGB_ETC2_UNorm, kFormatRGB_ETC2_SRGB, kFormatRGBA_ETC2_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatETC2_RGB, kRenderTextureFormatCount, "ETC2", nullptr},
    {8, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed | kAlphaTest, // kFormatETC2_Punchthrough_SRGB
     kFormatETC2_Punchthrough_UNorm, kFormatETC2_Punchthrough_SRGB, kFormatRGBA_ETC2_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatETC2_RGBA1, kRenderTextureFormatCount, "ETC2 punchthrough", nullptr},
    {8, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed | kAlphaTest, // kFormatETC2_Punchthrough_UNorm
     kFormatETC2_Punchthrough_UNorm, kFormatETC2_Punchthrough_SRGB, kFormatRGBA_ETC2_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatETC2_RGBA1, kRenderTextureFormatCount, "ETC2 punchthrough", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatRGBA_ETC2_SRGB
     kFormatRGBA_ETC2_UNorm, kFormatRGBA_ETC2_SRGB, kFormatRGBA_ETC2_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatETC2_RGBA8, kRenderTextureFormatCount, "ETC2", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatRGBA_ETC2_UNorm
     kFormatRGBA_ETC2_UNorm, kFormatRGBA_ETC2_SRGB, kFormatRGBA_ETC2_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatETC2_RGBA8, kRenderTextureFormatCount, "ETC2", nullptr},
    {8, 4, 4, 1, "R001", 1, 0, kUNorm | kCompressed, // kFormatR_EAC_UNorm
     kFormatR_EAC_UNorm, kFormatR_EAC_UNorm, kFormatNone, kFormatR8_UNorm,
     kTextureFormatEAC_R, kRenderTextureFormatCount, "EAC", nullptr},
    {8, 4, 4, 1, "R001", 1, 0, kSNorm | kCompressed, // kFormatR_EAC_SNorm
     kFormatR_EAC_SNorm, kFormatR_EAC_SNorm, kFormatNone, kFormatRG8_SNorm,
     kTextureFormatEAC_R_Signed, kRenderTextureFormatCount, "EAC", nullptr},
    {16, 4, 4, 1, "RG01", 2, 0, kUNorm | kCompressed, // kFormatRG_EAC_UNorm
     kFormatRG_EAC_UNorm, kFormatRG_EAC_UNorm, kFormatNone, kFormatRG8_UNorm,
     kTextureFormatEAC_RG, kRenderTextureFormatCount, "EAC", nullptr},
    {16, 4, 4, 1, "RG01", 2, 0, kSNorm | kCompressed, // kFormatRG_EAC_SNorm
     kFormatRG_EAC_SNorm, kFormatRG_EAC_SNorm, kFormatNone, kFormatRG8_SNorm,
     kTextureFormatEAC_RG_Signed, kRenderTextureFormatCount, "EAC", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatASTC4X4_SRGB
     kFormatASTC4X4_UNorm, kFormatASTC4X4_SRGB, kFormatASTC4X4_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatASTC_4x4, kRenderTextureFormatCount, "ASTC4X4", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatASTC4X4_UNorm
     kFormatASTC4X4_UNorm, kFormatASTC4X4_SRGB, kFormatASTC4X4_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatASTC_4x4, kRenderTextureFormatCount, "ASTC4X4", nullptr},
    {16, 5, 5, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatASTC5X5_SRGB
     kFormatASTC5X5_UNorm, kFormatASTC5X5_SRGB, kFormatASTC5X5_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatASTC_5x5, kRenderTextureFormatCount, "ASTC5X5", nullptr},
    {16, 5, 5, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatASTC5X5_UNorm
     kFormatASTC5X5_UNorm, kFormatASTC5X5_SRGB, kFormatASTC5X5_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatASTC_5x5, kRenderTextureFormatCount, "ASTC5X5", nullptr},
    {16, 6, 6, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatASTC6X6_SRGB
     kFormatASTC6X6_UNorm, kFormatASTC6X6_SRGB, kFormatASTC6X6_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatASTC_6x6, kRenderTextureFormatCount, "ASTC6X6", nullptr},
    {16, 6, 6, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatASTC6X6_UNorm
     kFormatASTC6X6_UNorm, kFormatASTC6X6_SRGB, kFormatASTC6X6_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatASTC_6x6, kRenderTextureFormatCount, "ASTC6X6", nullptr},
    {16, 8, 8, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatASTC8X8_SRGB
     kFormatASTC8X8_UNorm, kFormatASTC8X8_SRGB, kFormatASTC8X8_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatASTC_8x8, kRenderTextureFormatCount, "ASTC8X8", nullptr},
    {16, 8, 8, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatASTC8X8_UNorm
     kFormatASTC8X8_UNorm, kFormatASTC8X8_SRGB, kFormatASTC8X8_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatASTC_8x8, kRenderTextureFormatCount, "ASTC8X8", nullptr},
    {16, 10, 10, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatASTC10X10_SRGB
     kFormatASTC10X10_UNorm, kFormatASTC10X10_SRGB, kFormatASTC10X10_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatASTC_10x10, kRenderTextureFormatCount, "ASTC10X10", nullptr},
    {16, 10, 10, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatASTC10X10_UNorm
     kFormatASTC10X10_UNorm, kFormatASTC10X10_SRGB, kFormatASTC10X10_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatASTC_10x10, kRenderTextureFormatCount, "ASTC10X10", nullptr},
    {16, 12, 12, 1, "RGBA", 3, 1, kUNorm | kSRGB | kCompressed, // kFormatASTC12X12_SRGB
     kFormatASTC12X12_UNorm, kFormatASTC12X12_SRGB, kFormatASTC12X12_SRGB, kFormatRGBA8_SRGB,
     kTextureFormatASTC_12x12, kRenderTextureFormatCount, "ASTC12X12", nullptr},
    {16, 12, 12, 1, "RGBA", 3, 1, kUNorm | kCompressed, // kFormatASTC12X12_UNorm
     kFormatASTC12X12_UNorm, kFormatASTC12X12_SRGB, kFormatASTC12X12_UNorm, kFormatRGBA8_UNorm,
     kTextureFormatASTC_12x12, kRenderTextureFormatCount, "ASTC12X12", nullptr},
    {2, 2, 2, 2, "0001", 3, 0, 0, // kFormatYUV
     kFormatYUV, kFormatYUV, kFormatNone, kFormatNone,
     kTextureFormatYUY2, kRenderTextureFormatVideo, "YUV", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kDepth | kDeprecated, // kFormatDepthAuto
     kFormatDepthAuto, kFormatDepthAuto, kFormatNone, kFormatRGBA4_UNorm,
     kTextureFormatRGBA4444, kRenderTextureFormatDepth, "Depth", nullptr},
    {2, 1, 1, 1, "RGBA", 3, 1, kUNorm | kPacked | kDepth | kDeprecated, // kFormatShadowAuto
     kFormatShadowAuto, kFormatShadowAuto, kFormatNone, kFormatRGBA4_UNorm,
     kTextureFormatRGBA4444, kRenderTextureFormatShadowMap, "Shadow", nullptr},
    {2, 2, 2, 2, "0001", 3, 0, kDeprecated, // kFormatVideoAuto
     kFormatVideoAuto, kFormatVideoAuto, kFormatNone, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatVideo, "Video", nullptr},
    {16, 4, 4, 1, "RGBA", 3, 1, kUFloat | kCompressed, // kFormatASTC4X4_UFloat
     kFormatASTC4X4_UFloat, kFormatASTC4X4_UFloat, kFormatASTC4X4_UFloat, kFormatRGB9E5_UFloat,
     kTextureFormatASTC_HDR_4x4, kRenderTextureFormatCount, "ASTC4X4", nullptr},
    {16, 5, 5, 1, "RGBA", 3, 1, kUFloat | kCompressed, // kFormatASTC5X5_UFloat
     kFormatASTC5X5_UFloat, kFormatASTC5X5_UFloat, kFormatASTC5X5_UFloat, kFormatRGB9E5_UFloat,
     kTextureFormatASTC_HDR_5x5, kRenderTextureFormatCount, "ASTC5X5", nullptr},
    {16, 6, 6, 1, "RGBA", 3, 1, kUFloat | kCompressed, // kFormatASTC6X6_UFloat
     kFormatASTC6X6_UFloat, kFormatASTC6X6_UFloat, kFormatASTC6X6_UFloat, kFormatRGB9E5_UFloat,
     kTextureFormatASTC_HDR_6x6, kRenderTextureFormatCount, "ASTC6X6", nullptr},
    {16, 8, 8, 1, "RGBA", 3, 1, kUFloat | kCompressed, // kFormatASTC8X8_UFloat
     kFormatASTC8X8_UFloat, kFormatASTC8X8_UFloat, kFormatASTC8X8_UFloat, kFormatRGB9E5_UFloat,
     kTextureFormatASTC_HDR_8x8, kRenderTextureFormatCount, "ASTC8X8", nullptr},
    {16, 10, 10, 1, "RGBA", 3, 1, kUFloat | kCompressed, // kFormatASTC10X10_UFloat
     kFormatASTC10X10_UFloat, kFormatASTC10X10_UFloat, kFormatASTC10X10_UFloat, kFormatRGB9E5_UFloat,
     kTextureFormatASTC_HDR_10x10, kRenderTextureFormatCount, "ASTC10X10", nullptr},
    {16, 12, 12, 1, "RGBA", 3, 1, kUFloat | kCompressed, // kFormatASTC12X12_UFloat
     kFormatASTC12X12_UFloat, kFormatASTC12X12_UFloat, kFormatASTC12X12_UFloat, kFormatRGB9E5_UFloat,
     kTextureFormatASTC_HDR_12x12, kRenderTextureFormatCount, "ASTC12X12", nullptr},
    {3, 1, 1, 1, "RGBA", 2, 0, kPacked | kNormalized | kDepth | kStencil, // kFormatD16_UNorm_S8_UInt
     kFormatD16_UNorm_S8_UInt, kFormatD16_UNorm_S8_UInt, kFormatNone, kFormatNone,
     kTextureFormatNone, kRenderTextureFormatCount, "D16 UNorm S8 UInt", nullptr},
};
// clang-format on

int GetBlockSize(GraphicsFormat format)
{
    // The table has 8 bytes for this format: 4 of depth, 1 of stencil and 3 of padding. Metal
    // counts 5, without the padding, so one number in the row can't serve every device. The format
    // is compared first, so that other formats don't ask for the renderer. Code that reads
    // blockSize straight from the row, as HasComponentSize does, gets 8 on Metal too.
    if (format == kFormatD32_SFloat_S8_UInt && GetGfxDeviceRendererType() == kGfxDeviceMetal)
        return 5;
    // The size is for a whole block, not a texel: the 16 bytes of kFormatASTC12X12_UNorm cover 144
    // texels. kFormatNone gives 0, so check before dividing by the result.
    return GetGraphicsFormatDesc(format).blockSize;
}

namespace
{
// Turns one character of the row's swizzle string into its enum value. The channel is the index
// into that string, 0 for red to 3 for alpha, and isn't checked. For kFormatR8_UNorm the string is
// R001, so the channels give R, 0, 0 and 1: missing colours read as zero and missing alpha as one.
// For kFormatAlpha8_UNorm it is 000R, so alpha is taken from the first stored component.
FormatSwizzle GetSwizzle(GraphicsFormat format, int channel)
{
    switch (GetGraphicsFormatDesc(format).swizzle[channel])
    {
    case 'R':
        return kFormatSwizzleR;
    case 'G':
        return kFormatSwizzleG;
    case 'B':
        return kFormatSwizzleB;
    case 'A':
        return kFormatSwizzleA;
    case '0':
        return kFormatSwizzle0;
    // The table's strings hold only R, G, B, A, 0 and 1, so this is the case for 1. A mistyped
    // letter in a new row would also end here and read as one without a warning.
    default:
        return kFormatSwizzle1;
    }
}

// Tells whether the format is made of plain floats of the given size, by checking that such
// components fill the block exactly. With 4 bytes, kFormatRGB32_SFloat gives 4 * 3 = 12, its block
// size. kFormatRG11B10_UFloat has 4 bytes for three components, which fits neither 12 nor 6, so it
// counts as neither float nor half.
bool HasComponentSize(GraphicsFormat format, int bytes)
{
    const GraphicsFormatDesc& desc = GetGraphicsFormatDesc(format);
    // Size alone isn't enough: kFormatRGBA16_UNorm and kFormatRGBA16_SFloat both have 8 bytes for
    // four components, so the number kind is tested too. Compressed formats are turned away before
    // the sizes are compared, as their blocks have no fixed bytes per component. The block's
    // dimensions are 1 for the plain formats and change nothing there.
    return IsIEEE754Format(format) && !IsCompressedFormat(format) &&
           desc.blockSize == bytes * GetComponentCount(format) * desc.blockWidth * desc.blockHeight * desc.blockDepth;
}
} // namespace

// The four getters differ only in the index they pass. For kFormatBGRA8_UNorm, with the string
// BGRA, this one gives kFormatSwizzleB and GetSwizzleB gives kFormatSwizzleR, while G and A stay
// in place.
FormatSwizzle GetSwizzleR(GraphicsFormat format)
{
    return GetSwizzle(format, 0);
}

FormatSwizzle GetSwizzleG(GraphicsFormat format)
{
    return GetSwizzle(format, 1);
}

FormatSwizzle GetSwizzleB(GraphicsFormat format)
{
    return GetSwizzle(format, 2);
}

// Colour formats with an R, RG or RGB layout give kFormatSwizzle1, which reads as opaque.
// kFormatD16_UNorm has RGBA as its string, so it gives kFormatSwizzleA although it counts no alpha
// component. To learn whether alpha is stored, ask for the component count, not for this.
FormatSwizzle GetSwizzleA(GraphicsFormat format)
{
    return GetSwizzle(format, 3);
}

// Uses a switch because the block size doesn't tell the depth bits: the block of
// kFormatD24_UNorm_S8_UInt has 32 bits, of which 24 are depth. A new depth format has to be added
// here by hand, or it will give 0.
int GetDepthBits(GraphicsFormat format)
{
    switch (format)
    {
    case kFormatD16_UNorm:
    case kFormatD16_UNorm_S8_UInt:
        return 16;
    case kFormatD24_UNorm:
    case kFormatD24_UNorm_S8_UInt:
        return 24;
    case kFormatD32_SFloat:
    case kFormatD32_SFloat_S8_UInt:
        return 32;
    // Colour formats and kFormatS8_UInt have no depth and get 0. So do kFormatDepthAuto and
    // kFormatShadowAuto, whose rows carry the depth flag, so a 0 doesn't prove that a format isn't
    // meant for depth.
    default:
        return 0;
    }
}

// At 4 bytes per component kFormatRG32_SFloat fits, as 4 * 2 = 8. Half formats fail this and have
// their own test.
bool IsFloatFormat(GraphicsFormat format)
{
    return HasComponentSize(format, 4);
}

// At 2 bytes per component kFormatRGB16_SFloat fits, as 2 * 3 = 6. No format is both this and
// float, since one block size can't equal both products.
bool IsHalfFormat(GraphicsFormat format)
{
    return HasComponentSize(format, 2);
}

// True for the colour formats that squeeze three or four channels into 2 bytes: the 4444, 565 and
// 5551 layouts in their various orders. It doesn't look at kPacked, which wider formats such as
// kFormatRGB10A2_UNorm and the depth formats carry as well.
bool Is16BitPackedFormat(GraphicsFormat format)
{
    // Asking for three colour components leaves out other 2-byte formats such as kFormatRG8_UNorm,
    // kFormatR16_SFloat and kFormatD16_UNorm. The comparison with kFormatYUV leaves out that
    // format and the three Auto formats, which also have 2 bytes and three colour components. It
    // leans on the order of the enum, so a new packed format placed after kFormatYUV would be
    // missed.
    return GetColorComponentCount(format) >= 3 && format < kFormatYUV && GetBlockSize(format) == 2;
}

// Floats and halves are found by their size. Packed and block-compressed floats don't have a whole
// number of bytes per component, so they are named one by one, and a new format of that kind has
// to be added here or it will pass as an ordinary one.
bool IsHDRFormat(GraphicsFormat format)
{
    // kFormatRGB9E5_UFloat shows why names are needed: its 4 bytes for three components match
    // neither 4 * 3 nor 2 * 3.
    return IsFloatFormat(format) || IsHalfFormat(format) || format == kFormatRGB9E5_UFloat ||
           format == kFormatRG11B10_UFloat || format == kFormatBC6H_UFloat || format == kFormatBC6H_SFloat ||
           IsASTCHDRFormat(format);
}

// Tells whether the stored components stand in another order or place than RGBA. Missing channels
// filled with 0 or 1 don't count, so kFormatR8_UNorm with R001 isn't such a format, but
// kFormatAlpha8_UNorm with 000R is, as its last character is neither A nor 1.
bool IsSwizzleFormat(GraphicsFormat format)
{
    const char* swizzle = GetGraphicsFormatDesc(format).swizzle;
    // A character passes if it is the letter that belongs in its place, or the constant that
    // stands for a missing channel there. RGB1 passes in all four places; BGRA fails at the first,
    // as B is neither R nor 0.
    for (int i = 0; i < 4; ++i)
        if (swizzle[i] != "RGBA"[i] && swizzle[i] != "0001"[i])
            return true;
    return false;
}

// Builds a readable name such as RGBA8 sRGB, RGB16 SFloat, B5G6B5 UNorm or RGB Compressed DXT1|BC1
// UNorm. Formats that fit no pattern return early; then the channels and their size are written,
// and last the number kind is added. For plain formats the row's name isn't used, as the letters
// come from the swizzle and the bits from the block size.
core::string GetFormatString(GraphicsFormat format)
{
    const GraphicsFormatDesc& desc = GetGraphicsFormatDesc(format);
    // Both would go wrong below. kFormatNone has no components, so working out the bits per
    // component would divide by zero. kFormatYUV has no letters in its swizzle 0001, and 2 * 8 / 3
    // would leave it with a bare 5.
    if (desc.blockSize == 0 || format == kFormatYUV)
        return core::string(desc.name);
    // Its swizzle 000R has one letter and its block 8 bits, so the code below would call it R8
    // UNorm, the same as kFormatR8_UNorm.
    if (format == kFormatLuminance8_UNorm)
        return core::string("Luminance8 UNorm");
    // Has to come before the kPacked test, which kFormatDepthAuto would pass and so lose the
    // suffix. The results are Depth Deprecated, Shadow Deprecated and Video Deprecated.
    if (desc.flags & kDeprecated)
        return core::Format("%s Deprecated", desc.name);

    core::string text;
    // The order of the cases matters. A packed name such as RGB10A2 already holds letters and
    // bits. Alpha-only formats are asked for before the loop, because their swizzle 000R would
    // give R. The loop keeps characters above 1: in ASCII the digits come before the letters, so
    // RG01 gives RG and BGR1 gives BGR.
    if (desc.flags & kPacked)
        text = desc.name;
    else if (IsAlphaOnlyFormat(format))
        text = "Alpha";
    else
        for (int i = 0; i < 4; ++i)
            if (desc.swizzle[i] > '1')
                text += desc.swizzle[i];
    // A compressed format gets its scheme, a plain one its bits per component, and a packed one
    // nothing more. For kFormatRGB16_SFloat that is 6 * 8 / 3 = 16. The division would mean
    // nothing for kFormatBC1_UNorm, whose 64 bits cover 16 texels. The letters written before tell
    // apart formats that share a name, as the RGB and RGBA layouts of PVRTC 2BPP do.
    if (desc.flags & kCompressed)
        text += core::Format(" Compressed %s", desc.name);
    else if (!(desc.flags & kPacked))
        text += core::Format("%d", desc.blockSize * 8 / GetComponentCount(format));

    // Depth and stencil names already say the number kind of each part, as in D24 UNorm S8 UInt.
    // One suffix could describe only one of the two parts.
    if (IsDepthStencilFormat(format))
        return text;
    // Comes before the list of kinds because sRGB rows also carry kUNorm and would be called
    // UNorm, like their linear twins.
    if (IsSRGBFormat(format))
        return text + " sRGB";
    // Each word has its space in front, so that it can be joined on directly. The order is free as
    // long as a row holds only one of these pairs, as the rows do now.
    const struct
    {
        int flags;
        const char* name;
    } kinds[] = {{kUFloat, " UFloat"}, {kSFloat, " SFloat"}, {kUNorm, " UNorm"},
                 {kSNorm, " SNorm"},   {kUInt, " UInt"},     {kSInt, " SInt"}};
    // Needs a match on both bits of a pair. kFormatR16_SNorm shares the signed flag with kSFloat,
    // which stands earlier in the list, and would be called SFloat if one bit were enough.
    for (const auto& [flags, name] : kinds)
        if (HasFormatFlags(format, flags))
            return text + name;
    // The colour rows that come this far each have one of the six pairs. A new row with none would
    // get its channels and size without a suffix, not a wrong one.
    return text;
}

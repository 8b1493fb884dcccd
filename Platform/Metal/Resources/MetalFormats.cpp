#include "Platform/Metal/Resources/MetalFormats.h"

#include "Platform/Metal/MetalCaps.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/VertexChannelLayout.h"

#include <algorithm>
#include <bit>
#include <span>

namespace
{
/// The uses that textures of a format may have.
enum FormatUses : uint8_t
{
    kNothing, ///< nobody asks for it
    kReading,
    kIntegers, ///< for drawing as well, but without blending
    kDrawing
};

struct FormatRow
{
    GraphicsFormat format;
    Gpu::PixelFormat metal;
    FormatUses uses;
    GraphicsFormat data = kFormatNone; ///< how the pixels must be supplied, if not in the format itself
};

using enum Gpu::PixelFormat;

// The way back takes the first row whose pixels need no conversion.

constexpr FormatRow kFormats[] = {
    {kFormatRGB8_SRGB, RGBA8Unorm_sRGB, kNothing, kFormatRGBA8_SRGB},
    {kFormatRGBA8_SRGB, RGBA8Unorm_sRGB, kDrawing},
    {kFormatR8_UNorm, R8Unorm, kDrawing},
    {kFormatRG8_UNorm, RG8Unorm, kDrawing},
    {kFormatRGB8_UNorm, RGBA8Unorm, kNothing, kFormatRGBA8_UNorm},
    {kFormatRGBA8_UNorm, RGBA8Unorm, kDrawing},
    {kFormatR8_SNorm, R8Snorm, kDrawing},
    {kFormatRG8_SNorm, RG8Snorm, kDrawing},
    {kFormatRGB8_SNorm, RGBA8Snorm, kNothing, kFormatRGBA8_SNorm},
    {kFormatRGBA8_SNorm, RGBA8Snorm, kDrawing},
    {kFormatR8_UInt, R8Uint, kIntegers},
    {kFormatRG8_UInt, RG8Uint, kIntegers},
    {kFormatRGB8_UInt, RGBA8Uint, kNothing, kFormatRGBA8_UInt},
    {kFormatRGBA8_UInt, RGBA8Uint, kIntegers},
    {kFormatR8_SInt, R8Sint, kIntegers},
    {kFormatRG8_SInt, RG8Sint, kIntegers},
    {kFormatRGB8_SInt, RGBA8Sint, kNothing, kFormatRGBA8_SInt},
    {kFormatRGBA8_SInt, RGBA8Sint, kIntegers},
    {kFormatR16_UNorm, R16Unorm, kDrawing},
    {kFormatRG16_UNorm, RG16Unorm, kDrawing},
    {kFormatRGB16_UNorm, RGBA16Unorm, kNothing, kFormatRGBA16_UNorm},
    {kFormatRGBA16_UNorm, RGBA16Unorm, kDrawing},
    {kFormatR16_SNorm, R16Snorm, kDrawing},
    {kFormatRG16_SNorm, RG16Snorm, kDrawing},
    {kFormatRGB16_SNorm, RGBA16Snorm, kNothing, kFormatRGBA16_SNorm},
    {kFormatRGBA16_SNorm, RGBA16Snorm, kDrawing},
    {kFormatR16_UInt, R16Uint, kIntegers},
    {kFormatRG16_UInt, RG16Uint, kIntegers},
    {kFormatRGB16_UInt, RGBA16Uint, kNothing, kFormatRGBA16_UInt},
    {kFormatRGBA16_UInt, RGBA16Uint, kIntegers},
    {kFormatR16_SInt, R16Sint, kIntegers},
    {kFormatRG16_SInt, RG16Sint, kIntegers},
    {kFormatRGB16_SInt, RGBA16Sint, kNothing, kFormatRGBA16_SInt},
    {kFormatRGBA16_SInt, RGBA16Sint, kIntegers},
    {kFormatR32_UInt, R32Uint, kIntegers},
    {kFormatRG32_UInt, RG32Uint, kIntegers},
    {kFormatRGB32_UInt, RGBA32Uint, kNothing, kFormatRGBA32_UInt},
    {kFormatRGBA32_UInt, RGBA32Uint, kIntegers},
    {kFormatR32_SInt, R32Sint, kIntegers},
    {kFormatRG32_SInt, RG32Sint, kIntegers},
    {kFormatRGB32_SInt, RGBA32Sint, kNothing, kFormatRGBA32_SInt},
    {kFormatRGBA32_SInt, RGBA32Sint, kIntegers},
    {kFormatR16_SFloat, R16Float, kDrawing},
    {kFormatRG16_SFloat, RG16Float, kDrawing},
    {kFormatRGB16_SFloat, RGBA16Float, kNothing, kFormatRGBA16_SFloat},
    {kFormatRGBA16_SFloat, RGBA16Float, kDrawing},
    {kFormatR32_SFloat, R32Float, kDrawing},
    {kFormatRG32_SFloat, RG32Float, kDrawing},
    {kFormatRGB32_SFloat, RGBA32Float, kNothing, kFormatRGBA32_SFloat},
    {kFormatRGBA32_SFloat, RGBA32Float, kDrawing},
    {kFormatLuminance8_UNorm, R8Unorm, kDrawing},
    {kFormatAlpha8_UNorm, A8Unorm, kReading},
    {kFormatAlpha16_UNorm, R16Unorm, kDrawing},
    {kFormatBGR8_SRGB, RGBA8Unorm_sRGB, kNothing, kFormatRGBA8_SRGB},
    {kFormatBGRA8_SRGB, BGRA8Unorm_sRGB, kDrawing},
    {kFormatBGR8_UNorm, RGBA8Unorm, kNothing, kFormatRGBA8_UNorm},
    {kFormatBGRA8_UNorm, BGRA8Unorm, kDrawing},
    {kFormatBGR8_SNorm, RGBA8Snorm, kNothing, kFormatRGBA8_SNorm},
    {kFormatBGRA8_SNorm, RGBA8Snorm, kNothing, kFormatRGBA8_SNorm},
    {kFormatBGR8_UInt, RGBA8Uint, kNothing, kFormatRGBA8_UInt},
    {kFormatBGRA8_UInt, RGBA8Uint, kNothing, kFormatRGBA8_UInt},
    {kFormatBGR8_SInt, RGBA8Sint, kNothing, kFormatRGBA8_SInt},
    {kFormatBGRA8_SInt, RGBA8Sint, kNothing, kFormatRGBA8_SInt},
    {kFormatRGB9E5_UFloat, RGB9E5Float, kReading},
    {kFormatRG11B10_UFloat, RG11B10Float, kDrawing},
    {kFormatRGB10A2_UNorm, RGB10A2Unorm, kDrawing},
    {kFormatRGB10A2_UInt, RGB10A2Uint, kIntegers},
    {kFormatBGR10A2_UNorm, BGR10A2Unorm, kDrawing},
    {kFormatARGB8_SRGB, RGBA8Unorm_sRGB, kDrawing, kFormatRGBA8_SRGB},
    {kFormatARGB8_UNorm, RGBA8Unorm, kDrawing, kFormatRGBA8_UNorm},
    {kFormatARGB32_SFloat, RGBA32Float, kDrawing, kFormatRGBA32_SFloat},
    {kFormatD16_UNorm, Depth16Unorm, kDrawing},
    {kFormatD32_SFloat, Depth32Float, kDrawing},
    {kFormatD32_SFloat_S8_UInt, Depth32Float_Stencil8, kDrawing},
    {kFormatS8_UInt, Stencil8, kDrawing},
    {kFormatBC1_SRGB, BC1_RGBA_sRGB, kReading},
    {kFormatBC1_UNorm, BC1_RGBA, kReading},
    {kFormatBC2_SRGB, BC2_RGBA_sRGB, kReading},
    {kFormatBC2_UNorm, BC2_RGBA, kReading},
    {kFormatBC3_SRGB, BC3_RGBA_sRGB, kReading},
    {kFormatBC3_UNorm, BC3_RGBA, kReading},
    {kFormatBC4_UNorm, BC4_RUnorm, kReading},
    {kFormatBC4_SNorm, BC4_RSnorm, kReading},
    {kFormatBC5_UNorm, BC5_RGUnorm, kReading},
    {kFormatBC5_SNorm, BC5_RGSnorm, kReading},
    {kFormatBC6H_UFloat, BC6H_RGBUfloat, kReading},
    {kFormatBC6H_SFloat, BC6H_RGBFloat, kReading},
    {kFormatBC7_SRGB, BC7_RGBAUnorm_sRGB, kReading},
    {kFormatBC7_UNorm, BC7_RGBAUnorm, kReading},
    {kFormatYUV, GBGR422, kReading},
    {kFormatDepthAuto, Depth32Float_Stencil8, kDrawing},
    {kFormatShadowAuto, Depth32Float, kDrawing},
    {kFormatVideoAuto, GBGR422, kReading},
};

// These come before the formats above: what only Apple's cards have, and what replaces it on other cards.

constexpr FormatRow kAppleFormats[] = {
    {kFormatR8_SRGB, R8Unorm_sRGB, kDrawing},
    {kFormatRG8_SRGB, RG8Unorm_sRGB, kDrawing},
    {kFormatRGBA4_UNorm, ABGR4Unorm, kDrawing},
    {kFormatBGRA4_UNorm, ABGR4Unorm, kDrawing, kFormatRGBA4_UNorm},
    {kFormatB5G6B5_UNorm, B5G6R5Unorm, kDrawing},
    {kFormatR5G6B5_UNorm, B5G6R5Unorm, kDrawing},
    {kFormatRGB5A1_UNorm, A1BGR5Unorm, kDrawing},
    {kFormatBGR5A1_UNorm, A1BGR5Unorm, kDrawing, kFormatRGB5A1_UNorm},
    {kFormatA1RGB5_UNorm, BGR5A1Unorm, kDrawing},
    {kFormatRGB9E5_UFloat, RGB9E5Float, kDrawing},
    {kFormatBGR10A2XR_SRGB, BGR10_XR_sRGB, kNothing, kFormatBGR10XR_SRGB},
    {kFormatBGR10A2XR_UNorm, BGR10_XR, kNothing, kFormatBGR10XR_UNorm},
    {kFormatBGR10XR_SRGB, BGR10_XR_sRGB, kDrawing},
    {kFormatBGR10XR_UNorm, BGR10_XR, kDrawing},
    {kFormatBGRA10XR_SRGB, BGRA10_XR_sRGB, kDrawing},
    {kFormatBGRA10XR_UNorm, BGRA10_XR, kDrawing},
    {kFormatRGB_PVRTC_2BPP_SRGB, PVRTC_RGB_2BPP_sRGB, kReading},
    {kFormatRGB_PVRTC_2BPP_UNorm, PVRTC_RGB_2BPP, kReading},
    {kFormatRGB_PVRTC_4BPP_SRGB, PVRTC_RGB_4BPP_sRGB, kReading},
    {kFormatRGB_PVRTC_4BPP_UNorm, PVRTC_RGB_4BPP, kReading},
    {kFormatRGBA_PVRTC_2BPP_SRGB, PVRTC_RGBA_2BPP_sRGB, kReading},
    {kFormatRGBA_PVRTC_2BPP_UNorm, PVRTC_RGBA_2BPP, kReading},
    {kFormatRGBA_PVRTC_4BPP_SRGB, PVRTC_RGBA_4BPP_sRGB, kReading},
    {kFormatRGBA_PVRTC_4BPP_UNorm, PVRTC_RGBA_4BPP, kReading},
    {kFormatRGB_ETC2_UNorm, ETC2_RGB8, kReading},
    {kFormatETC_UNorm, ETC2_RGB8, kReading},
    {kFormatRGB_ETC2_SRGB, ETC2_RGB8_sRGB, kReading},
    {kFormatETC2_Punchthrough_SRGB, ETC2_RGB8A1_sRGB, kReading},
    {kFormatETC2_Punchthrough_UNorm, ETC2_RGB8A1, kReading},
    {kFormatRGBA_ETC2_SRGB, EAC_RGBA8_sRGB, kReading},
    {kFormatRGBA_ETC2_UNorm, EAC_RGBA8, kReading},
    {kFormatR_EAC_UNorm, EAC_R11Unorm, kReading},
    {kFormatR_EAC_SNorm, EAC_R11Snorm, kReading},
    {kFormatRG_EAC_UNorm, EAC_RG11Unorm, kReading},
    {kFormatRG_EAC_SNorm, EAC_RG11Snorm, kReading},
    {kFormatASTC4X4_SRGB, ASTC_4x4_sRGB, kReading},
    {kFormatASTC4X4_UNorm, ASTC_4x4_LDR, kReading},
    {kFormatASTC5X5_SRGB, ASTC_5x5_sRGB, kReading},
    {kFormatASTC5X5_UNorm, ASTC_5x5_LDR, kReading},
    {kFormatASTC6X6_SRGB, ASTC_6x6_sRGB, kReading},
    {kFormatASTC6X6_UNorm, ASTC_6x6_LDR, kReading},
    {kFormatASTC8X8_SRGB, ASTC_8x8_sRGB, kReading},
    {kFormatASTC8X8_UNorm, ASTC_8x8_LDR, kReading},
    {kFormatASTC10X10_SRGB, ASTC_10x10_sRGB, kReading},
    {kFormatASTC10X10_UNorm, ASTC_10x10_LDR, kReading},
    {kFormatASTC12X12_SRGB, ASTC_12x12_sRGB, kReading},
    {kFormatASTC12X12_UNorm, ASTC_12x12_LDR, kReading},
    {kFormatASTC4X4_UFloat, ASTC_4x4_HDR, kReading},
    {kFormatASTC5X5_UFloat, ASTC_5x5_HDR, kReading},
    {kFormatASTC6X6_UFloat, ASTC_6x6_HDR, kReading},
    {kFormatASTC8X8_UFloat, ASTC_8x8_HDR, kReading},
    {kFormatASTC10X10_UFloat, ASTC_10x10_HDR, kReading},
    {kFormatASTC12X12_UFloat, ASTC_12x12_HDR, kReading},
};

constexpr FormatRow kStandInFormats[] = {
    {kFormatR8_SRGB, R8Unorm, kDrawing},
    {kFormatRG8_SRGB, RG8Unorm, kNothing},
    {kFormatRGBA4_UNorm, RGBA8Unorm, kNothing, kFormatRGBA8_UNorm},
    {kFormatBGRA4_UNorm, RGBA8Unorm, kNothing, kFormatRGBA8_UNorm},
    {kFormatR5G6B5_UNorm, RGBA8Unorm, kNothing, kFormatRGBA8_UNorm},
    {kFormatB5G6B5_UNorm, RGBA8Unorm, kNothing, kFormatRGBA8_UNorm},
    {kFormatRGB5A1_UNorm, RGBA8Unorm, kNothing, kFormatRGBA8_UNorm},
    {kFormatBGR5A1_UNorm, RGBA8Unorm, kNothing, kFormatRGBA8_UNorm},
    {kFormatA1RGB5_UNorm, RGBA8Unorm, kNothing, kFormatRGBA8_UNorm},
    {kFormatBGR10A2XR_SRGB, RGBA16Float, kNothing, kFormatRGBA16_SFloat},
    {kFormatBGR10A2XR_UNorm, RGBA16Float, kNothing, kFormatRGBA16_SFloat},
    {kFormatBGR10XR_SRGB, RGBA16Float, kNothing, kFormatRGBA16_SFloat},
    {kFormatBGR10XR_UNorm, RGBA16Float, kNothing, kFormatRGBA16_SFloat},
    {kFormatBGRA10XR_SRGB, RGBA16Float, kNothing, kFormatRGBA16_SFloat},
    {kFormatBGRA10XR_UNorm, RGBA16Float, kNothing, kFormatRGBA16_SFloat},
};

/// Simulated devices lack the packed formats of 16 bits.
bool IsReplacedInSimulator(GraphicsFormat format)
{
    return !GetMetalCaps().isNotSimulator && format >= kFormatRGBA4_UNorm && format <= kFormatA1RGB5_UNorm;
}

const FormatRow* FindRow(GraphicsFormat format)
{
    const auto find = [format](std::span<const FormatRow> rows) -> const FormatRow*
    {
        const auto row = std::ranges::find(rows, format, &FormatRow::format);
        return row == rows.end() ? nullptr : &*row;
    };
    const bool isApple = GetMetalCaps().isAppleGpu && !IsReplacedInSimulator(format);
    const FormatRow* const own = isApple ? find(kAppleFormats) : find(kStandInFormats);
    return own ? own : find(kFormats);
}

bool HasASTCHDR()
{
    return GetMetalCaps().systemVersionLevel >= kMetalSystem11;
}

struct FormatBlocks
{
    Gpu::PixelFormat first;
    Gpu::PixelFormat last;
    uint8_t bytes;
    uint8_t edge = 1;
};

constexpr FormatBlocks kBlocks[] = {
    {A8Unorm, R8Sint, 1},
    {R16Unorm, BGR5A1Unorm, 2},
    {R32Uint, BGR10A2Unorm, 4},
    {RG32Uint, RGBA16Float, 8},
    {RGBA32Uint, RGBA32Float, 16},
    {BC1_RGBA, BC1_RGBA_sRGB, 8, 4},
    {BC2_RGBA, BC3_RGBA_sRGB, 16, 4},
    {BC4_RUnorm, BC4_RSnorm, 8, 4},
    {BC5_RGUnorm, BC7_RGBAUnorm_sRGB, 16, 4},
    {PVRTC_RGB_2BPP, PVRTC_RGB_2BPP_sRGB, 8, 16},
    {PVRTC_RGB_4BPP, PVRTC_RGB_4BPP_sRGB, 8, 8},
    {PVRTC_RGBA_2BPP, PVRTC_RGBA_2BPP_sRGB, 8, 16},
    {PVRTC_RGBA_4BPP, PVRTC_RGBA_4BPP_sRGB, 8, 8},
    {EAC_R11Unorm, EAC_R11Snorm, 8, 4},
    {EAC_RG11Unorm, EAC_RGBA8_sRGB, 16, 4},
    {ETC2_RGB8, ETC2_RGB8A1_sRGB, 8, 4},
    {ASTC_4x4_sRGB, ASTC_4x4_sRGB, 16, 4},
    {ASTC_5x5_sRGB, ASTC_5x5_sRGB, 16, 5},
    {ASTC_6x6_sRGB, ASTC_6x6_sRGB, 16, 6},
    {ASTC_8x8_sRGB, ASTC_8x8_sRGB, 16, 8},
    {ASTC_10x10_sRGB, ASTC_10x10_sRGB, 16, 10},
    {ASTC_12x12_sRGB, ASTC_12x12_sRGB, 16, 12},
    {ASTC_4x4_LDR, ASTC_4x4_LDR, 16, 4},
    {ASTC_5x5_LDR, ASTC_5x5_LDR, 16, 5},
    {ASTC_6x6_LDR, ASTC_6x6_LDR, 16, 6},
    {ASTC_8x8_LDR, ASTC_8x8_LDR, 16, 8},
    {ASTC_10x10_LDR, ASTC_10x10_LDR, 16, 10},
    {ASTC_12x12_LDR, ASTC_12x12_LDR, 16, 12},
    {ASTC_4x4_HDR, ASTC_4x4_HDR, 16, 4},
    {ASTC_5x5_HDR, ASTC_5x5_HDR, 16, 5},
    {ASTC_6x6_HDR, ASTC_6x6_HDR, 16, 6},
    {ASTC_8x8_HDR, ASTC_8x8_HDR, 16, 8},
    {ASTC_10x10_HDR, ASTC_10x10_HDR, 16, 10},
    {ASTC_12x12_HDR, ASTC_12x12_HDR, 16, 12},
    {Depth16Unorm, Depth16Unorm, 2},
    {Depth32Float, Depth32Float, 4},
    {Stencil8, Stencil8, 1},
    {Depth24Unorm_Stencil8, Depth24Unorm_Stencil8, 4},
    {Depth32Float_Stencil8, X32_Stencil8, 5},
    {X24_Stencil8, X24_Stencil8, 4},
    {BGRA10_XR, BGRA10_XR_sRGB, 8},
    {BGR10_XR, BGR10_XR_sRGB, 4},
};

const FormatBlocks& FindBlocks(Gpu::PixelFormat format)
{
    static constexpr FormatBlocks kNone = {Invalid, Invalid, 0};
    const auto* const found = std::ranges::find_if(kBlocks, [format](const FormatBlocks& blocks)
                                                   { return format >= blocks.first && format <= blocks.last; });
    return found == std::end(kBlocks) ? kNone : *found;
}
} // namespace

// --- Pixels ---

Gpu::PixelFormat GetMetalPixelFormat(GraphicsFormat format, GraphicsFormat& dataFormat)
{
    dataFormat = format;
    const FormatRow* const row = FindRow(format);
    if (!row || (IsASTCHDRFormat(format) && !HasASTCHDR()))
        return Invalid;
    if (row->data != kFormatNone)
        dataFormat = row->data;
    return row->metal;
}

Gpu::PixelFormat GetMetalPixelFormat(GraphicsFormat format)
{
    GraphicsFormat dataFormat;
    return GetMetalPixelFormat(format, dataFormat);
}

Gpu::PixelFormat GetMetalStencilViewFormat(GraphicsFormat format)
{
    const Gpu::PixelFormat metal = GetMetalPixelFormat(format);
    if (metal == Depth32Float_Stencil8)
        return X32_Stencil8;
    return metal == Stencil8 ? Stencil8 : Invalid;
}

GraphicsFormat GetGraphicsFormatFromMetal(Gpu::PixelFormat format)
{
    if (format == Depth24Unorm_Stencil8) // only plug-ins make such textures
        return kFormatD24_UNorm_S8_UInt;
    const auto find = [format](std::span<const FormatRow> rows)
    {
        const auto row = std::ranges::find_if(rows, [format](const FormatRow& row)
                                              { return row.metal == format && row.data == kFormatNone; });
        return row == rows.end() ? kFormatNone : row->format;
    };
    GraphicsFormat found = find(kFormats);
    if (found == kFormatNone && GetMetalCaps().isAppleGpu)
        found = find(kAppleFormats);
    return IsASTCHDRFormat(found) && !HasASTCHDR() ? kFormatNone : found;
}

uint32_t GetMetalFormatBlockBytes(Gpu::PixelFormat format)
{
    return FindBlocks(format).bytes;
}

uint32_t GetMetalFormatBlockEdge(Gpu::PixelFormat format)
{
    return FindBlocks(format).edge;
}

bool IsMetalFormatFilterable(Gpu::PixelFormat format)
{
    return (format != R32Float && format != RG32Float && format != RGBA32Float) ||
           GetMetalCaps().supports32BitFloatFiltering;
}

bool IsMetalFormatBlendable(Gpu::PixelFormat format)
{
    constexpr Gpu::PixelFormat kBlendable[] = {
        R8Unorm,     R8Unorm_sRGB, R16Unorm,        R16Float,     RG8Unorm,       RG8Unorm_sRGB, B5G6R5Unorm,
        A1BGR5Unorm, ABGR4Unorm,   R32Float,        RG16Unorm,    RG16Float,      RGBA8Unorm,    RGBA8Unorm_sRGB,
        RGBA8Snorm,  BGRA8Unorm,   BGRA8Unorm_sRGB, RGB10A2Unorm, RG11B10Float,   RGB9E5Float,   RG32Float,
        RGBA16Unorm, RGBA16Float,  RGBA32Float,     BGRA10_XR,    BGRA10_XR_sRGB, BGR10_XR,      BGR10_XR_sRGB,
    };
    return contains(kBlendable, format);
}

bool MetalFormatHasStencil(Gpu::PixelFormat format)
{
    return format == Stencil8 || format == Depth32Float_Stencil8 || format == X32_Stencil8;
}

bool IsMetalStencilOnlyFormat(Gpu::PixelFormat format)
{
    return MetalFormatHasStencil(format) && !IsDepthFormat(GetGraphicsFormatFromMetal(format));
}

bool AreMetalFormatsViewCompatible(Gpu::PixelFormat a, Gpu::PixelFormat b)
{
    const FormatBlocks& blocksA = FindBlocks(a);
    const FormatBlocks& blocksB = FindBlocks(b);
    return blocksA.bytes == blocksB.bytes && blocksA.edge == blocksB.edge;
}

// --- Vertices ---

Gpu::VertexFormat GetMetalVertexFormat(uint32_t format, uint32_t dimension)
{
    using enum Gpu::VertexFormat;
    // With one component, and with two. Those with more follow.
    constexpr Gpu::VertexFormat kVertexFormats[kVertexAttributeFormatCount][2] = {
        {Float, Float2},
        {Invalid, Half2},
        {Invalid, UChar2Normalized},
        {Invalid, Char2Normalized},
        {Invalid, UShort2Normalized},
        {Invalid, Short2Normalized},
        {Invalid, UChar2},
        {Invalid, Char2},
        {Invalid, UShort2},
        {Invalid, Short2},
        {UInt, UInt2},
        {Int, Int2},
    };
    if (format >= kVertexAttributeFormatCount || dimension < 1 || dimension > 4)
        return Invalid;
    const auto& formats = kVertexFormats[format];
    return dimension == 1 ? formats[0] : Gpu::VertexFormat(uint32_t(formats[1]) + dimension - 2);
}

uint32_t GetMetalDataTypeSize(Gpu::DataType type, Gpu::VertexFormat* format)
{
    using enum Gpu::VertexFormat;
    struct Scalar
    {
        Gpu::DataType type; // vectors and matrices follow
        uint32_t bytes;
        Gpu::VertexFormat one;
        Gpu::VertexFormat two; // larger vectors follow
    };
    constexpr Scalar kScalars[] = {
        {Gpu::DataType::Bool, 1, Invalid, Invalid}, {Gpu::DataType::UChar, 1, UChar, UChar2},
        {Gpu::DataType::Char, 1, Char, Char2},      {Gpu::DataType::UShort, 2, UShort, UShort2},
        {Gpu::DataType::Short, 2, Short, Short2},   {Gpu::DataType::UInt, 4, UInt, UInt2},
        {Gpu::DataType::Int, 4, Int, Int2},         {Gpu::DataType::Half, 2, Half, Half2},
        {Gpu::DataType::Float, 4, Float, Float2},
    };
    Gpu::VertexFormat unused;
    Gpu::VertexFormat& vertexFormat = format ? *format : unused;
    vertexFormat = Invalid;
    const auto* const scalar =
        std::ranges::find_if(kScalars, [type](const Scalar& scalar) { return type >= scalar.type; });
    if (scalar == std::end(kScalars) || type > Gpu::DataType::Bool4)
        return 0;

    const uint32_t place = uint32_t(type) - uint32_t(scalar->type);
    if (place >= 4) // a matrix: 2x2, 2x3, 2x4, 3x2 …
        return std::bit_ceil(scalar->bytes * (2 + (place - 4) / 3) * (2 + (place - 4) % 3));
    if (scalar->one != Invalid)
        vertexFormat = place == 0 ? scalar->one : Gpu::VertexFormat(uint32_t(scalar->two) + place - 1);
    return std::bit_ceil(scalar->bytes * (place + 1));
}

Gpu::VertexFormat GetMetalVertexFormatForDataType(Gpu::DataType type)
{
    using enum Gpu::VertexFormat;
    Gpu::VertexFormat format;
    GetMetalDataTypeSize(type, &format);
    const bool isSigned = (format >= Char2 && format <= Char4) || (format >= Short2 && format <= Short4);
    return isSigned || format >= UChar ? Invalid : format; // and no scalars of less than 32 bits
}

// --- What the device can do ---

void FillMetalFormatUsage(GraphicsCaps& caps)
{
    constexpr uint32_t kRead = 1 << kUsageSample | 1 << kUsageLinear;
    constexpr uint32_t kDrawIntegers = kRead | 1 << kUsageRender | 1 << kUsageLoadStore;
    constexpr uint32_t kDraw = kDrawIntegers | 1 << kUsageBlend;
    uint32_t samples = 0;
    for (const SampleCountUsage& usage : kSampleCountUsages)
        if (usage.samples > 1 && GetMetalDevice()->SupportsTextureSampleCount(uint32_t(usage.samples)))
            samples |= 1 << usage.usage;

    const uint32_t usages[] = {0, kRead, kDrawIntegers | samples, kDraw | samples};
    std::ranges::fill(caps.m_FormatCaps, 0);
    const auto fill = [&](std::span<const FormatRow> rows)
    {
        for (const FormatRow& row : rows)
            caps.m_FormatCaps[row.format] = usages[row.uses];
    };
    fill(kFormats);
    const MetalCaps& metal = GetMetalCaps();
    if (metal.isAppleGpu)
    {
        fill(kAppleFormats);
        if (!metal.supports32BitMSAA)
            caps.m_FormatCaps[kFormatR32_SFloat] = caps.m_FormatCaps[kFormatRG32_SFloat] = kDraw;
        caps.m_FormatCaps[kFormatRGBA32_SFloat] = kDrawIntegers;
    }
    else
        fill(kStandInFormats);

    for (int i = 0; i < kGraphicsFormatCount; ++i)
    {
        const auto format = GraphicsFormat(i);
        uint32_t& mask = caps.m_FormatCaps[i];
        const uint32_t neededFamily = IsASTCHDRFormat(format) ? 6 : IsASTCFormat(format) ? 2 : 0;
        if (metal.appleGPUFamily < neededFamily || (IsASTCHDRFormat(format) && !HasASTCHDR()))
            mask = 0;
        if (mask & 1 << kUsageRender)
            mask |= uint32_t(CapsFormatHasReadPixels(caps, format)) << kUsageReadPixels |
                    uint32_t(CapsFormatHasStencilSampling(caps, format)) << kUsageStencilSampling;
        if (mask & 1 << kUsageSample)
            mask |= uint32_t(CapsFormatHasGetPixels(format)) << kUsageGetPixels |
                    uint32_t(CapsFormatHasSetPixels(format)) << kUsageSetPixels |
                    uint32_t(CapsFormatHasSetPixels32(format)) << kUsageSetPixels32 |
                    uint32_t(caps.m_SparseTextureSupport != 0 && format != kFormatYUV) << kUsageSparse;
    }
}

/*
 * Checks how engine formats, Metal pixel formats and vertex formats are translated into each
 * other, and how large their blocks and values are. The fixture needs no device: it writes the
 * abilities of a card into the global MetalCaps, and the lookups that follow answer for that card.
 * Tests change cards by assigning to m_Caps. The last test asks GraphicsCaps instead, and makes a
 * whole device for it.
 */
#include "Platform/Metal/Resources/MetalFormats.h"

#include "Host/Gpu/Memory/PixelCodec.h"
#include "Platform/Metal/MetalCaps.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/VertexChannelLayout.h"
#include "Tests/Support/MetalDevice.h"

#include <gtest/gtest.h>

using enum Gpu::PixelFormat;

namespace
{
/// What the formats depend on.
class MetalFormatsTest : public testing::Test
{
protected:
    // The caps are global, so they are emptied for the tests that come after.
    ~MetalFormatsTest() override { GetMetalCaps() = {}; }

    // The assignment yields a reference to the global itself, so whatever is assigned to m_Caps
    // later changes what the lookups see.
    MetalCaps& m_Caps =
        GetMetalCaps() = {.appleGPUFamily = 7, .systemVersionLevel = kMetalSystem11, .isAppleGpu = true};
    // A copy, which stays as it is when m_Caps changes. It must be declared after m_Caps, since
    // members are initialized in this order.
    const MetalCaps m_Apple = m_Caps;
    const MetalCaps m_Other = {.macGPUFamily = 2, .systemVersionLevel = kMetalSystem11};
    const MetalCaps m_OlderSystem = {.appleGPUFamily = 7, .systemVersionLevel = kMetalSystem10_15, .isAppleGpu = true};
    // Differs from m_Apple in isNotSimulator alone.
    const MetalCaps m_Simulator = {
        .isNotSimulator = false, .appleGPUFamily = 7, .systemVersionLevel = kMetalSystem11, .isAppleGpu = true};
};
} // namespace

TEST_F(MetalFormatsTest, FormatsThatACardLacksHaveStandIns)
{
    const struct
    {
        const MetalCaps& caps;
        GraphicsFormat format;
        Gpu::PixelFormat metal;
        GraphicsFormat data;
    } cases[] = {
        {m_Apple, kFormatBGRA4_UNorm, ABGR4Unorm, kFormatRGBA4_UNorm},
        {m_Other, kFormatBGRA4_UNorm, RGBA8Unorm, kFormatRGBA8_UNorm},
        {m_Simulator, kFormatB5G6B5_UNorm, RGBA8Unorm, kFormatRGBA8_UNorm},
        {m_Apple, kFormatR8_SRGB, R8Unorm_sRGB, kFormatR8_SRGB},
        {m_Other, kFormatR8_SRGB, R8Unorm, kFormatR8_SRGB},
        {m_Apple, kFormatASTC4X4_UFloat, ASTC_4x4_HDR, kFormatASTC4X4_UFloat},
        {m_OlderSystem, kFormatASTC4X4_UFloat, Invalid, kFormatASTC4X4_UFloat},
        {m_Other, kFormatRGB_ETC2_UNorm, Invalid, kFormatRGB_ETC2_UNorm},
        {m_Other, kFormatRGB8_SRGB, RGBA8Unorm_sRGB, kFormatRGBA8_SRGB},
        {m_Other, kFormatARGB32_SFloat, RGBA32Float, kFormatRGBA32_SFloat},
        {m_Other, kFormatDepthAuto, Depth32Float_Stencil8, kFormatDepthAuto},
        {m_Other, kFormatD24_UNorm_S8_UInt, Invalid, kFormatD24_UNorm_S8_UInt},
    };
    for (const auto& c : cases)
    {
        // Has to come before the lookup, which reads the global caps.
        m_Caps = c.caps;
        GraphicsFormat data;
        EXPECT_EQ(GetMetalPixelFormat(c.format, data), c.metal) << int(c.format);
        EXPECT_EQ(data, c.data) << int(c.format);
    }
}

TEST_F(MetalFormatsTest, TheWayBackGivesAFormatOfTheSameBytes)
{
    for (const MetalCaps& caps : {m_Apple, m_Other})
    {
        m_Caps = caps;
        for (int i = 1; i < kGraphicsFormatCount; ++i)
        {
            GraphicsFormat data;
            const Gpu::PixelFormat metal = GetMetalPixelFormat(GraphicsFormat(i), data);
            if (metal != Invalid)
            {
                // Compares Metal formats and not engine formats, because several engine formats
                // can share one. RGB8_SRGB becomes RGBA8Unorm_sRGB on m_Other, and the way back
                // may give any format that leads there again.
                EXPECT_EQ(GetMetalPixelFormat(GetGraphicsFormatFromMetal(metal)), metal) << i;
            }
        }
    }
    // Here the engine format itself is fixed. A Metal format without a counterpart gives
    // kFormatNone.
    const std::pair<Gpu::PixelFormat, GraphicsFormat> cases[] = {
        {R8Unorm, kFormatR8_UNorm},
        {Depth24Unorm_Stencil8, kFormatD24_UNorm_S8_UInt},
        {GBGR422, kFormatYUV},
        {X32_Stencil8, kFormatNone},
        {RGBA32Float, kFormatRGBA32_SFloat},
    };
    for (const auto& [metal, format] : cases)
        EXPECT_EQ(GetGraphicsFormatFromMetal(metal), format) << int(metal);
    // The loop above ended with m_Other, and these two formats are asked for with the Apple card's
    // abilities.
    m_Caps = m_Apple;
    EXPECT_EQ(GetGraphicsFormatFromMetal(B5G6R5Unorm), kFormatB5G6B5_UNorm);
    EXPECT_EQ(GetGraphicsFormatFromMetal(ETC2_RGB8), kFormatRGB_ETC2_UNorm);
}

/// The graphics card has its own table.
TEST_F(MetalFormatsTest, BlocksAreAsLargeAsTheCardHasThem)
{
    for (int i = 1; i < 600; ++i)
    {
        const auto format = Gpu::PixelFormat(i);
        const Gpu::PixelCodec& codec = Gpu::PixelCodec::Get(format);
        // Numbers that belong to no format have no codec, so gaps in the enumeration are passed
        // over.
        if (codec.kind == Gpu::PixelCodec::kNone || format == GBGR422)
            continue;
        // Holds for the PVRTC formats too, which are left out of the comparison of edges alone.
        EXPECT_EQ(GetMetalFormatBlockBytes(format), codec.bytes) << i;
        if (format < PVRTC_RGB_2BPP || format > PVRTC_RGBA_4BPP_sRGB) // which need a few blocks together
        {
            EXPECT_EQ(GetMetalFormatBlockEdge(format), codec.blockWidth) << i;
        }
    }
}

TEST_F(MetalFormatsTest, VertexFormatsFollowTheirComponents)
{
    using enum Gpu::VertexFormat;
    EXPECT_EQ(GetMetalVertexFormat(kVertexFloat, 1), Float);
    EXPECT_EQ(GetMetalVertexFormat(kVertexUNorm8, 4), UChar4Normalized);
    EXPECT_EQ(GetMetalVertexFormat(kVertexSInt32, 3), Int3);
    // Not every count of components has a format: a single half and five floats are both refused.
    EXPECT_EQ(GetMetalVertexFormat(kVertexFloat16, 1), Gpu::VertexFormat::Invalid);
    EXPECT_EQ(GetMetalVertexFormat(kVertexFloat, 5), Gpu::VertexFormat::Invalid);

    // The size is in bytes and includes padding, so Float3 takes 16 and UShort3 takes 8. The last
    // column is narrower than the one before: Short2 and UChar have a vertex format, but not as
    // attributes.
    const struct
    {
        Gpu::DataType type;
        uint32_t size;
        Gpu::VertexFormat format;
        Gpu::VertexFormat attribute;
    } cases[] = {
        {Gpu::DataType::Float3, 16, Float3, Float3},
        {Gpu::DataType::Float3x3, 64, Gpu::VertexFormat::Invalid, Gpu::VertexFormat::Invalid},
        {Gpu::DataType::Half2x4, 16, Gpu::VertexFormat::Invalid, Gpu::VertexFormat::Invalid},
        {Gpu::DataType::Bool4, 4, Gpu::VertexFormat::Invalid, Gpu::VertexFormat::Invalid},
        {Gpu::DataType::Short2, 4, Short2, Gpu::VertexFormat::Invalid},
        {Gpu::DataType::UShort3, 8, UShort3, UShort3},
        {Gpu::DataType::UChar, 1, UChar, Gpu::VertexFormat::Invalid},
        {Gpu::DataType::None, 0, Gpu::VertexFormat::Invalid, Gpu::VertexFormat::Invalid},
    };
    for (const auto& c : cases)
    {
        // Left unset on purpose of the check below: the function has to write it for every type,
        // with Invalid where there is none.
        Gpu::VertexFormat format;
        EXPECT_EQ(GetMetalDataTypeSize(c.type, &format), c.size) << int(c.type);
        EXPECT_EQ(format, c.format) << int(c.type);
        EXPECT_EQ(GetMetalVertexFormatForDataType(c.type), c.attribute) << int(c.type);
    }
}

TEST(MetalFormatUsageTest, FormatsAreGoodForWhatTheCardCan)
{
    const MetalDevice metal;
    const GraphicsCaps& caps = GetGraphicsCaps();
    // Support is asked for each use apart. R32_UInt can be written by shaders but not blended, and
    // BC7 can be sampled but not rendered to.
    EXPECT_TRUE(caps.IsFormatSupported(kFormatRGBA8_UNorm, kUsageMSAA8x));
    EXPECT_FALSE(caps.IsFormatSupported(kFormatRGBA8_UNorm, kUsageMSAA32x));
    EXPECT_FALSE(caps.IsFormatSupported(kFormatR32_UInt, kUsageBlend));
    EXPECT_TRUE(caps.IsFormatSupported(kFormatR32_UInt, kUsageLoadStore));
    EXPECT_TRUE(caps.IsFormatSupported(kFormatBC7_UNorm, kUsageSample));
    EXPECT_FALSE(caps.IsFormatSupported(kFormatBC7_UNorm, kUsageRender));
    EXPECT_FALSE(caps.IsFormatSupported(kFormatASTC4X4_UNorm, kUsageSample));
    // RGB8 gives way to a format with a fourth channel.
    EXPECT_EQ(caps.FindFormatWithUsage(kFormatRGB8_UNorm, kUsageSample), kFormatRGBA8_UNorm);
}

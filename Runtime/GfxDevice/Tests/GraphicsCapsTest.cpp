/*
 * Support bits are set by hand in the global GraphicsCaps, and the tests then ask which format,
 * default, error text or shader level follows from them. The fixture resets those caps before each
 * test and clears the format table, so a format counts as supported only after Allow has named it.
 * Because the caps are shared, free functions such as GetSupportedDepthStencilFormat see the same
 * setup as calls made through m_Caps.
 */
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>

namespace
{
class GraphicsCapsTest : public testing::Test
{
protected:
    GraphicsCapsTest()
    {
        m_Caps = GraphicsCaps();
        std::fill(std::begin(m_Caps.m_FormatCaps), std::end(m_Caps.m_FormatCaps), 0);
    }
    // Adds one bit per usage to those already there, so a later call for the same format extends
    // the earlier one.
    void Allow(GraphicsFormat format, std::initializer_list<FormatUsage> usages)
    {
        for (const FormatUsage usage : usages)
            m_Caps.m_FormatCaps[format] |= 1 << usage;
    }

    GraphicsCaps& m_Caps = GetGraphicsCaps();
};
} // namespace

TEST_F(GraphicsCapsTest, FindsFormatsThatCanTakeAnothersPlace)
{
    Allow(kFormatRGBA8_UNorm, {kUsageSample, kUsageRender});
    Allow(kFormatRGBA16_SFloat, {kUsageSample});

    // R8 falls back to RGBA8; R16 names substitutes, the first two of which are missing here.
    EXPECT_FALSE(m_Caps.IsFormatSupported(kFormatR8_UNorm, kUsageSample));
    EXPECT_TRUE(m_Caps.IsFormatSupported(kFormatR8_UNorm, kUsageSample, true));
    EXPECT_EQ(m_Caps.FindFormatWithUsage(kFormatR16_UNorm, kUsageSample), kFormatRGBA16_SFloat);
    // RGBA16 can be sampled but not rendered to here, so the search goes on to RGBA8.
    EXPECT_EQ(m_Caps.FindFormatWithUsage(kFormatR16_UNorm, kUsageRender), kFormatRGBA8_UNorm);
    EXPECT_EQ(m_Caps.FindFormatWithUsage(kFormatR8_UNorm, kUsageLoadStore), kFormatNone);
    EXPECT_EQ(m_Caps.FindFormatWithUsage(kFormatNone, kUsageSample), kFormatNone);

    // For scripts, blending counts only where one can draw.
    Allow(kFormatR8_UNorm, {kUsageBlend});
    // R8 has the blend bit but not the render bit, so the answer is no.
    EXPECT_FALSE(m_Caps.HasUsage(kFormatR8_UNorm, kUsageBlend));
    Allow(kFormatBGRA8_UNorm, {kUsageRender, kUsageBlend});
    // RGBA8 may be rendered to but not blended, so the match is BGRA8, which has both bits; the
    // sRGB encoding is given up too.
    EXPECT_EQ(m_Caps.GetCompatibleFormat(kFormatRGBA8_SRGB, kUsageBlend), kFormatBGRA8_UNorm);
    EXPECT_EQ(m_Caps.GetCompatibleFormat(kFormatBC1_UNorm, kUsageSample), kFormatRGBA8_UNorm);
}

TEST_F(GraphicsCapsTest, ChoosesDepthAndDefaultFormats)
{
    Allow(kFormatD32_SFloat, {kUsageRender});
    Allow(kFormatD24_UNorm_S8_UInt, {kUsageRender});
    Allow(kFormatRGBA32_SFloat, {kUsageRender});
    // The last argument decides whether D16 may be replaced by D32. Without it the answer is none,
    // although a D24 format with stencil can be rendered to. A request that has stencil finds D24
    // S8 even so.
    EXPECT_EQ(GetSupportedDepthStencilFormat(kFormatD16_UNorm, kUsageRender, true), kFormatD32_SFloat);
    EXPECT_EQ(GetSupportedDepthStencilFormat(kFormatD16_UNorm, kUsageRender, false), kFormatNone);
    EXPECT_EQ(GetSupportedDepthStencilFormat(kFormatD32_SFloat_S8_UInt, kUsageRender, false), kFormatD24_UNorm_S8_UInt);

    // Must follow the Allow calls, since the HDR and depth-stencil defaults come out as formats
    // allowed above.
    m_Caps.InitDefaultFormats();
    EXPECT_EQ(m_Caps.GetDefaultGraphicsFormat(kDefaultFormatLDR, 1), kFormatRGBA8_SRGB);
    EXPECT_EQ(GetGraphicsFormatForRenderTextureFormat(kRenderTextureFormatDefaultHDR, false), kFormatRGBA32_SFloat);
    EXPECT_EQ(GetGraphicsFormatForRenderTextureFormat(kRenderTextureFormatBGRA32, true), kFormatBGRA8_SRGB);
    // Asking for sRGB changes BGRA32 but leaves R8 linear.
    EXPECT_EQ(GetGraphicsFormatForRenderTextureFormat(kRenderTextureFormatR8, true), kFormatR8_UNorm);
    EXPECT_EQ(m_Caps.GetDefaultGraphicsFormat(kDefaultFormatDepthStencil), kFormatD24_UNorm_S8_UInt);
}

TEST_F(GraphicsCapsTest, TellsWhyADeviceIsNotGoodEnough)
{
    struct Device : NullGfxDevice
    {
        explicit Device(GfxDeviceType type) : NullGfxDevice(kMemGfxDevice) { m_Renderer = type; }
    };
    // Versions are written as major times ten plus minor, so 31 reads as 3.1 in the message. For
    // OpenGL ES 3 the level is judged as well: level 2 fails outright, while level 4 with version
    // 30 fails for being below 3.1.
    const struct
    {
        GfxDeviceType renderer;
        uint32_t level;
        uint32_t version;
        const char* reason;
    } cases[] = {
        {kGfxDeviceNull, 0, 0, ""},
        {kGfxDeviceMetal, 0, 0, ""},
        {kGfxDeviceOpenGLCore, 6, 32, ""},
        {kGfxDeviceOpenGLCore, 6, 31,
         "OpenGL 3.2 is required. Your GPU (GPU) or OpenGL drivers only supports OpenGL 3.1"},
        {kGfxDeviceOpenGLES2, 1, 20, ""},
        {kGfxDeviceOpenGLES3, 2, 0, "Your GPU (GPU) or driver doesn't support OpenGL ES 3"},
        {kGfxDeviceOpenGLES3, 4, 30,
         "OpenGL ES 3.1 is required. Your GPU (GPU) or OpenGL ES drivers only supports OpenGL 3.0"},
    };
    m_Caps.m_RendererString = "GPU";
    for (const auto& [renderer, level, version, reason] : cases)
    {
        Device device(renderer);
        // The check is handed only the caps and finds the renderer through the current device.
        // That device lives on the stack of one pass, so it is unset before the pass ends.
        SetGfxDevice(&device);
        m_Caps.m_OpenGLLevel = level;
        m_Caps.m_OpenGLVersion = version;
        EXPECT_EQ(CheckGraphicsRequirements(m_Caps), reason);
        SetGfxDevice(nullptr);
    }
}

TEST_F(GraphicsCapsTest, RatesShaderCapabilities)
{
    // Single bits can decide the level: bit 12 lifts 0xFEB from 35 to 40 and 0x21 from 25 to 40,
    // and bit 14 lifts 0x1FEB to 45. An empty mask gives 30, more than the 20 of bit 0 alone.
    const struct
    {
        uint64_t caps;
        int level;
    } cases[] = {{0, 30},      {1, 20},        {0x21, 25},     {0xFEB, 35},   {0x1FEB, 40},     {0x21 | 1 << 12, 40},
                 {0x5FEB, 45}, {0x13DFEB, 50}, {0x131FEB, 46}, {0x24001, 50}, {1 | 1 << 18, 50}};
    for (const auto& [caps, level] : cases)
        EXPECT_EQ(GetShaderLevelFromCaps(caps), level) << std::hex << caps;
}

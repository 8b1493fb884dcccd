#include "Platform/Metal/RenderSurfaceMetal.h"

#include "Host/Gpu/Layer.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Platform/Metal/Resources/MetalTextureTable.h"
#include "Runtime/Graphics/Image.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/MetalDevice.h"

#include <climits>
#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{
class RenderSurfaceMetalTest : public testing::Test
{
protected:
    RenderSurfaceMetal& Make(const RenderSurfaceDesc& desc, bool isColor = true)
    {
        m_Surfaces.push_back(isColor ? m_Metal.device.CreateRenderColorSurfaceFromDesc(desc)
                                     : m_Metal.device.CreateRenderDepthSurfaceFromDesc(desc));
        return *GetMetal(m_Surfaces.back());
    }
    /// 4 x 4, and the number of its row is in each pixel.
    RenderSurfaceMetal& MakeRows(GraphicsFormat format = kFormatR8_UNorm)
    {
        RenderSurfaceMetal& surface =
            Make({.textureID = TextureID(1000 + m_Surfaces.size()), .width = 4, .height = 4, .format = format});
        const uint8_t rows[] = {0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3};
        m_Metal.device.UploadTextureSubData2D(surface.textureID, rows, sizeof(rows), 0, 0, 0, 4, 4, kFormatR8_UNorm, 0);
        return surface;
    }
    void Activate(RenderSurfaceMetal& surface)
    {
        RenderTargetSetup& targets = m_Metal.device.GetContext().state.targets;
        targets = {};
        targets.color[0] = &surface;
        targets.colorCount = 1;
    }
    /// The first pixel of each row that was read.
    std::vector<int> ReadRows(int y, int height)
    {
        std::vector<int> rows;
        Image image(4, height, kFormatR8_UNorm);
        if (m_Metal.device.ReadPixels(image, 0, y, 4, height, 0, 0))
            for (int row = 0; row < height; ++row)
                rows.push_back(*image.GetRowPtr(row));
        return rows;
    }
    ~RenderSurfaceMetalTest() override
    {
        m_Metal.device.GetContext().state.targets = {};
        for (RenderSurfaceHandle& surface : m_Surfaces)
            m_Metal.device.DestroyRenderSurface(surface);
        m_Metal.device.GetContext().Commit(MetalWait::Completed);
        FreeStaleTextureRecords(m_Metal.device.GetCommandSequence());
    }

    MetalDevice m_Metal;
    std::vector<RenderSurfaceHandle> m_Surfaces;
};
} // namespace

TEST_F(RenderSurfaceMetalTest, SurfacesHaveWhatTheirSamplesAndFormatsNeed)
{
    const RenderSurfaceMetal& plain = Make({.width = 8, .height = 8, .format = kFormatRGBA8_SRGB});
    EXPECT_EQ(plain.texture->GetPixelFormat(), Gpu::PixelFormat::RGBA8Unorm) << "nobody asked for the curve";
    EXPECT_EQ(plain.resolveTexture, nullptr);

    RenderSurfaceMetal& samples = Make({.textureID = TextureID(1001),
                                        .width = 8,
                                        .height = 8,
                                        .samples = 16,
                                        .format = kFormatRGBA8_SRGB,
                                        .flags = kSurfaceCreateSRGB | kSurfaceCreateMipmap});
    m_Metal.device.SetRenderSurfaceName(&samples, "Eye");
    EXPECT_EQ(samples.texture->GetSampleCount(), 8U);
    EXPECT_EQ(samples.texture->GetPixelFormat(), Gpu::PixelFormat::RGBA8Unorm_sRGB);
    EXPECT_EQ(samples.resolveTexture->GetMipmapLevelCount(), 4U);
    EXPECT_EQ(samples.resolveTexture->label, "Eye MSAA resolved");
    EXPECT_EQ(GetTextureRecord(TextureID(1001))->secondaryTexture, samples.resolveTexture);

    const RenderSurfaceMetal& depth = Make({.width = 8,
                                            .height = 8,
                                            .samples = 4,
                                            .format = kFormatD32_SFloat_S8_UInt,
                                            .flags = kSurfaceCreateFormatViews},
                                           false);
    EXPECT_EQ(depth.stencilResolveTexture, depth.resolveTexture);
    ASSERT_TRUE(m_Metal.device.CreateRenderSurfaceView(TextureID(1002), m_Surfaces.back(), kFormatR8_UInt));
    EXPECT_EQ(GetTextureRecord(TextureID(1002))->texture->GetPixelFormat(), Gpu::PixelFormat::X32_Stencil8);
    EXPECT_TRUE(m_Metal.device.CreateRenderSurfaceView(kNoTextureID, m_Surfaces.back(), kFormatR8_UInt));

    const CapturedLog log;
    const RenderSurfaceMetal& cube =
        Make({.width = 8, .height = 8, .samples = 4, .dimension = kTexDimCube, .format = kFormatRGBA8_UNorm});
    EXPECT_THAT(log.GetText(), HasSubstr("MSAA is not supported for CUBE textures"));
    EXPECT_EQ(cube.samples, 1);
}

TEST_F(RenderSurfaceMetalTest, ScaledSurfacesStayInTheirMemory)
{
    RenderSurfaceMetal& surface = Make({.textureID = TextureID(1001),
                                        .width = 1000,
                                        .height = 500,
                                        .format = kFormatRGBA8_UNorm,
                                        .flags = kSurfaceCreateDynamicallyScaled});
    surface.texture->label = "Scaled";
    const Gpu::Ref<Gpu::Heap> heap = surface.texture->GetHeap();
    ASSERT_NE(heap, nullptr);
    m_Metal.device.ScaleRenderSurface(&surface, 0.75F, 0.75F);
    const Gpu::Ref<Gpu::Texture> scaled = surface.texture;
    EXPECT_EQ(scaled->GetWidth(), 750U);
    EXPECT_EQ(scaled->GetHeight(), 375U);
    EXPECT_EQ(scaled->GetHeap(), heap);
    EXPECT_EQ(scaled->label, "Scaled");
    EXPECT_TRUE(surface.needsClear);
    EXPECT_EQ(GetTextureRecord(surface.textureID)->texture, scaled);
    m_Metal.device.ScaleRenderSurface(&surface, 0.75F, 0.75F);
    EXPECT_EQ(surface.texture, scaled);
}

TEST_F(RenderSurfaceMetalTest, SamplesThatAreGoneArentLoadedInSilence)
{
    const CapturedLog log;
    MetalContentsState state = MetalContentsState::Undefined;
    RecordStoreContentsState(state, Gpu::StoreAction::MultisampleResolve);
    CheckLoadContentsState(state, Gpu::LoadAction::Load);
    EXPECT_THAT(log.GetText(), HasSubstr("Attempt to load AA-ed RT contents after it was resolved without storing."));
    EXPECT_EQ(state, MetalContentsState::OnlyResolved);
    CheckLoadContentsState(state, Gpu::LoadAction::Clear);
    EXPECT_EQ(state, MetalContentsState::Valid);
}

// --- Pixels ---

/// Whoever draws upside down turns the image over.
TEST_F(RenderSurfaceMetalTest, RowsAreReadFromBelow)
{
    Activate(MakeRows());
    EXPECT_EQ(ReadRows(0, 3), (std::vector{3, 2, 1}));
    m_Metal.device.SetInvertProjectionMatrix(true);
    EXPECT_EQ(ReadRows(0, 3), (std::vector{2, 1, 0}));
    m_Metal.device.SetInvertProjectionMatrix(false);
}

TEST_F(RenderSurfaceMetalTest, WhatCantBeReadLeavesTheImageAlone)
{
    RenderSurfaceMetal& surface = MakeRows();
    Activate(surface);
    Image image(4, 4, kFormatR8_UNorm);
    image.ClearImage(ColorRGBA32(77, 77, 77, 77));
    const CapturedLog log;
    const struct
    {
        int x;
        int width;
        const char* error;
    } cases[] = {
        {1, 4, "Reading pixels out of bounds of the current active render texture"},
        {INT_MAX, 4, "Reading pixels out of bounds of the current active render texture"},
        {3, -1, "Trying a to read a negative amount of pixels"},
    };
    for (const auto& c : cases)
    {
        EXPECT_FALSE(m_Metal.device.ReadPixels(image, c.x, 0, c.width, 1, 0, 0));
        EXPECT_THAT(log.GetText(), HasSubstr(c.error));
    }
    Host::Gpu::Layer layer;
    layer.device = GetMetalDevice();
    layer.drawableSize = {4, 4};
    const Gpu::Ref<Gpu::Drawable> drawable = layer.NextDrawable();
    const Gpu::Ref<Gpu::Texture> own = surface.texture;
    surface.texture = drawable->GetTexture();
    EXPECT_FALSE(m_Metal.device.ReadPixels(image, 0, 0, 4, 4, 0, 0));
    EXPECT_THAT(log.GetText(), HasSubstr("Metal: Cannot read pixels from write-only backbuffer."));
    surface.texture = own;
    EXPECT_EQ(*image.GetPixels(), 77);
}

TEST_F(RenderSurfaceMetalTest, GrabsTakeAPart)
{
    RenderSurfaceMetal& source = MakeRows();
    for (const GraphicsFormat format : {kFormatR8_UNorm, kFormatRGBA8_UNorm})
    {
        RenderSurfaceMetal& destination = MakeRows(format);
        Activate(source);
        m_Metal.device.GrabIntoRenderTexture(&destination, nullptr, 0, 1, 4, 2);
        Activate(destination);
        EXPECT_EQ(ReadRows(2, 2), (std::vector{2, 1})) << "the source's two rows in the middle are at the top";
    }
}

/// What is behind glass, for a headset whose eyes are drawn at once.
TEST_F(RenderSurfaceMetalTest, GrabsTakeBothEyes)
{
    const auto makeEyes = [&](GraphicsFormat format) -> RenderSurfaceMetal&
    {
        return Make({.textureID = TextureID(1000 + m_Surfaces.size()),
                     .width = 4,
                     .height = 4,
                     .depth = 2,
                     .dimension = kTexDim2DArray,
                     .format = format});
    };
    RenderTargetSetup& targets = m_Metal.device.GetContext().state.targets;
    RenderSurfaceMetal& source = makeEyes(kFormatR8_UNorm);
    Gpu::BlitCommandEncoder& encoder = *m_Metal.device.GetContext().GetBlitEncoder();
    CopyTextureRegion(encoder, MakeRows().texture, source.texture, {.destination = {.slice = 1}, .size = {4, 4}});
    for (const GraphicsFormat format : {kFormatR8_UNorm, kFormatRGBA8_UNorm})
    {
        RenderSurfaceMetal& destination = makeEyes(format);
        Activate(source);
        targets.depthSlice = kAllDepthSlices;
        m_Metal.device.GrabIntoRenderTexture(&destination, nullptr, 0, 1, 4, 2);
        Activate(destination);
        targets.depthSlice = 1;
        EXPECT_EQ(ReadRows(2, 2), (std::vector{2, 1}));
    }
}

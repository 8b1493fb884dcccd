#include "Platform/OpenGL/State/Tests/OffscreenGL.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Runtime/Graphics/Image.h"

#include <array>
#include <gtest/gtest.h>
#include <random>

namespace
{
struct SurfaceOptions
{
    int width = 16;
    int height = 16;
    int depth = 1;
    int samples = 1;
    int mipCount = 1;
    TextureDimension dimension = kTexDim2D;
    bool isTexture = true;
    uint32_t flags = 0;
};

using Pixel = std::array<uint8_t, 4>;

class FramebufferTest : public testing::Test
{
protected:
    ~FramebufferTest() override
    {
        while (!m_Surfaces.empty())
            Destroy(*m_Surfaces.back());
        EXPECT_EQ(gl.api.glGetError(), GLenum(GL_NO_ERROR));
    }

    FramebufferGLES& Get() { return gl.contexts.GetCurrentFramebuffers(); }

    RenderSurfaceGLES& Create(GraphicsFormat format, const SurfaceOptions& options = {})
    {
        RenderSurfaceGLES& surface = *m_Surfaces.emplace_back(std::make_unique<RenderSurfaceGLES>());
        surface = {};
        surface.textureID = options.isTexture ? CreateTextureID() : kNoTextureID;
        surface.flags = options.flags;
        surface.dimension = options.dimension;
        surface.format = format;
        surface.width = uint16_t(options.width);
        surface.height = uint16_t(options.height);
        surface.depth = uint16_t(options.depth);
        surface.samples = uint8_t(options.samples);
        surface.mipCount = uint8_t(options.mipCount);
        surface.isColor = !IsDepthFormat(format);
        CreateSurfaceStorage(gl.state, surface);
        return surface;
    }
    void Destroy(RenderSurfaceGLES& surface)
    {
        const TextureID texture = surface.textureID;
        Get().ReleaseRenderSurface(surface);
        FreeTextureID(texture);
        std::erase_if(m_Surfaces, [&](const auto& entry) { return entry.get() == &surface; });
    }

    static RenderTargetSetup MakeSetup(std::initializer_list<RenderSurfaceGLES*> colors,
                                       RenderSurfaceGLES* depth = nullptr)
    {
        RenderTargetSetup setup;
        for (RenderSurfaceGLES* color : colors)
            setup.color[setup.colorCount++] = color;
        setup.depth = depth;
        return setup;
    }

    /// Of the first colour that is drawn into.
    Pixel ReadPixel(int x = 0, int y = 0)
    {
        Pixel pixel = {};
        ImageReference image(1, 1, 4, kFormatRGBA8_UNorm, pixel.data());
        Get().PrepareForDraw();
        Get().ReadbackImage(image, x, y, 1, 1, 0, 0);
        return pixel;
    }
    Pixel ReadPixelOf(RenderSurfaceGLES& surface, int x = 0, int y = 0)
    {
        Get().SetRenderTargets(MakeSetup({&surface}));
        return ReadPixel(x, y);
    }
    void Clear(const Pixel& color, uint32_t clearFlags = kGfxClearAll)
    {
        Get().Clear(clearFlags, ToColor(color), 1.0F, 0);
    }
    /// Only a part.
    void Fill(const RectInt& rect, const Pixel& color)
    {
        gl.api.EnableCap(kGLScissorTest);
        Get().SetScissor(rect);
        Clear(color);
        gl.api.DisableCap(kGLScissorTest);
    }
    static ColorRGBAf ToColor(const Pixel& p)
    {
        return {float(p[0]) / 255.0F, float(p[1]) / 255.0F, float(p[2]) / 255.0F, float(p[3]) / 255.0F};
    }

    OffscreenGL gl;
    std::vector<std::unique_ptr<RenderSurfaceGLES>> m_Surfaces;
};

constexpr Pixel kRed = {255, 0, 0, 255};
constexpr Pixel kGreen = {0, 255, 0, 255};
constexpr Pixel kBlue = {0, 0, 255, 255};
constexpr Pixel kGray = {51, 102, 153, 204};
} // namespace

TEST_F(FramebufferTest, SurfacesMayGoWhileTheyAreDrawnIntoAndInOtherContexts)
{
    const std::unique_ptr<Host::GLContext> second = OffscreenGL::CreateContext(&gl.GetContext());
    std::mt19937 random(11);
    const auto pick = [&](uint32_t count) { return random() % count; };
    std::map<const RenderSurfaceGLES*, Pixel> contents; // null: the window
    RenderSurfaceBase* defaults[2];
    Get().OnContextActivated(defaults[0], defaults[1]);
    std::vector<RenderSurfaceGLES*> targets;
    const auto setWindow = [&]
    {
        targets.clear();
        Get().SetRenderTargets(MakeSetup({GetGLES(defaults[0])}, GetGLES(defaults[1])));
    };
    for (int i = 0; i < 3000; ++i)
    {
        SCOPED_TRACE(i);
        switch (pick(8))
        {
        case 0:
            if (m_Surfaces.size() < 8)
            {
                const int samples = pick(3) ? 1 : 4;
                Create(kFormatRGBA8_UNorm, {.samples = samples,
                                            .isTexture = pick(2) != 0,
                                            .flags = samples > 1 ? uint32_t(kSurfaceCreateNeverResolve) : 0});
            }
            break;
        case 1:
            if (!m_Surfaces.empty())
            {
                RenderSurfaceGLES& surface = *m_Surfaces[pick(m_Surfaces.size())];
                const bool isTarget = contains(targets, &surface);
                contents.erase(&surface);
                Destroy(surface);
                if (isTarget)
                    setWindow(); // where it draws already
            }
            break;
        case 2:
        {
            // The driver wants all to have as many samples.
            targets.clear();
            for (const auto& surface : m_Surfaces)
            {
                if (pick(2) && targets.size() < 3 && (targets.empty() || targets[0]->samples == surface->samples))
                    targets.push_back(surface.get());
            }
            if (targets.empty())
                setWindow();
            else
            {
                RenderTargetSetup setup;
                for (RenderSurfaceGLES* target : targets)
                    setup.color[setup.colorCount++] = target;
                Get().SetRenderTargets(setup);
            }
            break;
        }
        case 3:
        {
            Host::GLContext& context = pick(2) ? *second : gl.GetContext();
            gl.MakeCurrent(context);
            gl.contexts.Activate(context.GetNumber());
            Get().OnContextActivated(defaults[0], defaults[1]);
            setWindow();
            break;
        }
        default:
        {
            const Pixel color = {uint8_t(pick(256)), uint8_t(pick(256)), uint8_t(pick(256)), uint8_t(pick(256))};
            Clear(color);
            if (targets.empty())
                contents[nullptr] = color;
            for (const RenderSurfaceGLES* target : targets)
                contents[target] = color;
        }
        }
        const auto content = contents.find(targets.empty() ? nullptr : targets[0]);
        if (content != contents.end())
        {
            ASSERT_EQ(ReadPixel(), content->second);
        }
        ASSERT_EQ(gl.api.glGetError(), GLenum(GL_NO_ERROR));
    }
    gl.MakeCurrent(gl.GetContext());
    gl.contexts.Activate(gl.GetContext().GetNumber());
    gl.contexts.Remove(second->GetNumber());
}

TEST_F(FramebufferTest, ClearsEachColorByItselfAndLeavesWhatIsMasked)
{
    RenderSurfaceGLES& a = Create(kFormatRGBA8_UNorm);
    RenderSurfaceGLES& b = Create(kFormatRGBA8_UNorm, {.isTexture = false});
    RenderSurfaceGLES& c = Create(kFormatRGBA16_SFloat);
    RenderSurfaceGLES& depth = Create(kFormatD24_UNorm_S8_UInt);
    const RenderTargetSetup setup = MakeSetup({&a, &b, &c}, &depth);
    Get().SetRenderTargets(setup);
    Clear(kGreen);

    // Neither a mask nor a state that writes nothing keeps a clear from all that it names.
    GfxBlendState blend;
    blend.targets[0].writeMask = 0;
    gl.state.SetBlendState(gl.state.CreateBlendState(blend), setup);
    gl.state.SetDepthState(gl.state.CreateDepthState({false, kFuncAlways}), setup);
    const ColorRGBAf colors[] = {ToColor(kRed), ToColor(kBlue)};
    Get().ClearMultiple(kGfxClearAll, colors, 2, 0b101, 0.25F, 7);
    EXPECT_EQ(gl.Get(GL_DEPTH_WRITEMASK), GL_FALSE);
    float depthValue = 0;
    gl.api.glReadPixels(3, 3, 1, 1, GL_DEPTH_COMPONENT, GL_FLOAT, &depthValue);
    EXPECT_EQ(ReadPixelOf(a), kRed);
    EXPECT_EQ(ReadPixelOf(b), kGreen);
    EXPECT_EQ(ReadPixelOf(c), kBlue);
}

TEST_F(FramebufferTest, DrawsIntoFacesLevelsAndSlices)
{
    RenderSurfaceGLES& cube = Create(kFormatRGBA8_UNorm, {.mipCount = 5, .dimension = kTexDimCube});
    RenderSurfaceGLES& array = Create(kFormatRGBA8_UNorm, {.depth = 3, .dimension = kTexDim2DArray});
    RenderSurfaceGLES& volume = Create(kFormatRGBA8_UNorm, {.depth = 4, .dimension = kTexDim3D});
    const auto select = [&](RenderSurfaceGLES& surface, int mip, int face, int slice)
    {
        RenderTargetSetup setup = MakeSetup({&surface});
        setup.mipLevel = mip;
        setup.cubeFace = face;
        setup.depthSlice = slice;
        Get().SetRenderTargets(setup);
    };
    const auto color = [](int mip, int face, int slice) {
        return Pixel{uint8_t(mip), uint8_t(face), uint8_t(slice), 255};
    };
    const auto forEach = [&](const auto& function)
    {
        for (int i = 0; i < 30; ++i)
            function(cube, i / 6, i % 6, 0);
        for (int i = 0; i < 3; ++i)
            function(array, 0, 0, i);
        for (int i = 0; i < 4; ++i)
            function(volume, 0, 0, i);
    };
    forEach(
        [&](RenderSurfaceGLES& surface, int mip, int face, int slice)
        {
            select(surface, mip, face, slice);
            Clear(color(mip, face, slice));
        });
    forEach(
        [&](RenderSurfaceGLES& surface, int mip, int face, int slice)
        {
            select(surface, mip, face, slice);
            EXPECT_EQ(ReadPixel(), color(mip, face, slice));
        });
}

TEST_F(FramebufferTest, MakesMipLevelsOfWhatWasDrawn)
{
    RenderSurfaceGLES& texture =
        Create(kFormatRGBA8_UNorm, {.mipCount = 5, .flags = kSurfaceCreateMipmap | kSurfaceCreateAutoGenerateMips});
    Get().SetRenderTargets(MakeSetup({&texture}));
    Clear(kGray);
    RenderTargetSetup smallest = MakeSetup({&texture});
    smallest.mipLevel = 4;
    Get().SetRenderTargets(smallest);
    EXPECT_EQ(ReadPixel(), kGray);
}

TEST_F(FramebufferTest, BringsSamplesTogether)
{
    RenderSurfaceGLES& target = Create(kFormatRGBA8_UNorm);
    for (const bool isTexture : {false, true})
    {
        SCOPED_TRACE(isTexture);
        RenderSurfaceGLES& multisampled = Create(
            kFormatRGBA8_UNorm,
            {.samples = 4, .isTexture = isTexture, .flags = isTexture ? uint32_t(kSurfaceCreateNeverResolve) : 0});
        const Pixel& color = isTexture ? kBlue : kGray;
        Get().SetRenderTargets(MakeSetup({&multisampled}));
        Clear(color);
        Get().ResolveColorSurface(target, multisampled);
        EXPECT_EQ(ReadPixelOf(target, 15, 15), color);
        // Also when something else is drawn into meanwhile.
        Get().SetRenderTargets(MakeSetup({&target}));
        Clear(kRed);
        Get().ResolveColorSurface(target, multisampled);
        EXPECT_EQ(ReadPixel(), color);
    }

    const SurfaceOptions layers = {.depth = 2, .samples = 4, .dimension = kTexDim2DArray};
    RenderSurfaceGLES& multisampled = Create(kFormatRGBA8_UNorm, layers);
    RenderSurfaceGLES& layered = Create(kFormatRGBA8_UNorm, {.depth = 2, .dimension = kTexDim2DArray});
    RenderTargetSetup setup = MakeSetup({&multisampled});
    setup.depthSlice = 1;
    Get().SetRenderTargets(setup);
    Clear(kGreen);
    Get().ResolveColorSurface(layered, multisampled);
    setup.color[0] = &layered;
    Get().SetRenderTargets(setup);
    EXPECT_EQ(ReadPixel(), kGreen);
}

TEST_F(FramebufferTest, CopiesPartsIntoTextures)
{
    for (const int samples : {1, 4})
    {
        SCOPED_TRACE(samples);
        for (const GraphicsFormat format : {kFormatRGBA8_UNorm, kFormatRGBA16_SFloat})
        {
            SCOPED_TRACE(format);
            RenderSurfaceGLES& source = Create(format, {.samples = samples, .isTexture = samples == 1});
            RenderSurfaceGLES& copy = Create(kFormatRGBA8_UNorm, {.width = 8, .height = 8});
            Get().SetRenderTargets(MakeSetup({&source}));
            Clear(kRed);
            Fill(RectInt(4, 6, 2, 2), kBlue);
            gl.api.ApplyPolygonMode(true); // which is for what games draw
            Get().GrabIntoTexture(copy, 4, 5, 8, 8);
            gl.api.ApplyPolygonMode(false);
            EXPECT_EQ(ReadPixelOf(copy, 0, 0), kRed);
            EXPECT_EQ(ReadPixelOf(copy, 1, 2), kBlue);
            EXPECT_EQ(ReadPixelOf(copy, 2, 2), kRed);
            EXPECT_EQ(ReadPixelOf(source, 4, 6), kBlue);
        }
    }
}

TEST_F(FramebufferTest, CopiesChangeColorsOnlyWhereOneSideHasTheCurveOfSRGB)
{
    for (const GraphicsFormat from : {kFormatRGBA8_UNorm, kFormatRGBA8_SRGB})
    {
        for (const GraphicsFormat to : {kFormatRGBA8_UNorm, kFormatRGBA8_SRGB})
        {
            RenderSurfaceGLES& source = Create(from);
            RenderSurfaceGLES& copy = Create(to);
            Get().SetRenderTargets(MakeSetup({&source}));
            Clear({128, 0, 255, 128});
            Get().GrabIntoTexture(copy, 0, 0, 16, 16);
            const int red = from == to ? 128 : to == kFormatRGBA8_SRGB ? 188 : 55;
            EXPECT_NEAR(ReadPixelOf(copy)[0], red, 1) << from << " to " << to;
        }
    }
}

TEST_F(FramebufferTest, ReadsIntoPartsOfImagesOfOtherFormats)
{
    RenderSurfaceGLES& source = Create(kFormatRGBA8_UNorm);
    Get().SetRenderTargets(MakeSetup({&source}));
    Clear(kRed);
    Fill(RectInt(0, 1, 4, 1), kBlue); // the second row

    for (const GraphicsFormat format : {kFormatRGBA8_UNorm, kFormatRGB8_UNorm, kFormatRGBA32_SFloat})
    {
        for (const int offset : {0, 3})
        {
            Image image(20, 10, format);
            memset(image.GetPixels(), 0, size_t(image.GetRowBytes()) * image.GetHeight());
            Get().ReadbackImage(image, 0, 0, 4, 4, offset, offset);
            Pixel pixels[20 * 10];
            ImageReference(20, 10, 80, kFormatRGBA8_UNorm, pixels).SetImage(image);
            EXPECT_EQ(pixels[offset * 21 + 1], kRed) << format;
            EXPECT_EQ(pixels[offset * 21 + 23], kBlue) << format;
            EXPECT_EQ(pixels[offset * 21 + 24][2], 0) << format; // behind the part
        }
    }
}

TEST_F(FramebufferTest, BlitsKeepColorsWhenTheCurveOfSRGBIsWritten)
{
    RenderSurfaceGLES& source = Create(kFormatRGBA8_UNorm, {.samples = 4, .isTexture = false});
    RenderSurfaceGLES& target = Create(kFormatRGBA8_SRGB);
    Get().SetRenderTargets(MakeSetup({&source}));
    Clear(kGray);
    gl.state.SetSRGBWrite(true);
    Get().ResolveColorSurface(target, source);
    EXPECT_TRUE(gl.api.glIsEnabled(GL_FRAMEBUFFER_SRGB));
    EXPECT_EQ(ReadPixelOf(target), kGray);
}

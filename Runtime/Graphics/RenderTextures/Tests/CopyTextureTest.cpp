#include "Runtime/Graphics/RenderTextures/CopyTexture.h"

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/ShowTexture.h"

#include <gmock/gmock.h>

namespace
{
using Pixel = OffscreenDevice::Pixel;
using testing::Each;
using testing::ElementsAre;

const Pixel kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255}, kBlue = {0, 0, 255, 255}, kWhite = {255, 255, 255, 255};

/// Every copy is looked at twice: on the device, in an image of 2 by 2 pixels, and in memory.
struct CopyTextureTest : testing::Test, ObjectSystem
{
    CopyTextureTest()
    {
        InitializeBuiltinTextures();
        SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
        RenderBufferManager::Initialize();
    }
    ~CopyTextureTest()
    {
        RenderBufferManager::Get()->Cleanup();
        RenderBufferManager::Shutdown();
        ReleaseBlitResources();
        SetManagerPtrInContext(kShaderNameRegistry, nullptr);
        DestroyAllObjects();
        Shader::ReleaseErrorRuntimeShader();
        ResetBuiltinTextures();
    }

    /// Red, green, blue and white from the lowest row on, or all white.
    static Texture2D& Make(int size, bool isColored, GraphicsFormat format = kFormatRGBA8_UNorm)
    {
        Texture2D& texture = *Texture2D::Create();
        EXPECT_TRUE(texture.InitTextureFromGraphicsFormat(size, size, format));
        texture.SetFilterMode(kTexFilterPoint);
        const ColorRGBAf colors[] = {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {1, 1, 1, 1}};
        for (int i = 0; i < size * size; ++i)
        {
            const int x = i % size, y = i / size;
            texture.SetPixel(0, 0, x, y, colors[isColored ? y * 2 / size * 2 + x * 2 / size : 3]);
        }
        texture.Apply();
        return texture;
    }

    std::vector<Pixel> Show(Texture& texture, const std::string& sampler = "sampler2D",
                            const std::string& sample = "texture(_MainTex, uv)")
    {
        RenderTexture::SetActive(nullptr);
        offscreen.Activate();
        ShowTexture(texture, sampler, sample);
        return {offscreen.GetPixel(0, 0), offscreen.GetPixel(1, 0), offscreen.GetPixel(0, 1), offscreen.GetPixel(1, 1)};
    }
    /// The corners, in the same order.
    static std::vector<Pixel> Read(const Texture2D& texture, int face = 0)
    {
        std::vector<Pixel> pixels;
        const int last = texture.GetDataWidth() - 1;
        for (const int y : {0, last})
            for (const int x : {0, last})
            {
                const ColorRGBAf color = texture.GetPixel(face, 0, x, y);
                pixels.push_back({int(color.r * 255), int(color.g * 255), int(color.b * 255), int(color.a * 255)});
            }
        return pixels;
    }

    OffscreenDevice offscreen{2, 2};
    CapturedLog log;
};

TEST_F(CopyTextureTest, CopiesWholeTexturesAndParts)
{
    Texture2D &source = Make(4, true), &copy = Make(4, false);
    const auto expectBoth = [&](const Pixel& a, const Pixel& b, const Pixel& c, const Pixel& d, const char* what)
    {
        EXPECT_THAT(Show(copy), ElementsAre(a, b, c, d)) << what;
        EXPECT_THAT(Read(copy), ElementsAre(a, b, c, d)) << what;
    };
    EXPECT_TRUE(Graphics::CopyTextureRegion({&source}, RectInt(0, 0, 2, 2), {&copy}, 2, 2));
    expectBoth(kWhite, kWhite, kWhite, kRed, "a quarter");
    EXPECT_TRUE(Graphics::CopyTexture(&source, &copy));
    expectBoth(kRed, kGreen, kBlue, kWhite, "all");
    EXPECT_TRUE(Graphics::CopyTextureSlice({&Make(4, false)}, {&copy}));
    expectBoth(kWhite, kWhite, kWhite, kWhite, "a level");

    Cubemap& cube = *MakeObject<Cubemap>();
    ASSERT_TRUE(cube.InitTexture(4, 4, kFormatRGBA8_UNorm));
    cube.Apply();
    EXPECT_TRUE(Graphics::CopyTextureSliceAllMips(&source, 0, &cube, 2));
    EXPECT_THAT(Read(cube, 2), ElementsAre(kRed, kGreen, kBlue, kWhite));
    EXPECT_THAT(Show(cube, "samplerCube", "texture(_MainTex, vec3(-0.5, 1, -0.5))"), Each(kRed));

    Texture3D& volume = *MakeObject<Texture3D>();
    ASSERT_TRUE(volume.InitTexture(4, 4, 3, kFormatRGBA8_UNorm, 0));
    volume.Apply();
    EXPECT_TRUE(Graphics::CopyTextureSlice({&source}, {&volume, 2}));
    EXPECT_EQ(volume.GetPixel(0, 3, 0, 2), ColorRGBAf(0, 1, 0, 1));
    EXPECT_THAT(Show(volume, "sampler3D", "texelFetch(_MainTex, ivec3(0, 3, 2), 0)"), Each(kBlue));
    ASSERT_TRUE(volume.InitTexture(4, 4, 3, kFormatRGBA8_UNorm, kTextureCreateMipChain));
    volume.Apply();
    EXPECT_TRUE(Graphics::CopyTextureSlice({&Make(2, true)}, {&volume, 2, 1})); // where a single slice is left
    EXPECT_EQ(volume.GetPixel(1, 0, 1, 0), ColorRGBAf(0, 0, 1, 1));
    EXPECT_THAT(Show(volume, "sampler3D", "texelFetch(_MainTex, ivec3(0, 1, 0), 1)"), Each(kBlue));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(CopyTextureTest, CopiesLevelsOfWhatWasJustDrawn)
{
    RenderTexture& target = *MakeObject<RenderTexture>();
    target.SetWidth(4);
    target.SetHeight(4);
    target.SetMipMapCount(-1);
    target.SetUseMipMap(true);
    Texture2D& copy = Make(2, false);
    for (const ColorRGBAf& color : {ColorRGBAf(1, 0, 0, 1), ColorRGBAf(0, 0, 1, 1)})
    {
        RenderTexture::SetActive(&target);
        GetGfxDevice()->Clear(kGfxClearColor, color, 1, 0);
        RenderTexture::SetActive(nullptr);
        EXPECT_TRUE(Graphics::CopyTextureSlice({&target, 0, 1}, {&copy}));
        EXPECT_THAT(Show(copy), Each(color.r == 1 ? kRed : kBlue));
    }
}

TEST_F(CopyTextureTest, MultisampledTexturesAreReadWhileTheyAreTargets)
{
    RenderTexture& target = *MakeObject<RenderTexture>();
    target.SetWidth(2);
    target.SetHeight(2);
    target.SetAntiAliasing(4);
    RenderTexture::SetActive(&target);
    GetGfxDevice()->Clear(kGfxClearColor, {1, 0, 0, 1}, 1, 0);
    Texture2D& copy = Make(2, false);
    EXPECT_TRUE(Graphics::CopyTexture(&target, &copy));

    RenderTexture::SetActive(&target);
    GetGfxDevice()->Clear(kGfxClearColor, {0, 0, 1, 1}, 1, 0);
    AsyncGPUReadbackData readback;
    readback.Init(16, kMemTempJobAlloc);
    readback.RequestTexture(target, TextureRegion::OfLevel(target, 0), kFormatRGBA8_UNorm);
    ASSERT_EQ(readback.Update(true), kAsyncReadbackDone);
    EXPECT_EQ(static_cast<const uint8_t*>(readback.GetLayerData(0))[2], 255);
    EXPECT_THAT(Show(copy), Each(kRed));
}

TEST_F(CopyTextureTest, DrawingIntoMultisampledTexturesGoesOnFromWhatWasCopied)
{
    AddEngineShader("BlitCopy");
    RenderTexture& target = *MakeObject<RenderTexture>();
    target.SetWidth(2);
    target.SetHeight(2);
    target.SetAntiAliasing(4);
    Texture2D &colored = Make(2, true), &white = Make(2, false);
    const auto drawCorner = [&]
    {
        Graphics::BlitRegion({.source = &white, .destination = &target, .destinationRect = {0, 0, 0.5F, 0.5F}},
                             kBlitMaterialCopy);
    };
    drawCorner();
    EXPECT_TRUE(Graphics::CopyTexture(&colored, &target));
    drawCorner();
    EXPECT_THAT(Show(target), ElementsAre(kWhite, kGreen, kBlue, kWhite));
    EXPECT_TRUE(Graphics::CopyTextureRegion({&colored}, RectInt(0, 0, 2, 1), {&target}, 0, 1));
    drawCorner();
    EXPECT_THAT(Show(target), ElementsAre(kWhite, kGreen, kRed, kGreen));
}

TEST_F(CopyTextureTest, KnowsWhichLevelsAreOnTheDevice)
{
    Texture2D& source = *Texture2D::Create();
    constexpr int kSize = 16;
    ASSERT_TRUE(
        source.InitTextureFromGraphicsFormat(kSize, kSize, kFormatRGBA8_UNorm, {.flags = kTextureCreateMipChain}));
    for (int i = 0; i < kSize * kSize; ++i)
        source.SetPixel(0, 0, i % kSize, i / kSize, i % kSize < 8 ? ColorRGBAf(1, 0, 0, 1) : ColorRGBAf(0, 1, 0, 1));
    source.Apply(true, true);
    Texture::SetGlobalMipmapLimit(1); // too late for one that has no pixels in memory
    Texture2D& copy = Make(kSize, false);
    EXPECT_TRUE(Graphics::CopyTextureSlice({&source}, {&copy}));
    EXPECT_THAT(Show(copy), ElementsAre(kRed, kGreen, kRed, kGreen));
    EXPECT_TRUE(Graphics::CopyTextureRegion({&source}, RectInt(8, 0, 8, 8), {&copy}, 0, 0));
    EXPECT_THAT(Show(copy), ElementsAre(kGreen, kGreen, kRed, kGreen));
    std::vector<ColorRGBA32> pixels(kSize * kSize);
    AsyncGPUReadbackData data;
    data.Init(pixels.size() * sizeof(ColorRGBA32), kMemTempJobAlloc, pixels.data());
    data.RequestTexture(source, TextureRegion::OfLevel(source, 0), kFormatRGBA8_UNorm);
    EXPECT_EQ(data.Update(true), kAsyncReadbackDone);
    EXPECT_EQ(pixels.back(), ColorRGBA32(0, 255, 0, 255));
    Texture::SetGlobalMipmapLimit(0);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(CopyTextureTest, TellsWhatCannotBeCopied)
{
    Texture2D &source = Make(4, true), &small = Make(2, false), &wide = Make(4, false, kFormatRGBA16_SFloat);
    const std::string size = "Graphics.CopyTexture called with ";
    EXPECT_FALSE(Graphics::CopyTexture(&source, nullptr));
    EXPECT_EQ(log.TakeText(), size + "null destination texture\n");
    EXPECT_FALSE(Graphics::CopyTexture(&source, &small));
    EXPECT_EQ(log.TakeText(), size + "mismatching texture sizes (src 4x4x1 dst 2x2x1)\n");
    EXPECT_FALSE(Graphics::CopyTexture(&source, &source));
    EXPECT_EQ(log.TakeText(), "Graphics.CopyTexture(Texture, Texture) called with identical source and destination "
                              "texture.\n");
    EXPECT_FALSE(Graphics::CopyTexture(&source, &wide));
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("(srcsize=64 dstsize=128)"));
    EXPECT_FALSE(Graphics::CopyTextureSlice({&source, 1}, {&small}));
    EXPECT_EQ(log.TakeText(), size + "invalid source element index (got 1, have 1 elements/layers)\n");
    EXPECT_FALSE(Graphics::CopyTextureSlice({&source}, {&small, 0, -1}));
    EXPECT_EQ(log.TakeText(), size + "invalid destination mip level (got -1, have 1 mips)\n");
    Texture2D& strip = *Texture2D::Create();
    ASSERT_TRUE(strip.InitTextureFromGraphicsFormat(8, 2, kFormatRGBA8_UNorm));
    EXPECT_FALSE(Graphics::CopyTextureSlice({&source}, {&strip}));
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("mismatching data size (src (4x4 with"));
    EXPECT_FALSE(Graphics::CopyTextureRegion({&source}, RectInt(2, 0, 2, 3), {&small}, 0, 0));
    EXPECT_EQ(log.TakeText(), size + "region not fitting in destination element: trying to copy to region (x:0, y:0, "
                                     "width:2, height:3) of mip 0 (size: 2x2) \n");
    EXPECT_FALSE(Graphics::CopyTextureRegion({&source}, RectInt(0x7FFFFFFF, 0, 2, 2), {&small}, 0, 0));
    EXPECT_NE(log.TakeText(), "");
    EXPECT_THAT(Read(small), Each(kWhite));
}

TEST_F(CopyTextureTest, ConvertsOnTheDevice)
{
    AddEngineShader("BlitCopy");
    AddEngineShader("ConvertTexture");
    Texture2D &source = Make(4, true), &copy = Make(8, false, kFormatRGBA16_SFloat);
    EXPECT_TRUE(Graphics::ConvertTexture(&source, &copy));
    EXPECT_THAT(Show(copy), ElementsAre(kRed, kGreen, kBlue, kWhite));
    EXPECT_THAT(Read(copy), Each(kWhite)) << "in memory it stays";

    Cubemap &cube = *MakeObject<Cubemap>(), &wideCube = *MakeObject<Cubemap>();
    ASSERT_TRUE(cube.InitTexture(4, 4, kFormatRGBA8_UNorm) && wideCube.InitTexture(4, 4, kFormatRGBA16_SFloat));
    cube.Apply();
    wideCube.Apply();
    for (int face = 0; face < 6; ++face) // their first corners have four colours in turn
    {
        const RectInt corner(face % 2 * 2, face / 2 % 2 * 2, 2, 2);
        EXPECT_TRUE(Graphics::CopyTextureSlice({&source}, {&cube, face}));
        EXPECT_TRUE(Graphics::CopyTextureRegion({&source}, corner, {&cube, face}, 0, 0));
    }
    EXPECT_TRUE(Graphics::ConvertTexture(&cube, &wideCube));
    for (const char* const direction :
         {"1, uv - 0.5)", "-1, uv - 0.5)", "uv - 0.5, 1).xzy", "uv - 0.5, -1).xzy", "uv - 0.5, 1)", "uv - 0.5, -1)"})
    {
        const std::string sample = "texture(_MainTex, vec3(" + std::string(direction) + ")";
        EXPECT_EQ(Show(wideCube, "samplerCube", sample), Show(cube, "samplerCube", sample)) << direction;
    }
    EXPECT_EQ(log.GetText(), "");
}
} // namespace

/*
 * Draws into render textures and checks the colours seen when they are sampled. Make() and
 * Square() set a texture up, SetActive() makes it the target, Paint() or a clear fills it, and
 * Show() draws it into a 2 by 2 offscreen image whose four pixels are returned. Formats, sample
 * counts, cube faces, slices, depth, mip levels and grabbing are all checked along that path. The
 * tests do not free their textures, since the fixture destroys all objects at the end.
 */
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/ShowTexture.h"

#include <gmock/gmock.h>

namespace
{
using Pixel = OffscreenDevice::Pixel;
using testing::Each;
using testing::ElementsAre;

const Pixel kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255}, kBlack = {0, 0, 0, 255}, kWhite = {255, 255, 255, 255};

/// What is seen of textures that were drawn into, in an image of 2 by 2 pixels.
struct RenderTexturePicturesTest : testing::Test, ObjectSystem
{
    RenderTexturePicturesTest()
    {
        InitializeBuiltinTextures();
        SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
    }
    // The registry leaves the context before DestroyAllObjects() deletes it, so no stale pointer
    // stays there. The members offscreen and log are still alive during this body. A message left
    // in the log fails the test.
    ~RenderTexturePicturesTest()
    {
        EXPECT_EQ(log.GetText(), "");
        SetManagerPtrInContext(kShaderNameRegistry, nullptr);
        DestroyAllObjects();
        Shader::ReleaseErrorRuntimeShader();
        ResetBuiltinTextures();
    }

    static RenderTexture& Make(const RenderTextureDesc& desc)
    {
        auto* texture = CreateEngineObject<RenderTexture>();
        texture->SetRenderTextureDesc(desc);
        // Point filtering returns whole texels, so colours can be compared exactly, with no blend
        // across the border of red and green.
        texture->SetFilterMode(kTexFilterPoint);
        return *texture;
    }
    static RenderTextureDesc Square(int size, GraphicsFormat color = kFormatRGBA8_UNorm)
    {
        RenderTextureDesc desc;
        desc.width = desc.height = size;
        desc.colorFormat = color;
        return desc;
    }

    /// The lower left quarter is red, the rest green.
    void Paint()
    {
        // Works on whichever target is active. A 4x4 viewport gives a 2x2 scissor, and the 1 keeps
        // a 1x1 viewport from getting an empty one. Depth becomes 1 everywhere and 0.5 in the red
        // quarter, which the depth test counts on.
        const RectInt viewport = offscreen.device.GetViewport();
        offscreen.device.Clear(kGfxClearAll, {0, 1, 0, 1}, 1, 0);
        offscreen.device.SetScissorRect({0, 0, std::max(viewport.width / 2, 1), std::max(viewport.height / 2, 1)});
        offscreen.device.Clear(kGfxClearAll, {1, 0, 0, 1}, 0.5F, 0);
        offscreen.device.DisableScissor();
    }

    // The sampler and sample arguments are GLSL: the type of _MainTex and the expression that
    // gives the colour at uv. The pixels come back as lower left, lower right, upper left, upper
    // right.
    std::vector<Pixel> Show(Texture& texture, const std::string& sampler = "sampler2D",
                            const std::string& sample = "texture(_MainTex, uv)",
                            RenderTextureSubElement element = kRenderTextureDefault)
    {
        RenderTexture::SetActive(nullptr); // whoever was drawn into is done
        offscreen.Activate();
        ShowTexture(texture, sampler, sample, element);
        return {offscreen.GetPixel(0, 0), offscreen.GetPixel(1, 0), offscreen.GetPixel(0, 1), offscreen.GetPixel(1, 1)};
    }

    OffscreenDevice offscreen{2, 2};
    CapturedLog log;
};

TEST_F(RenderTexturePicturesTest, ShowsWhatWasDrawn)
{
    for (const int samples : {1, 4})
        for (const GraphicsFormat format : {kFormatRGBA8_UNorm, kFormatRGBA16_SFloat, kFormatRG11B10_UFloat})
        {
            RenderTextureDesc desc = Square(4, format);
            desc.antiAliasing = samples;
            RenderTexture& texture = Make(desc);
            // Nothing calls Create() here: activating the texture has to make its surfaces, and in
            // the second round make them anew after Release().
            for (int time = 0; time < 2; ++time)
            {
                RenderTexture::SetActive(&texture);
                EXPECT_EQ(offscreen.device.GetViewport(), RectInt(0, 0, 4, 4));
                EXPECT_EQ(RenderTexture::GetActive(), &texture);
                Paint();
                EXPECT_THAT(Show(texture), ElementsAre(kRed, kGreen, kGreen, kGreen)) << format << ", " << samples;
                texture.Release(); // and once more
                EXPECT_FALSE(texture.IsCreated());
            }
        }
}

TEST_F(RenderTexturePicturesTest, DrawsIntoEachPart)
{
    RenderTextureDesc cube = Square(4);
    cube.dimension = kTexDimCube;
    RenderTextureDesc array = Square(4);
    array.dimension = kTexDim2DArray;
    array.volumeDepth = 3;
    RenderTextureDesc volume = Square(4);
    volume.dimension = kTexDim3D;
    volume.volumeDepth = 2;
    volume.depthStencilFormat = kFormatNone;
    // A face of -1 marks a texture that is no cube. Face 2 is seen along +Y and face 3 along -Y.
    // The volume has two slices, so 0.9 * 2 = 1.8 falls into slice 1 and 0.1 * 2 = 0.2 into slice
    // 0.
    const struct
    {
        const RenderTextureDesc& desc;
        int face, slice;
        const char *sampler, *painted, *other;
    } cases[] = {{cube, 2, 0, "samplerCube", "texture(_MainTex, vec3(0, 1, 0))", "texture(_MainTex, vec3(0, -1, 0))"},
                 {array, -1, 1, "sampler2DArray", "texture(_MainTex, vec3(uv, 1))", "texture(_MainTex, vec3(uv, 2))"},
                 {volume, -1, 1, "sampler3D", "texture(_MainTex, vec3(uv, 0.9))", "texture(_MainTex, vec3(uv, 0.1))"}};
    for (const auto& part : cases)
    {
        RenderTexture& texture = Make(part.desc);
        const int last = part.face == -1 ? part.desc.volumeDepth : 6;
        for (int i = 0; i < last; ++i)
        {
            RenderTexture::SetActive(&texture, 0, part.face == -1 ? -1 : i, part.face == -1 ? i : 0);
            // The index of the painted part is the larger of the two: max(2, 0) = 2 for the cube,
            // max(-1, 1) = 1 for the others. That part turns yellow and the rest red.
            const bool isPainted = i == std::max(part.face, part.slice);
            offscreen.device.Clear(kGfxClearColor, {1, isPainted ? 1.0F : 0, 0, 1}, 1, 0);
        }
        EXPECT_THAT(Show(texture, part.sampler, part.painted), Each(Pixel{255, 255, 0, 255})) << part.sampler;
        EXPECT_THAT(Show(texture, part.sampler, part.other), Each(kRed)) << part.sampler;
    }
}

TEST_F(RenderTexturePicturesTest, ComparesDepths)
{
    RenderTextureDesc desc = Square(4, kFormatNone);
    desc.depthStencilFormat = kFormatD24_UNorm_S8_UInt;
    desc.shadowSamplingMode = kShadowSamplingCompareDepths;
    RenderTexture& texture = Make(desc);
    RenderTexture::SetActive(&texture);
    EXPECT_TRUE(RenderTexture::IsActiveTargetDepthOnly());
    Paint();
    // The comparison gives 1 where 0.75 is not beyond the stored depth: black in the quarter with
    // 0.5, white where it is 1.
    const std::string compare = "vec4(vec3(texture(_MainTex, vec3(uv, 0.75))), 1)";
    EXPECT_THAT(Show(texture, "sampler2DShadow", compare), ElementsAre(kBlack, kWhite, kWhite, kWhite));
    // The mode can change while the surfaces exist, without Release(). The raw 0.5 then shows as
    // 0.5 * 255, rounded to 128.
    texture.SetShadowSamplingMode(kShadowSamplingRawDepth);
    const std::string read = "vec4(vec3(texture(_MainTex, uv).r), 1)";
    EXPECT_THAT(Show(texture, "sampler2D", read), ElementsAre(Pixel{128, 128, 128, 255}, kWhite, kWhite, kWhite));
    EXPECT_EQ(texture.GetTextureIDForElement(kRenderTextureColor), kNoTextureID);

    // A texture with colours has another for its depth.
    RenderTexture& both = Make(Square(4));
    RenderTexture::SetActive(&both);
    EXPECT_FALSE(RenderTexture::IsActiveTargetDepthOnly());
    Paint();
    EXPECT_EQ(Show(both)[0], kRed);
    EXPECT_THAT(Show(both, "sampler2D", read, kRenderTextureDepth),
                ElementsAre(Pixel{128, 128, 128, 255}, kWhite, kWhite, kWhite));
}

TEST_F(RenderTexturePicturesTest, FillsItsMipLevels)
{
    // Level 3 of an 8x8 texture is a single pixel, a mix of one quarter red and three quarters
    // green.
    const Pixel average = {64, 192, 0, 255};
    for (const bool byItself : {true, false})
    {
        RenderTextureDesc desc = Square(8);
        desc.flags |= kRTFlagMipMap;
        RenderTexture& texture = Make(desc);
        texture.SetMipMap(byItself);
        RenderTexture::SetActive(&texture);
        EXPECT_EQ(texture.GetMipmapCount(), 4);
        Paint();
        if (!byItself)
            texture.GenerateMips();
        const std::string smallest = "textureLod(_MainTex, uv, 3)";
        EXPECT_THAT(Show(texture, "sampler2D", smallest), Each(average)) << byItself;

        RenderTexture::SetActive(&texture, 3);
        EXPECT_EQ(offscreen.device.GetViewport(), RectInt(0, 0, 1, 1));
        // A texture that fills its own levels could overwrite one that was drawn by hand, so the
        // rest is for the other kind.
        if (byItself)
            continue;
        offscreen.device.Clear(kGfxClearColor, {0, 0, 0, 1}, 1, 0);
        EXPECT_THAT(Show(texture, "sampler2D", smallest), Each(kBlack));
        EXPECT_EQ(Show(texture)[0], kRed);
    }
}

TEST_F(RenderTexturePicturesTest, GrabsAndClears)
{
    RenderTexture& source = Make(Square(4));
    RenderTexture& copy = Make(Square(4));
    RenderTexture::SetActive(&source);
    Paint();
    // Asks for columns -1 to 3 of a source that has 0 to 3. The one outside must not spoil the
    // picture, and the copy has had no surfaces until now.
    copy.GrabPixels(-1, 0, 5, 4);
    EXPECT_EQ(RenderTexture::GetActive(), &source);
    EXPECT_THAT(Show(copy), ElementsAre(kRed, kGreen, kGreen, kGreen));

    RenderTexture::SetActive(&source);
    // An unusual viewport shows whether ClearToBlack() puts it back along with the target.
    offscreen.device.SetViewport({1, 1, 2, 2});
    copy.ClearToBlack();
    EXPECT_EQ(RenderTexture::GetActive(), &source);
    EXPECT_EQ(offscreen.device.GetViewport(), RectInt(1, 1, 2, 2));
    EXPECT_THAT(Show(copy), Each(Pixel{0, 0, 0, 0}));
    EXPECT_EQ(Show(source)[0], kRed);
}
} // namespace

/*
 * Draws textures into an offscreen image of four pixels and compares the colours that come out.
 * Each test fills a texture by script calls, from stored data or face by face, and has ShowTexture
 * draw it with a sampling expression of the test's choice. The last test builds a shader for
 * clearing and proves through later draws what reached the colour, depth and stencil buffers. The
 * fixture sets up the builtin textures and the shader registry first, and takes them down again
 * after each test.
 */
#include "GameData/Shader.h"
#include "GameData/Texture.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

namespace
{
using Pixel = OffscreenDevice::Pixel;

const Pixel kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255}, kBlue = {0, 0, 255, 255}, kWhite = {255, 255, 255, 255};

/// What is seen of textures, in an image of 2 by 2 pixels.
struct TexturePicturesTest : testing::Test, ObjectSystem
{
    TexturePicturesTest()
    {
        InitializeBuiltinTextures();
        SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
    }
    ~TexturePicturesTest()
    {
        // The registry is itself one of the objects destroyed next, so the context must let go of
        // it first.
        SetManagerPtrInContext(kShaderNameRegistry, nullptr);
        DestroyAllObjects();
        Shader::ReleaseErrorRuntimeShader();
        ResetBuiltinTextures();
    }

    static Shader& Load(const GameData::ShaderDescription& description)
    {
        // The steps are those of an object loaded from a file, in that order: the stored fields,
        // the threaded part of waking, then the rest.
        Shader& shader = *MakeObject<Shader>();
        ReadStored(shader, GameData::Shader(description));
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
        return shader;
    }

    /// The rows from the lowest on. See ShowTexture.
    std::vector<Pixel> Draw(Texture& texture, const char* sampler = "sampler2D",
                            const std::string& sample = "texture(_MainTex, uv)")
    {
        ShowTexture(texture, sampler, sample);
        // Pixel (1, 1) is thus the last element, which the tests use as index 3.
        return {offscreen.GetPixel(0, 0), offscreen.GetPixel(1, 0), offscreen.GetPixel(0, 1), offscreen.GetPixel(1, 1)};
    }

    OffscreenDevice offscreen{2, 2};
};

TEST_F(TexturePicturesTest, ShowsWhatScriptsPaintInEachFormat)
{
    const ColorRGBA32 colors[] = {{255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255}, {255, 255, 255, 255}};
    for (const TextureFormat format : {kTextureFormatRGBA32, kTextureFormatARGB32, kTextureFormatBGRA32,
                                       kTextureFormatRGB24, kTextureFormatRGBAFloat})
    {
        Texture2D& texture = *Texture2D::Create();
        ASSERT_TRUE(texture.InitTexture(2, 2, format));
        texture.SetFilterMode(kTexFilterPoint);
        EXPECT_EQ(texture.SetAllPixels32(0, colors, 4), kTextureAccessOK);
        texture.Apply();
        EXPECT_THAT(Draw(texture), testing::ElementsAre(kRed, kGreen, kBlue, kWhite)) << "format " << format;
        // Image 0, level 0, x 1, y 1: the white pixel becomes red while the other three stay.
        texture.SetPixel(0, 0, 1, 1, ColorRGBAf(1, 0, 0, 1));
        texture.Apply(true, true);
        EXPECT_EQ(Draw(texture)[3], kRed) << "format " << format;
    }
}

TEST_F(TexturePicturesTest, ShowsStoredTexturesWithTheirLevels)
{
    Texture2D& texture = *MakeObject<Texture2D>();
    // The pixels hold zero bytes, so the lengths are given; without them the string would end at
    // the first zero.
    std::string pixels("\xFF\0\0\xFF\0\xFF\0\xFF\0\0\xFF\xFF\xFF\xFF\xFF\xFF", 16);
    // The second level is one blue pixel. No average of the four pixels above gives pure blue, so
    // a level made anew would show.
    pixels.append("\0\0\xFF\xFF", 4);
    ReadStored(
        texture,
        GameData::Texture2D(
            {.name = "Tile", .width = 2, .height = 2, .pixels = pixels, .mipCount = 2, .filterMode = kTexFilterPoint}));
    texture.AwakeFromLoadThreaded();
    texture.AwakeFromLoad(kAwakeFromFile);
    EXPECT_THAT(Draw(texture), testing::ElementsAre(kRed, kGreen, kBlue, kWhite));
    EXPECT_THAT(Draw(texture, "sampler2D", "textureLod(_MainTex, uv, 1)"), testing::Each(kBlue));
}

TEST_F(TexturePicturesTest, ShowsTheSidesOfCubes)
{
    Cubemap& cube = *MakeObject<Cubemap>();
    // A side of 4 has the levels 4, 2 and 1, so level 2 is the last one.
    ASSERT_TRUE(cube.InitTexture(4, 4, kFormatRGBA8_UNorm, {.flags = kTextureCreateMipChain}));
    // In the order of the face indices, as the loops below use one number for both.
    const char* const directions[] = {"1, 0, 0", "-1, 0, 0", "0, 1, 0", "0, -1, 0", "0, 0, 1", "0, 0, -1"};
    for (int face = 0; face < Cubemap::kFaceCount; ++face)
        for (int i = 0; i < 16; ++i)
            cube.SetPixel(face, 0, i % 4, i / 4, ColorRGBAf(float(face) / 5, 0, 1, 1));
    cube.Apply();
    for (int face = 0; face < Cubemap::kFaceCount; ++face)
        for (const char* const level : {"0", "2"})
            EXPECT_THAT(Draw(cube, "samplerCube",
                             std::string("textureLod(_MainTex, vec3(") + directions[face] + "), " + level + ")"),
                        testing::Each(Pixel{face * 51, 0, 255, 255}))
                << face << " on level " << level;
}

TEST_F(TexturePicturesTest, ClearsByDrawing)
{
    // A pass for each set of flags: colour 1, depth 2, stencil 4.
    GameData::ShaderDescription clear = {.name = "Hidden/InternalClear"};
    const std::string code = R"(#ifdef VERTEX
#version 150
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec4 in_POSITION0, in_COLOR0;
out vec4 c;
void main() { c = in_COLOR0; gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0.xyz, 1)); }
#endif
#ifdef FRAGMENT
#version 150
in vec4 c;
out vec4 color;
void main() { color = c; }
#endif
)";
    // The index of a pass equals its flags. Flags 6, for instance, write depth because bit 1 is
    // set, and have a colour mask of 0 because bit 0 is not.
    for (int flags = 0; flags <= int(kGfxClearAll); ++flags)
        clear.passes.push_back({.name = std::to_string(flags),
                                .state = {{"culling", {0}},
                                          {"zTest", {8}},
                                          {"zWrite", {float(flags >> 1 & 1)}},
                                          {"colMask", {flags & kGfxClearColor ? 15.0F : 0.0F}}},
                                .variants = {{{}, code}}});
    // The registry has to know the shader by this name before the first clear that draws.
    GetShaderNameRegistry().AddShader(PPtr<Shader>(&Load(clear)), "Hidden/InternalClear");
    GetGraphicsCaps().m_ClearsByDrawing = true;
    Texture2D& white = *GetBuiltinWhiteTexture();

    GraphicsHelper::Clear(kGfxClearColor, {0, 1, 0, 1}, 0, 0);
    EXPECT_EQ(offscreen.GetPixel(0, 0), kGreen);
    EXPECT_EQ(offscreen.GetPixel(1, 1), kGreen);
    // Red must not appear, since colour is not among the flags. The depth of 0.25 then hides the
    // white texture, and green stays.
    GraphicsHelper::Clear(kGfxClearDepth, {1, 0, 0, 1}, 0.25F, 0);
    EXPECT_THAT(Draw(white), testing::Each(kGreen)) << "it lies behind";
    // With a depth of 0.75 the same drawing passes. The stencil value 5 is looked at further down.
    GraphicsHelper::Clear(kGfxClearDepthStencil, {1, 0, 0, 1}, 0.75F, 5);
    EXPECT_THAT(Draw(white), testing::Each(kWhite));

    GfxStencilState onlyEqual = {.enabled = true};
    onlyEqual.front.function = onlyEqual.back.function = kFuncEqual;
    // Stencil is left out here, so the 5 from the clear by drawing is still there to be compared.
    offscreen.device.Clear(kGfxClearColor | kGfxClearDepth, {0, 0, 1, 1}, 1, 0);
    for (const int reference : {4, 5})
    {
        // Reference 4 differs from the stored 5 and leaves the blue; reference 5 lets the white
        // triangle through.
        offscreen.device.SetStencilState(offscreen.device.CreateStencilState(onlyEqual), reference);
        offscreen.device.DrawProcedural(kPrimitiveTriangles, 3, 1);
        EXPECT_EQ(offscreen.GetPixel(0, 0), reference == 5 ? kWhite : kBlue) << reference;
    }
    // The capabilities are global and would otherwise make later tests clear by drawing as well.
    GetGraphicsCaps().m_ClearsByDrawing = false;
}
} // namespace

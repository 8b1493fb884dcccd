/*
 * Checks on an offscreen device that images pass between textures, slices and the window without
 * being lost, mirrored or shifted, and that the image effects of cameras and the mixing and
 * blurring of cubes give the right colours. Helpers make a material from a line of shader code, a
 * small target and a picture of four colours. A test copies or renders, then Show draws the result
 * into the window and four of its pixels are compared. Showing replaces what the window held, so a
 * test of the window itself reads it without Show.
 */
#include "GameData/ShaderSource.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Blits/BlitMaterials.h"
#include "Runtime/Camera/Blits/CubemapBlits.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/UsedAssets.h"

#include <gmock/gmock.h>

namespace
{
using Pixel = OffscreenDevice::Pixel;
using testing::Each;
using testing::ElementsAre;
const Pixel kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255}, kBlue = {0, 0, 255, 255}, kBlack = {0, 0, 0, 255};

// Four different colours in the quarters reveal a picture that is mirrored, shifted or cut, which
// a single colour would hide.
struct BlitsTest : testing::Test, RenderingSystem
{
    /// `sample` is the colour, made of _MainTex and of the first two texture coordinates, uv and uv2.
    static Material& MakeMaterial(const std::string& sample, const std::string& depthTest = "zTest Always")
    {
        // The shader is read from source text as a stored one would be, so it needs both awake
        // steps below before a material can use it. With depth writes and culling off, only the
        // depth test given by the caller can keep a pixel from being drawn.
        Shader& shader = *MakeObject<Shader>();
        ReadStored(shader, GameData::Shader(GameData::ReadShaderSource(R"(#pragma shader Effect
#pragma property _MainTex texture white
#pragma pass
#pragma state zWrite Off culling Off )" + depthTest + R"(
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0, in_TEXCOORD1;
out vec2 uv, uv2;
void main() { gl_Position = quarn_MatrixVP * vec4(in_POSITION0, 1); uv = in_TEXCOORD0; uv2 = in_TEXCOORD1; }
#pragma fragment
uniform sampler2D _MainTex;
in vec2 uv, uv2;
out vec4 color;
void main() { color = )" + sample + "; }\n")));
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
        return *Material::CreateMaterial(shader, 0);
    }

    static RenderTexture& MakeTarget(int size, TextureDimension dimension = kTexDim2D)
    {
        // Targets have no depth buffer unless a test adds one.
        RenderTextureDesc desc;
        desc.width = desc.height = size;
        desc.dimension = dimension;
        desc.depthStencilFormat = kFormatNone;
        // The blur of a cube writes its result into the smaller levels, so cubes need them.
        if (dimension == kTexDimCube)
            desc.flags = kRTFlagMipMap;
        auto* texture = CreateEngineObject<RenderTexture>();
        texture->SetRenderTextureDesc(desc);
        // Without point filtering the comparisons would miss by a little: pixel 16 of 64 has its
        // middle at 16.5 / 64 * 2 = 0.516 of a two-pixel texture, not at 0.5, and so would take in
        // some of its neighbour.
        texture->SetFilterMode(kTexFilterPoint);
        return *texture;
    }
    /// From left to right; the lower half is red and green, the upper one blue and black.
    static RenderTexture& MakeFourColors()
    {
        // Two pixels a side put uv at 0.25 and 0.75, well away from the 0.5 at which the colours
        // change. The lower left one, for example, gives vec3(true, false, 0), which is red.
        RenderTexture& texture = MakeTarget(2);
        Graphics::Blit(nullptr, &texture,
                       MakeMaterial("vec4(uv.y > 0.5 ? vec3(0, 0, uv.x < 0.5) : vec3(uv.x < 0.5, uv.x > 0.5, 0), 1)"));
        return texture;
    }

    /// The middles of the quarters of what is shown, the lower ones first.
    std::vector<Pixel> Show(Texture& texture, const std::string& sampler = "sampler2D",
                            const std::string& sample = "texture(_MainTex, uv)")
    {
        // A copy leaves its destination active, so without this the picture would be drawn there
        // and not into the window.
        RenderTexture::SetActive(nullptr);
        ShowTexture(texture, sampler, sample);
        return GetQuarters();
    }
    std::vector<Pixel> GetQuarters()
    {
        // The window is 64 pixels wide and high, so its quarters have their middles at 16 and 48.
        return {window.GetPixel(16, 16), window.GetPixel(48, 16), window.GetPixel(16, 48), window.GetPixel(48, 48)};
    }
};

/// As image effects do for a headset.
TEST_F(BlitsTest, CopiesWhileBothEyesAreDrawnAtOnce)
{
    constexpr uint32_t kForTwoEyes = 2;
    AddEngineShader("BlitCopy");
    AddEngineShader("BlitTexArraySlice");
    GfxDevice& device = *GetGfxDevice();
    GlobalKeywordState& keywords = GetGlobalShaderProperties().keywords;
    const auto makeForEyes = [](TextureDimension dimension)
    {
        RenderTexture& texture = MakeTarget(2, dimension);
        texture.SetVRUsage(kForTwoEyes);
        if (dimension == kTexDim2DArray)
            texture.SetVolumeDepth(2);
        return &texture;
    };

    // A slice for each eye
    RenderTexture &source = *makeForEyes(kTexDim2DArray), &target = *makeForEyes(kTexDim2DArray);
    // The eyes get different colours, red in slice 0 and blue in slice 1, so that a mixed-up slice
    // shows.
    for (const int32_t slice : {0, 1})
    {
        RenderTexture::SetActive(&source, 0, -1, slice);
        device.Clear(kGfxClearColor, slice == 0 ? ColorRGBAf(1, 0, 0, 1) : ColorRGBAf(0, 0, 1, 1), 1, 0);
    }
    // This is the state in which one draw serves both eyes. A copy names a single slice, however,
    // and mustn't be doubled: if the second one reached slice 0 too, its red would become blue.
    device.SetSinglePassStereo(kSinglePassStereoInstancing);
    keywords.Enable(kBuiltinKeywordStereoInstancingOn);
    for (const int32_t slice : {0, 1})
        Graphics::BlitCopy(&source, &target, slice, {.destinationSlice = slice});
    // The copy has to leave the keyword as it found it, since the camera goes on drawing both eyes
    // afterwards.
    EXPECT_TRUE(keywords.IsEnabled(kBuiltinKeywordStereoInstancingOn));
    // Show draws an ordinary picture into the window, so the stereo state has to end before it.
    keywords.Disable(kBuiltinKeywordStereoInstancingOn);
    device.SetSinglePassStereo(kSinglePassStereoNone);
    EXPECT_THAT(Show(target, "sampler2DArray", "texture(_MainTex, vec3(uv, 0))"), Each(kRed));
    EXPECT_THAT(Show(target, "sampler2DArray", "texture(_MainTex, vec3(uv, 1))"), Each(kBlue));

    // Side by side: into a texture that isn't for eyes, and between two such
    RenderTexture &wide = *makeForEyes(kTexDim2D), &plain = MakeTarget(4), &other = MakeTarget(4);
    // The picture is put in before stereo starts and spans the width of both eyes. If a later copy
    // took just one eye's half, two of the four colours would be missing at the end.
    Graphics::BlitCopy(&MakeFourColors(), &wide);
    device.SetSinglePassStereo(kSinglePassStereoSideBySide);
    keywords.Enable(kBuiltinKeywordSinglePassStereo);
    Graphics::BlitCopy(&wide, &plain);
    Graphics::BlitCopy(&plain, &other);
    EXPECT_TRUE(keywords.IsEnabled(kBuiltinKeywordSinglePassStereo));
    keywords.Disable(kBuiltinKeywordSinglePassStereo);
    device.SetSinglePassStereo(kSinglePassStereoNone);
    EXPECT_THAT(Show(other), ElementsAre(kRed, kGreen, kBlue, kBlack));
}

TEST_F(BlitsTest, DrawsTexturesIntoEachOther)
{
    // The target is larger than the source, so each source pixel has to cover two by two of its
    // pixels.
    RenderTexture &source = MakeFourColors(), &target = MakeTarget(4);
    EXPECT_THAT(Show(source), ElementsAre(kRed, kGreen, kBlue, kBlack));
    Graphics::BlitCopy(&source, &target);
    // Callers may go on drawing into the destination without making it active themselves.
    EXPECT_EQ(RenderTexture::GetActive(), &target);
    EXPECT_THAT(Show(target), ElementsAre(kRed, kGreen, kBlue, kBlack));
    // Coordinates become uv * scale + offset, so x runs from 0.5 to 1 and the right half fills the
    // whole target: green below, black above.
    Graphics::BlitCopy(&source, &target, Graphics::kAllSlices, {.scale = {0.5F, 1}, .offset = {0.5F, 0}});
    EXPECT_THAT(Show(target), ElementsAre(kGreen, kGreen, kBlack, kBlack));
    // Null as destination is the window, which is read directly here.
    Graphics::BlitCopy(&source, nullptr);
    EXPECT_THAT(GetQuarters(), ElementsAre(kRed, kGreen, kBlue, kBlack));

    // The second coordinate is a pixel further to the right.
    Graphics::BlitMultiTap(&source, &target, MakeMaterial("texture(_MainTex, uv) + texture(_MainTex, uv2)"),
                           std::vector<Vector2f>{{0, 0}, {1, 0}});
    // At the left, red plus green gives yellow, and the alpha of 2 is cut to 255. At the right,
    // the second coordinate lies beyond 1 and stays at the edge, so green is added to green; had
    // it wrapped around, red would have come in.
    EXPECT_THAT(Show(target), ElementsAre(Pixel{255, 255, 0, 255}, kGreen, kBlue, kBlack));

    Material& copy = MakeMaterial("texture(_MainTex, uv)");
    // Takes the upper left quarter, which is blue, into the upper right one. The other three
    // quarters must keep what the step before left in them.
    Graphics::BlitRegion({.source = &source,
                          .sourceRect = Rectf(0, 0.5F, 0.5F, 0.5F),
                          .destination = &target,
                          .destinationRect = Rectf(0.5F, 0.5F, 0.5F, 0.5F)},
                         copy);
    EXPECT_THAT(Show(target), ElementsAre(Pixel{255, 255, 0, 255}, kGreen, kBlue, kBlue));
    EXPECT_EQ(log.GetText(), "");
    // Passes count from 0 and the material has one, so 1 is the first invalid number.
    Graphics::Blit(&source, &target, copy, {.pass = 1});
    EXPECT_EQ(log.TakeText(), "Invalid pass number (1) for Graphics.Blit (Material \"Effect\" with 1 passes)\n");
}

/// As a command buffer does with a part of the camera's size, to blur what lies behind a menu.
TEST_F(BlitsTest, CopiesTheWholeImageOfACameraIntoAnySize)
{
    CreateActiveGameObjectWithComponents("Camera", {"Transform", "Camera"});
    RenderFrame();
    // The sizes lie below, at and above the 64 pixels of the window. A copy that took pixels one
    // to one would give a corner of the image for 2 and leave part of the target unfilled for 128.
    for (const int size : {2, 64, 128})
    {
        // Has to be done for each size anew, since Show has drawn over the window by then.
        Graphics::BlitCopy(&MakeFourColors(), nullptr);
        RenderTexture& copy = MakeTarget(size);
        Graphics::BlitCopy(nullptr, &copy);
        EXPECT_THAT(Show(copy), ElementsAre(kRed, kGreen, kBlue, kBlack)) << size;
    }
}

TEST_F(BlitsTest, DrawsIntoSlices)
{
    AddEngineShader("BlitTexArraySlice");
    AddEngineShader("BlitFromTex2DToTexArraySlice");
    // Starts from the descriptor of an ordinary target, so that the array differs from it just in
    // its dimension and its three slices.
    RenderTextureDesc desc = MakeTarget(2).GetDescriptor();
    desc.dimension = kTexDim2DArray;
    desc.volumeDepth = 3;
    RenderTexture& array = MakeTarget(2);
    array.SetRenderTextureDesc(desc);
    RenderTexture& target = MakeTarget(2);
    // Only the middle slice gets the four colours. A copy that ignored destinationSlice would put
    // them into slice 0, where a later one replaces them.
    for (int slice = 0; slice < 3; ++slice)
        Graphics::BlitCopy(&(slice == 1 ? MakeFourColors() : MakeTarget(2)), &array, 0, {.destinationSlice = slice});
    EXPECT_THAT(Show(array, "sampler2DArray", "texture(_MainTex, vec3(uv, 1))"),
                ElementsAre(kRed, kGreen, kBlue, kBlack));
    // The way back: slice 1 of an array into an ordinary texture.
    Graphics::BlitCopy(&array, &target, 1);
    EXPECT_THAT(Show(target), ElementsAre(kRed, kGreen, kBlue, kBlack));
    EXPECT_EQ(log.GetText(), "");
}

// --- Image effects ---

Material *s_Turn, *s_Halve;
// HalveAndLeave needs the camera to remove filters from, and a plain function can't capture it.
Camera* s_Camera;

// Draws with whatever material the test has set, which needn't turn colours: one test sets a plain
// green that ignores the source.
void Turn(Object&, RenderTexture* source, RenderTexture* destination)
{
    Graphics::Blit(source, destination, *s_Turn);
}
// Half of 255 is 127.5, which is stored as 128.
void Halve(Object&, RenderTexture* source, RenderTexture* destination)
{
    Graphics::Blit(source, destination, *s_Halve);
}
/// Switches itself off, and whoever comes after it.
void HalveAndLeave(Object& component, RenderTexture* source, RenderTexture* destination)
{
    // The image is passed on before the filters go, so that what this effect has drawn can still
    // reach the camera's target although no effect follows.
    Graphics::Blit(source, destination, *s_Halve);
    // A filter is found by its values, so these have to be the ones it was added with.
    s_Camera->RemoveImageFilter({&component, HalveAndLeave, false, false, ImageFilter::kNormal});
    s_Camera->RemoveImageFilter({s_Camera, Turn, false, false, ImageFilter::kNormal});
}

// Covers a chain of two effects, effects that are removed while they run, and a camera that covers
// a part of the window.
TEST_F(BlitsTest, EffectsTakeTheImageFromEachOther)
{
    // The result's red comes from blue, its green from red and its blue from green: red turns
    // green, green turns blue and blue turns red.
    s_Turn = &MakeMaterial("texture(_MainTex, uv).brga");
    s_Halve = &MakeMaterial("texture(_MainTex, uv) * vec4(0.5, 0.5, 0.5, 1)");
    Camera& camera = *CreateActiveGameObjectWithComponents("Camera", {"Transform", "Camera"})->GetComponent<Camera>();
    s_Camera = &camera;
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetBackgroundColor({1, 0, 0, 1});
    // The two filters belong to different components, and the transform stands before the camera
    // in the game object.
    Object* first = camera.GetGameObject().GetTransform();
    camera.AddImageFilter({first, Halve, false, false, ImageFilter::kNormal});
    camera.AddImageFilter({&camera, Turn, false, false, ImageFilter::kNormal});
    RenderFrame();
    // Red 255 is halved to 128 and turned into green, so both effects have run once.
    EXPECT_THAT(GetQuarters(), Each(Pixel{0, 128, 0, 255}));

    camera.RemoveImageFilter({first, Halve, false, false, ImageFilter::kNormal});
    camera.AddImageFilter({first, HalveAndLeave, false, false, ImageFilter::kNormal});
    RenderFrame();
    // Turn was added earlier, yet the new filter has to run first: red is halved and stays red. In
    // the order of adding, the result would be green 128.
    EXPECT_THAT(GetQuarters(), Each(Pixel{128, 0, 0, 255}));
    RenderFrame();
    // Both filters are gone, so the background arrives unchanged.
    EXPECT_THAT(GetQuarters(), Each(kRed));

    // The image of a camera in a part of the window stays there.
    camera.SetNormalizedViewportRect(Rectf(0.5F, 0, 0.5F, 0.5F));
    // The camera now covers the lower right quarter. Its blue is turned into red, while the other
    // quarters keep the red of the frame before.
    camera.SetBackgroundColor({0, 0, 1, 1});
    camera.AddImageFilter({&camera, Turn, false, false, ImageFilter::kNormal});
    RenderFrame();
    EXPECT_THAT(GetQuarters(), ElementsAre(kRed, kRed, kRed, kRed)) << "blue has turned red";
    camera.SetBackgroundColor({1, 0, 0, 1});
    RenderFrame();
    // Red is turned into green in the camera's quarter and nowhere else.
    EXPECT_THAT(GetQuarters(), ElementsAre(kRed, kGreen, kRed, kRed));
}

TEST_F(BlitsTest, EffectsDrawOverTheImageOfATexture)
{
    // Unlike the other materials, this one tests depth, so leftover depth in the target could make
    // the effect vanish.
    s_Turn = &MakeMaterial("vec4(0, 1, 0, 1)", "zTest LessEqual");
    RenderTexture& target = MakeTarget(4);
    target.SetDepthStencilFormat(kFormatD32_SFloat_S8_UInt);
    Camera& camera = *CreateActiveGameObjectWithComponents("Camera", {"Transform", "Camera"})->GetComponent<Camera>();
    camera.SetTargetTexture(&target);
    camera.AddImageFilter({&camera, Turn, false, false, ImageFilter::kNormal});
    RenderFrame();
    EXPECT_THAT(Show(target), Each(kGreen));

    // Nor does an earlier frame's depth hide what is drawn when the frame is done.
    camera.RemoveImageFilter({&camera, Turn, false, false, ImageFilter::kNormal});
    // The camera now draws into a texture in between even without an effect, and its image still
    // has to end in the target.
    camera.SetForceIntoRT(true);
    RenderTexture::SetActive(&target);
    // A depth of 0 is the nearest, so LessEqual would reject whatever lies behind it. The frame
    // below has to replace it, or the green that follows wouldn't show.
    GetGfxDevice()->Clear(kGfxClearDepthStencil, ColorRGBAf::kClear, 0, 0);
    RenderFrame();
    Graphics::Blit(nullptr, &target, *s_Turn);
    EXPECT_THAT(Show(target), Each(kGreen));
}

/// As two players do who share a screen.
TEST_F(BlitsTest, EffectsStayInTheCamerasPartOfATexture)
{
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    // The camera's HDR setting needs the tier to allow it, so every tier does, whichever is in
    // use.
    for (TierGraphicsSettings& tier : GetGraphicsSettings().m_TierSettings)
        tier.useHDR = true;
    s_Turn = &MakeMaterial("texture(_MainTex, uv).brga");
    RenderTexture& target = MakeTarget(4);
    target.SetDepthStencilFormat(kFormatD32_SFloat_S8_UInt);
    Camera* cameras[2];
    for (int i = 0; i < 2; ++i)
    {
        cameras[i] = CreateActiveGameObjectWithComponents("Camera", {"Transform", "Camera"})->GetComponent<Camera>();
        cameras[i]->SetTargetTexture(&target);
        // Camera 0 gets the left half and a red background, camera 1 the right half and a green
        // one.
        cameras[i]->SetNormalizedViewportRect(Rectf(0.5F * float(i), 0, 0.5F, 1));
        cameras[i]->SetClearFlags(kCameraClearSolidColor);
        cameras[i]->SetBackgroundColor(ColorRGBAf(i == 0, i == 1, 0, 1));
        cameras[i]->AddImageFilter({cameras[i], Turn, false, false, ImageFilter::kNormal});
    }
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
        for (const bool isHDR : {false, true})
        {
            for (Camera* camera : cameras)
            {
                camera->SetRenderingPath(path);
                camera->SetHDR(isHDR);
            }
            RenderFrame();
            // Red has turned green at the left and green has turned blue at the right. An effect
            // that covered the whole texture would change the other camera's half too.
            EXPECT_THAT(Show(target), ElementsAre(kGreen, kBlue, kGreen, kBlue)) << path << isHDR;
        }
}

// --- Cubes ---

void FillCube(RenderTexture& cube, const ColorRGBAf& color, int onlyFace = -1)
{
    // With onlyFace at -1 all six faces get the colour; otherwise the others become black. Just
    // the largest level is filled.
    for (int face = 0; face < 6; ++face)
    {
        RenderTexture::SetActive(&cube, 0, face);
        GetGfxDevice()->Clear(kGfxClearColor, onlyFace == -1 || face == onlyFace ? color : ColorRGBAf(0, 0, 0, 1), 1,
                              0);
    }
}

TEST_F(BlitsTest, MixesAndBlursCubes)
{
    for (const char* const shader : {"CubeCopy", "CubeBlend", "CubeBlur"})
        AddEngineShader(shader);
    RenderTexture &first = MakeTarget(16, kTexDimCube), &second = MakeTarget(16, kTexDimCube),
                  &target = MakeTarget(16, kTexDimCube);
    FillCube(first, {1, 0, 0, 1});
    FillCube(second, {0, 0, 1, 1});
    // The share belongs to the second cube: red is 255 * 0.8 = 204 and blue 255 * 0.2 = 51.
    EXPECT_TRUE(BlendCubemap(&first, &second, 0.2F, &target));
    // The shared material must let go of its textures after drawing, or it would keep them from
    // being unloaded as unused.
    EXPECT_THAT(FindUsedAssets(*GetBlitMaterial(kBlitMaterialCubeBlend)),
                testing::Not(testing::Contains(first.GetInstanceID())));
    // Swizzled, this is (u - 0.5, 1, v - 0.5). Its y is the largest part everywhere, so all pixels
    // look at the upper face.
    const std::string upwards = "texture(_MainTex, vec3(uv - 0.5, 1).xzy)";
    EXPECT_THAT(Show(target, "samplerCube", upwards), Each(Pixel{204, 0, 51, 255}));

    // What is bright above shines further and further down.
    FillCube(first, {1, 1, 1, 1}, 2);
    // The checks below read the first cube, so the blurred levels have to end up there and not in
    // the second.
    EXPECT_EQ(ConvolveReflectionCubemap(&first, &second, {.finishes = true}), kConvolutionDone);
    const auto getBrightness = [&](const char* direction, int level)
    {
        const std::string sample =
            "textureLod(_MainTex, vec3(" + std::string(direction) + "), " + std::to_string(level) + ")";
        // The direction is the same for all pixels, so the red of any one will do.
        return Show(first, "samplerCube", sample)[0][0];
    };
    EXPECT_EQ(getBrightness("0, 1, 0", 0), 255);
    EXPECT_EQ(getBrightness("1, 0, 0", 0), 0);
    // Level 4 of a 16-pixel face is a single pixel, 16 >> 4 = 1, and so the most blurred. The top
    // has lost light to the sides there but stays brighter than the bottom, while level 0 is
    // unchanged.
    EXPECT_LT(getBrightness("0, 1, 0", 4), 230);
    EXPECT_GT(getBrightness("1, 0, 0", 4), 25);
    EXPECT_GT(getBrightness("0, 1, 0", 4), getBrightness("0, -1, 0", 4));
    EXPECT_EQ(log.GetText(), "");
}
} // namespace

/*
 * Renders small scenes through a VR device and checks what lands in the eye textures and in the
 * window that mirrors them. A test builds its scene from the fixture's cameras and flat squares,
 * starts the player or restarts it with a stereo path, plays frames and looks at the result.
 * FindSquare reads the green span of an eye texture, while the window's picture is compared with a
 * named one or with one taken under other settings. Plug-in settings go into the table before the
 * headset is registered, and tests that register none run on MockHMD, the other enabled device.
 */
#include "Modules/VR/Tests/FakeHeadset.h"
#include "Modules/VR/Tests/VRSystem.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"

#include <gtest/gtest.h>
#include <optional>

namespace
{
struct VREyesTest : testing::Test, FakeHeadset, VRSystem
{
    // The window is 256 by 128, so the mirror has 128 by 128 pixels for each eye: the left one
    // from x = 0, the right one from x = 128. Pixel checks in the tests rely on this.
    VREyesTest() : VRSystem({"Headset", "MockHMD"}, 256, 128) {}

    Camera& AddCamera()
    {
        Camera& camera = Add<Camera>(MakeGameObject("Camera", Vector3f::kZero));
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor({0, 0, 1, 1});
        return camera;
    }

    // Builds the square around its own origin in the xy plane and lets the transform carry it to
    // the center. The mesh has positions and indices only, so a material put on it later gets no
    // texture coordinates from here.
    GameObject& AddSquare(const ColorRGBAf& color, const Vector3f& center, float halfSize)
    {
        const Vector3f corners[] = {
            {-halfSize, -halfSize, 0}, {halfSize, -halfSize, 0}, {halfSize, halfSize, 0}, {-halfSize, halfSize, 0}};
        // Both triangles run clockwise as seen by a camera at the origin that looks along positive
        // z, so it sees their front.
        constexpr uint16_t kIndices[] = {0, 2, 1, 0, 3, 2};
        Mesh& mesh = *Mesh::Create();
        mesh.SetVertices(corners, 4);
        mesh.SetIndices(kIndices, 6, 0, kPrimitiveTriangles);
        GameObject& square =
            *CreateActiveGameObjectWithComponents("Square", {"Transform", "MeshFilter", "MeshRenderer"});
        square.GetTransform()->SetPosition(center);
        square.GetComponent<MeshFilter>()->SetSharedMesh(&mesh);
        // Each square has a material of its own, so that setting the color of one leaves the
        // others as they are.
        Material& material = *Material::CreateMaterial(m_Shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        square.GetComponent<Renderer>()->SetMaterial(material.GetInstanceID(), 0);
        return square;
    }

    /// Places the eyes so far apart that they are drawn one after the other.
    static void PlaceEyesApart(Camera& camera)
    {
        for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
        {
            Matrix4x4f view;
            // A view matrix moves the world against the eye: with 0.1 to the right, the left eye
            // stands at x = -0.1, and the right one at 0.1. The camera's own position is not part
            // of it.
            view.SetTranslate({eye == kStereoEyeLeft ? 0.1F : -0.1F, 0, 0});
            view.SetRow(2, -view.GetRow(2)); // cameras look along the negative z axis
            camera.SetStereoViewMatrix(eye, view);
        }
    }

    // Hides the function of VRSystem and adds one frame, so that the eye textures and the window
    // already hold a picture of the new path when it returns. Exactly one frame is played, which
    // some tests depend on.
    static void Restart(StereoRenderingPath path)
    {
        VRSystem::Restart(path);
        PlayFrame();
    }

    // Members are set up after the base classes, so the rendering system is there when the shader
    // is added.
    Shader& m_Shader = AddEngineShader("UnlitColor");
};

// Haze is a plain function without state, so its material has to reach it through this global. It
// must be set before a camera with that filter draws.
PPtr<Material> s_Haze; // which grows with the distance
void Haze(Object&, RenderTexture* source, RenderTexture* destination)
{
    Graphics::Blit(source, destination, *s_Haze);
}

/// Finds the place where a row of the texture stops being blue, and where it is blue again.
std::pair<int, int> FindSquare(RenderTexture* texture)
{
    Image image(texture->GetDataWidth(), texture->GetDataHeight(), kFormatRGBA8_UNorm);
    RenderTexture::SetActive(texture);
    EXPECT_TRUE(GetGfxDevice()->ReadbackImage(0, 0, image.GetWidth(), image.GetHeight(), image));
    RenderTexture::SetActive(nullptr);
    const uint8_t* const row = image.GetRowPtr(image.GetHeight() / 2);
    std::pair<int, int> edges = {-1, -1};
    // The first green pixel sets the first edge and each later one overwrites the second, which
    // therefore ends on the last green pixel itself: green from 748 to 862 gives (748, 862). No
    // green leaves (-1, -1), and a single green pixel leaves the second at -1. Red and blue don't
    // count, but yellow would.
    for (int x = 0; x < image.GetWidth(); ++x)
        if (row[x * 4 + 1] > 128)
            (edges.first < 0 ? edges.first : edges.second) = x;
    return edges;
}
} // namespace

TEST_F(VREyesTest, EachEyeSeesFromItsOwnPlace)
{
    Camera& camera = AddCamera();
    AddSquare({0, 1, 0, 1}, {0, 0, 1}, 0.1F);
    AddSquare({1, 0, 0, 1}, {-0.5F, 0.4F, 1}, 0.2F);
    StartPlayer();
    // Empties the log of what starting the player wrote, so that the check below is about the
    // frame alone.
    log.TakeText();
    PlayFrame();
    EXPECT_TRUE(GetDevice().IsDeviceActive());
    // The texture is read right below, so the test has to stop here if there is none.
    ASSERT_TRUE(GetDevice().GetEyeTexture(kStereoEyeLeft));
    // The square reaches from -0.1 to 0.1, a metre away. The left eye is at -0.011, and sees from -1.391 to 1.241.
    EXPECT_EQ(FindSquare(GetDevice().GetEyeTexture(kStereoEyeLeft)), std::make_pair(748, 862));
    // Seen from the left eye, the square reaches from -0.089 to 0.111, which is 0.495 to 0.571 of
    // its view. The right eye stands further to the right, so there the square lies about 100
    // pixels further left.
    EXPECT_EQ(FindSquare(GetDevice().GetEyeTexture(kStereoEyeRight)), std::make_pair(648, 761));
    EXPECT_TRUE(window.Shows("BothEyes"));
    EXPECT_EQ(log.TakeText(), "");

    // The corners are covered.
    GetDevice().SetGameViewRenderMode(kVRMirrorBothEyesWhole);
    PlayFrame();
    EXPECT_TRUE(window.Shows("BothEyesWhole"));
    // The shader has to be set before the camera changes to deferred shading. The name of the
    // expected picture stays the same, so deferred shading with HDR must end in what forward
    // rendering gave.
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    camera.SetRenderingPath(kRenderPathDeferred);
    camera.SetHDR(true);
    PlayFrame();
    EXPECT_TRUE(window.Shows("BothEyesWhole"));
}

/// Side by side, or into a slice for each.
TEST_F(VREyesTest, BothEyesMayBeDrawnAtOnce)
{
    // Each test here that runs the instanced path adds this shader before it restarts the player,
    // because that path keeps the eyes in the slices of one texture.
    AddEngineShader("BlitTexArraySlice");
    AddCamera();
    AddSquare({0, 1, 0, 1}, {0, 0, 1}, 0.1F);
    AddSquare({1, 0, 0, 1}, {-0.5F, 0.4F, 1}, 0.2F);
    for (const StereoRenderingPath path : {kStereoSinglePass, kStereoSinglePassInstanced})
    {
        SCOPED_TRACE(path);
        Restart(path);
        // Both eyes share one texture on these paths, so the same pointer must come back for
        // either.
        EXPECT_EQ(GetDevice().GetEyeTexture(kStereoEyeLeft), GetDevice().GetEyeTexture(kStereoEyeRight));
        EXPECT_TRUE(window.Shows("BothEyes"));
        // The next round expects "BothEyes" again, so this mode must not outlast the restart.
        GetDevice().SetGameViewRenderMode(kVRMirrorBothEyesWhole);
        PlayFrame();
        EXPECT_TRUE(window.Shows("BothEyesWhole"));
    }
    // Machines that can't draw into both slices at once take one eye after the other, and say so.
    bool& canInstance = GetGraphicsCaps().m_HasRenderTargetArrayIndexFromVertexShader;
    // The reference reaches into the capabilities shared by the whole process, so the old value is
    // kept and put back below. The device still has the instanced path of the last round, and its
    // answer must change at once, without a restart.
    const bool couldInstance = std::exchange(canInstance, false);
    EXPECT_EQ(GetDevice().GetStereoRenderingPath(), kStereoMultiPass);
    canInstance = couldInstance;
}

/// Films and photographs with depth have such pictures. What hangs before the camera is as wide as an eye sees.
TEST_F(VREyesTest, EachEyeMaySeeAPictureOfItsOwn)
{
    AddEngineShader("BlitTexArraySlice");
    Camera& camera = AddCamera();
    Texture2D& pictures = *MakeObject<Texture2D>();
    // One red texel on the left and one green on the right.
    pictures.InitTexture(2, 1, kTextureFormatRGBA32);
    pictures.SetPixel(0, 0, 0, 0, {1, 0, 0, 1});
    pictures.SetPixel(0, 0, 1, 0, {0, 1, 0, 1});
    pictures.UpdateImageData();
    Material& film = *Material::CreateMaterial(AddEngineShader("VideoComposite"), 0);
    film.SetTexture(FastPropertyName("_MainTex"), &pictures);
    // An offset of 0.25 is the middle of the left one of two texels. The right eye adds 0.5 and
    // arrives at 0.75, the middle of the right one, so each eye gets a pure color whatever the
    // filtering.
    film.SetTextureScaleAndOffset(FastPropertyName("_MainTex"), Vector2f(1, 1), Vector2f(0.25F, 0));
    film.SetVector(FastPropertyName("_RightEyeUVOffset"), Vector4f(0.5F, 0, 0, 0));
    AddSquare({}, {0, 0, 1}, 0.5F).GetComponent<Renderer>()->SetMaterial(film.GetInstanceID(), 0);
    for (const StereoRenderingPath path : {kStereoMultiPass, kStereoSinglePass, kStereoSinglePassInstanced})
    {
        SCOPED_TRACE(path);
        Restart(path);
        // x = 64 is the middle of the left eye's half of the window, and 192 that of the right
        // eye's. The left must be red (channel 0) and the right green (channel 1).
        EXPECT_GT(window.GetPixel(64, 64)[0], 200);
        EXPECT_GT(window.GetPixel(192, 64)[1], 200);
        // The camera takes the shape of an eye, not that of the window, which would be 256 / 128 =
        // 2.
        EXPECT_FLOAT_EQ(camera.m_Aspect, 0.9F);
    }
}

/// A mirror, say, that a script draws while an image effect runs.
TEST_F(VREyesTest, WhatIsDrawnAmidBothEyesIsForNeither)
{
    AddEngineShader("BlitTexArraySlice");
    AddSquare({0, 1, 0, 1}, {0, 0, 1}, 0.1F);
    // The filter's lambda captures nothing, so the camera it draws has to be static. It is set
    // anew before each use.
    static Camera* s_Mirror;
    s_Mirror = &AddCamera();
    // Disabled, it is left out of the frame's own drawing. Only the filter below draws it, in the
    // middle of the other camera's eyes.
    s_Mirror->SetEnabled(false);
    RenderTexture& picture = *MakeObject<RenderTexture>();
    picture.Reset();
    picture.SetWidth(64);
    picture.SetHeight(32);
    s_Mirror->SetTargetTexture(&picture);
    const auto drawMirror = [](Object&, RenderTexture* source, RenderTexture* destination)
    {
        s_Mirror->StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
        // A filter has to hand the picture on, or the destination would not get what was drawn so
        // far.
        Graphics::BlitCopy(source, destination);
    };
    Camera& camera = AddCamera();
    camera.AddImageFilter({&camera, drawMirror, false, false, ImageFilter::kNormal});
    std::optional<std::pair<int, int>> seen;
    for (const StereoRenderingPath path : {kStereoMultiPass, kStereoSinglePass, kStereoSinglePassInstanced})
    {
        SCOPED_TRACE(path);
        Restart(path);
        const std::pair<int, int> square = FindSquare(&picture);
        // Without this, three pictures with no square at all, each (-1, -1), would pass as equal.
        EXPECT_GT(square.second, square.first);
        // In the first round there is nothing to compare with, so the square is compared with
        // itself. Later rounds compare with the path before, as the mirror's picture must not
        // depend on how the eyes are drawn.
        EXPECT_EQ(square, seen.value_or(square));
        seen = square;
    }
}

/// Both eyes see the same moment.
TEST_F(VREyesTest, WhatAScriptDestroysBetweenTheEyesIsSeenByBoth)
{
    static PPtr<GameObject> s_Beam;
    s_Beam = CreateActiveGameObjectWithComponents("Beam", {"Transform", "LineRenderer"});
    auto& line = *s_Beam->GetComponent<LineRenderer>();
    // The beam stands upright through the middle of the view, so it crosses the row that
    // FindSquare reads.
    const Vector3f ends[] = {{0, -1, 1}, {0, 1, 1}};
    line.SetPositionCount(2);
    line.SetPositions(ends);
    Material& material = *Material::CreateMaterial(m_Shader, 0);
    material.SetColor(FastPropertyName("_Color"), {0, 1, 0, 1});
    line.SetMaterial(material.GetInstanceID(), 0);
    // On the multi-pass path the filter runs after the left eye is drawn and before the right one,
    // so the beam is gone by the time the right eye's turn comes.
    const auto destroyBeam = [](Object&, RenderTexture* source, RenderTexture* destination)
    {
        DestroyObjectImmediate(s_Beam);
        Graphics::BlitCopy(source, destination);
    };
    Camera& camera = AddCamera();
    camera.AddImageFilter({&camera, destroyBeam, false, false, ImageFilter::kNormal});
    // This plays a single frame. Another one would be drawn without the beam, and the right eye's
    // texture would no longer show what is asked.
    Restart(kStereoMultiPass);
    // Tells that the filter has run, without which the next check would prove nothing.
    EXPECT_FALSE(s_Beam);
    EXPECT_GT(FindSquare(GetDevice().GetEyeTexture(kStereoEyeRight)).second, 0);
}

/// One camera's eyes are drawn at once, and those of the other, which a script has placed, one after the other.
TEST_F(VREyesTest, CamerasWithEyesOfTheirOwnShareThePicture)
{
    AddEngineShader("BlitTexArraySlice");
    AddSquare({0, 1, 0, 1}, {0, 0, 1}, 0.1F);
    AddSquare({1, 0, 0, 1}, {-0.5F, 0.4F, 1}, 0.2F);
    // Layer 1 is bit 2 of the culling masks below, and layer 0 is bit 1, so the upper camera draws
    // this square and the next, and the lower camera the others.
    AddSquare({1, 1, 0, 1}, {0.3F, -0.2F, 1}, 0.1F).SetLayer(1);
    // It looks twice as large as the green square (0.4 / 2 against 0.1 / 1). If the upper camera
    // clears the depth it covers the green square, and if not, the green one stays in front of its
    // middle. The picture thus shows whether depth passes from one camera to the other.
    AddSquare({0, 0, 1, 1}, {0, 0, 2}, 0.4F).SetLayer(1); // behind the first, where its depth is kept
    s_Haze = Material::CreateMaterial(AddShaderFile("Modules/VR/Tests/Haze.shader"), 0);
    const Material& glass = *Material::CreateMaterial(AddShaderFile("Modules/VR/Tests/Pane.shader"), 0);
    AddSquare({}, {-0.2F, 0.2F, 0.9F}, 0.2F).GetComponent<Renderer>()->SetMaterial(glass.GetInstanceID(), 0);
    Camera &world = AddCamera(), &above = AddCamera();
    world.SetCullingMask(1);
    world.SetForceIntoRT(true);
    above.SetCullingMask(2);
    above.SetDepth(1);
    // Each case places the eyes of one camera by script, which makes that one draw them in turn
    // while the other may draw both at once. The cases differ in what the upper camera clears, in
    // its height and in whether filters read the depth.
    const struct
    {
        Camera& placed;
        CameraClearFlags clearing;
        float height; ///< of the upper one's part
        bool isHazy;
    } cases[] = {{world, kCameraClearDepth, 1, false},     {above, kCameraClearDepth, 1, false},
                 {world, kCameraClearNothing, 1, false},   {above, kCameraClearNothing, 1, false},
                 {world, kCameraClearDepth, 1, true},      {above, kCameraClearDepth, 1, true},
                 {above, kCameraClearNothing, 0.5F, false}};
    for (const auto& [placed, clearing, height, isHazy] : cases)
    {
        for (Camera* const camera : {&world, &above})
        {
            const ImageFilter haze = {camera, &Haze, false, false, ImageFilter::kNormal};
            // The cameras live through all cases, so the filter of the case before has to go
            // first, or hazy cases would pile them up.
            camera->RemoveImageFilter(haze);
            if (isHazy)
                camera->AddImageFilter(haze);
            // The product is zero without haze, which asks for no depth texture. The haze needs
            // one, as it depends on distance.
            camera->SetDepthTextureMode(isHazy * kDepthTextureDepth);
        }
        above.SetClearFlags(clearing);
        above.SetNormalizedViewportRect({0, 0, 1, height});
        // The case before may have placed either camera, so both go back to the device's eyes
        // before one is placed.
        world.ResetStereoViewMatrices();
        above.ResetStereoViewMatrices();
        PlaceEyesApart(placed);
        // The multi-pass path draws the eyes of both cameras in turn, so its picture serves as the
        // measure for the two other paths.
        Restart(kStereoMultiPass);
        const Picture picture = window.GetPicture();
        for (const StereoRenderingPath path : {kStereoSinglePass, kStereoSinglePassInstanced})
        {
            Restart(path);
            EXPECT_TRUE(picture.LooksLike(window.GetPicture())) << (&placed == &above) << ' ' << height << ' ' << path;
        }
    }
}

/// The picture is copied to and fro, which changes nothing.
TEST_F(VREyesTest, CommandBuffersCopyTheCamerasPicture)
{
    AddEngineShader("BlitTexArraySlice");
    AddSquare({0, 1, 0, 1}, {0, 0, 1}, 0.1F);
    AddSquare({1, 0, 0, 1}, {-0.5F, 0.4F, 1}, 0.2F);
    Camera& camera = AddCamera();
    camera.SetForceIntoRT(true);
    const Material& plain = *Material::CreateMaterial(AddEngineShader("BlitCopy"), 0);
    const auto buffer = Adopt(NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer));
    const RenderTargetIdentifier picture = {{kBuiltinRTCameraTarget}};
    const FastPropertyName name("_Copy");
    // A temporary texture is known by the index of its name, so this means the texture that the
    // buffer gets under the same name below.
    const RenderTargetIdentifier copy = {{kRenderTargetTemporary, int32_t(name.index)}};
    const auto expectNoChange = [&](StereoRenderingPath path)
    {
        for (const float width : {1.0F, 0.5F})
        {
            camera.SetNormalizedViewportRect({0, 0, width, 1});
            // Removes what the round before added, so that the first picture is taken without any
            // copying.
            camera.GetRenderEvents().RemoveAllCommandBuffers();
            Restart(path);
            const Picture seen = window.GetPicture();
            buffer->Clear();
            // Asked after the restart, since the description of the eye textures belongs to the
            // path in use. For the same reason the buffer is filled anew in each round.
            buffer->AddGetTemporaryRT(name, GetXRSettingsInterface()->GetEyeTextureDesc(), kTexFilterPoint, false);
            buffer->AddBlit(picture, copy, nullptr, -1, {1, 1}, {0, 0}, 0, 0);
            // The way out uses no material and the way back draws with one, so both kinds of blit
            // are tried. With half the width, a copy that mistakes the camera's part for the whole
            // texture would shift or stretch the picture.
            buffer->AddBlit(copy, picture, &plain, -1, {1, 1}, {0, 0}, 0, 0);
            camera.GetRenderEvents().AddCommandBuffer(kBeforeImageEffects, *buffer);
            PlayFrame();
            EXPECT_TRUE(seen.LooksLike(window.GetPicture())) << path << ' ' << width;
        }
    };
    for (const StereoRenderingPath path : {kStereoMultiPass, kStereoSinglePass, kStereoSinglePassInstanced})
        expectNoChange(path);
    // The instanced path is asked for once more, now with eyes that have to be drawn one after the
    // other.
    PlaceEyesApart(camera);
    expectNoChange(kStereoSinglePassInstanced);
}

// As the first base, OffscreenMetal is set up before the fixture's rendering system and outlives
// it.
struct EyesOnMetalTest : OffscreenMetal, VREyesTest
{
};

/// They keep what is there in their part, whose edges lie within pixels.
static void ExpectCameraThatSeesNothing(VREyesTest& test)
{
    test.table.eyeTextures = {.supportedLayouts = kVRLayoutSeparate | kVRLayoutDoubleWide | kVRLayoutArray,
                              .width = 108,
                              .height = 126,
                              .setCount = 1};
    test.table.gameViewRenderMode = kVRMirrorBothEyes;
    test.Register("Headset");
    AddEngineShader("BlitTexArraySlice");
    test.AddCamera();
    // Five overlapping squares, red and yellow in turn, grow from 0.1 to 0.5 while they recede
    // from 1 to 1.4. Their edges pass through the upper camera's part, so a shift or a lost depth
    // would show.
    for (int i = 0; i < 5; ++i)
        test.AddSquare({1, float(i % 2), 0, 1}, {0, 0.05F * float(i), 1 + 0.1F * float(i)}, 0.1F + 0.1F * float(i));
    Camera& above = test.AddCamera();
    above.SetDepth(1);
    above.SetClearFlags(kCameraClearNothing);
    // No layer is drawn and nothing is cleared, so this camera has no pixel to change.
    above.SetCullingMask(0);
    // In an eye of 108 by 126 pixels this reaches from 33.48 to 73.44 across and from 16.38 to
    // 68.04 upwards, so no edge falls on the border of a pixel.
    above.SetNormalizedViewportRect({0.31F, 0.13F, 0.37F, 0.41F});
    for (const StereoRenderingPath path : {kStereoMultiPass, kStereoSinglePass, kStereoSinglePassInstanced})
    {
        above.SetEnabled(false);
        test.Restart(path);
        // Taken without the upper camera. It is then enabled without a restart, so the two
        // pictures differ by that camera alone, and not one pixel may change.
        const Picture seen = test.window.GetPicture();
        above.SetEnabled(true);
        VREyesTest::PlayFrame();
        EXPECT_EQ(seen.CountDifferences(test.window.GetPicture()), 0) << path;
    }
}
TEST_F(VREyesTest, CamerasThatSeeNothingChangeNothing)
{
    ExpectCameraThatSeesNothing(*this);
}
TEST_F(EyesOnMetalTest, CamerasThatSeeNothingChangeNothing)
{
    ExpectCameraThatSeesNothing(*this);
}

TEST_F(VREyesTest, EarlierPicturesAreNotSeenAroundCameras)
{
    AddEngineShader("BlitTexArraySlice");
    Camera& camera = AddCamera();
    for (const StereoRenderingPath path : {kStereoMultiPass, kStereoSinglePass, kStereoSinglePassInstanced})
    {
        // The first frame fills the eye textures with the camera's blue. The next one draws only
        // the fifth in the middle, where leftovers of that blue could show around it.
        camera.SetNormalizedViewportRect({0, 0, 1, 1});
        Restart(path);
        camera.SetNormalizedViewportRect({0.4F, 0.4F, 0.2F, 0.2F});
        PlayFrame();
        const Picture picture = window.GetPicture();
        // After this restart no full picture has been drawn, so the surroundings can't hold one.
        // Both ways must look the same.
        Restart(path);
        EXPECT_TRUE(picture.LooksLike(window.GetPicture())) << path;
    }
}

TEST_F(VREyesTest, PicturesFindTheirWayToAnyDisplay)
{
    // Cameras draw for each eye, the display wants both side by side: the engine copies them.
    table.eyeTextures = {.supportedLayouts = kVRLayoutDoubleWide, .width = 128, .height = 128, .setCount = 2};
    table.gameViewRenderMode = kVRMirrorBothEyes;
    // Fills a grid of columns by rows vertices and two triangles for each cell. It needs at least
    // two of each, as it divides by one less.
    table.BuildDistortionGrid =
        [](uint32_t, uint32_t columns, uint32_t rows, Vector2f* positions, Vector2f* uvs, uint32_t* indices)
    {
        for (uint32_t y = 0; y < rows; ++y)
            for (uint32_t x = 0; x < columns; ++x)
            {
                const Vector2f place(float(x) / float(columns - 1), float(y) / float(rows - 1));
                // The picture is scaled by 0.8 in the middle and by 0.8 + 0.5 = 1.3 at the
                // corners, so the corner (0, 0) reads from (-0.15, -0.15), outside the picture.
                const Vector2f fromCenter = place - Vector2f(0.5F, 0.5F);
                *positions++ = place;
                *uvs++ = Vector2f(0.5F, 0.5F) + fromCenter * (0.8F + SqrMagnitude(fromCenter));
                // Each vertex closes the cell behind it, and those of the first row and column
                // have none. Skipping them also keeps the subtraction below from wrapping around.
                if (x == 0 || y == 0)
                    continue;
                const uint32_t vertex = y * columns + x;
                for (const uint32_t back : {0U, 1U, columns, columns, 1U, columns + 1})
                    *indices++ = vertex - back;
            }
    };
    Register("Headset");
    Camera& camera = AddCamera();
    AddSquare({0, 1, 0, 1}, {0, 0, 1}, 0.1F);
    AddSquare({1, 0, 0, 1}, {-0.3F, 0.3F, 1}, 0.15F);
    StartPlayer();
    PlayFrame();
    // There are two sets of textures, so the second frame goes to the display's texture whose name
    // ends in 1. The engine's own texture for an eye remains the one that ends in 0.
    PlayFrame();
    RenderTexture& copy = *GetDevice().GetEyeRenderTarget(kStereoEyeRight);
    EXPECT_STREQ(GetDevice().GetEyeTexture(kStereoEyeRight)->GetName(), "RTQuarnEyeTextureRight0");
    EXPECT_STREQ(copy.GetName(), "RTDeviceEyeTextureDoubleWide1");
    const std::pair<int, int> left = FindSquare(GetDevice().GetEyeTexture(kStereoEyeLeft));
    const std::pair<int, int> right = FindSquare(GetDevice().GetEyeTexture(kStereoEyeRight));
    EXPECT_GT(left.first, right.first);
    // The row runs through both eyes, so its first green pixel is the left eye's, and its last is
    // the right eye's, moved by the 128 pixels of the left half.
    EXPECT_EQ(FindSquare(&copy), std::make_pair(left.first, right.second + 128));
    EXPECT_TRUE(window.Shows("Plain"));

    camera.SetForceIntoRT(true); // another way to the same
    PlayFrame();
    EXPECT_TRUE(window.Shows("Plain"));

    AddEngineShader("VRDistortion");
    GetDevice().SetGameViewRenderMode(kVRMirrorDistorted);
    PlayFrame();
    EXPECT_TRUE(window.Shows("Distorted"));
}

TEST_F(VREyesTest, CamerasSeeWithoutHelpFromThePlugin)
{
    // The plug-in tells an angle and nothing else about its eyes, so the engine has to work out
    // their views and projections itself.
    table.fieldOfView = 90;
    table.providesFieldOfView = true;
    Register("Headset");
    Camera& camera = AddCamera();
    camera.GetTransform().SetPosition({1, 2, 3});
    StartPlayer();
    PlayFrame();
    constexpr float kSeparation = 0.064F;
    const Vector3f point(1, 2, 8);
    EXPECT_EQ(GetDevice().GetEyeViewMatrix(camera, kStereoEyeMono).MultiplyPoint3(point), Vector3f(0, 0, -5));
    // The view is only moved sideways, not turned: at five metres the point is still off by the
    // full half separation. What brings the eyes together lies in the projection.
    EXPECT_NEAR(GetDevice().GetEyeViewMatrix(camera, kStereoEyeLeft).MultiplyPoint3(point).x, kSeparation / 2, 1e-6F);
    // Both eyes look at the same point, ten metres away.
    const auto toScreen = [](const Matrix4x4f& worldToClip, const Vector3f& seen)
    {
        Vector3f result;
        EXPECT_TRUE(worldToClip.PerspectiveMultiplyPoint3(seen, result));
        return result;
    };
    const auto project = [&](StereoEye eye, const Vector3f& seen) {
        return toScreen(GetDevice().GetEyeProjectionMatrix(camera, eye) * GetDevice().GetEyeViewMatrix(camera, eye),
                        seen);
    };
    EXPECT_NEAR(project(kStereoEyeLeft, {1, 2, 13}).x, 0, 1e-5F);
    EXPECT_NEAR(project(kStereoEyeRight, {1, 2, 13}).x, 0, 1e-5F);
    // 90 degrees reach as far up as away, so ten metres ahead the upper edge is ten metres up.
    EXPECT_NEAR(project(kStereoEyeMono, {1, 12, 13}).y, 1, 1e-5F);
    EXPECT_NEAR(project(kStereoEyeMono, {21, 2, 13}).x, 1, 1e-5F) << "32 by 16 pixels";

    // One frustum holds what both see, whatever the camera would see without them.
    camera.m_FieldOfView = 170;
    Matrix4x4f view, projection;
    float separation;
    GetDevice().GetStereoCullingMatrices(camera, view, projection, separation);
    EXPECT_EQ(separation, kSeparation);
    // Ten metres away an eye sees 20 metres to each side. The point lies that far to the left of
    // the left eye, so the common frustum must just hold it: inside the edge, but with hardly any
    // room to spare.
    const float edge = toScreen(projection * view, {1 - kSeparation / 2 - 20, 2, 13}).x;
    EXPECT_NEAR(edge, -1, 0.002F);
    EXPECT_GE(edge, -1);

    const Matrix4x4f unchanged = GetDevice().GetEyeProjectionMatrix(camera, kStereoEyeLeft);
    // A factor below 1 is refused: the old factor and the projection stay.
    GetDevice().SetFovZoomFactor(0.5F);
    EXPECT_EQ(GetDevice().GetFovZoomFactor(), 1);
    EXPECT_EQ(GetDevice().GetEyeProjectionMatrix(camera, kStereoEyeLeft), unchanged);
    GetDevice().SetFovZoomFactor(2);
    // The zoom halves the angle, not the height: ten metres away the edge is at 10 * tan(22.5°) =
    // 4.142, where half the height would be 5.
    EXPECT_NEAR(project(kStereoEyeMono, {1, 2 + 4.1421356F, 13}).y, 1, 1e-5F) << "half of 90 degrees";
}

TEST_F(VREyesTest, TexturesAreAsLargeAsTheyCanBe)
{
    table.eyeTextures = {.supportedLayouts = kVRLayoutSeparate, .width = 40, .height = 20, .setCount = 1};
    table.extraRenderScale = 3;
    Register("Headset");
    // Set before the player starts, as the textures are sized then. At scale 4 an eye would be 160
    // by 80, which is more than 100, while at the halved scale 2 it is 80 by 40 and fits.
    GetGraphicsCaps().m_MaxTextureSize = 100;
    StartPlayer();
    EXPECT_EQ(GetDevice().GetEyeTextureResolutionScale(), 2);
    EXPECT_EQ(GetDevice().GetEyeTextureWidth(), 80);
    EXPECT_NE(
        log.TakeText().find("Requested VR texture of dimensions (320,80) at render scale 4.00 exceeds max texture "
                            "size 100 on one or both dimensions. Reducing render scale to 2.00 and retrying..."),
        std::string::npos);
    PlayFrame();
    // Scale 3 would make an eye 120 wide, so the request is turned down and 2 remains.
    GetDevice().SetEyeTextureResolutionScale(3);
    EXPECT_EQ(GetDevice().GetEyeTextureResolutionScale(), 2);
    EXPECT_NE(log.TakeText().find("The Requested Render Scale: 3.000000, is too large."), std::string::npos);

    // Without a size they are the halves of the screen.
    table.eyeTextures.width = 0;
    table.extraRenderScale = 0;
    GetGraphicsCaps().m_MaxTextureSize = 4096;
    // The changed table takes effect when the device is loaded again, which is asked for here and
    // done in the course of the next frame.
    VRDeviceManager::RequestLoad({"Headset"}, true, false);
    PlayFrame();
    GetDevice().SetEyeTextureResolutionScale(1); // it had another
    PlayFrame();
    EXPECT_EQ(GetDevice().GetEyeTexture(kStereoEyeLeft)->GetDataWidth(), 128);
    EXPECT_EQ(GetDevice().GetEyeTexture(kStereoEyeLeft)->GetDataHeight(), 128);
}

/// Games with deferred shading have no samples, whatever their quality says.
TEST_F(VREyesTest, TexturesStayWhereSamplesCannotBeHad)
{
    Camera& camera = AddCamera(); // which draws into them directly
    camera.SetRenderingPath(kRenderPathForward);
    camera.SetAllowMSAA(false);
    camera.SetHDR(false);
    GetQualitySettings().SetAntiAliasing(4);
    // Every tier is set, so it doesn't matter which one this machine uses.
    for (TierGraphicsSettings& tier : GetGraphicsSettings().m_TierSettings)
        tier.renderingPath = kRenderPathDeferred;
    StartPlayer();
    PlayFrame();
    // Textures made anew would have another ID. If the engine kept asking for four samples that it
    // can't have, it would replace them frame after frame.
    const int32_t texture = GetDevice().GetEyeTexture(kStereoEyeLeft)->GetInstanceID();
    PlayFrame();
    PlayFrame();
    EXPECT_EQ(GetDevice().GetEyeTexture(kStereoEyeLeft)->GetInstanceID(), texture);
}

/// One that draws into samples and brings them together for the eyes, and one that adds a part to that.
TEST_F(VREyesTest, SmoothEdgesAreSeenWithoutBrightColors)
{
    for (const ColorRGBAf& color : {ColorRGBAf(0, 0, 1, 1), ColorRGBAf(1, 0, 0, 1)})
    {
        Camera& camera = AddCamera();
        camera.SetRenderingPath(kRenderPathForward);
        camera.SetHDR(false);
        camera.SetBackgroundColor(color);
        // The red channel doubles as the order: blue, with 0, is drawn first over the whole eye,
        // and red, with 1, after it on the right half.
        camera.SetDepth(color.r);
        if (color.r == 1)
            camera.SetNormalizedViewportRect({0.5F, 0, 0.5F, 1});
    }
    GetQualitySettings().SetAntiAliasing(4);
    StartPlayer();
    PlayFrame();
    PlayFrame();
    // In the left eye's half of the window the red part begins at x = 64, so 50 is blue and 80 is
    // red. The colors must be exact, which shows that the second camera keeps the resolved picture
    // beside its part.
    EXPECT_EQ(window.GetPixel(50, 64), (OffscreenDevice::Pixel{0, 0, 255, 255}));
    EXPECT_EQ(window.GetPixel(80, 64), (OffscreenDevice::Pixel{255, 0, 0, 255}));
}

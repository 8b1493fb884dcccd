/*
 * Checks how cameras behave while a head-mounted display is in use: whose matrices and field of
 * view count, how large their pictures are and where each eye lands in a shared target. A fake
 * display supplies eyes with simple numbers, and the tests switch its path, its textures and
 * whether it is worn while the camera stays the same. Most expectations come in pairs, once with
 * the display in charge and once after a script, a target texture or taking it off has changed
 * that.
 */
#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Tests/Support/FakeModules.h"

namespace
{
/// Its eyes are 0.06 apart, and see different things.
struct Headset : FakeVRDevice
{
    bool IsDeviceActive() override { return isWorn; }
    bool RendersStereo() override { return isWorn; }
    StereoRenderingPath GetStereoRenderingPath() override { return path; }
    bool CanRenderBothEyesInOnePass() override { return path != kStereoMultiPass; }
    float GetStereoSeparation() override { return 0.06F; }
    bool ProvidesFieldOfView() override { return true; }
    float GetFieldOfView() override { return 100; }

    Matrix4x4f GetEyeViewMatrix(const Camera& camera, StereoEye eye) override
    {
        Matrix4x4f offset;
        // The left eye sits at -0.03, so the world moves by +0.03 in its view, and the other way
        // round for the right. Together that is the separation of 0.06.
        offset.SetTranslate(Vector3f(eye == kStereoEyeMono ? 0 : eye == kStereoEyeLeft ? 0.03F : -0.03F, 0, 0));
        // The offset stands on the left, so it applies in the camera's space and turns along with
        // the camera.
        return offset * camera.ComputeImplicitWorldToCameraMatrix();
    }
    Matrix4x4f GetEyeProjectionMatrix(const Camera&, StereoEye eye) override
    {
        Matrix4x4f projection;
        // The eyes mirror each other: each sees 0.4 outwards and 0.2 towards the nose.
        projection.SetFrustum(eye == kStereoEyeLeft ? -0.4F : -0.2F, eye == kStereoEyeLeft ? 0.2F : 0.4F, -0.3F, 0.3F,
                              0.3F, 1000);
        return projection;
    }
    bool GetEyeViewport(StereoEye eye, SinglePassStereo, Rectf& viewport) override
    {
        // Squeezes the viewport into the eye's half. For the right eye, x 0 and width 0.5 become x
        // 0.5 and width 0.25.
        viewport.x = viewport.x / 2 + (eye == kStereoEyeLeft ? 0 : 0.5F);
        viewport.width /= 2;
        return true;
    }

    RenderTexture* GetEyeTexture(StereoEye) override { return eyes; }

    bool isWorn = true;
    RenderTexture* eyes = nullptr;
    StereoRenderingPath path = kStereoMultiPass;
};

struct CameraStereoTest : testing::Test, CameraSystem
{
    Headset headset;
    Camera& camera = Add();
};
} // namespace

TEST_F(CameraStereoTest, EyesAreTheDisplaysUntilTheyAreSet)
{
    EXPECT_TRUE(camera.GetStereoEnabled());
    EXPECT_TRUE(camera.IsSinglePassStereoCullable());
    EXPECT_EQ(camera.GetStereoViewMatrix(kStereoEyeRight).GetPosition(), Vector3f(-0.03F, 0, 0));
    EXPECT_TRUE(camera.AreStereoViewMatricesWithinSingleCullTolerance());

    // Each eye finds what it shows.
    const Vector3f place(0.5F, -0.2F, 4);
    const Vector3f left = camera.WorldToScreenPoint(place, kStereoEyeLeft);
    // On a scale from -1 to 1 the point lies at about 0.47 for the left eye and -0.22 for the
    // right.
    EXPECT_GT(left.x, camera.WorldToScreenPoint(place, kStereoEyeRight).x);
    EXPECT_LT(Magnitude(camera.ScreenToWorldPoint(left, kStereoEyeLeft) - place), 0.001F);

    Matrix4x4f far;
    // An eye moved by a whole unit is much too far from the other for one cull to serve both.
    far.SetTranslate(Vector3f(1, 0, 0));
    camera.SetStereoViewMatrix(kStereoEyeRight, far);
    EXPECT_EQ(camera.GetStereoViewMatrix(kStereoEyeRight), far);
    EXPECT_FALSE(camera.IsSinglePassStereoCullable());
    EXPECT_FALSE(camera.AreStereoViewMatricesWithinSingleCullTolerance());
    camera.ResetStereoViewMatrices();
    EXPECT_EQ(camera.GetStereoViewMatrix(kStereoEyeRight).GetPosition(), Vector3f(-0.03F, 0, 0));

    headset.path = kStereoSinglePass;
    const Matrix4x4f projection = camera.GetStereoProjectionMatrix(kStereoEyeLeft);
    camera.SetStereoProjectionMatrix(kStereoEyeLeft, far);
    // Outside multipass the setter only logs, and the display's projection stays in force.
    EXPECT_EQ(log.TakeText(), "Can't set custom eye projection matrix when not in multipass mode\n");
    EXPECT_EQ(camera.GetStereoProjectionMatrix(kStereoEyeLeft), projection);
    headset.path = kStereoMultiPass;
    camera.SetStereoProjectionMatrix(kStereoEyeLeft, far);
    EXPECT_EQ(camera.GetStereoProjectionMatrix(kStereoEyeLeft), far);

    RenderTexture& texture = AddTexture(16, 16);
    camera.SetTargetTexture(&texture);
    // A camera with a target texture no longer draws for the display. Target buffers, further
    // down, have the same effect.
    EXPECT_FALSE(camera.GetStereoEnabled());
    camera.SetTargetTexture(nullptr);
    EXPECT_TRUE(camera.GetStereoEnabled());
    const RenderSurfaceHandle color = texture.GetColorSurface();
    camera.SetTargetBuffers(1, &color, texture.GetDepthSurface());
    EXPECT_FALSE(camera.GetStereoEnabled());
}

TEST_F(CameraStereoTest, PicturesOfDepthAreAsLargeAsTheEyes)
{
    // No eye texture exists yet, so there is no size to report.
    EXPECT_EQ(camera.GetPictureDesc().width, -1);
    RenderTexture& eyes = AddTexture(100, 80);
    RenderTextureDesc both = eyes.GetDescriptor();
    both.dimension = kTexDim2DArray;
    both.volumeDepth = 2;
    // The texture was already created, so it is released before it gets a new description.
    eyes.Release();
    eyes.SetRenderTextureDesc(both);
    headset.eyes = &eyes;
    headset.path = kStereoSinglePassInstanced;
    GetGraphicsCaps().m_HasRenderTargetArrayIndexFromVertexShader = true;
    camera.m_NormalizedViewPortRect = Rectf(0, 0, 0.5F, 1);
    const RenderTextureDesc desc = camera.GetPictureDesc();
    // The viewport covers half the width, so 100 becomes 50, while both slices are kept.
    EXPECT_EQ(std::tuple(desc.width, desc.height, desc.volumeDepth, desc.dimension),
              std::tuple(50, 80, 2, kTexDim2DArray));
    headset.path = kStereoMultiPass; // shaders read no slices
    EXPECT_EQ(camera.GetPictureDesc().dimension, kTexDim2D);
    headset.isWorn = false;
    EXPECT_EQ(camera.GetPictureDesc().volumeDepth, 1);
}

TEST_F(CameraStereoTest, TheDisplayTellsTheFieldOfView)
{
    camera.m_FieldOfView = 50;
    EXPECT_EQ(camera.GetGateFittedFieldOfView(), 100); // before the camera takes it over
    EXPECT_EQ(camera.GetEffectiveFieldOfView(), 100);
    camera.SetFov(40);
    camera.SetFov(30);
    // Two attempts give one message, and neither value is taken.
    EXPECT_EQ(log.TakeText(), "Cannot set field of view on camera with name 'Camera' while VR is enabled.\n");
    headset.isWorn = false;
    camera.RestoreFieldOfViewAfterXR();
    // The camera's own 50 degrees return, not the 40 or 30 that were refused.
    EXPECT_EQ(camera.GetEffectiveFieldOfView(), 50);

    // Binoculars, whose picture lies in the scene, have their own.
    headset.isWorn = true;
    EXPECT_EQ(camera.GetEffectiveFieldOfView(), 100);
    camera.SetTargetTexture(&AddTexture(16, 16));
    EXPECT_EQ(camera.GetEffectiveFieldOfView(), 50);
    // While the camera draws into a texture the display has no say, so this value is accepted and
    // survives the restore below.
    camera.SetFov(20);
    headset.isWorn = false;
    camera.RestoreFieldOfViewAfterXR();
    EXPECT_EQ(camera.GetEffectiveFieldOfView(), 20);
}

TEST_F(CameraStereoTest, BothEyesShareATarget)
{
    // Records the viewports and claims a target of 2048 by 1024, so each eye's half is 1024 pixels
    // wide.
    struct StereoRecorder : NullGfxDevice
    {
        StereoRecorder() : NullGfxDevice(kMemGfxDevice) {}
        void SetStereoViewport(uint32_t eye, const RectInt& rect) override { viewports[eye] = rect; }
        uint32_t GetCurrentTargetWidth() override { return 2048; }
        uint32_t GetCurrentTargetHeight() override { return 1024; }
        RectInt viewports[2] = {};
    } recorder;
    camera.SetStereoDeviceMatrices(recorder, kSinglePassStereoSideBySide, true);
    EXPECT_EQ(recorder.viewports[0], RectInt(0, 0, 1024, 1024));
    EXPECT_EQ(recorder.viewports[1], RectInt(1024, 0, 1024, 1024));

    // Emptied first, so that a viewport left from the call above cannot be mistaken for a new one.
    recorder.viewports[0] = {};
    camera.SetTargetEye(kStereoTargetRight);
    camera.SetStereoDeviceMatrices(recorder, kSinglePassStereoSideBySide, true);
    // A camera for the right eye alone leaves the left eye's viewport untouched.
    EXPECT_EQ(recorder.viewports[0], RectInt());

    // A part of what the eyes see, whose depth has a texture of its own
    RenderTexture& eyes = AddTexture(64, 32);
    eyes.Release();
    eyes.SetEyeTexture(true);
    camera.SetCurrentTargetTexture(&eyes);
    camera.m_NormalizedViewPortRect = Rectf(0, 0, 0.5F, 0.5F);
    // In the eyes' texture the camera's part counts: a quarter of 2048 by half of 1024, from the
    // middle on. In any other active texture the eye's whole half is used.
    for (const auto& [active, viewport] :
         {std::pair(&eyes, RectInt(1024, 0, 512, 512)), std::pair(&AddTexture(32, 16), RectInt(1024, 0, 1024, 1024))})
    {
        RenderTexture::SetActive(active);
        camera.SetStereoDeviceMatrices(recorder, kSinglePassStereoSideBySide, true);
        EXPECT_EQ(recorder.viewports[1], viewport);
    }
}

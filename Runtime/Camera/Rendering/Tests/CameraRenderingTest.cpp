/*
 * Tests how cameras render into a small window: their share of it, callbacks during a render,
 * destruction, state left on the device, velocity, clearing, shader parameters and stereo.
 * AddCamera() makes a camera with an Onlooker, which runs a test's callbacks and records the
 * stages of a render as a trace. Tests then render and look at pixels, the trace, the log or the
 * device. The window is 64 by 64 pixels, on which the expected pixels and viewports rely. Headset
 * plays the part of a VR device and writes a trace of its own.
 */
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/Rendering/Tests/Onlooker.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/RenderingSystem.h"

#include <gtest/gtest.h>

namespace
{
using Pixel = OffscreenDevice::Pixel;
constexpr Pixel kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255}, kBlue = {0, 0, 255, 255}, kBlack = {0, 0, 0, 255};

struct CameraRenderingTest : testing::Test, RenderingSystem
{
    /// Shows a colour between two sides of the window.
    static Camera& AddCamera(const ColorRGBAf& color, float left = 0, float right = 1)
    {
        Camera& camera = *CreateActiveGameObjectWithComponents("Camera", {"Transform", "Camera", "Onlooker"})
                              ->GetComponent<Camera>();
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(color);
        camera.SetNormalizedViewportRect(Rectf(left, 0, right - left, 1));
        return camera;
    }
    static Onlooker& GetOnlooker(const Camera& camera) { return *camera.GetGameObject().GetComponent<Onlooker>(); }
};
} // namespace

TEST_F(CameraRenderingTest, StoredCamerasShareTheWindowAndSeeWhatIsBeforeThem)
{
    using namespace GameData;
    SerializedFile scene;
    // The left edge also decides the place: 0 puts the camera at x = 0, in front of the cube, and
    // 0.5 puts it at x = 50, where the cube is out of sight.
    const auto addCamera = [&](std::array<float, 4> color, float left)
    {
        StoredObject camera = GameData::Camera();
        camera["m_ClearFlags"] = 2;
        camera["m_BackGroundColor"] = color;
        camera["m_NormalizedViewPortRect"] = {left, 0, 0.5F, 1};
        AddBehaviour(scene, AddGameObject(scene, "Camera", {.position = {left * 100, 0, -5}}), std::move(camera));
    };
    addCamera({1, 0, 0, 1}, 0);
    addCamera({0, 0, 1, 1}, 0.5F);
    const ObjectRef shader = scene.Add(GameData::Shader(ReadShaderSource(R"(#pragma shader Plain
#pragma property _Color color 1 1 1 1
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
uniform vec4 _Color;
out vec4 color;
void main() { color = _Color; }
)")));
    const ObjectRef material =
        scene.Add(GameData::Material({.name = "Leaf", .shader = shader, .colors = {{"_Color", {0, 1, 0, 1}}}}));
    const GameObjectRef cube = AddGameObject(scene, "Cube");
    AddComponent(scene, cube, GameData::MeshFilter(scene.Add(GameData::Mesh(CubeMesh()))));
    AddComponent(scene, cube, GameData::MeshRenderer({material}));

    LoadScene(scene);
    RenderFrame();
    // Columns 0 to 31 are the first camera's and 32 to 63 the second's. The cube is in the middle
    // of the first half, at 16, while the middle of the second, at 48, stays blue.
    EXPECT_EQ(window.GetPixel(0, 0), kRed);
    EXPECT_EQ(window.GetPixel(31, 63), kRed);
    EXPECT_EQ(window.GetPixel(16, 32), kGreen);
    EXPECT_EQ(window.GetPixel(32, 0), kBlue);
    EXPECT_EQ(window.GetPixel(48, 32), kBlue);
}

TEST_F(CameraRenderingTest, ScriptsMayChangeTheCameraMeanwhile)
{
    Camera& camera = AddCamera({1, 0, 0, 1});
    Onlooker& onlooker = GetOnlooker(camera);
    RenderFrame();
    EXPECT_EQ(onlooker.TakeTrace(), "cull render done ");

    // Whoever is switched off is left out, except for those who ask for it.
    onlooker.beforeCull = [&] { camera.SetEnabled(false); };
    camera.SetBackgroundColor({0, 1, 0, 1});
    RenderFrame();
    // The camera was on when its culling began but off afterwards, so nothing is drawn and the
    // window keeps its red instead of the new green.
    EXPECT_EQ(onlooker.TakeTrace(), "cull ");
    EXPECT_EQ(window.GetPixel(0, 0), kRed);
    // The callback is still set and switches the camera off again, which doesn't stop a render on
    // demand.
    camera.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
    EXPECT_EQ(onlooker.TakeTrace(), "cull render done ");
    EXPECT_EQ(window.GetPixel(0, 0), kGreen);
    onlooker.beforeCull = nullptr;
    camera.SetEnabled(true);

    // A viewport without width makes the camera invalid after culling, so the render stops before
    // "done" and logs why.
    onlooker.beforeRender = [&] { camera.SetNormalizedViewportRect(Rectf(0, 0, 0, 1)); };
    RenderFrame();
    EXPECT_EQ(onlooker.TakeTrace(), "cull render ");
    EXPECT_NE(log.TakeText().find("Camera 'Camera' is no longer valid to use for rendering."), std::string::npos);
    // The frame's own render isn't a standalone one, so the inner call gets as far as culling,
    // which adds the second "cull". Drawing is then refused since the camera is rendering already,
    // and the outer render goes on to "done".
    onlooker.beforeRender = [&] { camera.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, ""); };
    camera.SetNormalizedViewportRect(Rectf(0, 0, 1, 1));
    RenderFrame();
    EXPECT_EQ(onlooker.TakeTrace(), "cull render cull done ");
    EXPECT_NE(log.TakeText().find("that is currently being used to render"), std::string::npos);
}

TEST_F(CameraRenderingTest, NobodyDestroysTheCameraThatRenders)
{
    GameObject& tripod = *CreateActiveGameObjectWithComponents("Tripod", {"Transform"});
    Camera& camera = AddCamera({1, 0, 0, 1});
    camera.GetTransform().SetParent(tripod.GetTransform());
    Camera& other = AddCamera({0, 0, 1, 1}, 0.5F);
    Onlooker& onlooker = GetOnlooker(camera);
    int32_t otherID = other.GetInstanceID();
    // Runs twice, before culling and after rendering. The camera, its object and its parent are
    // refused each time, while the other camera isn't in use and goes at the first call.
    onlooker.beforeCull = onlooker.afterRender = [&]
    {
        DestroyObjectImmediate(&tripod);
        DestroyObjectImmediate(&camera.GetGameObject());
        DestroyObjectImmediate(&camera);
        // The ID is looked up because the reference to the other camera dangles from the second
        // call on.
        if (Object* object = Object::FindLoaded(otherID))
            DestroyObjectImmediate(&static_cast<Camera*>(object)->GetGameObject());
    };
    RenderFrame();
    EXPECT_EQ(window.GetPixel(63, 0), kRed);
    EXPECT_EQ(Object::FindLoaded(otherID), nullptr);
    const std::string text = log.TakeText();
    size_t count = 0;
    // Each search starts one character after the last match. Three refusals in each of two calls
    // make 6.
    for (size_t i = 0; (i = text.find("You must use Destroy instead.", i)) != std::string::npos; ++i)
        ++count;
    EXPECT_EQ(count, 6U);
    DestroyObjectImmediate(&tripod);
    EXPECT_EQ(GetRenderManager().GetOnscreenCameras().size(), 0U);
}

TEST_F(CameraRenderingTest, ARenderOnDemandLeavesNoTraces)
{
    Camera& present = AddCamera({1, 0, 0, 1});
    RenderFrame();
    Camera& camera = AddCamera({0, 1, 0, 1}, 0, 0.5F);
    GfxDevice& device = *GetGfxDevice();
    // Odd values that neither camera would set, so that afterwards they can only come from being
    // restored.
    device.SetViewport({1, 2, 3, 4});
    device.SetScissorRect({5, 6, 7, 8});
    Matrix4x4f world;
    world.SetTranslate({1, 2, 3});
    device.SetWorldMatrix(world);
    const BuiltinShaderParams params = device.GetBuiltinParams();
    camera.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
    EXPECT_EQ(GetRenderManager().GetCurrentCamera(), &present);
    EXPECT_EQ(GetRenderManager().GetCurrentStackState(), nullptr);
    EXPECT_EQ(device.GetViewport(), RectInt(1, 2, 3, 4));
    EXPECT_TRUE(device.IsScissorEnabled());
    EXPECT_EQ(device.GetScissorRect(), RectInt(5, 6, 7, 8));
    EXPECT_EQ(device.GetWorldMatrix(), world);
    EXPECT_TRUE(std::equal(std::begin(params.vectors), std::end(params.vectors), device.GetBuiltinParams().vectors));
    EXPECT_EQ(window.GetPixel(0, 0), kGreen);
    EXPECT_EQ(window.GetPixel(63, 0), kRed);

    camera.StandaloneRender(kRenderFlagSetRenderTarget | kRenderFlagDontRestore, nullptr, "");
    EXPECT_EQ(device.GetViewport(), RectInt(0, 0, 32, 64));
    EXPECT_EQ(device.GetViewMatrix(), camera.GetWorldToCameraMatrix());
}

/// Large screenshots have it render many times, and scripts also before they move it.
TEST_F(CameraRenderingTest, MovesAsFastEachTimeThatItRendersInAFrame)
{
    Camera& camera = AddCamera({1, 0, 0, 1});
    TimeManager& time = GetTimeManager();
    Transform& transform = camera.GetTransform();
    time.SetCaptureDeltaTime(0.5F);
    double now = 0;
    // Each speed is in units per second: at 4 the camera moves 2 units in a step of 0.5 seconds.
    // It is rendered once before the move and twice after it, and both of the latter must report
    // 4: the move counts from the previous frame, not from the last render.
    for (const float speed : {0.0F, 4.0F, 2.0F})
    {
        time.Update(now += 0.5);
        RenderFrame();
        transform.SetPosition(transform.GetPosition() + Vector3f(speed / 2, 0, 0));
        for (int i = 0; i < 2; ++i)
        {
            RenderFrame();
            EXPECT_EQ(camera.m_Velocity.GetWithJumps(), Vector3f(speed, 0, 0)) << i;
        }
    }
    // Frames without a render count too: 4 units in 2 seconds give 2, whereas over a single step
    // of 0.5 seconds they would give 8.
    for (int i = 0; i < 4; ++i) // the last of which is rendered
    {
        time.Update(now += 0.5);
        transform.SetPosition(transform.GetPosition() + Vector3f(1, 0, 0));
    }
    Camera& made = AddCamera({0, 1, 0, 1});
    // A first render has no earlier place to compare with, so the 100 units are no speed.
    made.GetTransform().SetPosition({100, 0, 0});
    RenderFrame();
    EXPECT_EQ(camera.m_Velocity.GetWithJumps(), Vector3f(2, 0, 0));
    EXPECT_EQ(made.m_Velocity.GetWithJumps(), Vector3f::kZero) << "put into its place after it was made";
}

/// Or else rain flickers behind a car that isn't interpolated: it is drawn as long as the camera is fast.
TEST_F(CameraRenderingTest, KeepsASteadySpeedBehindWhatFixedStepsMove)
{
    Camera& camera = AddCamera({1, 0, 0, 1});
    TimeManager& time = GetTimeManager();
    for (const int frameRate : {30, 60, 144})
    {
        time.SetCaptureDeltaTime(1.0F / float(frameRate));
        for (int frame = 0; frame < 40; ++frame)
        {
            // The clock given here stands still, so time passes by the capture step alone.
            time.Update(0);
            // The camera moves only in fixed steps, whose number may differ from frame to frame,
            // so distance divided by frame time would fluctuate around the 10 units per second.
            while (time.StepFixedTime())
                camera.GetTransform().SetPosition({10 * float(time.GetCurTime()), 0, 0});
            RenderFrame();
            if (frame > 10) // it is known by then
            {
                ASSERT_NEAR(camera.GetVelocityWithoutCuts().x, 10, 0.01F) << frame << " at " << frameRate;
            }
        }
    }
}

/// Sparks are drawn as long as the camera is fast, and so are their shadows.
TEST_F(CameraRenderingTest, CutsToAnotherPlaceAreNoSpeed)
{
    Camera& camera = AddCamera({1, 0, 0, 1});
    TimeManager& time = GetTimeManager();
    time.SetCaptureDeltaTime(0.5F);
    double now = 0;
    float place = 0;
    // First the plain speed, then the one without cuts. A sudden 900, which is 450 units in one
    // step, leaves the former speed in place: 4 after 4, 0 after 0. When 900 comes twice in a row,
    // the second is believed. Slowing down to 20 counts at once.
    const std::pair<float, float> speeds[] = {{0, 0}, {4, 4}, {900, 4}, {0, 0}, {900, 0}, {900, 900}, {20, 20}};
    for (const auto& [speed, withoutCuts] : speeds)
    {
        time.Update(now += 0.5);
        camera.GetTransform().SetPosition({place += speed / 2, 0, 0});
        RenderFrame();
        EXPECT_EQ(camera.m_Velocity.GetWithJumps(), Vector3f(speed, 0, 0));
        EXPECT_EQ(camera.GetVelocityWithoutCuts(), Vector3f(withoutCuts, 0, 0)) << speed;
        SceneCullingParameters parameters;
        camera.CalculateCullingParameters(parameters);
        ShadowCullData shadows;
        SetupShadowCullData(camera, parameters, false, 50, shadows);
        EXPECT_EQ(shadows.cameraVelocity, Vector3f(withoutCuts, 0, 0)) << speed;
    }
}

TEST_F(CameraRenderingTest, ClearsWhatItsFlagsSay)
{
    struct Case
    {
        uint32_t flags;
        uint32_t cleared;
        uint32_t clearedOfColors;
    };
    Camera& camera = AddCamera({1, 0, 0, 1});
    // The second value is for a target with depth, the third for when only colours can be cleared,
    // where a depth clear comes to nothing. A value that is none of the flags, such as 77, clears
    // nothing.
    for (const auto& [flags, cleared, clearedOfColors] : {Case{kCameraClearSkybox, kGfxClearAll, kGfxClearColor},
                                                          {kCameraClearSolidColor, kGfxClearAll, kGfxClearColor},
                                                          {kCameraClearDepth, kGfxClearDepthStencil, 0},
                                                          {77, 0, 0},
                                                          {kCameraClearNothing, 0, 0}})
    {
        camera.SetClearFlags(flags);
        EXPECT_EQ(camera.GetGfxClearFlags(false), cleared) << flags;
        EXPECT_EQ(camera.GetGfxClearFlags(true), clearedOfColors) << flags;
    }
    RenderFrame();
    EXPECT_EQ(window.GetPixel(0, 0), kBlack);
}

TEST_F(CameraRenderingTest, ShadersKnowTheCamera)
{
    Camera& camera = AddCamera({1, 0, 0, 1}, 0.5F);
    camera.GetTransform().SetPosition({1, 2, 3});
    // SetupRender() runs anew for each value, so changes made to the camera or the caps in between
    // show up.
    const auto getVector = [&](BuiltinShaderVector vector)
    {
        camera.SetupRender(GetGlobalShaderProperties(), kRenderFlagSetRenderTarget);
        return GetGfxDevice()->GetBuiltinParams().vectors[vector];
    };
    const auto expectNear = [](const Vector4f& value, const Vector4f& expected)
    {
        // The tolerance is relative, so an expected 0 must be met exactly.
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(value[i], expected[i], std::abs(expected[i]) * 1e-5F) << i;
    };
    expectNear(getVector(kShaderVecWorldSpaceCameraPos), {1, 2, 3, 0});
    // The right half of the window is 32 by 64 pixels; z and w are 1 plus the inverse of each.
    expectNear(getVector(kShaderVecScreenParams), {32, 64, 1 + 1 / 32.0F, 1 + 1 / 64.0F});
    expectNear(getVector(kShaderVecProjectionParams), {1, 0.3F, 1000, 0.001F});
    // With near 0.3 and far 1000, y is 1000 / 0.3 = 3333.33, x is 1 - y, and z and w are x and y
    // divided by 1000. With a reversed buffer x is 3333.33 - 1 and y is 1, again divided by 1000
    // for z and w.
    expectNear(getVector(kShaderVecZBufferParams), {-3332.3333F, 3333.3333F, -3.3323333F, 3.3333333F});
    GetGraphicsCaps().m_UsesReversedZBuffer = true;
    expectNear(getVector(kShaderVecZBufferParams), {3332.3333F, 1, 3.3323333F, 0.001F});
    Matrix4x4f endless = camera.GetProjectionMatrix();
    // As the far plane moves away without end, these two elements approach -1 and twice the
    // negative near distance. The 1 in the former x and y then vanishes: 3332.33 becomes 3333.33,
    // and 1 becomes 0.
    endless.Get(2, 2) = -1;
    endless.Get(2, 3) = -2 * camera.m_NearClip;
    camera.SetProjectionMatrix(endless);
    expectNear(getVector(kShaderVecZBufferParams), {3333.3333F, 0, 3.3333333F, 0});
    GetGraphicsCaps().m_UsesReversedZBuffer = false;
    expectNear(getVector(kShaderVecZBufferParams), {-3333.3333F, 3333.3333F, -3.3333333F, 3.3333333F});
    camera.ResetProjectionMatrix();
    EXPECT_EQ(getVector(kShaderVecOrthoParams).w, 0);
    camera.SetOrthographic(true);
    camera.SetAspect(2);
    EXPECT_EQ(getVector(kShaderVecOrthoParams), Vector4f(10, 5, 0, 1));

    // Scripts' cameras look along z.
    const Matrix4x4f& worldToCamera = GetGfxDevice()->GetBuiltinParams().matrices[kShaderMatWorldToCamera];
    // From the camera at {1, 2, 3} the point is 7 units ahead, and its z comes out positive.
    EXPECT_EQ(worldToCamera.MultiplyPoint3({1, 2, 10}), Vector3f(0, 0, 7));
}

namespace
{
/// Its eyes see red and blue, each in a half of the window.
struct Headset : FakeVRDevice
{
    bool IsDeviceActive() override { return true; }
    bool RendersStereo() override { return true; }
    bool CanRenderBothEyesInOnePass() override { return path != kStereoMultiPass; }
    StereoRenderingPath GetStereoRenderingPath() override { return path; }
    // The eyes' views have x = 0 and x = 1, and the one for shared culling has 0.5, so a trace
    // tells from x which matrix was in use.
    Matrix4x4f GetEyeViewMatrix(const Camera&, StereoEye eye) override { return MakeView(float(eye)); }
    Matrix4x4f GetEyeProjectionMatrix(const Camera&, StereoEye) override
    {
        Matrix4x4f projection;
        projection.SetPerspective(90, 1, 0.1F, 100);
        return projection;
    }
    int32_t GetRenderPassIndex() override { return index; }
    void SetRenderPassIndex(int32_t newIndex) override { index = newIndex; }

    // Differs from the camera's own aspect of 1, so a leftover would be noticed in the projection.
    float GetEyeAspect(const Rectf&, StereoEye, SinglePassStereo) override { return 3; }
    void BeginCamera(Camera&, bool isCulledOnce) override { trace += isCulledOnce ? "both: " : "each: "; }
    void GetStereoCullingMatrices(Camera&, Matrix4x4f& view, Matrix4x4f& projection, float&) override
    {
        view = MakeView(0.5F);
        projection.SetPerspective(100, 1, 0.1F, 100);
    }
    void BeginEye(Camera& camera, StereoEye eye, SinglePassStereo mode) override
    {
        trace += "eye" + std::to_string(eye) + (mode ? "+ " : " ");
        const Rectf& rect = camera.m_NormalizedViewPortRect;
        // From a full viewport the left eye gets 0 to 0.5 and the right eye, with (0 + 1) / 2,
        // gets 0.5 to 1. In a single pass the viewport stays as it is, since one call serves both
        // eyes.
        if (!mode)
            camera.SetNormalizedViewportRect(Rectf((rect.x + float(eye)) / 2, rect.y, rect.width / 2, rect.height));
        camera.SetBackgroundColor(eye == kStereoEyeLeft ? ColorRGBAf(1, 0, 0, 1) : ColorRGBAf(0, 0, 1, 1));
    }
    void EndEye(Camera&, StereoEye) override { trace += "end "; }

    static Matrix4x4f MakeView(float x)
    {
        Matrix4x4f view;
        view.SetTranslate({x, 0, 0});
        return view;
    }

    StereoRenderingPath path = kStereoMultiPass;
    int32_t index = 0;
    std::string trace;
};
} // namespace

TEST_F(CameraRenderingTest, DisplaysHaveEachEyeDrawnInItsPlace)
{
    Headset headset;
    Camera& camera = AddCamera({0, 1, 0, 1});
    Onlooker& onlooker = GetOnlooker(camera);
    // Both callbacks note ten times the view's x and the render pass index, so culling and drawing
    // each leave an entry.
    onlooker.beforeCull = onlooker.beforeRender = [&]
    {
        headset.trace += "x=" + std::to_string(int(camera.GetWorldToCameraMatrix().GetPosition().x * 10)) + " ";
        headset.trace += "t" + std::to_string(headset.index) + " ";
    };
    // The projection with 60 degrees and aspect 1 is the camera's own; nothing of the headset may
    // remain after a frame.
    const auto expectOwnState = [&]
    {
        EXPECT_EQ(camera.GetWorldToCameraMatrix(), camera.ComputeImplicitWorldToCameraMatrix());
        EXPECT_EQ(camera.GetProjectionMatrix(), camera.CalculateProjectionMatrix(0.3F, 1000, 60, 1));
        EXPECT_EQ(camera.m_NormalizedViewPortRect, Rectf(0, 0, 1, 1));
        EXPECT_EQ(headset.index, 0);
    };

    RenderFrame();
    // Culled once from x = 0.5, then each eye is drawn with its own view, at 0 and 1, and its own
    // pass index.
    EXPECT_EQ(std::exchange(headset.trace, ""), "both: x=5 t0 eye0 x=0 t0 end eye1 x=10 t1 end ");
    EXPECT_EQ(onlooker.TakeTrace(), "cull render done render done ");
    EXPECT_EQ(window.GetPixel(31, 0), kRed);
    EXPECT_EQ(window.GetPixel(32, 0), kBlue);
    expectOwnState();

    // Eyes that scripts have placed far apart don't see the same.
    camera.SetStereoViewMatrix(kStereoEyeLeft, Headset::MakeView(-2));
    // The views are now 4 apart instead of 1. One culling no longer serves both, so each eye has
    // two entries, for its own culling and its drawing.
    camera.SetStereoViewMatrix(kStereoEyeRight, Headset::MakeView(2));
    RenderFrame();
    EXPECT_EQ(std::exchange(headset.trace, ""), "each: eye0 x=-20 t0 x=-20 t0 end eye1 x=20 t1 x=20 t1 end ");
    camera.ResetStereoViewMatrices();
    camera.SetTargetEye(kStereoTargetRight);
    RenderFrame();
    EXPECT_EQ(std::exchange(headset.trace, ""), "each: eye1 x=10 t1 x=10 t1 end ");
    expectOwnState();

    // In one pass
    camera.SetTargetEye(kStereoTargetBoth);
    headset.path = kStereoSinglePass;
    const SinglePassStereo multiviewKind =
        std::exchange(GetGraphicsCaps().m_MultiviewKind, kSinglePassStereoSideBySide);
    RenderFrame();
    // The plus sign marks the single-pass mode: one BeginEye() and one drawing cover both eyes.
    EXPECT_EQ(std::exchange(headset.trace, ""), "both: x=5 t0 eye0+ x=0 t0 end ");
    EXPECT_EQ(GetGfxDevice()->GetSinglePassStereo(), kSinglePassStereoNone);
    GetGraphicsCaps().m_MultiviewKind = multiviewKind;
    expectOwnState();

    camera.SetOrthographic(true);
    log.TakeText();
    RenderFrame();
    RenderFrame();
    EXPECT_EQ(headset.trace, "");
    EXPECT_EQ(log.TakeText().find("Can't set camera projection to orthographic"), 0U);
}

TEST_F(CameraRenderingTest, RenderPipelinesDrawTheEyesByThemselves)
{
    Headset headset;
    Camera& camera = AddCamera({0, 1, 0, 1});
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
    {
        // Each eye is set up, started, stopped and ended in this order. The last argument of
        // EndStereoEye() is true for the last eye, after which the camera's own viewport and view
        // must be back.
        camera.SetupStereoEye(GetGlobalShaderProperties(), kRenderFlagSetRenderTarget, eye);
        camera.StartMultiEye(eye);
        EXPECT_EQ(GetGfxDevice()->GetViewMatrix(), Headset::MakeView(float(eye)));
        EXPECT_EQ(GetGfxDevice()->GetViewport(), RectInt(eye * 32, 0, 32, 64));
        camera.StopMultiEye();
        camera.EndStereoEye(eye, eye == kStereoEyeRight);
    }
    EXPECT_EQ(camera.m_NormalizedViewPortRect, Rectf(0, 0, 1, 1));
    EXPECT_EQ(camera.GetWorldToCameraMatrix(), camera.ComputeImplicitWorldToCameraMatrix());
}

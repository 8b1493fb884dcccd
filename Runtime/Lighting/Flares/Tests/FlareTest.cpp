/*
 * Renders flares into a window of 160 by 120 pixels and judges them by single pixels, often by the
 * red channel, which the background leaves at zero. The fixture provides a camera at the origin
 * with a FlareLayer; each rendering test adds a lamp or a light and gives it a flare built in
 * memory. RenderNextFrame lets one second pass, so that a fade speed is also the change of
 * visibility per frame. One test checks instead how flares are read and written.
 */
#include "Runtime/Lighting/Flares/Flare.h"

#include "GameData/Lighting.h"
#include "GameData/SceneComponents.h"
#include "GameData/Texture.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Flares/FlareLayer.h"
#include "Runtime/Lighting/Flares/LensFlare.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>

namespace
{
struct FlareTest : testing::Test, RenderingSystem
{
    FlareTest() : RenderingSystem(160, 120)
    {
        GetGraphicsSettings().SetCustomShader(kLensFlare, &AddEngineShader("Flare"));
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor({0, 0, 0.2F, 1});
        Add<FlareLayer>(camera.GetGameObject());
    }

    /// Four images: a disc, a ring, a square and an arrow.
    static Texture2D& MakeImages()
    {
        constexpr int kSize = 64, kHalf = kSize / 2;
        std::string pixels;
        for (int y = 0; y < kSize; ++y)
            for (int x = 0; x < kSize; ++x)
            {
                // Maps a pixel's centre to -1..1 within its own quarter: of 32 columns, the first
                // gives 0.5 / 32 * 2 - 1 = -0.97 and the last 0.97.
                const float u = (float(x % kHalf) + 0.5F) / kHalf * 2 - 1,
                            v = (float(y % kHalf) + 0.5F) / kHalf * 2 - 1;
                const float distance = std::hypot(u, v);
                const bool isLeft = x < kHalf, isUpper = y >= kHalf;
                // The last case is the arrow. Its half width shrinks from 0.72 at v = -0.9 to
                // nothing at v = 0.9, so that its direction can be seen when it is rotated.
                const bool isInside = isUpper  ? isLeft ? distance < 0.9F : distance < 0.9F && distance > 0.6F
                                      : isLeft ? std::abs(u) < 0.7F && std::abs(v) < 0.7F
                                               : std::abs(v) < 0.9F && std::abs(u) < 0.4F * (0.9F - v);
                pixels += std::string(4, isInside ? char(255) : char(0));
            }
        return MakeTexture({.name = "images", .width = kSize, .height = kSize, .pixels = pixels});
    }

    // With `fades`, the elements grow darker as the light weakens; without it they zoom, so that
    // their size follows instead. The positions run from the light at 0, past the middle of the
    // view at 1, to the other side.
    static Flare& MakeFlare(bool fades = true)
    {
        GameData::StoredObject stored = GameData::Flare(4);
        constexpr float kPositions[] = {0, 0.6F, 1.2F, 1.8F};
        for (size_t i = 0; i < 4; ++i)
        {
            GameData::Field& element = stored["m_Elements"][i];
            element["m_ImageIndex"] = uint32_t(i);
            element["m_Position"] = kPositions[i];
            element["m_Size"] = 10.0F;
            element["m_Rotate"] = i == 3;
            element["m_Fade"] = fades;
            element["m_Zoom"] = !fades;
        }
        Flare& flare = *MakeObject<Flare>();
        stored["m_FlareTexture"]["m_FileID"] = MakeImages().GetInstanceID();
        ReadStored(flare, stored);
        return flare;
    }

    /// A second passes.
    void RenderNextFrame()
    {
        // The step of one second stays set, so that updates which a test makes without rendering
        // take a second, too.
        GetTimeManager().SetCaptureDeltaTime(1);
        GetTimeManager().Update(0);
        RenderFrame();
    }

    // Initialized after the RenderingSystem base and before the constructor's body, which already
    // uses the camera.
    Camera& camera = Add<Camera>(MakeGameObject("eye", Vector3f::kZero));
};
} // namespace

TEST_F(FlareTest, AreStored)
{
    GameData::StoredObject stored = GameData::Flare(2);
    Flare& flare = *MakeObject<Flare>();
    EXPECT_EQ(DescribeLayout(flare), DescribeLayout(stored));
    // With equal values, two fields that are read in the wrong order could still give the same
    // bytes.
    FillWithDistinctValues(stored);
    ReadStored(flare, stored);
    EXPECT_EQ(WriteStored(flare), StoredBytes(stored));
}

TEST_F(FlareTest, ShinesThroughTheMiddleOfTheView)
{
    // With a vertical view angle of 60 degrees, the lamp appears near pixel (41, 86): 2 / 8 /
    // tan(30°) * 60 = 26 above the middle, and 39 to its left. The tests with this lamp therefore
    // look at (40, 85).
    auto& source = Add<LensFlare>(MakeGameObject("lamp", {-3, 2, 8}));
    source.SetFlare(&MakeFlare());
    source.SetColor({1, 0.7F, 0.3F, 1});
    source.SetFadeSpeed(0.5F);
    RenderNextFrame(); // fades in
    const int half = window.GetPixel(40, 85)[0];
    RenderNextFrame();
    EXPECT_GT(window.GetPixel(40, 85)[0], half);
    EXPECT_TRUE(window.Shows("Flare"));
}

/// Not even those that only shrink come back.
TEST_F(FlareTest, HaveNoBrightnessBelowZero)
{
    auto& source = Add<LensFlare>(MakeGameObject("lamp", {-3, 2, 8}));
    source.SetFlare(&MakeFlare(false));
    // So fast that visibility settles within one frame, which leaves brightness as the only
    // difference between the looks.
    source.SetFadeSpeed(10);
    const auto look = [&](float brightness)
    {
        source.SetBrightness(brightness);
        RenderNextFrame();
        RenderNextFrame();
        return window.GetPixel(40, 85);
    };
    // Zero brightness gives the bare background. That brightness 1 differs from it proves that the
    // pixel lies on the flare, without which the last check would mean nothing.
    const auto gone = look(0);
    EXPECT_NE(look(1), gone);
    EXPECT_EQ(look(-1), gone);
}

TEST_F(FlareTest, FadesAsFastWhereOnlySomeFramesAreRendered)
{
    auto& source = Add<LensFlare>(MakeGameObject("lamp", {-3, 2, 8}));
    source.SetFlare(&MakeFlare());
    source.SetFadeSpeed(0.25F);
    RenderNextFrame();
    EXPECT_LT(window.GetPixel(40, 85)[0], 200);
    for (int i = 0; i < 2; ++i)
        GetTimeManager().Update(0);
    // Three seconds have passed since the last picture, which adds 3 * 0.25 to the visibility.
    // Counting only one step per picture would leave the flare at half.
    RenderNextFrame();
    EXPECT_EQ(window.GetPixel(40, 85)[0], 255);
}

TEST_F(FlareTest, FadesBehindCollidersHalfAsFast)
{
    struct Wall : FakePhysicsQueries
    {
        bool Raycast(uint32_t, const Ray& ray, uint32_t layers, QueryTriggerInteraction, RaycastHit&,
                     float distance) override
        {
            // The component's default ignored layers are 6, and the ray must test all the others.
            EXPECT_EQ(layers, ~6U);
            EXPECT_EQ(ray.direction, Vector3f::kZAxis);
            EXPECT_FLOAT_EQ(distance, 8);
            return isThere;
        }
        // The collider belongs to the lamp itself, and the flare is expected to fade all the same.
        GameObject* GetColliderGameObject(int32_t) override { return lamp; }

        GameObject* lamp;
        bool isThere = false;
    } wall;
    PlayerSceneManager::MoveRootToScene(camera.GetTransform(), *GetSceneManager().CreateScene(0));
    wall.lamp = &MakeGameObject("lamp", {0, 0, 8});
    auto& source = Add<LensFlare>(*wall.lamp);
    source.SetFlare(&MakeFlare());
    // At the centre the ring is hollow, so three images cover the pixel. Even their sum, 0.6,
    // stays below the limit at which half and whole would look alike.
    source.SetColor({0.2F, 0.2F, 0.2F, 1}); // its pictures lie upon each other
    // Visibility is 1 after the first look. Hidden, it loses 0.5 per second, which gives 0.5 and
    // then 0.
    source.SetFadeSpeed(1);
    const auto look = [this]
    {
        RenderNextFrame();
        return window.GetPixel(80, 60)[0];
    };
    const int whole = look();
    wall.isThere = true;
    const int half = look();
    EXPECT_GT(half, 0);
    EXPECT_LT(half, whole);
    EXPECT_EQ(look(), 0);
}

TEST_F(FlareTest, LightsMayHaveOne)
{
    Light& sun = Add<Light>(MakeGameObject("sun", Vector3f::kZero));
    // The flare stands opposite to where the light looks: half a turn about y makes the light look
    // along -z, and puts the flare at +z.
    sun.GetTransform().SetRotation(EulerToQuaternion({0, 3.1415927F, 0})); // stands before the camera
    sun.SetType(kLightDirectional);
    sun.SetColor({1, 0, 0, 1});
    sun.SetFlare(&MakeFlare());
    const auto look = [this]
    {
        RenderNextFrame();
        return window.GetPixel(80, 60)[0];
    };
    EXPECT_EQ(look(), 255);

    Matrix4x4f projection;
    projection.SetPerspective(60, camera.m_Aspect, 1, 100);
    camera.SetProjectionMatrix(projection);
    // Setting the matrix that the camera has now pins the view, so that the move below changes the
    // transform alone.
    camera.SetWorldToCameraMatrix(Matrix4x4f(camera.GetWorldToCameraMatrix()));
    camera.GetTransform().SetPosition({5, 0, 0}); // the view stays where it is
    EXPECT_EQ(look(), 255);
    camera.ResetWorldToCameraMatrix();
    camera.ResetProjectionMatrix();

    sun.GetTransform().SetRotation(Quaternionf::kIdentity);
    EXPECT_EQ(look(), 0);
    // Turned back into view first, so that only switching the light off can explain the dark
    // pixel.
    sun.GetTransform().SetRotation(EulerToQuaternion({0, 3.1415927F, 0}));
    sun.SetEnabled(false);
    EXPECT_EQ(look(), 0);
}

TEST_F(FlareTest, FadeAsFastForTwoEyesAsForOne)
{
    struct Headset : FakeVRDevice
    {
        bool IsDeviceActive() override { return true; }
        bool RendersStereo() override { return true; }
        // Makes each eye a pass of its own, so that the flares are drawn twice within one frame.
        bool CanRenderBothEyesInOnePass() override { return false; }
        Matrix4x4f GetEyeViewMatrix(const Camera& camera, StereoEye) override
        {
            return camera.ComputeImplicitWorldToCameraMatrix();
        }
        Matrix4x4f GetEyeProjectionMatrix(const Camera& camera, StereoEye) override
        {
            // Both eyes get the same projection, with the window's aspect of 160 / 120, which
            // keeps the picture comparable to that of one eye.
            return camera.CalculateProjectionMatrix(0.3F, 1000, 60, 4.0F / 3);
        }
        void GetStereoCullingMatrices(Camera& camera, Matrix4x4f& view, Matrix4x4f& projection, float&) override
        {
            view = camera.ComputeImplicitWorldToCameraMatrix();
            projection = GetEyeProjectionMatrix(camera, kStereoEyeRight);
        }
    };
    auto& source = Add<LensFlare>(MakeGameObject("lamp", {0, 0, 8}));
    source.SetFlare(&MakeFlare());
    source.SetColor({0.2F, 0.2F, 0.2F, 1});
    // One step gives a visibility of 0.1. Fading once per eye would give 0.2, and a clearly
    // brighter pixel.
    source.SetFadeSpeed(0.1F);
    auto& layer = *camera.GetGameObject().GetComponent<FlareLayer>();
    const auto look = [&]
    {
        // Adding the layer anew restarts the fade, so that both looks begin from the same state.
        layer.SetEnabled(false);
        layer.SetEnabled(true);
        RenderNextFrame();
        return int(window.GetPixel(80, 60)[0]);
    };
    const int light = look();
    const Headset headset;
    EXPECT_GT(light, 0);
    EXPECT_NEAR(look(), light, 2);
}

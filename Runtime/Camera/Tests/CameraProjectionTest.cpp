/*
 * Checks that a camera's matrices, its conversions between world and screen, its culling planes
 * and its viewport all tell the same story. A table of camera setups feeds the tests that have to
 * hold for unusual projections too: they add a fresh camera for each entry, apply the setup and
 * compare results at random points. The other tests use the fixture's camera, which starts at the
 * origin of an 800 by 600 screen and looks along positive z. The last few cover the drawing
 * helpers that cameras share with others.
 */
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/Math/QuaternionMath.h"

#include <functional>
#include <random>

namespace
{
struct CameraProjectionTest : testing::Test, CameraSystem
{
    float Random(float low, float high) { return std::uniform_real_distribution(low, high)(m_Random); }
    Vector3f RandomPoint(float range)
    {
        return Vector3f(Random(-range, range), Random(-range, range), Random(-range, range));
    }

    // The base classes are constructed first, so the device, the screen and the settings are there
    // when the camera is made.
    Camera& camera = Add();

private:
    // The seed is fixed, so a failing point turns up again in the next run.
    std::mt19937 m_Random{7};
};

void ExpectNear(const Vector3f& a, const Vector3f& b, float tolerance)
{
    EXPECT_LE(Magnitude(a - b), tolerance)
        << a.x << " " << a.y << " " << a.z << ", not " << b.x << " " << b.y << " " << b.z;
}

/// Cameras of all kinds.
const std::vector<std::pair<const char*, std::function<void(Camera&)>>> kCameras = {
    {"perspective", [](Camera& camera) {}},
    {"orthographic", [](Camera& camera) { camera.SetOrthographic(true); }},
    {"physical",
     [](Camera& camera)
     {
         camera.SetLensShift(Vector2f(0.2F, -0.1F));
         camera.SetUsePhysicalProperties(true);
     }},
    {"part of the screen", [](Camera& camera) { camera.SetNormalizedViewportRect(Rectf(0.5F, 0.25F, 0.25F, 0.5F)); }},
    {"matrices of its own",
     [](Camera& camera)
     {
         Matrix4x4f matrix;
         // The frustum reaches 0.1 to the left and 0.3 to the right, so the middle of the picture
         // is not the direction of view.
         matrix.SetFrustum(-0.1F, 0.3F, -0.2F, 0.2F, 0.3F, 1000);
         camera.SetProjectionMatrix(matrix);
         matrix.SetTranslate(Vector3f(1, 2, 3));
         camera.SetWorldToCameraMatrix(matrix);
     }},
    {"near and far planes of its own",
     [](Camera& camera)
     {
         Matrix4x4f matrix;
         // The matrix disagrees with the camera's own planes. With a far clip of 20 it ends at 24,
         // which shows whether culling goes by the matrix.
         matrix.SetPerspective(60, camera.m_Aspect, 0.1F, camera.m_FarClip + 4);
         camera.SetProjectionMatrix(matrix);
     }},
    {"on its way from perspective to orthographic",
     [](Camera& camera)
     {
         Matrix4x4f matrix = camera.GetProjectionMatrix(), orthographic;
         orthographic.SetOrtho(-8, 8, -6, 6, camera.m_NearClip, camera.m_FarClip);
         // Averaging gives a w of half the depth plus one half. That is neither constant, as in an
         // orthographic view, nor proportional to depth, as in a perspective one.
         for (int i = 0; i < 16; ++i)
             matrix.m_Data[i] = (matrix.m_Data[i] + orthographic.m_Data[i]) / 2;
         camera.SetProjectionMatrix(matrix);
     }},
    {"slanted, so that one sees two sides of a house",
     [](Camera& camera)
     {
         Matrix4x4f matrix;
         matrix.SetOrtho(-8, 8, -6, 6, camera.m_NearClip, camera.m_FarClip);
         // Height in the picture now depends on depth: at 10 units from the camera, where z is -10
         // in its space, everything is shifted by -1, half the picture's height.
         matrix.Get(1, 2) = 0.1F;
         camera.SetOrthographic(true);
         camera.SetProjectionMatrix(matrix);
     }},
};
} // namespace

TEST_F(CameraProjectionTest, MatricesFollowUntilTheyAreSet)
{
    EXPECT_FLOAT_EQ(camera.m_Aspect, 800 / 600.0F);
    camera.SetAspect(1);
    Matrix4x4f view, projection;
    // The view matrix flips z: the camera looks along positive z in the world and along negative z
    // in its own space.
    view.SetScale(Vector3f(1, 1, -1));
    EXPECT_EQ(camera.GetWorldToCameraMatrix(), view);
    projection.SetPerspective(60, 1, 0.3F, 1000);
    EXPECT_EQ(camera.GetProjectionMatrix(), projection);
    // The scale is 1 / tan(30°), half of the 60 degrees of the field of view, at an aspect of 1.
    EXPECT_FLOAT_EQ(camera.GetProjectionMatrix().Get(0, 0), 1.7320508F);
    EXPECT_EQ(camera.GetProjectionMatrix().Get(3, 2), -1);

    camera.SetWorldToCameraMatrix(view);
    camera.GetTransform().SetPosition(Vector3f(5, 0, 0));
    camera.GetTransform().SetLocalScale(Vector3f(3, 3, 3)); // does not matter
    EXPECT_EQ(camera.GetWorldToCameraMatrix(), view);
    camera.ResetWorldToCameraMatrix();
    // After the reset the view follows the transform again. A camera at x = 5 moves the world by
    // -5.
    EXPECT_EQ(camera.GetWorldToCameraMatrix().GetPosition(), Vector3f(-5, 0, 0));

    projection.SetPerspective(60, 1, 0.5F, 200);
    camera.SetProjectionMatrix(projection);
    camera.SetFov(20);
    // A matrix that was set wins over the field of view. The 20 degrees show only after the reset
    // below.
    EXPECT_EQ(camera.GetProjectionMatrix(), projection);
    // The planes are read back out of the matrix, 0.5 and 200, not taken from the camera's 0.3 and
    // 1000.
    EXPECT_NEAR(camera.GetProjectionNear(), 0.5F, 0.001F);
    EXPECT_NEAR(camera.GetProjectionFar(), 200, 0.1F);
    projection.Get(2, 0) = 0.5F; // oblique
    camera.SetProjectionMatrix(projection);
    // A slanted near plane has no single distance, so the camera's own near plane is the answer.
    EXPECT_EQ(camera.GetProjectionNear(), 0.3F);
    camera.ResetProjectionMatrix();
    projection.SetPerspective(20, 1, 0.3F, 1000);
    EXPECT_EQ(camera.GetProjectionMatrix(), projection);

    camera.SetOrthographic(true);
    camera.SetAspect(2);
    // The orthographic size of 5 is half the height, and an aspect of 2 makes half the width 10.
    projection.SetOrtho(-10, 10, -5, 5, 0.3F, 1000);
    EXPECT_EQ(camera.GetProjectionMatrix(), projection);
    camera.ResetAspect();
    EXPECT_FLOAT_EQ(camera.m_Aspect, 800 / 600.0F);
}

TEST_F(CameraProjectionTest, TheNearPlaneCanBeAnyPlane)
{
    const Vector3f normal = Normalize(Vector3f(0.3F, 0.2F, -1)); // away from the camera
    // The plane is given in the camera's space, where it holds the points whose product with the
    // normal is 4. Straight ahead that is z = 4 / -0.941, or about -4.25.
    const Matrix4x4f oblique = camera.CalculateObliqueMatrix(Vector4f(normal.x, normal.y, normal.z, -4));
    for (int i = 0; i < 20; ++i)
    {
        const Vector2f place(Random(-2, 2), Random(-2, 2));
        // Solves the plane's equation for z, so the point lies on it for any x and y.
        const Vector3f onPlane(place.x, place.y, (4 - normal.x * place.x - normal.y * place.y) / normal.z);
        Vector3f clip, straight;
        oblique.PerspectiveMultiplyPoint3(onPlane, clip);
        camera.GetProjectionMatrix().PerspectiveMultiplyPoint3(onPlane, straight);
        // On the new near plane clip z must be -1, while x and y stay as in the ordinary
        // projection: the picture itself does not change.
        ExpectNear(clip, Vector3f(straight.x, straight.y, -1), 1e-4F);
    }
}

TEST_F(CameraProjectionTest, WhatItShowsItAlsoFinds)
{
    for (const auto& [name, setup] : kCameras)
    {
        SCOPED_TRACE(name);
        Camera& each = Add();
        each.GetTransform().SetPosition(Vector3f(10, -3, 4));
        each.GetTransform().SetRotation(EulerToQuaternion(Vector3f(0.3F, 1, 0.2F)));
        setup(each);
        for (int i = 0; i < 20; ++i)
        {
            const Rectf rect = each.GetPixelRect();
            // The third coordinate is the distance from the camera in world units, not a depth
            // between 0 and 1.
            const Vector3f screen(Random(rect.x, rect.GetRight()), Random(rect.y, rect.GetBottom()), Random(1, 50));
            const Vector3f world = each.ScreenToWorldPoint(screen, kStereoEyeMono);
            ExpectNear(each.WorldToScreenPoint(world, kStereoEyeMono), screen, 0.02F);
            const Vector3f viewport = each.WorldToViewportPoint(world, kStereoEyeMono);
            ExpectNear(each.ViewportToWorldPoint(viewport, kStereoEyeMono), world, 0.01F);

            const Ray ray = each.ScreenPointToRay(Vector2f(screen.x, screen.y), kStereoEyeMono);
            // Measured from the ray's own origin, as the rays of an orthographic camera do not all
            // start at one point.
            const Vector3f toPoint = world - ray.origin;
            ExpectNear(Normalize(toPoint), ray.direction, 0.001F);
        }
    }
    // A conversion that fails writes to the log, so an empty log shows that none gave up.
    EXPECT_EQ(log.GetText(), "");

    bool isInFront = true;
    // At the camera's own position a perspective view would divide by zero. The result is zero and
    // the flag says that the point is not in front.
    EXPECT_EQ(camera.WorldToScreenPoint(camera.GetPosition(), kStereoEyeMono, &isInFront), Vector3f::kZero);
    EXPECT_FALSE(isInFront);
    EXPECT_LT(camera.WorldToScreenPoint(Vector3f(0, 0, -5), kStereoEyeMono).z, 0);
    camera.GetTransform().SetPosition(Vector3f(1, 1, 1));
    // A depth of 0 leads to the camera's position, whatever the pixel.
    EXPECT_EQ(camera.ScreenToWorldPoint(Vector3f(9, 9, 0), kStereoEyeMono), Vector3f(1, 1, 1));

    Matrix4x4f nowhere;
    // This projection has no inverse, so no direction can be found. The ray then starts at the
    // camera, and the failure is logged.
    nowhere.SetScale(Vector3f::kZero);
    camera.SetProjectionMatrix(nowhere);
    EXPECT_EQ(camera.ScreenPointToRay(Vector2f(1, 2), kStereoEyeMono).origin, Vector3f(1, 1, 1));
    EXPECT_EQ(log.TakeText(), "Screen position out of view frustum (screen pos 1.000000, 2.000000) (Camera rect 0 0 "
                              "800 600)\n");
}

/// Clicks missed what was shown 1 km from the origin, and planets.
TEST_F(CameraProjectionTest, RaysAreExactAtAnyDistance)
{
    const Vector2f screen(123, 456);
    camera.GetTransform().SetRotation(EulerToQuaternion(Vector3f(0.3F, 1, 0.2F)));
    // Measured at the origin with ordinary planes. Only the rotation matters for the direction, so
    // it must be the same in all cases below.
    const Vector3f direction = camera.ScreenPointToRay(screen, kStereoEyeMono).direction;
    // Near 10000 neighbouring floats are about 0.001 apart, as much as the whole distance to the
    // near plane. A direction taken from the difference of two world positions would be lost in
    // rounding there.
    for (const auto& [place, nearPlane] : {std::pair(10000.0F, 0.001F), {0.0F, 1e7F}, {1e7F, 1e6F}})
    {
        camera.GetTransform().SetPosition({place, -place, 0});
        camera.SetNear(nearPlane);
        camera.SetFar(nearPlane * 1e5F);
        ExpectNear(camera.ScreenPointToRay(screen, kStereoEyeMono).direction, direction, 1e-5F);
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(CameraProjectionTest, KnowsHowMuchItSees)
{
    camera.SetAspect(2);
    // The height is 2 * 10 * tan(30°) = 11.547, and the aspect of 2 doubles it for the width.
    EXPECT_NEAR(camera.GetFrustumPlaneSizeAt(10).x, 23.094F, 0.001F);
    EXPECT_NEAR(camera.GetFrustumPlaneSizeAt(10).y, 11.547F, 0.001F);
    // Setting the same matrix by hand makes the camera measure the matrix instead of its field of
    // view. The answer must not change.
    camera.SetProjectionMatrix(Matrix4x4f(camera.GetProjectionMatrix()));
    EXPECT_NEAR(camera.GetFrustumPlaneSizeAt(10).x, 23.094F, 0.001F);
    EXPECT_NEAR(camera.GetFarPlaneWorldWidth(), 2309.4F, 2);

    camera.ResetProjectionMatrix();
    camera.SetFov(90);
    camera.SetAspect(1);
    Vector3f corners[4];
    camera.CalculateFrustumCorners(Rectf(0, 0, 1, 1), 10, kStereoEyeMono, corners);
    // The corners go round the rectangle: bottom left, top left, top right, bottom right.
    constexpr int kSigns[4][2] = {{-1, -1}, {-1, 1}, {1, 1}, {1, -1}};
    // At 90 degrees half the height equals the distance, since tan(45°) is 1. The corners are in
    // the camera's space, hence the negative z.
    for (int i = 0; i < 4; ++i)
        ExpectNear(corners[i], Vector3f(kSigns[i][0] * 10.0F, kSigns[i][1] * 10.0F, -10), 0.01F);

    camera.SetOrthographic(true);
    camera.SetOrthographicSize(3);
    // An orthographic view is equally large at any distance, so only z may differ between the two
    // rounds.
    for (const float distance : {1.0F, 200.0F})
    {
        camera.CalculateFrustumCorners(Rectf(0, 0, 1, 1), distance, kStereoEyeMono, corners);
        for (int i = 0; i < 4; ++i)
            ExpectNear(corners[i], Vector3f(kSigns[i][0] * 3.0F, kSigns[i][1] * 3.0F, -distance), 0.001F);
    }
    const Matrix4x4f orthographic = camera.GetProjectionMatrix();
    camera.SetOrthographic(false);
    camera.SetProjectionMatrix(orthographic);
    // The camera counts as perspective here, yet its matrix is orthographic. The matrix decides:
    // twice the size of 3, also at distance 10.
    EXPECT_NEAR(camera.GetFrustumPlaneSizeAt(10).y, 6, 0.001F);
}

TEST_F(CameraProjectionTest, DrawsIntoItsPartOfTheTarget)
{
    struct
    {
        Rectf part, pixels;
    } cases[] = {
        {Rectf(0, 0, 1, 1), Rectf(0, 0, 800, 600)},
        {Rectf(0.5F, 0, 0.75F, 1), Rectf(400, 0, 400, 600)},
        {Rectf(-0.25F, 0.5F, 0.5F, 0.25F), Rectf(0, 300, 200, 150)},
        {Rectf(1.5F, 0, 0.5F, 1), Rectf(1200, 0, 0, 600)},
    };
    for (const auto& [part, pixels] : cases)
    {
        camera.SetNormalizedViewportRect(part);
        EXPECT_EQ(camera.GetPixelRect(), pixels);
        EXPECT_FLOAT_EQ(camera.m_Aspect, pixels.width / pixels.height);
    }
    camera.SetPixelRect(Rectf(200, 300, 400, 150));
    // The way back from pixels to fractions: 200 / 800 is 0.25 and 300 / 600 is 0.5.
    EXPECT_EQ(camera.m_NormalizedViewPortRect, Rectf(0.25F, 0.5F, 0.5F, 0.25F));

    RenderTexture& texture = AddTexture(100, 50);
    camera.SetTargetTexture(&texture);
    // The fractions now apply to the texture and are not rounded: a quarter of 50 is 12.5 pixels.
    EXPECT_EQ(camera.GetPixelRect(), Rectf(25, 25, 50, 12.5F));
    EXPECT_FLOAT_EQ(camera.m_Aspect, 4);
    // The texture is released before its size changes. The camera follows without being told: half
    // of 25 is 12.5, as wide as it is high.
    texture.Release();
    texture.SetWidth(25);
    EXPECT_FLOAT_EQ(camera.m_Aspect, 1);
}

TEST_F(CameraProjectionTest, CullsWhatItDoesNotSee)
{
    for (const auto& [name, setup] : kCameras)
    {
        SCOPED_TRACE(name);
        Camera& each = Add();
        // This comes before the setup, because some setups build their matrices from the far
        // plane.
        each.SetFar(20);
        each.GetTransform().SetPosition(Vector3f(3, 1, 2));
        setup(each);
        SceneCullingParameters parameters;
        each.CalculateCullingParameters(parameters);
        ASSERT_EQ(parameters.cullingPlaneCount, 6);
        int seenCount = 0;
        for (int i = 0; i < 1000; ++i)
        {
            const Vector3f point = RandomPoint(25);
            // Ends up as the smallest distance to any of the six planes, capped at 1. It is
            // positive only if the point is inside all of them.
            float inside = 1;
            for (int plane = 0; plane < 6; ++plane)
                inside = std::min(inside, parameters.cullingPlanes[plane].GetDistance(point));
            // So close to a plane, rounding decides on which side a point falls, and the two
            // methods may differ.
            if (std::abs(inside) < 0.01F)
                continue;
            const Vector4f clip = parameters.cullingMatrix.MultiplyVector4({point.x, point.y, point.z, 1});
            // The usual test in clip space. Points behind a perspective camera have a negative w
            // and fail it by themselves.
            const bool isSeen = std::abs(clip.x) <= clip.w && std::abs(clip.y) <= clip.w && std::abs(clip.z) <= clip.w;
            ASSERT_EQ(inside > 0, isSeen) << point.x << " " << point.y << " " << point.z;
            seenCount += isSeen;
        }
        // Without a single visible point the comparison above would have proved little.
        EXPECT_GT(seenCount, 0);
    }

    const float distance = 30;
    camera.SetLayerCullDistances(&distance, 1);
    SceneCullingParameters parameters;
    camera.CalculateCullingParameters(parameters);
    EXPECT_EQ(parameters.layerCullMode, kLayerCullPlanar);
    EXPECT_EQ(parameters.layerCullDistances[0], 30);
    // Layers without a distance of their own are culled at the far plane. In spherical mode,
    // further down, they get 0 instead.
    EXPECT_EQ(parameters.layerCullDistances[1], 1000);
    EXPECT_EQ(parameters.lodParameters.cameraPixelHeight, 600);
    camera.m_LayerCullSpherical = true;
    camera.CalculateCullingParameters(parameters);
    EXPECT_EQ(parameters.layerCullMode, kLayerCullSpherical);
    EXPECT_EQ(parameters.layerCullDistances[1], 0);
}

TEST_F(CameraProjectionTest, ViewsOfScriptsHaveDistancesOfTheirOwn)
{
    const float distance = 30;
    camera.SetLayerCullDistances(&distance, 1);
    Matrix4x4f view = camera.GetWorldToCameraMatrix(), perspective, orthographic;
    view.SetPosition(Vector3f(0, 0, 100)); // the camera looks from z = 100, its object stays where it is
    // The far plane of 200 differs from the camera's 1000, so the sums below show which one was
    // used.
    perspective.SetPerspective(10, camera.m_Aspect, 0.3F, 200);
    orthographic.SetOrtho(-8, 8, -6, 6, 0.3F, 200);
    camera.SetWorldToCameraMatrix(view);
    for (const Matrix4x4f& projection : {perspective, orthographic})
    {
        camera.SetProjectionMatrix(projection);
        SceneCullingParameters parameters;
        camera.CalculateCullingParameters(parameters);
        // Distances count from the camera's object, 100 units behind the view. So 100 is added to
        // the layer's 30, and to the matrix's far plane of 200 for other layers.
        EXPECT_NEAR(parameters.layerCullDistances[0], 130, 0.1F);
        EXPECT_NEAR(parameters.layerCullDistances[1], 300, 0.1F);
        ExpectNear(parameters.lodParameters.cameraPosition, Vector3f(0, 0, 100), 0.001F);
    }
}

TEST_F(CameraProjectionTest, DoesNotRenderWhatMakesNoSense)
{
    // Each entry spoils one thing. A viewport that starts at 1, or starts at -1 and is 1 high,
    // touches the target only at its edge.
    const std::function<void(CameraState&)> kBroken[] = {
        [](CameraState& state) { state.m_NormalizedViewPortRect.width = 0; },
        [](CameraState& state) { state.m_NormalizedViewPortRect.x = 1; },
        [](CameraState& state) { state.m_NormalizedViewPortRect.y = -1; },
        [](CameraState& state) { state.m_FarClip = state.m_NearClip; },
        [](CameraState& state) { state.m_NearClip = 0; },
        [](CameraState& state) { state.m_FieldOfView = 0; },
        [](CameraState& state)
        {
            state.m_Orthographic = true;
            state.m_OrthographicSize = 0;
        },
    };
    const CameraState sound = camera;
    for (const auto& breakState : kBroken)
    {
        // Copies back only the state, so that every case starts from a sound camera and fails for
        // its own reason alone.
        static_cast<CameraState&>(camera) = sound;
        EXPECT_TRUE(camera.IsValidToRender());
        breakState(camera);
        // The difference of the two addresses is the index of the case, shown on failure.
        EXPECT_FALSE(camera.IsValidToRender()) << &breakState - kBroken;
    }
}

// --- What cameras and others draw with ---

TEST(SharedDrawing, RoundsToWholePixels)
{
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    // Edges are rounded, not sizes: -0.6 becomes -1 and the right edge, 9.6, becomes 10, so the
    // width is 11 although 10.2 alone would round to 10.
    EXPECT_EQ(RectfToRectInt(Rectf(-0.6F, 0.4F, 10.2F, 5.5F)), RectInt(-1, 0, 11, 6));
    // These values fit no integer. No particular rectangle is expected, only one without a
    // negative size.
    const RectInt broken = RectfToRectInt(Rectf(kNaN, -1e30F, 1e30F, kNaN));
    EXPECT_GE(broken.width, 0);
    EXPECT_GE(broken.height, 0);
}

TEST(SharedDrawing, EndlessViewsHaveAFarPlaneThatHidesNothing)
{
    Matrix4x4f projection;
    projection.SetPerspective(60, 1, 0.3F, 1000);
    // With these two values the far plane is infinitely far: as it moves away, they approach -1
    // and minus twice the near distance, -0.6.
    projection.Get(2, 2) = -1;
    projection.Get(2, 3) = -0.6F;
    Plane planes[6];
    ExtractProjectionPlanesRobust(projection, planes);
    // The far plane's normal comes out as zero and cannot be normalized, so a fixed axis takes its
    // place.
    EXPECT_EQ(planes[5].normal, Vector3f::kYAxis);
    EXPECT_GT(planes[4].GetDistance(Vector3f(0, 0, -5)), 0);
}

TEST_F(CameraProjectionTest, ScopesPutTheDeviceBack)
{
    Matrix4x4f world;
    world.SetTranslate(Vector3f(1, 2, 3));
    device.SetWorldMatrix(world);
    device.SetProjectionMatrix(camera.GetProjectionMatrix());
    {
        const SavedDeviceMatrices saved(device);
        LoadFullScreenOrthoMatrix(device);
        // Makes sure that the matrix really changed, or the checks after the scope would show
        // nothing.
        EXPECT_NE(device.GetProjectionMatrix(), camera.GetProjectionMatrix());
        device.SetWorldMatrix(Matrix4x4f::identity);
    }
    EXPECT_EQ(device.GetWorldMatrix(), world);
    EXPECT_EQ(device.GetProjectionMatrix(), camera.GetProjectionMatrix());
}

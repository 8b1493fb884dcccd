/*
 * Renders small scenes with shadows and judges them by stored pictures, by the sum of the light in
 * the image or by the area that a cascade covers. Most tests measure the same view twice, with one
 * thing changed that must or mustn't matter, and allow a small share of the light as tolerance.
 * The fixture provides the camera, quality settings and helpers for cascades and lines. Fake
 * headsets and a fake terrain take the place of engine modules for as long as they live, so their
 * scope decides which frames they affect.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Camera/RenderNodes/SceneNode.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Shadows/ShadowCascades.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CubeScene.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/SceneObjects.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace
{
struct ShadowsTest : testing::Test, CubeScene
{
    ShadowsTest()
    {
        GetQualitySettings().SetShadows(2);
        GetQualitySettings().SetShadowDistance(20);
    }

    /// For a sun that shines straight ahead.
    ShadowSplit FitStableCascade(ShadowProjection& part, float shadowDistance = 20)
    {
        SceneCullingParameters parameters;
        m_Camera.CalculateCullingParameters(parameters);
        ShadowCullData view;
        SetupShadowCullData(m_Camera, parameters, true, shadowDistance, view);
        ShadowSplit split;
        // The identity stands for a sun along the z axis, and the only cascade has a map of 256 x
        // 256 to itself. Nothing is rendered: tests look at the split's sphere and the part's
        // matrices.
        FitCascade(view, Matrix4x4f::identity, MinMaxAABB(), CascadeLayout(view, 1, 256, 256), 0,
                   {.isStable = true, .nearPlaneOffset = 0}, split, part);
        return split;
    }

    /// Only its shadow is seen.
    LineRenderer& AddUnseenLine()
    {
        auto& line = AddObject<LineRenderer>(Vector3f::kZero, Vector3f::kZero);
        line.SetMaterialCount(1);
        line.SetMaterial(Material::CreateMaterial(*m_Shader, 0)->GetInstanceID(), 0);
        line.SetShadowCastingMode(kShadowCastingShadowsOnly);
        line.SetPositionCount(2);
        // A band 1.2 long and 0.6 wide, level at a height of 0.5. As it is flat, its shadow
        // depends on which way it is turned.
        const Vector3f ends[] = {{-0.6F, 0.5F, 0}, {0.6F, 0.5F, 0}};
        line.SetPositions(ends);
        line.ChangeParameters().widthMultiplier = 0.6F;
        return line;
    }

    void ExpectShadowsOfEachLight()
    {
        // Shows one light at a time: each is disabled after its picture, so that the next one
        // shines alone. The range and the angle are set for all types, though a sun has use for
        // neither.
        const auto show = [&](LightType type, const Vector3f& position, const char* picture)
        {
            Light& light = AddLight(type, position, {1, 1, 1, 1});
            light.SetRange(8);
            light.SetSpotAngle(90);
            light.SetShadows(kShadowHard);
            RenderFrame();
            EXPECT_TRUE(window.Shows(picture));
            light.SetEnabled(false);
        };
        // Two tests compare with these three pictures, one with ordinary casters and one with
        // terrains. Whoever changes a position here or in one of the scenes has to change the
        // other scene and the pictures as well.
        show(kLightDirectional, Vector3f::kZero, "ShadowsOfSun");
        show(kLightPoint, {-0.3F, 2, -1.5F}, "ShadowsOfLamp");
        show(kLightSpot, {-1.5F, 3, -2.5F}, "ShadowsOfSpotlight");
    }
};

/// Its right eye sees what the camera does, after the left one has seen it from the side.
struct Headset : FakeVRDevice
{
    bool IsDeviceActive() override { return true; }
    bool RendersStereo() override { return true; }
    bool CanRenderBothEyesInOnePass() override { return false; }
    Matrix4x4f GetEyeViewMatrix(const Camera& camera, StereoEye eye) override
    {
        // The shift is applied after the camera's matrix, hence in the space of the view: the left
        // eye has all things 1 farther to the right. For the right eye it is the identity, so the
        // frame that remains in the window equals that of the plain camera.
        Matrix4x4f aside;
        aside.SetTranslate({eye == kStereoEyeLeft ? 1.0F : 0.0F, 0, 0});
        return aside * camera.ComputeImplicitWorldToCameraMatrix();
    }
    Matrix4x4f GetEyeProjectionMatrix(const Camera& camera, StereoEye) override
    {
        return camera.CalculateProjectionMatrix(0.3F, 1000, 40, 4.0F / 3);
    }
    void GetStereoCullingMatrices(Camera& camera, Matrix4x4f& view, Matrix4x4f& projection, float&) override
    {
        // Culling goes by the right eye, the one whose picture the tests compare.
        view = camera.ComputeImplicitWorldToCameraMatrix();
        projection = GetEyeProjectionMatrix(camera, kStereoEyeRight);
    }
};

TEST_F(ShadowsTest, ThingsThrowShadows)
{
    GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
    AddGround();
    AddCube({-1, 0, 0}, {1, 0.5F, 0.4F, 1});
    AddCube({0.6F, 0.5F, 0.5F}, {0.5F, 0.8F, 0.5F, 1}); // floats
    ExpectShadowsOfEachLight();

    // All at once
    const auto add = [&](LightType type, const Vector3f& position, const ColorRGBAf& color)
    {
        Light& light = AddLight(type, position, color);
        light.SetRange(8);
        light.SetShadows(kShadowHard);
    };
    // Room for the three lights added below; a smaller limit could leave some of them without
    // shadows of their own.
    GetQualitySettings().SetPixelLightCount(4);
    add(kLightDirectional, Vector3f::kZero, {0.4F, 0.4F, 0.4F, 1});
    add(kLightPoint, {-0.3F, 2, -1.5F}, {1, 0.3F, 0.3F, 1});
    add(kLightPoint, {2, 1.5F, -1}, {0.3F, 0.3F, 1, 1});
    const auto countCasters = [this]
    {
        // The counter adds up over frames, so it has to start at 0 for the numbers of two frames
        // to be comparable.
        g_GfxDeviceStats.m_Counters.shadowCasters = 0;
        RenderFrame();
        return g_GfxDeviceStats.m_Counters.shadowCasters;
    };
    const int64_t casterCount = countCasters();
    EXPECT_TRUE(window.Shows("ShadowsOfAll"));
    {
        // Lives in this block alone, so the deferred frames below are drawn without a headset
        // again.
        const Headset headset;
        // The counter grows with each caster drawn into each part, so maps drawn anew for the
        // second eye would double it.
        EXPECT_EQ(countCasters(), casterCount) << "once for both eyes";
        EXPECT_TRUE(window.Shows("ShadowsOfAll"));
    }

    // Another way to the same picture
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    m_Camera.SetRenderingPath(kRenderPathDeferred);
    for (const bool hasHDR : {false, true})
    {
        SCOPED_TRACE(hasHDR);
        m_Camera.SetHDR(hasHDR);
        RenderFrame();
        EXPECT_TRUE(window.Shows("ShadowsOfAll"));
    }
}

TEST_F(ShadowsTest, SmallThingsThrowShadowsAsWell)
{
    AddGround();
    // Stands on the ground: its center at -0.44 less half of 0.12 is -0.5.
    AddCube({0, -0.44F, 0}, {1, 1, 1, 1}, -1, 0.12F);
    m_Camera.SetFov(20);
    Light& lamp = AddLight(kLightPoint, {-1.5F, 1, -1}, {1, 1, 1, 1});
    lamp.SetRange(8);
    lamp.SetSpotAngle(90);
    // Fixes the size of texels. A view of 90 degrees over 512 texels has 0.0039 per unit of
    // distance; at the cube, some 2.3 from the lamp, that is about 0.009, so the cube is roughly
    // 13 texels wide.
    lamp.Modify(Light::kNotify, [](SharedLightData& data) { data.m_Shadows.m_CustomResolution = 512; });
    for (const LightType type : {kLightPoint, kLightSpot})
    {
        lamp.SetType(type);
        lamp.SetShadows(kShadowNone);
        RenderFrame();
        const Picture without = window.GetPicture();
        lamp.SetShadows(kShadowHard);
        RenderFrame();
        // A bias that is too great for so small a thing would swallow its shadow, and the two
        // pictures would hardly differ.
        EXPECT_GT(window.GetPicture().CountDifferences(without), 20U) << type;
    }
}

TEST_F(ShadowsTest, SoftShadowsHaveWiderEdges)
{
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    AddGround();
    AddCube({0, 0.5F, 0}, {0, 0, 0, 1});
    Light& light = AddLight(kLightDirectional, {-0.8F, 2, -0.8F}, {1, 1, 1, 1});
    light.SetSpotAngle(90);
    // A coarse map of fixed size, so that the width of the edges doesn't depend on a resolution
    // chosen elsewhere.
    light.Modify(Light::kNotify, [](SharedLightData& data) { data.m_Shadows.m_CustomResolution = 256; });
    const auto getGround = [&](LightShadowType shadows)
    {
        light.SetShadows(shadows);
        RenderFrame();
        // The first 60 of the window's 120 rows, and of each pixel the first channel.
        std::vector<int> ground(160 * 60);
        for (int i = 0; i < 160 * 60; ++i)
            ground[i] = window.GetPixel(i % 160, i / 160)[0];
        return ground;
    };
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
        for (const LightType type : {kLightDirectional, kLightSpot, kLightPoint})
        {
            SCOPED_TRACE(testing::Message() << "path " << path << ", light " << type);
            m_Camera.SetRenderingPath(path);
            light.SetType(type);
            const std::vector<int> lit = getGround(kShadowNone);
            const auto countHalfShadows = [&](LightShadowType shadows)
            {
                const std::vector<int> ground = getGround(shadows);
                int count = 0;
                // Counts what is neither lit nor dark: of a pixel with 120 in the light, values
                // from 21 to 99. Where the lit picture has 0, nothing can count, as no value is
                // both above and below 0.
                for (size_t i = 0; i < lit.size(); ++i)
                    count += ground[i] > lit[i] / 6 && ground[i] < lit[i] * 5 / 6;
                return count;
            };
            const int hard = countHalfShadows(kShadowHard);
            // Without half shadows at a hard edge, the next check would be content with a single
            // pixel.
            EXPECT_GT(hard, 0);
            // Soft edges need more than a quarter again as many such pixels: with 100 at hard
            // ones, at least 126.
            EXPECT_GT(countHalfShadows(kShadowSoft), hard * 5 / 4);
        }
}

/// Their sides mustn't shade the next box.
TEST_F(ShadowsTest, FloorsOfBoxesHaveNoMarksWhereTheSunGrazesThem)
{
    const Material& material = *Material::CreateMaterial(*m_Shader, 0);
    // Boxes of size 1 whose centers are 1 apart, 10 by 14 of them: their tops form one plane at
    // height 0, while their sides touch inside of it.
    for (int x = -5; x < 5; ++x)
        for (int z = -4; z < 10; ++z)
            AddMeshObject(m_Cube, material, {float(x), -0.5F, float(z)}, {1, 1, 1});
    m_Camera.GetTransform().SetRotation(EulerToQuaternion({0.7F, 0, 0}));
    Light& sun = AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1});
    // In radians, so the sun stands some 6 or 17 degrees above the horizon. At such angles a small
    // error of depth makes a long mark.
    for (const float height : {0.1F, 0.3F})
        for (const LightShadowType type : {kShadowHard, kShadowSoft})
        {
            sun.GetTransform().SetRotation(EulerToQuaternion({height, 0.5F, 0}));
            sun.SetShadows(kShadowNone);
            // Measured anew for each height, since the angle of the sun alone changes how bright
            // the tops are.
            const int light = SumLight();
            sun.SetShadows(type);
            EXPECT_NEAR(SumLight(), light, light / 200) << height << ", " << type; // the image's border may have some
        }
}

/// As those of suns do: none comes or goes at once when somebody walks by.
TEST_F(ShadowsTest, ShadowsOfLampsFadeWithTheDistance)
{
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    AddGround();
    AddCube({0, 0.5F, 0}, {0, 0, 0, 1});
    Light& lamp = AddLight(kLightSpot, {-0.8F, 2, -0.8F}, {1, 1, 1, 1});
    lamp.SetSpotAngle(90);
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
        for (const LightType type : {kLightSpot, kLightPoint})
        {
            SCOPED_TRACE(testing::Message() << "path " << path << ", light " << type);
            m_Camera.SetRenderingPath(path);
            lamp.SetType(type);
            lamp.SetShadows(kShadowNone);
            const int without = SumLight();
            lamp.SetShadows(kShadowHard);
            // Far beyond the scene, so this is the whole shadow, the measure for the steps below.
            GetQualitySettings().SetShadowDistance(40);
            const int shadow = without - SumLight();
            EXPECT_GT(shadow, without / 20);
            // Starting from 0 demands that at a distance of 1 there is hardly any shadow yet.
            int last = 0;
            for (float distance = 1; distance < 10; distance += 0.25F)
            {
                GetQualitySettings().SetShadowDistance(distance);
                const int present = without - SumLight();
                // From step to step, at most a third of the whole shadow may come. One that
                // appeared at once would bring all of it in a single step of 0.25.
                EXPECT_NEAR(present, last, shadow / 3) << distance;
                last = present;
            }
            // The last step is at 9.75, where the shadow has to be complete except for a
            // twentieth.
            EXPECT_NEAR(last, shadow, shadow / 20);
        }
}

TEST_F(ShadowsTest, DistantShadowsAreAsSharpAsNearOnes)
{
    GetQualitySettings().SetShadowDistance(60);
    GetQualitySettings().SetShadowCascades(4);

    // A cube of 100 as the ground: its center at -50.5 puts its top at -0.5.
    AddCube({0, -50.5F, 20}, {1, 1, 1, 1}, -1, 100);
    // The farther a cube is, the farther it is to the left and the higher, so that they don't hide
    // one another: at z = 32 it is at x = -8.3 and y = 4.67.
    for (const float z : {-1.5F, 2.0F, 8.0F, 18.0F, 32.0F})
        AddCube({-0.3F - z / 4, 2 + z / 12, z}, {1, 0.5F, 0.4F, 1});
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    RenderFrame();
    EXPECT_TRUE(window.Shows("Cascades"));
}

TEST_F(ShadowsTest, ShadowsFallFarFromTheOrigin)
{
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    for (const int32_t projection : {0, 1})
    {
        GetQualitySettings().SetShadowProjection(projection);
        int light[2];
        for (const bool isFar : {false, true})
        {
            // The same scene once more, 500 to the side. Cascades placed with too little precision
            // there would change the sum.
            const float x = isFar ? 500 : 0;
            AddGround(x);
            AddCube({x, 1.5F, 0}, {1, 1, 1, 1});
            m_Camera.GetTransform().SetPosition({x, 1, -4});
            light[isFar] = SumLight();
        }
        EXPECT_NEAR(light[true], light[false], light[false] / 200) << projection;

        m_Camera.SetFar(1e9F); // it sees other planets, too
        // The camera is still at 500, so the sum to compare with is the one from there. The far
        // plane goes back to 1000 afterwards for the next round.
        EXPECT_NEAR(SumLight(), light[true], light[true] / 200) << projection;
        m_Camera.SetFar(1000);
    }
}

TEST_F(ShadowsTest, ImmenseThingsLeaveOthersTheirShadows)
{
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    AddGround();
    AddCube({0, 1.5F, 0}, {1, 1, 1, 1});
    // Sits in the middle of the cube and can't be seen itself, so that nothing but its bounds can
    // change the picture.
    MeshRenderer& speck = AddCube({0, 1.5F, 0}, 0.01F, *Material::CreateMaterial(*m_Shader, 0));
    for (const int32_t projection : {0, 1})
    {
        GetQualitySettings().SetShadowProjection(projection);
        // The round before has left the immense bounds, with which the sum to compare with would
        // be wrong.
        speck.ResetLocalBounds();
        const int light = SumLight();
        // Depths stretched over such bounds would leave no precision for the cube and the ground.
        speck.SetLocalBounds({Vector3f::kZero, Vector3f::kOne * 1e12F});
        EXPECT_NEAR(SumLight(), light, light / 100) << projection;
    }
}

TEST_F(ShadowsTest, PlanetsThrowShadowsOnEachOther)
{
    constexpr float kHuge = 1e6F;
    ShadowProjection part;
    const float radius = FitStableCascade(part).sphere.radius;
    m_Camera.SetNear(m_Camera.m_NearClip * kHuge);
    m_Camera.SetFar(m_Camera.m_FarClip * kHuge);
    // Near plane, far plane and shadow distance have all grown by the same factor, so the sphere
    // has to grow by it, too. Divided by the factor, its radius must be the old one up to 0.01.
    EXPECT_NEAR(FitStableCascade(part, 20 * kHuge).sphere.radius / kHuge, radius, 0.01F);
}

TEST_F(ShadowsTest, ViewsOfScriptsShowShadows)
{
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    AddGround();
    AddCube({0, 1.5F, 0}, {1, 1, 1, 1});
    m_Camera.m_LayerCullDistances[0] = 50;
    m_Camera.GetTransform().SetPosition({4, 5, -7});
    m_Camera.GetTransform().SetRotation(EulerToQuaternion({0.5236F, -0.4363F, 0}));
    Matrix4x4f endless = m_Camera.GetProjectionMatrix();
    // What the two elements come to when the far plane goes to infinity: -(f + n) / (f - n)
    // becomes -1, and -2fn / (f - n) becomes -2n.
    endless.Get(2, 2) = -1;
    endless.Get(2, 3) = -2 * m_Camera.m_NearClip;
    // The second plane points straight down in the world, as the camera is tilted by 30 degrees,
    // and lies 2.3 below it. From a height of 5 that removes what is above 2.7, and the cube ends
    // at 2. The picture thus stays the same, though the near plane is slanted.
    const struct
    {
        const char* name;
        Matrix4x4f projection;
    } kViews[] = {{"a mirror's", m_Camera.CalculateObliqueMatrix({0.1F, 0.2F, -0.97F, -0.5F})}, // cuts nothing off
                  {"into a house without its roof", m_Camera.CalculateObliqueMatrix({0, -0.866F, -0.5F, -2.3F})},
                  {"without a far plane", endless}};
    for (const int32_t cascades : {1, 4})
        for (const int32_t projection : {0, 1})
        {
            GetQualitySettings().SetShadowCascades(cascades);
            GetQualitySettings().SetShadowProjection(projection);
            // Taken with the camera's own matrices, which the end of the loop below restores
            // before the next settings are measured.
            const int light = SumLight();
            for (const auto& view : kViews)
            {
                // Sets the present matrix as a fixed one. Without this step the view would follow
                // the transform when that moves away below.
                m_Camera.SetWorldToCameraMatrix(m_Camera.GetWorldToCameraMatrix());
                m_Camera.SetProjectionMatrix(view.projection);
                Transform& transform = m_Camera.GetTransform();
                const Vector3f position = transform.GetPosition();
                // Shadows have to follow the matrices: a cascade placed around the transform would
                // be 5000 away from what is seen.
                transform.SetPosition({0, 0, 5000}); // the view stays where it is
                EXPECT_NEAR(SumLight(), light, light / 200) << view.name << " " << cascades << " " << projection;
                transform.SetPosition(position);
                m_Camera.ResetWorldToCameraMatrix();
                m_Camera.ResetProjectionMatrix();
            }
        }
}

TEST_F(ShadowsTest, PostersOfSeveralPicturesHaveShadowsUpToTheirSeams)
{
    constexpr int kTiles = 3;
    const Matrix4x4f projection = m_Camera.GetProjectionMatrix();
    const auto holds = [](const Sphere& sphere, const Vector3f& place)
    { return Magnitude(place - sphere.center) <= sphere.radius; };
    ShadowProjection part;
    const Sphere whole = FitStableCascade(part).sphere;
    for (const float column : {-1.0F, 0.0F, 1.0F})
        for (const float row : {-1.0F, 0.0F, 1.0F})
        {
            Matrix4x4f enlarge;
            enlarge.SetScale({kTiles, kTiles, 1});
            // Moves one of the nine tiles into the middle. For column 1, x becomes 3x + 2, so what
            // lies between -1 and -1/3 fills the whole width: the left third of the picture.
            enlarge.Get(0, 3) = (kTiles - 1) * column;
            enlarge.Get(1, 3) = (kTiles - 1) * row;
            m_Camera.SetProjectionMatrix(enlarge * projection);
            const Sphere tile = FitStableCascade(part).sphere;
            for (const float x : {0.0F, 1.0F})
                for (const float y : {0.0F, 1.0F})
                    for (const float distance : {2.0F, 10.0F, 15.0F, 17.0F})
                    {
                        const Vector3f place = m_Camera.ViewportToWorldPoint({x, y, distance}, kStereoEyeMono);
                        // Tests the corners of each tile at several distances. Places outside of
                        // the whole picture's sphere are excused, as they have no shadow there
                        // either; the others must be covered by the tile, or its shadow would stop
                        // at the seam.
                        EXPECT_TRUE(holds(tile, place) || !holds(whole, place))
                            << column << " " << row << ": " << x << " " << y << " " << distance;
                    }
        }
}

/// Lines, trails and particles turn to the light for them, not to the camera.
TEST_F(ShadowsTest, LinesThrowTheSameShadowWhereverTheyAreSeenFrom)
{
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    AddGround();
    LineRenderer& line = AddUnseenLine();

    Transform& eye = m_Camera.GetTransform();
    eye.SetPosition({0, 4, 0});
    std::vector<int> light;
    // The camera looks down from above and merely turns about its own axis, in radians. A line
    // that faced the camera would turn with it, and so would its shadow.
    for (const float turn : {0.0F, 1.0F, 2.5F, 4.0F})
    {
        eye.SetRotation(EulerToQuaternion({float(M_PI / 2), turn, 0})); // downwards
        light.push_back(SumLight());
    }
    line.SetEnabled(false);
    // Makes sure that there is a shadow to speak of, at least 3% of the light. Otherwise the
    // comparison below would hold for a line that throws none.
    EXPECT_LT(light[0], SumLight() * 0.97);
    for (const int each : light)
        EXPECT_NEAR(each, light[0], light[0] / 200);
}

TEST_F(ShadowsTest, ThingsInAndOutOfSightThrowShadowsTogether)
{
    GetQualitySettings().SetShadowDistance(12);
    GetQualitySettings().SetShadowCascades(4); // they are in different ones
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    const Material& paint = *Material::CreateMaterial(*m_Shader, 0);
    MeshRenderer &seen = AddCube({-1, 1, 4.5F}, 1, paint), &unseen = AddCube({-1.5F, 4, -2}, 0.5F, paint);
    AddGround();
    // Four sums: with both shadows, with each alone and with none. Just the casting is switched,
    // so the cubes themselves look the same in all of them.
    const int both = SumLight();
    seen.SetShadowCastingMode(kShadowCastingOff);
    const int ofUnseen = SumLight();
    unseen.SetShadowCastingMode(kShadowCastingOff);
    const int none = SumLight();
    seen.SetShadowCastingMode(kShadowCastingOn);
    const int ofSeen = SumLight();
    // Each shadow alone must take some light away, or the sum below could hold with one of them
    // missing.
    EXPECT_GT(none, ofUnseen * 1.002);
    EXPECT_GT(none, ofSeen * 1.002);
    // If none gives 1000 and each shadow takes 10, both must leave 980. That works as long as the
    // two shadows don't overlap; if one kind of caster pushed the other out of the map, 990 would
    // be left.
    EXPECT_NEAR(none - both, (none - ofUnseen) + (none - ofSeen), both / 1000);
}

/// The light of several lamps adds up, and so do their shadows.
TEST_F(ShadowsTest, LinesTurnToEachLamp)
{
    GetQualitySettings().SetPixelLightCount(2);
    AddGround();
    AddUnseenLine().ChangeParameters().widthMultiplier = 1.2F;
    const auto addLamp = [](const Vector3f& position, float turnDown) -> Light&
    {
        // Dim lamps, since light that is cut off at white would no longer add up.
        Light& lamp = AddLight(kLightSpot, position, {0.2F, 0.2F, 0.2F, 1});
        lamp.GetTransform().SetRotation(EulerToQuaternion({turnDown, 0, 0}));
        lamp.SetRange(8);
        lamp.SetSpotAngle(60);
        lamp.SetShadows(kShadowHard);
        return lamp;
    };
    Light &above = addLamp({0, 3, 0}, float(M_PI / 2)), &aside = addLamp({0, 1.7F, -2.6F}, 0.5F);
    const int both = SumLight();
    above.SetEnabled(false);
    const int fromAside = SumLight();
    above.SetEnabled(true);
    aside.SetEnabled(false);
    // A line turned to the same lamp in both maps would throw another shadow in the frame with
    // both than in the frames with one lamp each, and the sums would differ.
    EXPECT_NEAR(both, fromAside + SumLight(), both / 300);
}

/// Large screenshots and smooth edges are put together of such pictures.
TEST_F(ShadowsTest, ShadowsStayWhenAPictureMovesByPartsOfAPixel)
{
    for (const bool isOrthographic : {false, true})
    {
        m_Camera.SetOrthographic(isOrthographic);
        ShadowProjection still, moved;
        FitStableCascade(still);
        Matrix4x4f projection = m_Camera.GetProjectionMatrix();
        // The image is 2 wide in clip space and has 160 pixels, so 0.4 * 2 / 160 = 0.005 is 0.4 of
        // a pixel. A perspective projection divides by the depth, hence its shift belongs in
        // column 2; an orthographic one has it in column 3.
        projection.Get(0, isOrthographic ? 3 : 2) += 0.4F * 2 / 160;
        projection.Get(1, isOrthographic ? 3 : 2) -= 0.4F * 2 / 120;
        m_Camera.SetProjectionMatrix(projection);
        FitStableCascade(moved);
        // Exactly equal, not nearly: the slightest move of the cascade would place the texels anew
        // and make edges flicker between such pictures.
        EXPECT_TRUE(moved.projection * moved.view == still.projection * still.view) << isOrthographic;
        m_Camera.ResetProjectionMatrix();
    }
}

/// Draws everything twice in one pass, in both halves of the window.
struct SideBySideHeadset : Headset
{
    bool CanRenderBothEyesInOnePass() override { return true; }
    StereoRenderingPath GetStereoRenderingPath() override { return kStereoSinglePass; }
    bool GetEyeViewport(StereoEye eye, SinglePassStereo mode, Rectf& part) override
    {
        // Halves the width and moves each eye into its half: from the whole window, number 0 gets
        // x from 0 to 0.5 and number 1 the rest.
        part = Rectf((part.x + float(eye)) / 2, part.y, part.width / 2, part.height);
        return mode == kSinglePassStereoSideBySide;
    }
};

TEST_F(ShadowsTest, BothEyesSeeShadowsInOnePass)
{
    GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
    AddGround();
    AddCube({0, 0.5F, 0}, {1, 1, 1, 1});
    Light& light = AddLight(kLightPoint, {-0.3F, 3, -1.5F}, {1, 1, 1, 1});
    light.SetRange(8);
    light.SetIntensity(3);
    light.SetShadows(kShadowHard);
    const SideBySideHeadset headset;
    // Both eyes are drawn together, but the map of the lamp has no halves: Render pauses the mode
    // while it draws the faces.
    RenderFrame();
    EXPECT_TRUE(window.Shows("ShadowsInOnePass"));
}

/// Its patches look like the renderers.
struct FakeTerrain final : TerrainModuleInterface
{
    // Registers itself for as long as it lives, so that later tests find no terrain module.
    FakeTerrain() { SetTerrainModuleInterface(this); }
    ~FakeTerrain() { SetTerrainModuleInterface(nullptr); }

    TerrainCulling* CreateCulling(const SceneCullingParameters&) override
    {
        // Merely a handle that isn't null, as AddTerrains skips lights without one. None of the
        // methods here reads through it, and there is nothing to free in DestroyCulling.
        return reinterpret_cast<TerrainCulling*>(this);
    }
    void DestroyCulling(TerrainCulling*) override {}
    SceneNodeList GetTerrainNodes(TerrainCulling&) override { return {}; }
    void AddNodeLists(TerrainCulling&, dynamic_array<SceneNodeList>&) override {}
    void Cull(TerrainCulling&, const ShadowCullData*, IndexList&, dynamic_array<CustomCullingOutput*>&) override {}
    // Called for each part of the map and adds all patches each time, whatever the planes are. A
    // cube's six faces hence get six nodes of every patch, each with the bit of its own face.
    void AddShadowCasters(TerrainCulling&, const IndexSlice&, std::span<const Plane>, RenderNodeQueue& nodes) override
    {
        RenderNodeMemory memory(nodes);
        for (Renderer* patch : patches)
            nodes.AddRenderer(*patch, memory, LightProbeContext());
    }

    // Belong to the scene, not to the terrain, and have to live as long as frames are rendered
    // with it.
    std::vector<Renderer*> patches;
};

TEST_F(ShadowsTest, TerrainsThrowShadows)
{
    GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
    AddGround();
    FakeTerrain terrain;
    for (const auto& [position, color] : {std::pair(Vector3f(-1, 0, 0), ColorRGBAf(1, 0.5F, 0.4F, 1)),
                                          std::pair(Vector3f(0.6F, 0.5F, 0.5F), ColorRGBAf(0.5F, 0.8F, 0.5F, 1))})
    {
        Material& material = *Material::CreateMaterial(*m_Shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        terrain.patches.push_back(&AddCube(position, 1, material));
        // Keeps the cubes out of the ordinary casters, so that a shadow can come from the
        // terrain's nodes alone. Positions and colors are those of ThingsThrowShadows, whose
        // pictures are used again.
        terrain.patches.back()->SetShadowCastingMode(kShadowCastingOff);
    }
    ExpectShadowsOfEachLight();
}

TEST_F(ShadowsTest, MaterialsSwitchTheirShadowsOff)
{
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    AddGround();
    Material& material = *Material::CreateMaterial(*m_Shader, 0);
    MeshRenderer& cube = AddCube({0, 1.5F, 0}, 1, material);
    const int withShadow = SumLight();
    cube.SetShadowCastingMode(kShadowCastingOff);
    const int withoutShadow = SumLight();
    EXPECT_GT(withoutShadow, withShadow);
    // Casts again, so that the material alone has to stop the shadow. The sum must then be exactly
    // the one without casting, as nothing may be left in the map.
    cube.SetShadowCastingMode(kShadowCastingOn);
    material.SetShaderPassEnabled(kShaderTagShadowCaster, false);
    EXPECT_EQ(SumLight(), withoutShadow);
}

TEST_F(ShadowsTest, UnlitThingsReceiveNoShadows)
{
    GetQualitySettings().SetShadowDistance(40);
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    // Casts a shadow but takes none, which leaves the ground as the one thing that could receive
    // it.
    AddCube({0, 1, 1}, 1, *Material::CreateMaterial(*m_Shader, 0)).SetReceivesShadows(false);
    Material& unlit = *Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
    // Puts the ground among the opaque things, where receivers of shadows are looked for.
    unlit.SetCustomRenderQueue(2000);
    MeshRenderer& ground = AddCube({0, -10.5F, 0}, 20, unlit);
    const int64_t draws = CountDraws();
    ground.SetReceivesShadows(false);
    // Unlit things have no use for shadows, so the switch mustn't change the work. Were the ground
    // taken for a receiver, the first count would include draws that the second one lacks.
    EXPECT_EQ(CountDraws(), draws);
}
} // namespace

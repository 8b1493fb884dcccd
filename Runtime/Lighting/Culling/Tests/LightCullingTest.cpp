/*
 * Puts lights and test renderers in front of a camera, runs a cull and checks which lights, shadow
 * casters and reflection probes come out, and in what order. The tests for splits, cube faces and
 * clip space bounds call their functions directly instead. A fixture makes the settings and the
 * camera anew for each scene test. Jobs may still run when `Cull` returns, so results are read
 * after a sync or through the shared scene. The tests with random places check that nothing needed
 * is missing; extra finds are allowed, and separate checks catch answers that are too generous.
 */
#include "Runtime/Lighting/Culling/LightCulling.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Graphics/Renderers/Tests/TestRenderer.h"
#include "Runtime/Lighting/Culling/ShadowCasterCulling.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Lighting/Culling/ShadowSplits.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Math/ClipSpaceBounds.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <map>
#include <random>
#include <set>

REGISTER_NATIVE_CLASS(TestRenderer, "Test", {.initialize = &TestRenderer::InitializeClass})

namespace
{
/// A camera at the origin, which looks along z and sees a right angle of the world, 100 units deep.
struct LightCullingTest : testing::Test, RendererSystem
{
    LightCullingTest()
    {
        SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>());
        SetManagerPtrInContext(kRenderSettings, MakeObject<RenderSettings>());
        GameObject& object = *CreateActiveGameObjectWithComponents("camera", {"Transform", "Camera"});
        camera = object.GetComponent<Camera>();
        // With a right angle and an aspect of 1, the view reaches as far to each side as it is
        // deep: at depth d, x and y go from -d to d. The tests pick places in sight by this, so
        // another angle or aspect would put some of them outside.
        camera->SetFov(90);
        camera->SetAspect(1);
        camera->SetFar(100);
    }
    ~LightCullingTest() override
    {
        DestroyAllObjects();
        SetManagerPtrInContext(kGraphicsSettings, nullptr);
    }

    static Light& AddLight(const char* name, LightType type, const Vector3f& position = Vector3f::kZero,
                           float range = 1)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents(name, {"Transform", "Light"});
        object.GetComponent<Transform>()->SetPosition(position);
        Light& light = *object.GetComponent<Light>();
        light.SetType(type);
        light.SetRange(range);
        return light;
    }

    // Fills in the parameters from the camera and starts the cull. What a test has set in
    // `cull.parameters` before, such as the maximum of lights, has to outlast this, so those
    // fields must not be reset here. The renderers are updated before the node lists are taken, as
    // objects were added and moved just before. Callers have to sync before they read the results.
    void Cull(CullResults& cull)
    {
        camera->CalculateCullingParameters(cull.parameters);
        cull.parameters.needsLighting = true;
        cull.parameters.renderingPath = kRenderPathForward;
        GetRendererUpdateManager().UpdateAll(scene);
        cull.parameters.sceneNodeLists = {scene.GetStaticNodes(), scene.GetDynamicNodes()};
        cull.AllocateVisibleLists();
        cull.shadowCullData = NewWithLabel<ShadowCullData>(kMemTempJobAlloc);
        SetupShadowCullData(*camera, cull.parameters, false, 50, *cull.shadowCullData);
        SceneCulling(cull);
    }

    /// What the lights are called, with how much is left of those that fade.
    static std::string Describe(const ActiveLights& active)
    {
        std::string names;
        for (const ActiveLight& light : active.lights)
        {
            names += static_cast<const Light*>(Object::FindLoaded(light.lightData->ownerID))->GetName();
            // A light out of view has a star and its fade in percent, so a fade of 0.5 reads
            // "*50". Rounding instead of cutting off keeps a fade just below 0.5 from reading 49.
            names += light.isVisible ? " " : "*" + std::to_string(int(std::lround(light.fade * 100))) + " ";
        }
        return names;
    }

    Camera* camera;
};
} // namespace

TEST_F(LightCullingTest, LightsComeByTheirKindAndFadeOutsideTheView)
{
    GetGraphicsSettings().m_RealtimeDirectRectangularAreaLights = true; // else they are only baked
    AddLight("ceiling", kLightRectangle, {0, 0, 10});
    // Its sphere begins at z 120, past the far plane at 100, so it is dropped rather than faded.
    AddLight("far", kLightPoint, {0, 0, 130}, 10);
    // The sphere ends at z -4.7, 5 units short of the near plane. It lights nothing in sight, but
    // is still listed with half its strength.
    AddLight("behind", kLightPoint, {0, 0, -14.7F}, 10); // a radius and a half behind the near plane
    AddLight("lamp", kLightPoint, {0, 0, 20}, 10);
    AddLight("torch", kLightSpot, {0, 1, 5});
    AddLight("off", kLightPoint, {0, 0, 20}).SetIntensity(0);
    AddLight("sun", kLightDirectional).SetIntensity(15);
    AddLight("moon", kLightDirectional).SetShadows(kShadowSoft);
    AddLight("star", kLightDirectional).SetIntensity(1);

    CullResults cull;
    Cull(cull);
    cull.SyncAllJobs();
    const ActiveLights& active = cull.activeLights;
    // Directional lights come first, then spot, point and area lights, and those that fade come
    // last. The moon goes before the much brighter sun because it has a shadow; sun and star
    // follow by intensity. "far" and "off" are missing.
    EXPECT_EQ(Describe(active), "moon sun star torch lamp ceiling behind*50 ");
    EXPECT_TRUE(active.hasMainLight && active.hasShadowedDirectionalLight);
    EXPECT_EQ(active.directionalLightCount, 3U);
    // Torch, lamp and ceiling. The light behind the camera is a point light too, but has a count
    // of its own, so adding it here would give 4.
    EXPECT_EQ(active.spotLightCount + active.pointLightCount + active.areaLightCount, 3U);
    EXPECT_EQ(active.fadingPointLightCount, 1U);
    EXPECT_EQ(cull.shadowedLights.size(), 1U);
    // 10 units around the lamp, from 10 units away on.
    const Rectf& rect = active.lights[4].screenRects[0];
    // The rect belongs to the box around the lamp, whose near face at z 10 goes from -10 to 10 and
    // so just fills the view. The sphere alone would cover less: its outline lies at 30 degrees,
    // where the view ends at 45.
    EXPECT_NEAR(rect.x, 0, 1e-5F);
    EXPECT_NEAR(rect.width, 1, 1e-5F);
}

TEST_F(LightCullingTest, LampsMayReachEverywhere)
{
    Light& lamp = AddLight("lamp", kLightPoint, {0, 2, 5});
    // Huge ranges strain the precision of floats. At 1e10 neighbouring floats are 1024 apart, so
    // the lamp's position is lost when the range is added to it. At 1e18 the square, 1e36, still
    // fits below the limit of about 3.4e38. The camera is inside the sphere each time, so the rect
    // has to be the whole screen.
    for (const float range : {1e3F, 1e6F, 1e8F, 1e10F, 1e18F})
    {
        lamp.SetRange(range);
        CullResults cull;
        Cull(cull);
        cull.SyncAllJobs();
        ASSERT_EQ(Describe(cull.activeLights), "lamp ") << range;
        const Rectf& rect = cull.activeLights.lights[0].screenRects[0];
        EXPECT_NEAR(rect.x, 0, 1e-3F) << range;
        EXPECT_NEAR(rect.height, 1, 1e-3F) << range;
    }
}

TEST_F(LightCullingTest, OnlySoManyLightsMayBeVisible)
{
    AddLight("sun", kLightDirectional);
    AddLight("b", kLightPoint, {0, 0, 20});
    AddLight("a", kLightSpot, {0, 0, 10});
    AddLight("c", kLightPoint, {0, 0, 30});
    // The limit cuts the sorted list at its end: with 3 the farther point light goes, with 1 only
    // the sun stays. A negative maximum means no limit, while 0 really means none, even for the
    // main light.
    const std::pair<int32_t, const char*> cases[] = {{-1, "sun a b c "}, {3, "sun a b "}, {1, "sun "}, {0, ""}};
    for (const auto& [maximum, expected] : cases)
    {
        CullResults cull;
        cull.parameters.maximumVisibleLights = maximum;
        Cull(cull);
        cull.SyncAllJobs();
        EXPECT_EQ(Describe(cull.activeLights), expected);
    }
}

TEST_F(LightCullingTest, WhatThrowsAShadowIntoTheViewIsFound)
{
    std::mt19937 random(2);
    const auto any = [&](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
    // It stands above the view, as 30 is more than its depth of 25, but its range of 200 takes in
    // each place chosen below; the farthest possible one is about 108 units away.
    const Vector3f lamp(20, 30, 25);
    Light& sun = AddLight("sun", kLightDirectional);
    sun.GetGameObject().GetComponent<Transform>()->SetRotation(EulerToQuaternion({0.7F, -2.5F, 0}));
    sun.SetShadows(kShadowHard);
    AddLight("lamp", kLightPoint, lamp, 200).SetShadows(kShadowHard);
    // A light shines along its z axis, so the way back to the sun is the negative axis.
    const Vector3f sunward = sun.GetGameObject().GetComponent<Transform>()->GetLocalToWorldMatrix().GetAxis(2) * -1;

    // Each stands between a light and a place in sight, and most of them out of sight.
    std::vector<TestRenderer*> ofSun, ofLamp;
    for (int i = 0; i < 100; ++i)
    {
        const float depth = any(1, 49);
        const Vector3f place(any(-depth, depth), any(-depth, depth), depth);
        ofSun.push_back(&Add("tower"));
        // A tower stands up to 500 units towards the sun, far outside the view, yet its shadow
        // falls on `place`. Culling casters by the view's own planes would lose it.
        ofSun.back()->GetGameObject().GetComponent<Transform>()->SetPosition(place + sunward * any(1, 500));
        ofLamp.push_back(&Add("fly"));
        // Anywhere on the line from the place to the lamp, a caster darkens the place.
        ofLamp.back()->GetGameObject().GetComponent<Transform>()->SetPosition(Lerp(place, lamp, any(0, 1)));
    }
    TestRenderer& behindThings = Add("behind");
    // Past the view as the sun shines, so its shadow falls away from everything in sight. It is at
    // most 144 units from the lamp, well within range; what has to rule it out there is the
    // direction of its shadow, not its distance.
    behindThings.GetGameObject().GetComponent<Transform>()->SetPosition(sunward * -100);
    TestRenderer& glass = Add("glass");
    glass.SetShadowCastingMode(kShadowCastingOff);
    // In full view, so only its casting mode can keep it off the lists.
    glass.GetGameObject().GetComponent<Transform>()->SetPosition(Vector3f(0, 0, 10));

    CullResults cull;
    cull.parameters.computesShadowCasterBounds = true;
    Cull(cull);
    cull.SyncAllJobs();
    ASSERT_EQ(cull.shadowedLights.size(), 2U);
    const auto findCasters = [&](size_t light)
    {
        std::set<const BaseRenderer*> casters;
        // The lists hold indices into the dynamic nodes, not renderers, so they mean something
        // only together with the node lists of the same cull.
        const IndexSlice& list = cull.shadowedLights[light].casterLists[kDynamicNodes];
        for (uint32_t i = 0; i < list.size; ++i)
            casters.insert(cull.parameters.sceneNodeLists[kDynamicNodes].nodes[list.indices[i]].renderer);
        return casters;
    };
    // Directional lights come before point lights, so the sun is number 0 and the lamp number 1.
    const std::set<const BaseRenderer*> sunCasters = findCasters(0), lampCasters = findCasters(1);
    for (TestRenderer* renderer : ofSun)
        EXPECT_TRUE(sunCasters.contains(renderer));
    for (TestRenderer* renderer : ofLamp)
        EXPECT_TRUE(lampCasters.contains(renderer));
    EXPECT_FALSE(sunCasters.contains(&behindThings) || lampCasters.contains(&behindThings));
    EXPECT_FALSE(sunCasters.contains(&glass) || lampCasters.contains(&glass));
    EXPECT_TRUE(cull.shadowedLights[1].casterBounds.Contains(ofLamp[7]->GetWorldAABB().GetCenter()));
}

TEST_F(LightCullingTest, ScriptsChangeRenderersOnlyWhenShadowsAreKnown)
{
    constexpr int kCount = 9000; // enough for several jobs
    AddLight("sun", kLightDirectional).SetShadows(kShadowHard);
    AddLight("lamp", kLightPoint, {0, 0, 20}, 50).SetShadows(kShadowHard);
    std::vector<TestRenderer*> renderers;
    for (int i = 0; i < kCount; ++i)
    {
        renderers.push_back(&Add(""));
        renderers.back()->GetGameObject().GetComponent<Transform>()->SetPosition(Vector3f(0, 0, 20));
    }
    // Runs in the midst of the cull, when the first renderer is found to be in view, and spoils
    // all the others as casters. Had either light not finished its list by then, some of the 9000
    // would be missing from it. The lambda holds `renderers` by reference, so the vector has to
    // outlive the cull.
    renderers[0]->onSeen = [&]
    {
        for (TestRenderer* renderer : renderers)
        {
            renderer->SetShadowCastingMode(kShadowCastingOff);
            renderer->GetGameObject().GetComponent<Transform>()->SetPosition(Vector3f(0, 0, -2000));
        }
    };
    CullResults cull;
    Cull(cull);
    cull.SyncAllJobs();
    for (const ShadowedLight& light : cull.shadowedLights)
        EXPECT_EQ(light.casterLists[kDynamicNodes].size, uint32_t(kCount));
}

TEST_F(LightCullingTest, EachObjectHasTheLightsThatReachIt)
{
    const char* const names[] = {"a", "b", "c"};
    for (int i = 0; i < 3; ++i)
        Add(names[i]).GetGameObject().GetComponent<Transform>()->SetPosition(Vector3f(float(i) * 10 - 10, 0, 30));
    TestRenderer& hidden = Add("d");
    hidden.GetGameObject().SetLayer(3);
    hidden.GetGameObject().GetComponent<Transform>()->SetPosition(Vector3f(0, 5, 30));

    AddLight("narrow", kLightPoint, {0, 0, 28}, 2).SetIntensity(2);
    // A NaN compares as false with everything, so a plain sort by importance could leave the
    // lights in any order. This one has to end up behind "narrow", which stands at the same place.
    AddLight("odd", kLightPoint, {0, 0, 28}, 2).SetColor({NAN, NAN, NAN, 1}); // leaves the others their order
    // The centres of a and c are 10 units away, just out of range; they have this light because
    // their boxes reach into it.
    AddLight("wide", kLightPoint, {0, 0, 30}, 9.5F);
    Light& spot = AddLight("spot", kLightSpot, {-30, 0, 30}, 24); // along x, as far as b
    // The cone goes from x -30 to -6: past a at -10, but short of b at 0. So only a has it.
    spot.SetSpotAngle(10);
    spot.GetGameObject().GetComponent<Transform>()->SetRotation(EulerToQuaternion({0, 1.5708F, 0}));
    AddLight("sun", kLightDirectional)
        .Modify(Light::kNotify, [](SharedLightData& data) { data.m_CullingMask.m_Bits = 1 << 3; });

    CullResults cull;
    Cull(cull);
    SharedRendererScene& scene = cull.GetOrCreateSharedRendererScene();
    // The lists are filled by a job, and this fence is the one to wait for before `Get`.
    SyncFence(scene.lightsOfNodes.fence);
    std::map<std::string, std::string> lights;
    for (uint32_t node = 0; node < scene.renderNodes.GetRendererNodeCount(); ++node)
    {
        const auto* renderer = static_cast<const Renderer*>(scene.renderNodes.GetNode(node).renderer);
        // Makes an entry even for an object without lights, so that a missing light shows up as an
        // empty string. Keyed by name, the result doesn't depend on the order of the nodes.
        std::string& list = lights[renderer->GetName()];
        for (const PerObjectLight& light : scene.lightsOfNodes.Get(node))
            list +=
                std::string(Object::FindLoaded(scene.activeLights.lights[light.light].lightData->ownerID)->GetName()) +
                " ";
    }
    const std::map<std::string, std::string> expected = {
        {"a", "spot wide "}, {"b", "wide narrow odd "}, {"c", "wide "}, {"d", "sun wide "}};
    EXPECT_EQ(lights, expected);
}

TEST_F(LightCullingTest, CastersKnowTheirSplits)
{
    constexpr float kEnds[] = {0.3F, 10, 25, 50};
    ShadowCullData view;
    SceneCullingParameters parameters;
    camera->CalculateCullingParameters(parameters);
    SetupShadowCullData(*camera, parameters, false, 50, view);
    ShadowSplit parts[3], spheres[3];
    for (int i = 0; i < 3; ++i)
    {
        const float near = kEnds[i], far = kEnds[i + 1], depth = (near + far) / 2;
        // The far corners of a part are at (far, far, far), so this is the distance to them from a
        // centre on the axis, halfway through the part. For the first part: depth 5.15, radius
        // about 14.95, and the sphere ends near z 20.1. The later ones would end beyond 50 and are
        // cut there.
        const float radius = Magnitude(Vector3f(far, far, far - depth));
        parts[i] = {true, near, far, {}};
        spheres[i] = {true, near, std::min(depth + radius, 50.0F), {Vector3f(0, 0, depth), radius}};
    }
    std::mt19937 random(6);
    const auto any = [&](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
    // Counts the casters that are left out of at least one part. Without it, a function that sets
    // every bit would pass.
    int spared = 0;
    for (int i = 0; i < 2000; ++i)
    {
        Matrix4x4f lightToWorld;
        lightToWorld.SetTR(Vector3f::kZero, EulerToQuaternion({any(-3, 3), any(-3, 3), 0}));
        const int split = i % 3;
        const float depth = any(kEnds[split], kEnds[split + 1]);
        const Vector3f place(any(-depth, depth), any(-depth, depth), depth);
        // Up to 60 units from the place, against the light's direction, so the shadow falls on the
        // place.
        const AABB caster(place - lightToWorld.GetAxis(2) * any(0, 60), Vector3f::kOne);
        // The place reads its shadow from the map of its split, or of the first sphere in which it is.
        uint8_t mask = 0;
        // The same view serves for all the directions, so each call has to replace the split
        // planes of the one before.
        ComputeCasterCascadeMasks(&mask, {&caster, 1}, parts, lightToWorld, false, view);
        ASSERT_TRUE(mask >> split & 1) << i;
        spared += mask != 7;
        int sphere = 0;
        // Ends at `split` at the latest, as the sphere around a part holds all of that part.
        while (Magnitude(place - spheres[sphere].sphere.center) > spheres[sphere].sphere.radius)
            ++sphere;
        ComputeCasterCascadeMasks(&mask, {&caster, 1}, spheres, lightToWorld, true, view);
        ASSERT_TRUE(mask >> sphere & 1) << i;
    }
    EXPECT_GT(spared, 300);
}

TEST_F(LightCullingTest, CastersKnowTheirCubeFaces)
{
    Matrix4x4f views[6], projections[6];
    for (int face = 0; face < 6; ++face)
    {
        Vector3f forward = Vector3f::kZero;
        // Faces come in pairs by axis, the positive side first: 0 is +x, 1 is -x, and so on to 5
        // for -z.
        forward[face / 2] = face % 2 ? -1 : 1;
        Quaternionf rotation;
        // The faces along y need another up vector, since y would be parallel to their own
        // direction and leave the rotation undefined.
        LookRotationToQuaternion(forward, face / 2 == 1 ? Vector3f::kZAxis : Vector3f::kYAxis, rotation);
        views[face].SetTRInverse(Vector3f(1, 2, 3), rotation);
        // The projection looks along -z, while the rotation turns +z forward, so z is flipped
        // after the move into the light's space.
        views[face] = Matrix4x4f(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1) * views[face];
        projections[face].SetPerspective(90, 1, 0.1F, 20);
    }
    // Seen from the lamp at (1, 2, 3), the first is 5 units to the right, the second around the
    // lamp itself, and the third at (0, -5, -5), on the edge between two faces, so it needs both.
    const AABB casters[] = {{{6, 2, 3}, Vector3f::kOne}, {{1, 2, 3}, Vector3f::kOne}, {{1, -3, -2}, Vector3f::kOne}};
    uint8_t masks[3];
    ComputeCasterFaceMasks(masks, casters, views, projections, nullptr);
    EXPECT_EQ(masks[0], 1);      // right
    EXPECT_EQ(masks[1], 63);     // all around
    EXPECT_EQ(masks[2], 8 | 32); // below and behind

    uint32_t indices[] = {10, 11, 12};
    dynamic_array<IndexList> lists;
    BuildFaceCasterLists(lists, masks, {indices, 3}, 6);
    // Face 3 looks down and has the second and third casters, so its list is 11, 12: the given
    // indices, not the places in `masks`. Face 2 looks up and has only the one around the lamp.
    ASSERT_EQ(lists[3].size, 2U);
    EXPECT_EQ(lists[3].indices[1], 12U);
    EXPECT_EQ(lists[2].size, 1U);
}

TEST_F(LightCullingTest, ReflectionProbesOfTheViewAreCopied)
{
    const auto addProbe = [](const Vector3f& position, const Vector3f& extent, float angle, uint64_t sceneMask)
    {
        ReflectionProbeRecord probe = {};
        probe.bounds = AABB(position, extent);
        probe.localToWorld.SetTR(position, EulerToQuaternion({0, 0, angle}));
        probe.sceneCullingMask = sceneMask;
        GetReflectionProbes().records.push_back(probe);
    };
    const uint64_t game = camera->GetSceneCullingMask();
    addProbe({0, 0, 20}, {1, 1, 1}, 0, game);
    addProbe({0, 0, 20}, {1, 1, 1}, 0, ~game);
    addProbe({0, 0, -20}, {1, 1, 1}, 0, game);
    // Unturned, the box lies at y 59 to 61, far above the view, which ends near 20 at this depth.
    // Turned by 1.5 radians about z, its long side hangs down almost to y 0.
    addProbe({0, 60, 20}, {60, 1, 1}, 1.5F, game); // would reach the view if it turned
    CullResults cull;
    cull.parameters.needsReflectionProbes = true;
    Cull(cull);
    SharedRendererScene& shared = cull.GetOrCreateSharedRendererScene();
    // Emptied before the results are read, so they must be copies and not point into this list. It
    // also leaves no probes behind for other tests.
    GetReflectionProbes().records.clear_dealloc();
    std::string seen;
    for (const VisibleReflectionProbe& probe : shared.reflectionProbes)
        seen += std::to_string(probe.probeIndex) + (probe.isVisible ? "+ " : "- ");
    // The numbers are places in the full list, so 1, which belongs to other scenes, leaves a gap.
    // The probe behind the camera is kept, but marked as not visible.
    EXPECT_EQ(seen, "0+ 2- 3+ ");
    EXPECT_EQ(cull.reflectionProbeIndexMap.size(), 3U);
}

TEST(ClipSpaceBoundsTest, HoldAllThatIsInView)
{
    std::mt19937 random(4);
    const auto any = [&](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
    Matrix4x4f projection;
    projection.SetPerspective(70, 1.3F, 0.5F, 50);
    int emptyCount = 0;
    for (int i = 0; i < 200; ++i)
    {
        const AABB box({any(-20, 20), any(-20, 20), any(-30, 10)}, {any(0.5F, 8), any(0.5F, 8), any(0.5F, 8)});
        Vector3f corners[8];
        box.GetVertices(corners);
        const MinMaxAABB bounds = CalculateClipSpaceBounds(corners, kBoxFaces, projection);
        MinMaxAABB seen;
        for (int k = 0; k < 2000; ++k)
        {
            const Vector3f point = box.m_Center + Scale(box.m_Extent, {any(-1, 1), any(-1, 1), any(-1, 1)});
            const Vector4f clip = projection.MultiplyVector4(Vector4f(point, 1));
            // Also turns away points behind the camera, whose w is negative, before the division
            // by w could mirror them into view.
            if (clip.w > std::max({std::abs(clip.x), std::abs(clip.y), std::abs(clip.z)}))
                seen.Encapsulate(clip.GetXYZ() / clip.w);
        }
        emptyCount += seen.IsEmpty();
        // No sample in view doesn't prove that the box is out of view, as a thin overlap may be
        // missed, so the bounds are not checked then.
        if (seen.IsEmpty())
            continue;
        ASSERT_TRUE(bounds.Contains(seen.m_Min) && bounds.Contains(seen.m_Max)) << i;
    }
    // Makes sure that the random boxes give enough of both cases, in view and out of it.
    EXPECT_TRUE(emptyCount > 20 && emptyCount < 180) << emptyCount;

    Vector3f corners[8];
    AABB(Vector3f(0, 0, 20), Vector3f::kOne).GetVertices(corners); // behind it
    EXPECT_TRUE(CalculateClipSpaceBounds(corners, kBoxFaces, projection).IsEmpty());
    // The view is wholly inside this box: it ends 50 units away, and the faces are at 99. As no
    // face cuts the view, clipping them leaves nothing, yet the answer has to be the full cube and
    // not empty.
    AABB(Vector3f::kZero, Vector3f(99, 99, 99)).GetVertices(corners);
    EXPECT_EQ(CalculateClipSpaceBounds(corners, kBoxFaces, projection), MinMaxAABB(-Vector3f::kOne, Vector3f::kOne));
}

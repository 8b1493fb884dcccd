/*
 * Checks the culling jobs against an independent answer and against callbacks that interfere. One
 * test hands made-up node arrays to ScheduleSceneObjectCulling and compares the visible lists with
 * those of a plain loop. The other two put TestRenderers into a scene and run SceneCulling over
 * it: in one, callbacks disable, add and move renderers halfway through, and in the other, a
 * function is registered that prepares a renderer type. Both take their view from SetView, a cube
 * about the origin, so an object's place on the x axis decides whether it is seen.
 */
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/SceneObjectCulling.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Graphics/Renderers/Tests/TestRenderer.h"

#include <algorithm>
#include <array>
#include <random>

REGISTER_NATIVE_CLASS(TestRenderer, "Test", {.initialize = &TestRenderer::InitializeClass})

namespace
{
/// A script that hears "OnWillRenderObject".
class Painter : public Component
{
    DECLARE_NATIVE_CLASS(Painter, Component, 5502)

public:
    using Component::Component;

    // The mask claims the message, and InitializeClass binds it to OnWillRender.
    uint32_t GetImplementedMessageMask() override { return 1U << kOnWillRenderObject.GetID(); }
    void OnWillRender()
    {
        // The mark goes into the trace before the callback runs, so what the callback causes comes
        // after it: "!b " and then "-c ".
        TestRenderer::s_Trace += "!" + std::string(GetName()) + " ";
        if (onWillRender)
            onWillRender();
    }
    static void InitializeClass()
    {
        GetMessageHandler().Register<Painter, &Painter::OnWillRender>(kOnWillRenderObject);
    }

    std::function<void()> onWillRender;
};
REGISTER_NATIVE_CLASS(Painter, "Test", {.initialize = &Painter::InitializeClass})

constexpr Plane kCubePlanes[] = {{Vector3f(1, 0, 0), 10},  {Vector3f(-1, 0, 0), 10}, {Vector3f(0, 1, 0), 10},
                                 {Vector3f(0, -1, 0), 10}, {Vector3f(0, 0, 1), 10},  {Vector3f(0, 0, -1), 10}};

struct SceneCullingTest : testing::Test, RendererSystem
{
    /// All that lies less than 10 units from the origin, along each axis.
    void SetView(CullResults& cull)
    {
        cull.parameters.Set({}, ~0U, ~0ULL, kCubePlanes, 6);
        // Brings the scene up to date with what AddAt has moved, before the cull takes its arrays.
        GetRendererUpdateManager().UpdateAll(scene);
        // The tests pick lists by constants such as kDynamicNodes, so the order here must match
        // them.
        cull.parameters.sceneNodeLists = {scene.GetStaticNodes(), scene.GetDynamicNodes(),
                                          scene.GetIntermediateRenderers().GetNodes()};
        cull.AllocateVisibleLists();
    }

    TestRenderer& AddAt(const char* name, float x)
    {
        TestRenderer& renderer = Add(name);
        renderer.GetGameObject().GetComponent<Transform>()->SetPosition(Vector3f(x, 0, 0));
        return renderer;
    }
};
} // namespace

TEST_F(SceneCullingTest, FindsWhatAPlainLoopFinds)
{
    // Renderers are only asked for their type.
    struct PlainRenderer final : BaseRenderer
    {
        using BaseRenderer::BaseRenderer;
        int32_t AddAsRenderNode(RenderNodeQueue&, const AddRenderNodeArgs&) override { return kNoNode; }
        uint32_t GetLayer() const override { return 0; }
        int32_t GetMaterialCount() const override { return 0; }
        int32_t GetMaterial(int32_t) const override { return 0; }
    } renderer(kRendererSprite);

    // The seed is fixed, so that a failing run, whose number the assertion prints, comes up again.
    std::mt19937 random(5);
    const auto any = [&](int below) { return int(random() % uint32_t(below)); };
    const auto place = [&] { return std::uniform_real_distribution<float>(-20, 20)(random); };
    for (int run = 0; run < 60; ++run)
    {
        CullResults cull;
        SceneCullingParameters& parameters = cull.parameters;
        // The mask 0x55 lets layers 0, 2, 4 and 6 through. The plane count goes from 0 to 6; with
        // 0, no box fails the plane test.
        parameters.Set({}, 0x55, ~0ULL, kCubePlanes, run % 7);
        parameters.layerCullMode = any(3);
        // Set even when the count leaves this plane out, since the planar layer distances are
        // measured along its normal.
        parameters.cullingPlanes[5] = kCubePlanes[5];
        for (float& distance : parameters.layerCullDistances)
            distance = float(any(4) * 6);
        LODDataArray& lod = cull.lodData.emplace_back();
        // Indexed by LOD group; 0 stands for no group. A node of group 3 with LOD mask 4 is
        // hidden, as 3 & 4 is 0, while masks 1 and 2 pass.
        lod.masks = {0xFF, 1, 2, 3};

        std::array<dynamic_array<SceneNode>, 3> nodes;
        std::array<dynamic_array<AABB>, 3> bounds;
        std::array<std::vector<uint32_t>, 3> expected;
        for (int list = 0; list < 3; ++list)
        {
            // The first list stays empty, to cover a list without nodes.
            const uint32_t count = list == 0 ? 0 : uint32_t(any(5000));
            for (uint32_t i = 0; i < count; ++i)
            {
                SceneNode& node = nodes[list].emplace_back(any(50) ? &renderer : nullptr, any(8));
                node.lodGroup = uint32_t(any(5)); // the last one is too new to be known
                node.lodMask = uint8_t(1 << any(3));
                node.isRemovalPending = any(20) == 0;
                node.isForceRenderingOff = any(20) == 0;
                const float x = place(), y = place();
                const AABB& box = bounds[list].emplace_back(Vector3f(x, y, place()), Vector3f(1, 2, 3));

                // A limit of 0 means no limit in spherical mode, but is a real one in planar mode.
                // There the lowest z of the box counts: with a limit of 6, a box that begins at z
                // 5 stays and one that begins at 7 goes.
                const float limit = parameters.layerCullDistances[node.layer];
                const bool isNear = parameters.layerCullMode == kLayerCullPlanar ? box.GetMin().z <= limit
                                    : parameters.layerCullMode == kLayerCullSpherical
                                        ? limit == 0 || Magnitude(box.m_Center) <= limit
                                        : true;
                const uint8_t visibleLevels = node.lodGroup < 4 ? lod.masks[node.lodGroup] : 0xFF;
                if (node.renderer && (0x55 >> node.layer & 1) && !node.isRemovalPending && !node.isForceRenderingOff &&
                    (node.lodGroup == 0 || (visibleLevels & node.lodMask)) && isNear &&
                    IntersectAABBPlaneBounds(box, kCubePlanes, parameters.cullingPlaneCount))
                    expected[list].push_back(i);
            }
            // The pointers are taken once the arrays are full, because growing could move them.
            parameters.sceneNodeLists.push_back({bounds[list].data(), nodes[list].data(), count});
        }
        cull.AllocateVisibleLists();
        ScheduleSceneObjectCulling(cull);
        SyncFence(cull.sceneObjectCullingFence);
        for (int list = 0; list < 3; ++list)
        {
            // Compares the order too: the indices must be ascending, however the work was split
            // among jobs.
            const IndexSlice& visible = cull.visibleLists.lists[list];
            ASSERT_EQ(std::vector<uint32_t>(visible.indices, visible.indices + visible.size), expected[list]) << run;
        }
    }
}

TEST_F(SceneCullingTest, RenderersChangeWhileTheyHearThatTheyAreSeen)
{
    // The view ends at 10, so a, b and c are seen and the one at 12 is not.
    TestRenderer& a = AddAt("a", 0);
    TestRenderer& b = AddAt("b", 3);
    TestRenderer& c = AddAt("c", 6);
    AddAt("far", 12);
    AddComponentsByNames(b.GetGameObject(), {"Painter"});

    // The scene's arrays would move and lose nodes under the cull, which has their indices.
    a.onSeen = [&]
    {
        a.onSeen = nullptr;
        a.SetEnabled(false);
        for (int i = 0; i < 100; ++i)
            Add("new");
    };
    b.GetGameObject().GetComponent<Painter>()->onWillRender = [&]
    {
        c.SetEnabled(false);
        b.GetGameObject().GetComponent<Transform>()->SetPosition(Vector3f(100, 0, 0));
    };
    {
        CullResults cull;
        SetView(cull);
        SceneCulling(cull);
        EXPECT_TRUE(cull.isCulled);
        // Disabling a leaves "-a" at once, yet b and c are still told that they are seen. Then b's
        // script runs and disables c.
        EXPECT_EQ(TakeTrace(), "+a -a +b +c !b -c ");
        const IndexSlice& visible = cull.visibleLists.lists[kDynamicNodes];
        const SceneNodeList& list = cull.parameters.sceneNodeLists[kDynamicNodes];
        // The list still has a, b and c, though two of them are disabled by now.
        ASSERT_EQ(visible.size, 3U);
        EXPECT_EQ(list.nodes[visible.indices[1]].renderer, &b);
        EXPECT_EQ(list.bounds[visible.indices[1]].m_Center.x, 100); // what is drawn is where the script has put it
    }
    // The first cull has gone, so its indices no longer matter. Of all the renderers, the next
    // cull finds just the 100 new ones: a and c are disabled, b is at 100 and "far" at 12.
    scene.ApplyPendingChanges();
    CullResults cull;
    SetView(cull);
    SceneCulling(cull);
    EXPECT_EQ(cull.visibleLists.lists[kDynamicNodes].size, 100U);
}

TEST_F(SceneCullingTest, WhoPreparesATypeGetsItsVisibleRenderers)
{
    // Static, so that the lambda can count without a capture and still convert to a plain function
    // pointer. It outlives the test, hence the reset.
    static uint32_t s_Count;
    s_Count = 0;
    constexpr auto prepare = [](BaseRenderer* const* renderers, size_t count, const CullingViewInfo& view)
    {
        s_Count += uint32_t(count);
        EXPECT_EQ(renderers[0]->GetRendererType(), TestRenderer::kType);
        EXPECT_NEAR(view.nearPlane, 0.5F, 1e-5F);
        EXPECT_NEAR(view.farPlane, 200, 0.1F);
    };
    const RendererTypeRecord record = GetRendererTypeRecord(TestRenderer::kType);
    RendererTypeRecord preparingRecord = record;
    preparingRecord.willRender = prepare;
    AddAt("a", 0);
    AddAt("far", 12);
    AddAt("b", 2);
    for (const bool isPrepared : {false, true})
    {
        // Must come before the cull, which gathers renderers for the types that are prepared. The
        // first pass, without the function, has to count 0; the second counts a and b.
        if (isPrepared)
            RegisterRendererType(TestRenderer::kType, preparingRecord);
        CullResults cull;
        SetView(cull);
        SceneCulling(cull);
        Matrix4x4f projection;
        projection.SetPerspective(60, 1, 0.5F, 200);
        InvokeRendererTypeWillRender(cull.visibleRenderersByType,
                                     CullingViewInfo::FromDeviceMatrices(Matrix4x4f::identity, projection));
        EXPECT_EQ(s_Count, isPrepared ? 2U : 0U);
    }
    // Puts the old record back, as the registered one would stay in force for later tests.
    RegisterRendererType(TestRenderer::kType, record);
}

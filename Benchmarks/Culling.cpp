/*
 * Times three ways of finding the boxes in a camera's view: the engine's test of boxes against six
 * planes, a walk through Bullet's tree of bounding volumes, and the culling of whole scene nodes
 * by jobs. MakeBoxes and SetPlanes give all three the same boxes and planes. Lists and trees are
 * built before the timed loops. Items are counted as boxes given, not as boxes seen.
 */
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/SceneNodeFilters.h"
#include "Runtime/Camera/Culling/SceneObjectCulling.h"
#include "Runtime/Jobs/JobSystem.h"

#include <BulletCollision/BroadphaseCollision/btDbvt.h>
#include <benchmark/benchmark.h>
#include <random>

// Boxes all around a camera, of which it sees a quarter.

static constexpr int kMany = 100000, kVeryMany = 1000000;

static dynamic_array<AABB> MakeBoxes(int64_t count)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-100, 100);
    dynamic_array<AABB> boxes;
    for (int64_t i = 0; i < count; ++i)
    {
        // x and y are drawn beforehand, as the order in which a call's arguments are evaluated is
        // not fixed. With all three draws in the call, compilers could hand out the coordinates
        // differently.
        const float x = place(random), y = place(random);
        boxes.emplace_back(Vector3f(x, y, place(random)), Vector3f(1, 1, 1));
    }
    return boxes;
}

static void SetPlanes(SceneCullingParameters& parameters)
{
    Matrix4x4f projection;
    // No camera matrix is applied, so the planes are those of a camera at the origin. Centres lie
    // within 100 of it on each axis, so the far plane at 1000 cuts nothing off.
    projection.SetPerspective(90, 1.5F, 0.3F, 1000);
    Plane planes[6];
    ExtractProjectionPlanes(projection, planes);
    parameters.Set({}, ~0U, ~0ULL, planes, 6);
}

static void CullBoxes(benchmark::State& state)
{
    const dynamic_array<AABB> boxes = MakeBoxes(state.range());
    CullResults cull;
    SetPlanes(cull.parameters);
    const SceneNodeList list = {boxes.data(), nullptr, boxes.size()};
    // Room for the case that all boxes are visible.
    dynamic_array<uint32_t> indices(boxes.size());
    for (auto _ : state)
    {
        const IndexSlice visible =
            GatherBoxesInPlanes({cull.parameters, cull.lodData, list}, 0, uint32_t(boxes.size()), indices.data());
        benchmark::DoNotOptimize(visible.size);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(CullBoxes)->Arg(kMany)->Arg(kVeryMany);

static void CullBoxes_Bullet(benchmark::State& state)
{
    struct Collector : btDbvt::ICollide
    {
        // Called by collideKDOP for each leaf it accepts. A leaf's data is the index of its box,
        // stored in the pointer itself and read back as an integer.
        void Process(const btDbvtNode* node) { indices[count++] = uint32_t(node->dataAsInt); }
        dynamic_array<uint32_t> indices;
        uint32_t count = 0;
    } collector;
    btDbvt tree;
    const dynamic_array<AABB> boxes = MakeBoxes(state.range());
    for (size_t i = 0; i < boxes.size(); ++i)
    {
        const Vector3f &center = boxes[i].m_Center, &extent = boxes[i].m_Extent;
        tree.insert(btDbvtVolume::FromCE({center.x, center.y, center.z}, {extent.x, extent.y, extent.z}),
                    reinterpret_cast<void*>(i));
    }
    // Rebuilds the tree from the top, since inserting boxes one by one leaves a shape that depends
    // on their order.
    tree.optimizeTopDown();
    collector.indices.resize(boxes.size());
    SceneCullingParameters parameters;
    SetPlanes(parameters);
    btVector3 normals[6];
    btScalar offsets[6];
    for (int i = 0; i < 6; ++i)
    {
        const Vector3f& normal = parameters.cullingPlanes[i].normal;
        normals[i] = {normal.x, normal.y, normal.z};
        offsets[i] = parameters.cullingPlanes[i].distance;
    }
    for (auto _ : state)
    {
        // Process appends, so without this reset later rounds would run past the end of the
        // indices.
        collector.count = 0;
        btDbvt::collideKDOP(tree.m_root, normals, offsets, 6, collector);
        benchmark::DoNotOptimize(collector.count);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(CullBoxes_Bullet)->Arg(kMany)->Arg(kVeryMany);

/// With all that culling asks of a node, on all processors.
static void CullScene(benchmark::State& state)
{
    // Answers with layer 0, no materials and no render node, so the time is that of culling and
    // not of a renderer's own work. One instance serves all the nodes.
    struct PlainRenderer final : BaseRenderer
    {
        using BaseRenderer::BaseRenderer;
        int32_t AddAsRenderNode(RenderNodeQueue&, const AddRenderNodeArgs&) override { return kNoNode; }
        uint32_t GetLayer() const override { return 0; }
        int32_t GetMaterialCount() const override { return 0; }
        int32_t GetMaterial(int32_t) const override { return 0; }
    } renderer(kRendererMesh);
    InitializeJobSystem();
    const dynamic_array<AABB> boxes = MakeBoxes(state.range());
    dynamic_array<SceneNode> nodes;
    nodes.resize(boxes.size(), SceneNode(&renderer, 0));
    {
        // In a scope of its own, so that it is destroyed before the job system is shut down.
        CullResults cull;
        SetPlanes(cull.parameters);
        cull.parameters.sceneNodeLists = {SceneNodeList(), {boxes.data(), nodes.data(), boxes.size()}};
        cull.AllocateVisibleLists();
        for (auto _ : state)
        {
            // This only starts the work. The fence has to be waited for before the number of
            // visible nodes is read.
            ScheduleSceneObjectCulling(cull);
            SyncFence(cull.sceneObjectCullingFence);
            benchmark::DoNotOptimize(cull.visibleLists.lists[kDynamicNodes].size);
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range());
    ShutdownJobSystem();
    DestroyJobSystem();
}
BENCHMARK(CullScene)->Arg(kMany)->Arg(kVeryMany)->UseRealTime();

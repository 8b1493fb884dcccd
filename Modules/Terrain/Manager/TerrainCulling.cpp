/*
 * Decides once per cull which parts of the terrains can be drawn, and later makes batches of the
 * patches that turn out to be visible. The constructor does all the choosing, in passes over
 * m_Terrains, because the patches of one terrain depend on those of its neighbours. Its last step
 * joins the patch nodes of all terrains in one array, where the order of m_Terrains ties an index
 * to its terrain. CreateOutput and AddShadowCasters go back from such indices to patches through
 * ForEachBatch, so neither that order nor the patches in the batches may change after
 * construction.
 */
#include "Modules/Terrain/Manager/TerrainCulling.h"

#include "Modules/Terrain/Terrain.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/IndexList.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <limits>

// --- What is chosen: each step for all terrains, whose patches must fit to each other ---

TerrainCulling::TerrainCulling(const SceneCullingParameters& parameters, const dynamic_array<Terrain*>& terrains)
{
    // Ground patches are selected here, and details are already rendered. Ground and trees are
    // rendered in the passes below.
    for (Terrain* terrain : terrains)
        AddTerrain(*terrain, parameters);

    // Several terrains may share one TerrainData. The list of those already met keeps the update
    // to one per data and cull.
    SplatUpdateCache cache;
    dynamic_array<TerrainData*> allData(kMemTempAlloc);
    for (const SeenTerrain& seen : m_Terrains)
        if (TerrainData* const data = seen.terrain->GetTerrainData(); !contains(allData, data))
        {
            allData.push_back(data);
            data->GetSplatDatabase().UpdateSplatMaterials(cache);
        }
    // Levels can be restricted only once each terrain has selected its patches and knows its
    // neighbours. Rendering the ground has to wait for that, and also for the pass materials that
    // ConnectNeighbors refreshes.
    ConnectNeighbors();
    for (SeenTerrain& seen : m_Terrains)
        if (seen.drawsGround)
            seen.ground->EnforceLevelRestriction();
    for (SeenTerrain& seen : m_Terrains)
        if (seen.drawsGround)
            RenderGround(seen, parameters);
    for (SeenTerrain& seen : m_Terrains)
        if (seen.trees)
            RenderTrees(seen, parameters);
    // This counts the patches that RenderGround has put into the batches, so it has to come after
    // it.
    ListPatchNodes();
}

TerrainCulling::~TerrainCulling()
{
    // The neighbours were set as plain pointers, and it is m_Terrains that holds references to
    // them for this cull. The renderers are shared and may outlive the culling, so they drop the
    // pointers before those references go.
    for (const SeenTerrain& seen : m_Terrains)
        seen.ground->ForgetNeighbors();
}

void TerrainCulling::AddTerrain(Terrain& terrain, const SceneCullingParameters& parameters)
{
    const GameObject& gameObject = terrain.GetGameObject();
    // The shift binds tighter than the bitwise and, so this tests the bit of the layer: a mask of
    // 33 lets layers 0 and 5 through. The scene masks only need one bit in common.
    if (!(parameters.cullingMask >> gameObject.GetLayer() & 1) ||
        !(parameters.sceneCullingMask & gameObject.GetSceneCullingMask()))
        return;
    terrain.PrepareRendererSets();
    TerrainRendererSet* const set = terrain.GetOrCreateRendererSet(parameters.cameraInstanceID);
    TerrainData* const data = terrain.GetTerrainData();
    if (!set || !data || data->GetHeightmap().GetSize().x == 0 || data->GetHeightmap().GetSize().z == 0)
        return;
    const TerrainSettings& settings = terrain.GetSettings();
    const bool drawsGround = settings.drawHeightmap && settings.editorRenderFlags & TerrainSettings::kRenderHeightmap;
    // Distances up to this one count as switched off, for trees as well as for details.
    constexpr float kNoDistance = 0.001F;
    const bool drawsTrees = settings.drawTreesAndFoliage &&
                            settings.editorRenderFlags & TerrainSettings::kRenderTrees &&
                            terrain.GetTreeDistance() > kNoDistance;
    // A terrain gets an entry even if its ground isn't drawn, since its trees may be. Later passes
    // therefore have to test drawsGround and trees before they use either.
    m_Terrains.push_back({&terrain, set->ground, drawsTrees ? set->trees : SharedObjectRef<TreeRenderer>(), drawsGround,
                          std::make_unique<PatchBatchLists>()});
    if (settings.drawTreesAndFoliage && settings.editorRenderFlags & TerrainSettings::kRenderDetails &&
        terrain.GetDetailObjectDistance() > kNoDistance)
        RenderDetails(terrain, *set->details, parameters);
    if (!drawsGround)
        return;
    // While somebody paints on the alphamaps themselves, base maps are old.
    const float nearDistance =
        data->GetSplatDatabase().IsAwaitingSync() ? std::numeric_limits<float>::max() : terrain.GetBasemapDistance();
    set->ground->SelectPatches(parameters.lodParameters, settings.heightmapMaximumLOD, terrain.GetHeightmapPixelError(),
                               nearDistance);
}

void TerrainCulling::ConnectNeighbors()
{
    // Gives null for a missing neighbour, for one that this cull has left out, and for one whose
    // ground isn't drawn. Patches are thus fitted only to ground that is drawn in the same cull.
    const auto find = [this](const Terrain* terrain) -> TerrainRenderer*
    {
        const SeenTerrain* const seen = std::ranges::find(m_Terrains, terrain, &SeenTerrain::terrain);
        return terrain && seen != m_Terrains.end() && seen->drawsGround ? seen->ground.Get() : nullptr;
    };
    using N = TerrainNeighborhood;
    for (SeenTerrain& seen : m_Terrains)
    {
        if (!seen.drawsGround)
            continue;
        const N neighborhood = seen.terrain->GetNeighborhood(true);
        seen.ground->SetNeighbors({.left = find(neighborhood[N::kLeft]),
                                   .right = find(neighborhood[N::kRight]),
                                   .top = find(neighborhood[N::kTop]),
                                   .bottom = find(neighborhood[N::kBottom])});
        // Unlike the renderer, the materials get the whole neighborhood, including terrains that
        // this cull doesn't see.
        seen.terrain->RefreshPassMaterials(neighborhood);
    }
}

void TerrainCulling::RenderGround(SeenTerrain& seen, const SceneCullingParameters& parameters)
{
    const TerrainPassMaterials* const materials = seen.terrain->GetPassMaterials();
    // Without splat materials the batches get no patches, so the terrain adds nothing to the list
    // of patch nodes.
    if (!materials || materials->GetPatchMaterials().withoutHoles.splats.empty())
        return;
    const TerrainSettings& settings = seen.terrain->GetSettings();
    const GameObject& gameObject = seen.terrain->GetGameObject();
    // Has to be set before RenderPatches, which is handed the batches to fill.
    seen.batches->isEnabled = materials->IsInstanced();
    seen.ground->isStaticShadowCaster = settings.staticShadowCaster;
    seen.ground->RenderPatches({.renderers = m_Renderers,
                                .layer = gameObject.GetLayer(),
                                .shadowCastingMode = settings.shadowCastingMode,
                                .renderingLayerMask = settings.renderingLayerMask,
                                .reflectionProbeUsage = settings.reflectionProbeUsage,
                                .probeAnchor = settings.reflectionProbeUsage != kReflectionProbesOff
                                                   ? gameObject.GetTransform()->GetInstanceID()
                                                   : 0,
                                .materials = materials->GetPatchMaterials()},
                               *seen.batches);
}

void TerrainCulling::RenderTrees(SeenTerrain& seen, const SceneCullingParameters& parameters)
{
    const Terrain& terrain = *seen.terrain;
    const TerrainSettings& settings = terrain.GetSettings();
    const LightProbes* const probes = settings.bakeLightProbesForTrees ? GetLightmapSettingsLightProbes() : nullptr;
    // Without probes the set is empty: the first index is -1 and the count 0.
    const auto [firstProbe, probeCount] =
        probes ? probes->FindNonTetrahedralizedProbeSet(terrain.GetExplicitProbeSetHash()) : std::pair(-1, 0);
    // Trees don't get the terrain's own lightmap index. A negative index becomes kNoLightmap, and
    // every other one the same special value, so 0 and 7 give the same result.
    uint16_t lightmapIndex[kLightmapKindCount];
    for (int32_t kind = 0; kind < kLightmapKindCount; ++kind)
        lightmapIndex[kind] = terrain.GetLightmapIndex(LightmapKind(kind)) < 0 ? RendererData::kNoLightmap
                                                                               : RendererData::kFirstSpecialLightmap;
    seen.trees->Render({.parameters = parameters,
                        .renderers = m_Renderers,
                        .layer = terrain.GetGameObject().GetLayer(),
                        .preservesPrototypeLayers = settings.preserveTreePrototypeLayers,
                        .treeDistance = terrain.GetTreeDistance(),
                        .billboardDistance = terrain.GetTreeBillboardDistance(),
                        .crossFadeLength = terrain.GetTreeCrossFadeLength(),
                        .lodBias = settings.treeLODBiasMultiplier,
                        .firstLightProbe = firstProbe,
                        .lightProbeCount = probeCount,
                        .lightmapIndex = lightmapIndex});
}

void TerrainCulling::RenderDetails(const Terrain& terrain, DetailRenderer& details,
                                   const SceneCullingParameters& parameters)
{
    details.Render({.parameters = parameters,
                    .renderers = m_Renderers,
                    .layer = terrain.GetGameObject().GetLayer(),
                    .collectsPatches = terrain.GetSettings().collectDetailPatches,
                    .distance = terrain.GetDetailObjectDistance(),
                    .density = terrain.GetDetailObjectDensity()});
}

void TerrainCulling::AddNodeLists(dynamic_array<SceneNodeList>& lists) const
{
    // The list of the intermediate renderers is added even if it is empty, while trees add theirs
    // only when it has nodes.
    lists.push_back(m_Renderers.GetNodes());
    for (const SeenTerrain& seen : m_Terrains)
        if (seen.trees && seen.trees->GetLODTreeNodes().count > 0)
            lists.push_back(seen.trees->GetLODTreeNodes());
}

// Lays the patches of all terrains one after another. With 3 patches in the first terrain and 5 in
// the second, these take the indices 0 to 2 and 3 to 7. The arrays start uninitialized, so
// FillCullingNodes has to write as many entries as CountPatches reports.
void TerrainCulling::ListPatchNodes()
{
    size_t count = 0;
    for (const SeenTerrain& seen : m_Terrains)
        count += seen.batches->CountPatches();
    m_PatchNodes.resize_uninitialized(count);
    m_PatchBounds.resize_uninitialized(count);
    size_t first = 0;
    for (const SeenTerrain& seen : m_Terrains)
    {
        seen.batches->FillCullingNodes(m_PatchNodes.data() + first, m_PatchBounds.data() + first);
        first += seen.batches->CountPatches();
    }
}

// --- What is drawn of it ---

template <class IsWanted, class Found>
void TerrainCulling::ForEachBatch(const IndexSlice& patches, IsWanted isWanted, Found found) const
{
    // Walks the indices and the patches side by side, once, so the indices must ascend and the
    // batches must ask for their patches in ascending order. For terrains of 3 and 5 patches, the
    // indices 1 and 4 mean patch 1 of the first and, as 4 - 3 = 1, patch 1 of the second. An index
    // that is passed over would block all that follow it.
    const uint32_t* next = patches.indices;
    const uint32_t* const end = patches.indices + patches.size;
    uint32_t first = 0;
    for (const SeenTerrain& seen : m_Terrains)
    {
        seen.batches->BuildInstanceBatches(
            [&](uint32_t index, const AABB& bounds)
            {
                if (next == end || *next != first + index)
                    return false;
                // Steps on before the patch is judged, because an unwanted patch has used up its
                // index too.
                ++next;
                return bool(isWanted(bounds));
            },
            found);
        first += seen.batches->CountPatches();
    }
}

namespace
{
/// The visible patches of all terrains.
class VisiblePatches final : public CustomCullingOutput
{
public:
    void Add(QuadTreeBatchedNodeRenderer& renderer, const SharedObjectRef<TerrainPatchBatch>& batch)
    {
        m_Batches.push_back({&renderer, batch});
        // Has to match AddRenderNodes, which uses one node for each batch.
        ++nodeCount;
    }

    // Fills consecutive nodes from nodeIndex on, and returns the index after the last: 2 batches
    // from 10 on fill nodes 10 and 11, and give 12. The renderers belong to the culling, which
    // therefore has to exist until this has run.
    uint32_t AddRenderNodes(RenderNodeQueue& queue, uint32_t nodeIndex, const dynamic_array<LODDataArray>&,
                            const LightProbeContext* lightProbes, RenderNodeMemory& memory) override
    {
        const LightProbeContext none;
        for (const Batch& batch : m_Batches)
            batch.renderer->AddBatch(*batch.patches, queue,
                                     {0, nodeIndex++, memory, lightProbes ? *lightProbes : none});
        return nodeIndex;
    }

private:
    struct Batch
    {
        QuadTreeBatchedNodeRenderer* renderer; // the culling's
        SharedObjectRef<TerrainPatchBatch> patches;
    };
    dynamic_array<Batch> m_Batches{kMemTempJobAlloc};
};
} // namespace

CustomCullingOutput* TerrainCulling::CreateOutput(const IndexSlice& visiblePatches) const
{
    if (visiblePatches.size == 0)
        return nullptr;
    // The culling keeps no pointer to the output, so it is the caller's from here on.
    auto* const output = new VisiblePatches;
    ForEachBatch(
        visiblePatches, [](const AABB&) { return true; },
        [&](QuadTreeBatchedNodeRenderer& renderer, const SharedObjectRef<TerrainPatchBatch>& batch)
        { output->Add(renderer, batch); });
    return output;
}

void TerrainCulling::AddShadowCasters(const IndexSlice& patches, std::span<const Plane> planes,
                                      RenderNodeQueue& nodes) const
{
    RenderNodeMemory memory(nodes);
    const LightProbeContext noProbes;
    // The planes narrow the given patches down further, before batches are made of them. A batch
    // thus holds only patches that pass both tests.
    ForEachBatch(
        patches,
        [planes](const AABB& bounds) { return IntersectAABBPlaneBounds(bounds, planes.data(), int(planes.size())); },
        [&](QuadTreeBatchedNodeRenderer& renderer, const SharedObjectRef<TerrainPatchBatch>& batch)
        {
            // The node has to be there before the batch is added, since its index is taken from
            // the new count: with 7 nodes before, the count becomes 8 and the batch gets node 7.
            nodes.AddNode();
            renderer.AddBatch(*batch, nodes, {0, nodes.GetNodeCount() - 1, memory, noProbes});
        });
}

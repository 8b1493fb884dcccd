#pragma once

#include "Modules/Terrain/Patches/PatchBatchLists.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"

class CustomCullingOutput;
class DetailRenderer;
class Terrain;
class TreeRenderer;
struct IndexSlice;
struct Plane;
struct SceneCullingParameters;

/// What one cull sees of the terrains, until it has been drawn.
///
/// Patches that are drawn one by one are renderers, which the cull looks at as at all others. Those that are drawn
/// together have nodes as well, of which the terrain then makes batches. Main thread only.
class TerrainCulling
{
public:
    /// Chooses the patches of active terrains.
    TerrainCulling(const SceneCullingParameters& parameters, const dynamic_array<Terrain*>& terrains);
    TerrainCulling(const TerrainCulling&) = delete;
    ~TerrainCulling();

    bool IsEmpty() const { return m_Terrains.empty(); }

    /// The nodes of the patches that are drawn together.
    SceneNodeList GetPatchNodes() const { return {m_PatchBounds.data(), m_PatchNodes.data(), m_PatchNodes.size()}; }
    /// Adds the nodes of everything else.
    void AddNodeLists(dynamic_array<SceneNodeList>& lists) const;

    /// Makes the output of the cull. Returns null when nothing is visible.
    CustomCullingOutput* CreateOutput(const IndexSlice& visiblePatches) const;
    void AddShadowCasters(const IndexSlice& patches, std::span<const Plane> planes, RenderNodeQueue& nodes) const;

private:
    struct SeenTerrain
    {
        Terrain* terrain; // while patches are chosen
        SharedObjectRef<TerrainRenderer> ground;
        SharedObjectRef<TreeRenderer> trees; // none: they aren't drawn
        bool drawsGround;
        std::unique_ptr<PatchBatchLists> batches;
    };

    void AddTerrain(Terrain& terrain, const SceneCullingParameters& parameters);
    void ConnectNeighbors();
    void RenderGround(SeenTerrain& seen, const SceneCullingParameters& parameters);
    void RenderTrees(SeenTerrain& seen, const SceneCullingParameters& parameters);
    void RenderDetails(const Terrain& terrain, DetailRenderer& details, const SceneCullingParameters& parameters);
    void ListPatchNodes();
    /// Calls the function with the renderer and a batch for all that are drawn together.
    template <class IsWanted, class Found>
    void ForEachBatch(const IndexSlice& patches, IsWanted isWanted, Found found) const;

    dynamic_array<SeenTerrain> m_Terrains{kMemTempJobAlloc};
    IntermediateRenderers m_Renderers;
    dynamic_array<SceneNode> m_PatchNodes{kMemTempJobAlloc};
    dynamic_array<AABB> m_PatchBounds{kMemTempJobAlloc};
};

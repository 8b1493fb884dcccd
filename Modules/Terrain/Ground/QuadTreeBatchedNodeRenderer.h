#pragma once

#include "Modules/Terrain/Ground/TerrainPatchGeometry.h"
#include "Modules/Terrain/Patches/TerrainRenderer.h"
#include "Runtime/Graphics/IntermediateRenderer.h"

class Shader;

/// A patch in the form that the shader reads as "_TerrainPatchInstanceData".
struct TerrainPatchInstance
{
    float x; ///< of its first sample, divided by the step
    float y;
    float step; ///< from sample to sample
    float level;
};

/// Visible patches of a terrain that are drawn together. Draws hold references.
struct TerrainPatchBatch final : SharedObject
{
    TerrainPatchBatch() : SharedObject(kMemTempJobAlloc) {}

    dynamic_array<TerrainPatchInstance> instances{kMemTempJobAlloc}; ///< sorted by their edges
    uint32_t counts[kAllPatchEdges + 1] = {};                        ///< their number for each PatchEdge mask
    AABB worldBounds = AABB::kZero;
};

/// Whether a shader finds the patches of a batch. Others find instances by their matrices, which patches don't have, or
/// know no instances: they need a renderer for each patch.
bool KnowsPatches(const Shader& shader);

/// Draws many patches of a terrain with few calls, each with all its materials. It is made for one cull, and makes
/// nodes of the patches that this cull has found.
class QuadTreeBatchedNodeRenderer final : public IntermediateRenderer
{
public:
    /// Makes a renderer whose materials each draw all patches. The material of the parameters doesn't count.
    QuadTreeBatchedNodeRenderer(TerrainRenderer& terrain, TerrainPatchGeometry& geometry, const Heightmap& heightmap,
                                const RenderParams& params, std::span<const PPtr<Material>> materials);
    ~QuadTreeBatchedNodeRenderer() override;

    int32_t GetMaterialCount() const override { return int32_t(m_Materials.size()); }
    int32_t GetMaterial(int32_t index) const override { return m_Materials[size_t(index)].GetInstanceID(); }

    /// Adds nothing, since the renderer draws nothing by itself: see AddBatch.
    int32_t AddAsRenderNode(RenderNodeQueue&, const AddRenderNodeArgs&) override { return kNoNode; }
    /// Adds the nodes for a batch, which must have an instance.
    void AddBatch(TerrainPatchBatch& batch, RenderNodeQueue& queue, const AddRenderNodeArgs& args);

private:
    const SharedObjectRef<TerrainPatchGeometry> m_Geometry;
    const dynamic_array<PPtr<Material>> m_Materials;
    const Vector4f m_HeightmapRecipSize; ///< 1 / samples and 1 / cells of a side, twice each
    const Vector4f m_HeightmapScale;
    const int32_t m_ProbeAnchor;
};

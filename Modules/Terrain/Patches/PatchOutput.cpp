/*
 * Hands the chosen patches over for drawing, once the patch tree has its states for the frame.
 * RenderPatches walks the tree from its root through EmitPatches, which compares each state with
 * the previous one, marks vertices and indices that need renewal, and retires the buffers of
 * patches no longer drawn. EmitPatch then either sorts a patch into the batch lists or adds
 * renderers for it alone. With batches, the buckets that received patches get their renderers at
 * the end.
 */
#include "Modules/Terrain/Ground/QuadTreeNodeRenderer.h"
#include "Modules/Terrain/Patches/PatchBatchLists.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Player/TimeManager.h"

#include <cmath>

// The material is left open here, because one set of parameters may serve several of them.
static RenderParams GetRenderParams(const PatchRenderSettings& settings)
{
    RenderParams params;
    params.layer = settings.layer;
    params.renderingLayerMask = settings.renderingLayerMask;
    params.reflectionProbeUsage = settings.reflectionProbeUsage;
    params.probeAnchor = settings.probeAnchor;
    params.shadowCastingMode = settings.shadowCastingMode;
    return params;
}

void TerrainRenderer::RenderPatches(const PatchRenderSettings& settings, PatchBatchLists& batches)
{
    m_Frame = GetTimeManager().GetFrameCount();
    const TerrainData* data = GetTerrainData();
    if (!data || m_Patches.empty())
        return;
    // The root of the tree is the last patch in the array.
    EmitPatches(m_Patches.back(), settings, batches);
    if (!batches.isEnabled || !m_SharedGeometry)
        return;
    // The bucket number is read as bits: 3 is far away and with holes, so it takes the base map
    // from the materials with holes.
    for (uint32_t bucket = 0; bucket < kPatchBucketCount; ++bucket)
    {
        const auto& materials =
            bucket & kPatchesWithHoles ? settings.materials.withHoles : settings.materials.withoutHoles;
        const std::span<const PPtr<Material>> used =
            bucket & kPatchesFarAway ? std::span(&materials.baseMap, 1) : materials.splats;
        // A bucket without materials gets no renderer, and its patches are then neither counted
        // nor culled.
        if (!used.empty() && batches.HasPatches(bucket))
            batches.SetRenderer(bucket,
                                std::unique_ptr<QuadTreeBatchedNodeRenderer>(new QuadTreeBatchedNodeRenderer(
                                    *this, *m_SharedGeometry, data->GetHeightmap(), GetRenderParams(settings), used)));
    }
}

/// Emits the patches that are to be drawn. Those that were drawn in the last frame, and aren't now, give their buffers
/// back.
void TerrainRenderer::EmitPatches(QuadTreeNode& patch, const PatchRenderSettings& settings, PatchBatchLists& batches)
{
    // Remembers this frame's state for the next walk and yields the last one, which decides below
    // what to renew or release.
    const QuadTreeNode::State previousState = std::exchange(patch.previousState, patch.state);
    if (patch.state == QuadTreeNode::kDrawn)
    {
        const uint32_t edges = ComputeEdgeMask(patch);
        // The flags are only ever added to here, so a renewal still pending from an earlier frame
        // is not lost.
        patch.needsVertices |= previousState != QuadTreeNode::kDrawn || std::isinf(patch.error);
        // The comparison needs the old edges, so it must come before they are replaced. EmitPatch
        // in turn needs the new ones, by which batches sort.
        patch.needsIndices |= edges != patch.edges;
        patch.edges = edges;
        EmitPatch(patch, settings, batches);
    }
    else if (previousState == QuadTreeNode::kDrawn)
        RetireBuffers(patch);

    // A patch that was split and no longer is has children this walk will not reach, so what they
    // drew last time is released here.
    if (patch.state == QuadTreeNode::kSplit)
        for (int32_t i = 0; i < 4; ++i)
            EmitPatches(GetChildPatch(patch, i), settings, batches);
    else if (previousState == QuadTreeNode::kSplit)
        for (int32_t i = 0; i < 4; ++i)
            ReleaseSubtree(GetChildPatch(patch, i));
}

// Goes down only where the last walk found a split, as nothing deeper was drawn then. Resetting
// previousState makes a patch that returns later count as newly drawn, so its vertices are
// renewed.
void TerrainRenderer::ReleaseSubtree(QuadTreeNode& patch)
{
    const QuadTreeNode::State previousState = std::exchange(patch.previousState, QuadTreeNode::kNotDrawn);
    if (previousState == QuadTreeNode::kDrawn)
        RetireBuffers(patch);
    if (previousState == QuadTreeNode::kSplit)
        for (int32_t i = 0; i < 4; ++i)
            ReleaseSubtree(GetChildPatch(patch, i));
}

void TerrainRenderer::EmitPatch(QuadTreeNode& patch, const PatchRenderSettings& settings, PatchBatchLists& batches)
{
    const bool hasHoles = patch.holes != Heightmap::kNoHoles;
    const auto& materials = hasHoles ? settings.materials.withHoles : settings.materials.withoutHoles;
    // Without a base map a distant patch is drawn with all its layers, like a near one.
    const bool isFarAway = !patch.isNear && !materials.baseMap.IsNull();
    if (batches.isEnabled)
    {
        batches.Add((isFarAway ? uint32_t(kPatchesFarAway) : 0) | (hasHoles ? uint32_t(kPatchesWithHoles) : 0), patch);
        return;
    }
    RenderParams params = GetRenderParams(settings);
    // Adds one renderer for each material. The captured parameters change between calls, so the
    // first pass casts the shadow and later passes of the same patch don't cast it again.
    const auto add = [&](const PPtr<Material>& material)
    {
        params.material = material.GetInstanceID();
        settings.renderers.Add(new QuadTreeNodeRenderer(*this, patch, params));
        params.shadowCastingMode = kShadowCastingOff; // the others only add to the first
    };
    if (isFarAway)
        add(materials.baseMap);
    else
        for (const PPtr<Material>& material : materials.splats)
            add(material);
}

#pragma once

#include "Modules/Terrain/Ground/QuadTreeBatchedNodeRenderer.h"
#include "Runtime/Camera/RenderNodes/SceneNode.h"
#include "Runtime/Math/MinMaxAABB.h"

#include <memory>

/// The groups of patches that are drawn with the same materials: near ones have all layers, others the base map.
enum PatchBucket : uint32_t
{
    kPatchesFarAway = 1,
    kPatchesWithHoles = 2,
    kPatchBucketCount = 4
};

/// The patches of a terrain that a camera may draw at once, for the time of one cull. Culling looks at each:
///
///     renderer.RenderPatches(settings, batches);
///     batches.FillCullingNodes(nodes, bounds);   // as many as CountPatches says
///     ...                                        // somebody finds out which are visible
///     batches.BuildInstanceBatches(isVisible, found);
class PatchBatchLists
{
public:
    /// When this is false there are no lists, and each patch is drawn by itself.
    bool isEnabled = false;

    void Add(uint32_t bucket, const QuadTreeNode& patch);
    bool HasPatches(uint32_t bucket) const;
    /// Chooses who draws the bucket's patches. Without a renderer, they don't count.
    void SetRenderer(uint32_t bucket, std::unique_ptr<QuadTreeBatchedNodeRenderer> renderer);

    uint32_t CountPatches() const;
    /// Writes a node for each patch, bucket by bucket, and there by their edges.
    void FillCullingNodes(SceneNode* nodes, AABB* bounds) const;

    /// Asks `isVisible(index, bounds)` for each patch, with its index among the culling nodes, and calls
    /// `found(renderer, batch)` for each bucket of which something is seen. The batch is the callee's.
    template <class IsVisible, class Found>
    void BuildInstanceBatches(IsVisible isVisible, Found found) const
    {
        uint32_t index = 0;
        for (const Bucket& bucket : m_Buckets)
        {
            if (!bucket.renderer)
                continue;
            SharedObjectRef<TerrainPatchBatch> batch;
            MinMaxAABB bounds;
            for (uint32_t edges = 0; edges <= kAllPatchEdges; ++edges)
                for (const Patch& patch : bucket.patches[edges])
                    if (isVisible(index++, patch.bounds))
                    {
                        if (!batch)
                            batch = MakeBatch();
                        batch->instances.push_back(patch.instance);
                        ++batch->counts[edges];
                        bounds.Encapsulate(MinMaxAABB(patch.bounds));
                    }
            if (!batch)
                continue;
            batch->worldBounds = bounds.ToAABB();
            found(*bucket.renderer, batch);
        }
    }

private:
    struct Patch
    {
        AABB bounds;
        TerrainPatchInstance instance;
    };
    struct Bucket
    {
        dynamic_array<Patch> patches[kAllPatchEdges + 1];
        std::unique_ptr<QuadTreeBatchedNodeRenderer> renderer;
    };

    static SharedObjectRef<TerrainPatchBatch> MakeBatch();

    Bucket m_Buckets[kPatchBucketCount];
};

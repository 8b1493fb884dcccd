/*
 * Sorts the patches of one cull into buckets by material, and within a bucket by their edges,
 * since patches with the same edges share one index list. Patches are added first, then buckets
 * get their renderers, and only then are counts and culling nodes meaningful.
 */
#include "Modules/Terrain/Patches/PatchBatchLists.h"
#include "Runtime/GfxDevice/SharedObject.h"

#include <algorithm>

void PatchBatchLists::Add(uint32_t bucket, const QuadTreeNode& patch)
{
    const PatchPlace& place = patch.place;
    // Place (3, 1) at level 2 becomes (48, 16, 4, 2): the origin in cells of its own level, the
    // cell size, and the level.
    m_Buckets[bucket].patches[patch.edges].push_back(
        {patch.bounds,
         {float(place.x * PatchTree::kCells), float(place.y * PatchTree::kCells), float(1 << place.level),
          float(place.level)}});
}

bool PatchBatchLists::HasPatches(uint32_t bucket) const
{
    return std::any_of(std::begin(m_Buckets[bucket].patches), std::end(m_Buckets[bucket].patches),
                       [](const dynamic_array<Patch>& patches) { return !patches.empty(); });
}

void PatchBatchLists::SetRenderer(uint32_t bucket, std::unique_ptr<QuadTreeBatchedNodeRenderer> renderer)
{
    m_Buckets[bucket].renderer = std::move(renderer);
}

uint32_t PatchBatchLists::CountPatches() const
{
    size_t count = 0;
    for (const Bucket& bucket : m_Buckets)
        for (const dynamic_array<Patch>& patches : bucket.patches)
            count += bucket.renderer ? patches.size() : 0;
    return uint32_t(count);
}

void PatchBatchLists::FillCullingNodes(SceneNode* nodes, AABB* bounds) const
{
    // BuildInstanceBatches counts its indices in this same order and skips the same buckets.
    // Changing one loop alone would match visibility to the wrong patches.
    for (const Bucket& bucket : m_Buckets)
    {
        if (!bucket.renderer)
            continue;
        SceneNode node(bucket.renderer.get(), bucket.renderer->GetLayer());
        node.shadowCastingMode = bucket.renderer->GetRendererData().flags.shadowCastingMode;
        for (const dynamic_array<Patch>& patches : bucket.patches)
            for (const Patch& patch : patches)
            {
                *nodes++ = node;
                *bounds++ = patch.bounds;
            }
    }
}

SharedObjectRef<TerrainPatchBatch> PatchBatchLists::MakeBatch()
{
    return Adopt(NewWithLabel<TerrainPatchBatch>(kMemTempJobAlloc));
}

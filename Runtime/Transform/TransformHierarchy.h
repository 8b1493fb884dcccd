#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Transform/LocalTransform.h"

class Transform;

/// The effects of a transform's scale, for callers that can take short cuts.
enum TransformTypeBits : uint8_t
{
    kTransformTypeUniformScale = 1, ///< the same on all axes, and not 1
    kTransformTypeNonUniformScale = 2,
    kTransformTypeNegativeScale = 4, ///< mirrors
};

/// The systems that go on watching transforms that are copied, and those that are told that the copies changed.
struct TransformCopyFilter
{
    uint64_t systems = ~0ull;
    uint64_t changed = 0;
    uint32_t hierarchySystems = ~0u;
};

/// Neighbouring slots in the order of the hierarchy, from the first to the last.
struct TransformRange
{
    uint32_t first, last;
};

/// The transforms of one tree, from its root down, in one block of parallel arrays. Each transform has a slot; the root
/// has slot 0. World space is never stored: it follows from the way up to the root.
///
///     root ─┬─ a ─── b        slot             0     1     2     3
///           └─ c              parentIndices    -1    0     1     0
///                             deepChildCount   4     2     1     1
///                             nextIndex        1     2     3     -1
///
/// The list through `nextIndex` visits parents before children and siblings in their order, so that every subtree is
/// one run of it. Free slots form a list of their own through the same arrays.
///
/// Its Transform objects own it and change its structure, on the main thread. Jobs may write local transforms and
/// changes meanwhile: wait for them first (CompleteJobs).
struct TransformHierarchy
{
    static constexpr uint32_t kNoIndex = 0xFFFFFFFF;

    JobFence fence; ///< the last job that works on this hierarchy
    uint32_t capacity;
    uint32_t firstFree;
    LocalTransform* localTransforms;
    uint32_t* parentIndices;
    uint32_t* deepChildCount; ///< with the transform itself
    uint32_t* nextIndex;
    uint32_t* prevIndex;
    Transform** transformPointers;

    // Bit k of these masks belongs to system k of the TransformChangeDispatch.
    uint64_t* changedMask;           ///< saw a change, and has not collected it yet
    uint64_t* interestedMask;        ///< watches the transform
    uint64_t combinedChangedMask;    ///< all that was set in changedMask since the last collection
    uint64_t combinedInterestedMask; ///< all that ever was set in interestedMask
    int32_t dispatchListIndex;       ///< place among the changed hierarchies, if it is listed there

    uint32_t* hierarchySystemMask; ///< the same for the TransformHierarchyChangeDispatch
    uint8_t* transformType;        ///< TransformTypeBits
    MemLabelId label;

    /// All slots are free.
    static TransformHierarchy* Create(uint32_t capacity, MemLabelId label);
    /// Does nothing for null.
    static void Destroy(TransformHierarchy* hierarchy);

    void CompleteJobs()
    {
        if (!fence.IsEmpty())
            SyncFence(fence);
    }

    uint32_t GetCount() const { return deepChildCount[0]; }

    // --- Structure ---

    /// Takes the slots 0 to `count` - 1 of a fresh hierarchy, as one run.
    void AllocateInitialRange(uint32_t count);

    /// Copies a subtree of another hierarchy into free slots, of which there must be enough. The run is still to be
    /// linked; parents and Transform objects still know the old place.
    TransformRange CopySubtree(const TransformHierarchy& source, uint32_t sourceSlot,
                               const TransformCopyFilter& filter = {});

    void LinkRangeAfter(uint32_t after, TransformRange range);
    void UnlinkRange(TransformRange range); ///< never the root
    void FreeRange(TransformRange range);   ///< call it once the range is unlinked
    /// Adds to the count of the slot and of all its ancestors.
    void AddToDeepChildCount(uint32_t slot, int32_t delta);

    /// Calls `visit(slot)` for the slot and all its descendants. It may change anything but the structure.
    template <class Visit>
    void ForEachInSubtree(uint32_t slot, Visit visit) const
    {
        for (uint32_t left = deepChildCount[slot]; left != 0; --left, slot = nextIndex[slot])
            visit(slot);
    }

    // --- Values ---

    void SetLocalTRS(uint32_t slot, const LocalTransform& local);
    void UpdateTransformType(uint32_t slot); ///< call it after the scale was written
    /// The type of the transform and all its ancestors together.
    uint8_t GetCombinedTransformType(uint32_t slot) const;

    // --- Changes. The TransformChangeDispatch must hear of them: see QueueHierarchy there. ---

    /// Sets or clears the bits, even if nobody watches them.
    void SetChangedBits(uint32_t slot, uint64_t mask, bool set);
    /// Tells those who watch the transform, and those who watch its descendants.
    void MarkSubtreeChanged(uint32_t slot, uint64_t selfMask, uint64_t descendantMask);
};

/*
 * Keeps a tree of transforms in parallel arrays that share a slot number, all in one allocation.
 * nextIndex and prevIndex chain the slots so that a subtree is one unbroken run, parent first;
 * free slots form a chain of their own from firstFree. Structural edits take runs from one chain
 * to the other, and parent links and counts are kept up separately. Marking a change writes only
 * the masks here, so the caller still has to queue the hierarchy with the dispatcher.
 */
#include "Runtime/Transform/TransformHierarchy.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

#include <cmath>
#include <cstddef>
#include <new>

// The capacity must be at least 1, because the last slot is written without a check. With 4 slots
// the free chain is 0, 1, 2, 3.
TransformHierarchy* TransformHierarchy::Create(uint32_t capacity, MemLabelId label)
{
    using Hierarchy = TransformHierarchy;
    Hierarchy* hierarchy;
    BatchAllocator batch;
    const int32_t header = batch.Add(&hierarchy, 1);
    batch.AddInside<LocalTransform>(header, offsetof(Hierarchy, localTransforms), capacity);
    batch.AddInside<uint64_t>(header, offsetof(Hierarchy, changedMask), capacity);
    batch.AddInside<uint64_t>(header, offsetof(Hierarchy, interestedMask), capacity);
    batch.AddInside<Transform*>(header, offsetof(Hierarchy, transformPointers), capacity);
    batch.AddInside<uint32_t>(header, offsetof(Hierarchy, parentIndices), capacity);
    batch.AddInside<uint32_t>(header, offsetof(Hierarchy, deepChildCount), capacity);
    batch.AddInside<uint32_t>(header, offsetof(Hierarchy, nextIndex), capacity);
    batch.AddInside<uint32_t>(header, offsetof(Hierarchy, prevIndex), capacity);
    batch.AddInside<uint32_t>(header, offsetof(Hierarchy, hierarchySystemMask), capacity);
    batch.AddInside<uint8_t>(header, offsetof(Hierarchy, transformType), capacity);
    if (!batch.Commit(label, true))
        throw std::bad_alloc();

    hierarchy->fence = JobFence();
    hierarchy->capacity = capacity;
    hierarchy->firstFree = 0;
    hierarchy->combinedChangedMask = 0;
    hierarchy->combinedInterestedMask = 0;
    hierarchy->dispatchListIndex = -1;
    hierarchy->label = label;
    for (uint32_t i = 0; i < capacity; ++i)
    {
        hierarchy->changedMask[i] = 0;
        hierarchy->prevIndex[i] = i - 1;
        hierarchy->nextIndex[i] = i + 1;
    }
    hierarchy->nextIndex[capacity - 1] = kNoIndex;
    return hierarchy;
}

void TransformHierarchy::Destroy(TransformHierarchy* hierarchy)
{
    if (!hierarchy)
        return;
    // Jobs may still use the arrays, and the dispatcher's list may still point here, so both are
    // dealt with before the memory goes.
    hierarchy->CompleteJobs();
    TransformChangeDispatch::Get().RemoveHierarchy(*hierarchy);
    FreeWithLabel(hierarchy, hierarchy->label);
}

// --- Structure ---

void TransformHierarchy::AllocateInitialRange(uint32_t count)
{
    // Works only on a new hierarchy, whose chain is still in slot order, and for a count of at
    // least 1. A count of 3 takes slots 0 to 2 and leaves firstFree at 3.
    const uint32_t last = count - 1;
    firstFree = nextIndex[last];
    if (firstFree != kNoIndex)
        prevIndex[firstFree] = kNoIndex;
    nextIndex[last] = kNoIndex;
}

// Takes slots from the free chain without checking that enough are left; their links are already
// right, so only the end is cut. The run still has to be linked in, and parentIndices are not
// filled, as the source's slot numbers mean nothing here.
TransformRange TransformHierarchy::CopySubtree(const TransformHierarchy& source, uint32_t sourceSlot,
                                               const TransformCopyFilter& filter)
{
    TransformRange range = {firstFree, firstFree};
    uint32_t slot = firstFree;
    source.ForEachInSubtree(sourceSlot,
                            [&](uint32_t from)
                            {
                                const uint64_t interested = source.interestedMask[from] & filter.systems;
                                // Only watching systems get a change: source bits 0001 with filter
                                // bits 0110 and interests 0011 give 0011.
                                const uint64_t changed = (source.changedMask[from] | filter.changed) & interested;
                                localTransforms[slot] = source.localTransforms[from];
                                deepChildCount[slot] = source.deepChildCount[from];
                                transformPointers[slot] = source.transformPointers[from];
                                changedMask[slot] = changed;
                                interestedMask[slot] = interested;
                                combinedChangedMask |= changed;
                                combinedInterestedMask |= interested;
                                hierarchySystemMask[slot] = source.hierarchySystemMask[from] & filter.hierarchySystems;
                                transformType[slot] = source.transformType[from];
                                range.last = slot;
                                slot = nextIndex[slot];
                            });
    firstFree = slot;
    if (firstFree != kNoIndex)
        prevIndex[firstFree] = kNoIndex;
    nextIndex[range.last] = kNoIndex;
    return range;
}

void TransformHierarchy::LinkRangeAfter(uint32_t after, TransformRange range)
{
    Assert(fence.IsEmpty(), "jobs on transforms end before their hierarchy changes");
    const uint32_t next = nextIndex[after];
    nextIndex[after] = range.first;
    prevIndex[range.first] = after;
    nextIndex[range.last] = next;
    if (next != kNoIndex)
        prevIndex[next] = range.last;
}

// The range must not start at the head of the chain, since `previous` is used as an index
// unchecked.
void TransformHierarchy::UnlinkRange(TransformRange range)
{
    Assert(fence.IsEmpty(), "jobs on transforms end before their hierarchy changes");
    const uint32_t previous = prevIndex[range.first];
    const uint32_t next = nextIndex[range.last];
    prevIndex[range.first] = kNoIndex;
    nextIndex[range.last] = kNoIndex;
    nextIndex[previous] = next;
    if (next != kNoIndex)
        prevIndex[next] = previous;
}

// The range must be unlinked first: the loop runs to the end of the chain, not to range.last.
void TransformHierarchy::FreeRange(TransformRange range)
{
    Assert(fence.IsEmpty(), "jobs on transforms end before their hierarchy changes");
    for (uint32_t slot = range.first; slot != kNoIndex; slot = nextIndex[slot])
    {
        changedMask[slot] = 0; // collections look at free slots, too
        transformPointers[slot] = nullptr;
    }
    nextIndex[range.last] = firstFree;
    if (firstFree != kNoIndex)
        prevIndex[firstFree] = range.last;
    firstFree = range.first;
}

// Counts for the slot and all its ancestors. A negative delta works through unsigned wrap-around:
// 5 plus -2 gives 3. The dispatcher is told because collections size their output by its copy of
// the count.
void TransformHierarchy::AddToDeepChildCount(uint32_t slot, int32_t delta)
{
    for (; slot != kNoIndex; slot = parentIndices[slot])
        deepChildCount[slot] += delta;
    TransformChangeDispatch::Get().RefreshHierarchyCount(*this);
}

// --- Values ---

void TransformHierarchy::SetLocalTRS(uint32_t slot, const LocalTransform& local)
{
    localTransforms[slot] = local;
    UpdateTransformType(slot);
}

static uint8_t ComputeTransformType(Float4 scale)
{
    constexpr float kTolerance = 0.0001F;
    const float x = scale[0], y = scale[1], z = scale[2];
    // True for an odd number of negative axes: (-1, 1, 1) mirrors, while (-1, -1, 1) does not and
    // is merely non-uniform.
    if (std::signbit(x) ^ std::signbit(y) ^ std::signbit(z))
        return kTransformTypeNegativeScale | kTransformTypeNonUniformScale;
    if (std::abs(x - y) > kTolerance || std::abs(y - z) > kTolerance || std::abs(z - x) > kTolerance)
        return kTransformTypeNonUniformScale;
    // The axes are nearly equal by now, so one of them within the tolerance of 1 is enough.
    const bool isOne = !(std::abs(x - 1) > kTolerance && std::abs(y - 1) > kTolerance && std::abs(z - 1) > kTolerance);
    return isOne ? 0 : kTransformTypeUniformScale;
}

void TransformHierarchy::UpdateTransformType(uint32_t slot)
{
    transformType[slot] = ComputeTransformType(localTransforms[slot].scale);
}

uint8_t TransformHierarchy::GetCombinedTransformType(uint32_t slot) const
{
    uint8_t combined = 0;
    for (; slot != kNoIndex; slot = parentIndices[slot])
    {
        // Two mirrorings cancel out, so this bit is combined with XOR, while the others add up
        // with OR.
        const uint8_t mirrored = (combined ^ transformType[slot]) & kTransformTypeNegativeScale;
        combined = ((combined | transformType[slot]) & ~kTransformTypeNegativeScale) | mirrored;
    }
    return combined & kTransformTypeNonUniformScale ? combined & ~kTransformTypeUniformScale : combined;
}

// --- Changes ---

void TransformHierarchy::SetChangedBits(uint32_t slot, uint64_t mask, bool set)
{
    if (set)
    {
        changedMask[slot] |= mask;
        combinedChangedMask |= mask;
    }
    else
    {
        // The combined mask keeps the bits, as other slots may still have them.
        changedMask[slot] &= ~mask;
    }
}

// deepChildCount includes the slot itself: a leaf has 1 and skips the loop, while a count of 4
// visits the next three slots of the chain, which are its descendants.
void TransformHierarchy::MarkSubtreeChanged(uint32_t slot, uint64_t selfMask, uint64_t descendantMask)
{
    uint64_t marked = selfMask & interestedMask[slot];
    changedMask[slot] |= marked;
    for (uint32_t left = deepChildCount[slot] - 1; left != 0; --left)
    {
        slot = nextIndex[slot];
        const uint64_t changed = descendantMask & interestedMask[slot];
        changedMask[slot] |= changed;
        marked |= changed;
    }
    combinedChangedMask |= marked;
}

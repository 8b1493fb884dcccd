/*
 * Carries the recorded changes of a batch down the hierarchy and marks, for each slot, the systems
 * that are interested in them. The writes fill m_Changes, then MarkChanges walks from the top and
 * turns those bytes into changed masks.
 */
#include "Runtime/Transform/TransformBatchWriter.h"

#include "Runtime/Transform/TransformChangeDispatch.h"

TransformBatchWriter::TransformBatchWriter(const TransformAccess& top, const TransformWriteOptions& options)
    : m_Hierarchy(*top.hierarchy), m_Top(top.index), m_Options(options)
{
    // One byte for each slot of the capacity, so that slots serve as indices directly.
    m_Changes.resize(m_Hierarchy.capacity, 0);
}

bool TransformBatchWriter::MarkChanges()
{
    if (m_ChangedCount == 0)
        return false;
    // If some aren't below the top any more, they are looked for in the whole hierarchy.
    if (m_Hierarchy.combinedInterestedMask != 0 && MarkSubtree(m_Top) != m_ChangedCount)
        MarkSubtree(0);
    return true;
}

/// Returns how many of the slots have changed themselves.
uint32_t TransformBatchWriter::MarkSubtree(uint32_t top)
{
    const TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    uint64_t selfMasks[kAllChanges + 1] = {}, descendantMasks[kAllChanges + 1] = {};
    // Entry 0 stays empty, so that an unchanged slot marks nobody, not even the added systems.
    for (uint32_t changes = 1; changes <= kAllChanges; ++changes)
    {
        const auto getMask = [&](uint32_t moved, uint32_t turned, uint32_t scaled)
        {
            const uint32_t interests =
                (changes & kMoved ? moved : 0) | (changes & kTurned ? turned : 0) | (changes & kScaled ? scaled : 0);
            return (dispatch.GetSystemMaskForInterests(interests) & ~m_Options.excludedSystems) |
                   m_Options.addedSystems;
        };
        selfMasks[changes] =
            getMask(kInterestLocalPosition | kInterestGlobalPosition, kInterestLocalRotation | kInterestGlobalRotation,
                    kInterestLocalScale | kInterestGlobalScale);
        // Turning or scaling a parent also moves what is below it, hence the wider interests.
        descendantMasks[changes] =
            getMask(kInterestGlobalPosition, kInterestGlobalPosition | kInterestGlobalRotation, kInterestGlobalTRS);
    }

    constexpr uint32_t kInheritedShift = 4; // what has changed above a slot lies beside its own changes
    uint64_t marked = 0;
    uint32_t changedCount = 0;
    m_Hierarchy.ForEachInSubtree(
        top,
        [&](uint32_t slot)
        {
            uint8_t& changes = m_Changes[slot];
            if (slot != top)
            {
                // Needs parents to be visited before their children. A parent that has turned (2)
                // gives its child 32, which the child passes on in turn.
                const uint8_t above = m_Changes[m_Hierarchy.parentIndices[slot]];
                changes |= ((above | above >> kInheritedShift) & kAllChanges) << kInheritedShift;
            }
            changedCount += (changes & kAllChanges) != 0;
            const uint64_t changed = (selfMasks[changes & kAllChanges] | descendantMasks[changes >> kInheritedShift]) &
                                     m_Hierarchy.interestedMask[slot];
            m_Hierarchy.changedMask[slot] |= changed;
            marked |= changed;
        });
    // Only adds bits, so a second walk over the same slots does no harm.
    m_Hierarchy.combinedChangedMask |= marked;
    return changedCount;
}

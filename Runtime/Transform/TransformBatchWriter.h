#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Transform/TransformAccess.h"
#include "Runtime/Transform/TransformHierarchy.h"

/// Writes many transforms of one hierarchy, such as the bones of a figure. Those who watch them or their descendants
/// are told at the end, once for all changes:
///
///     TransformBatchWriter writer(figure, options);
///     writer.SetLocalPosition(slot, position);
///     ...
///     if (writer.MarkChanges())
///         figure.PrepareHierarchyForChanges();     // on the main thread
///
/// Like a TransformAccess it needs the hierarchy for itself, on any thread.
class TransformBatchWriter
{
public:
    /// Most of the writes go to `top` and below it.
    TransformBatchWriter(const TransformAccess& top, const TransformWriteOptions& options);

    const TransformHierarchy& GetHierarchy() const { return m_Hierarchy; }

    void SetLocalPosition(uint32_t slot, Float4 position)
    {
        Write(slot, m_Hierarchy.localTransforms[slot].position, position, kMoved, 7);
    }
    /// The quaternion may have any length.
    void SetLocalRotation(uint32_t slot, Float4 rotation)
    {
        Write(slot, m_Hierarchy.localTransforms[slot].rotation, TransformMath::NormalizeRotation(rotation), kTurned,
              15);
    }
    void SetLocalScale(uint32_t slot, Float4 scale)
    {
        if (Write(slot, m_Hierarchy.localTransforms[slot].scale, scale, kScaled, 7))
            m_Hierarchy.UpdateTransformType(slot);
    }

    /// Whether anything has changed: the hierarchy must be queued then.
    bool MarkChanges();

private:
    enum Change : uint8_t
    {
        kMoved = 1,
        kTurned = 2,
        kScaled = 4,
        kAllChanges = 7
    };

    /// `lanes` has a bit for each lane that counts. NaN differs from itself.
    bool Write(uint32_t slot, Float4& stored, Float4 value, Change change, uint32_t lanes)
    {
        const bool hasChanged = GetSetLanes(stored != value) & lanes;
        stored = value;
        if (!hasChanged)
            return false;
        uint8_t& changes = m_Changes[slot];
        m_ChangedCount += changes == 0;
        changes |= change;
        return true;
    }
    uint32_t MarkSubtree(uint32_t slot);

    TransformHierarchy& m_Hierarchy;
    const uint32_t m_Top;
    const TransformWriteOptions m_Options;
    dynamic_array<uint8_t> m_Changes{kMemTempAlloc}; // by slot
    uint32_t m_ChangedCount = 0;                     // slots
};

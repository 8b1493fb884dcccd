#pragma once

#include "Runtime/BaseClasses/ChangeTracking/SequenceQueue.h"
#include "Runtime/Core/HashMap.h"

/// Records which instances of one class are new, have changed, or are gone. Each reader asks when it likes. An instance
/// that changes again and again is one entry until somebody has read it.
///
///     record.InstanceChanged(instanceID);
///     record.Read(position, kNotPersistent, changed, destroyed);  // what came after the reader's position
///     record.Forget(positionOfTheSlowestReader);
class TrackedTypeRecord
{
public:
    /// The kinds of instances that a reader asks for.
    enum InstanceKinds : uint32_t
    {
        kNotPersistent = 1,
        kPersistent = 2,
    };

    struct ReadPosition
    {
        uint64_t changed = 0;
        uint64_t destroyed = 0;
    };

    void InstanceAdded(int32_t instanceID);
    void InstanceChanged(int32_t instanceID); ///< does nothing for an instance that was never added
    void InstanceDestroyed(int32_t instanceID, InstanceKinds kind);

    /// Appends to the arrays, and moves the position to the end. The caller checks the kind of changed instances
    /// itself.
    void Read(ReadPosition& position, uint32_t kinds, dynamic_array<int32_t>& changed,
              dynamic_array<int32_t>& destroyed);
    void Forget(const ReadPosition& slowest);
    void Trim();

private:
    struct DestroyedInstance
    {
        int32_t instanceID;
        uint32_t kind;
    };

    core::hash_map<int32_t, uint64_t> m_Instances;          // all that live, with their last entries in m_Changed
    core::hash_map<int32_t, uint64_t> m_DestroyedInstances; // the same for m_Destroyed
    SequenceQueue<int32_t> m_Changed;                       // 0: came again later, or is gone
    SequenceQueue<DestroyedInstance> m_Destroyed;           // kind 0: lives again
    uint64_t m_ChangedReadEnd = 0;                          // no reader has come further in m_Changed
};

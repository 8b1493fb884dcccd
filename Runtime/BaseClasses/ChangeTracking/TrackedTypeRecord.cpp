/*
 * Keeps two numbered queues, one of changed and one of destroyed instance IDs, with maps from the
 * IDs to their entries. An entry that is overtaken is blanked in place, not removed, so the
 * positions that readers hold stay right. Read copies what lies past a position, and Forget then
 * drops what the slowest reader has passed.
 */
#include "Runtime/BaseClasses/ChangeTracking/TrackedTypeRecord.h"

void TrackedTypeRecord::InstanceAdded(int32_t instanceID)
{
    if (!m_Instances.try_emplace(instanceID, m_Changed.GetEnd()).second)
        return;
    m_Changed.Append(instanceID);

    const auto destroyed = m_DestroyedInstances.find(instanceID);
    if (destroyed == m_DestroyedInstances.end())
        return;
    // An instance that comes back is no longer reported as gone: kind 0 passes no reader's mask.
    m_Destroyed[destroyed->second] = {};
    m_DestroyedInstances.erase(destroyed);
}

void TrackedTypeRecord::InstanceChanged(int32_t instanceID)
{
    const auto instance = m_Instances.find(instanceID);
    if (instance == m_Instances.end())
        return;
    uint64_t& number = instance->second;
    // With a read end of 6, entry 5 has been read and needs a successor, while entry 6 still
    // serves.
    if (number >= m_ChangedReadEnd)
        return; // everybody has yet to read it
    // After Forget the number may lie before the start, and its place in the ring may belong to a
    // newer entry.
    if (m_Changed.Contains(number))
        m_Changed[number] = 0;
    number = m_Changed.Append(instanceID);
}

void TrackedTypeRecord::InstanceDestroyed(int32_t instanceID, InstanceKinds kind)
{
    const auto instance = m_Instances.find(instanceID);
    if (instance == m_Instances.end())
        return;
    if (m_Changed.Contains(instance->second))
        m_Changed[instance->second] = 0;
    m_Instances.erase(instance);
    m_DestroyedInstances[instanceID] = m_Destroyed.Append({instanceID, kind});
}

void TrackedTypeRecord::Read(ReadPosition& position, uint32_t kinds, dynamic_array<int32_t>& changed,
                             dynamic_array<int32_t>& destroyed)
{
    for (uint64_t i = std::max(position.changed, m_Changed.GetStart()); i < m_Changed.GetEnd(); ++i)
        if (m_Changed[i] != 0)
            changed.push_back(m_Changed[i]);
    for (uint64_t i = std::max(position.destroyed, m_Destroyed.GetStart()); i < m_Destroyed.GetEnd(); ++i)
        if (m_Destroyed[i].kind & kinds)
            destroyed.push_back(m_Destroyed[i].instanceID);
    position = {m_Changed.GetEnd(), m_Destroyed.GetEnd()};
    m_ChangedReadEnd = position.changed;
}

void TrackedTypeRecord::Forget(const ReadPosition& slowest)
{
    m_Changed.DropBefore(slowest.changed);
    // The map is cleaned before DropBefore moves the start at which this loop begins.
    for (uint64_t i = m_Destroyed.GetStart(); i < slowest.destroyed; ++i)
        m_DestroyedInstances.erase(m_Destroyed[i].instanceID); // 0 is nobody's
    m_Destroyed.DropBefore(slowest.destroyed);
}

void TrackedTypeRecord::Trim()
{
    m_Changed.Trim();
    m_Destroyed.Trim();
}

#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Serialize/SerializedObjectIdentifier.h"

/// Ties every stored object that the engine has met to an instance ID, both ways. IDs are positive and even, and are
/// never given twice.
///
/// The persistent manager owns the one Remapper and calls it under its own lock.
class Remapper
{
public:
    /// Hands out an ID when the object has none. Returns 0 for no object.
    int32_t SerializedObjectIdentifierToInstanceID(const SerializedObjectIdentifier& identifier);
    bool InstanceIDToSerializedObjectIdentifier(int32_t instanceID, SerializedObjectIdentifier& identifier) const;

    /// Reserves a range in which the ID of each object of a file follows from its path ID, so that a scene loads
    /// without an entry for each. Returns false when the path IDs leave no room. One file at a time.
    bool PreallocateIDs(int64_t highestPathID, int32_t fileIndex, int32_t& first, int32_t& last);
    void ClearPreallocatedIDs();

    void RemoveInstanceID(int32_t instanceID);
    void RemoveFile(int32_t fileIndex);

    /// Adds the objects of the file that are in memory, in ascending order. Takes the object registry for reading.
    void GetLoadedInstanceIDsOfFile(int32_t fileIndex, dynamic_array<int32_t>& instanceIDs) const;

private:
    struct PreallocatedRange
    {
        int32_t fileIndex = -1;
        int32_t first = 0;
        int32_t last = 0;
    };
    using PathIDToInstanceID = core::hash_map<int64_t, int32_t>;

    int32_t TakeInstanceID();

    dynamic_array<PathIDToInstanceID> m_Files{kMemSerialization}; // by serialized file index
    core::hash_map<int32_t, SerializedObjectIdentifier> m_InstanceIDToIdentifier{kMemSerialization};
    int32_t m_HighestInstanceID = 0;
    PreallocatedRange m_Preallocated;
};

/*
 * Turns the place of a stored object, its file index and path ID, into an instance ID and back.
 * Objects of the file that holds the reserved range are computed from that range. All others go
 * through m_Files and m_InstanceIDToIdentifier, which mirror each other and must be changed
 * together. Both ways draw on one counter that never goes down, so the ID of a removed object is
 * not given to another.
 */
#include "Runtime/Serialize/Remapper.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

namespace
{
constexpr int32_t kStep = 2;
constexpr int32_t kHighestInstanceID = INT_MAX - 1;
} // namespace

int32_t Remapper::TakeInstanceID()
{
    // Tested before adding, so that the sum cannot overflow: 2147483644 still gives 2147483646,
    // and the call after that ends the process.
    if (m_HighestInstanceID > kHighestInstanceID - kStep)
    {
        LogError("The highest instance ID in the Remapper has overflown. The application will now exit.");
        abort();
    }
    return m_HighestInstanceID += kStep;
}

int32_t Remapper::SerializedObjectIdentifierToInstanceID(const SerializedObjectIdentifier& identifier)
{
    // Must come first: -1 is also the file index of an empty range, which the next test would
    // match.
    if (identifier.serializedFileIndex == -1 || identifier.pathID == 0)
        return 0;
    if (identifier.serializedFileIndex == m_Preallocated.fileIndex)
    {
        // A range from 2 to 8 holds the path IDs 1 to 3, as 4, 6 and 8. The first ID stands for no
        // object.
        const int64_t highestPathID = (m_Preallocated.last - m_Preallocated.first) / kStep;
        return identifier.pathID > 0 && identifier.pathID <= highestPathID
                   ? int32_t(m_Preallocated.first + kStep * identifier.pathID)
                   : 0;
    }

    if (size_t(identifier.serializedFileIndex) >= m_Files.size())
        m_Files.resize(identifier.serializedFileIndex + 1);
    const auto [entry, isNew] = m_Files[identifier.serializedFileIndex].try_emplace(identifier.pathID, 0);
    if (isNew)
    {
        entry->second = TakeInstanceID();
        m_InstanceIDToIdentifier.insert(entry->second, identifier);
    }
    return entry->second;
}

bool Remapper::InstanceIDToSerializedObjectIdentifier(int32_t instanceID, SerializedObjectIdentifier& identifier) const
{
    identifier = {};
    if (m_Preallocated.fileIndex != -1 && instanceID > m_Preallocated.first && instanceID <= m_Preallocated.last)
    {
        if (instanceID % kStep != 0)
            return false;
        identifier = {m_Preallocated.fileIndex, (instanceID - m_Preallocated.first) / kStep};
        return true;
    }
    const auto found = m_InstanceIDToIdentifier.find(instanceID);
    if (found == m_InstanceIDToIdentifier.end())
        return false;
    identifier = found->second;
    return true;
}

bool Remapper::PreallocateIDs(int64_t highestPathID, int32_t fileIndex, int32_t& first, int32_t& last)
{
    // A damaged file may name any path ID. None gets so many that too few are left for all others.
    const int64_t room = (int64_t(kHighestInstanceID) - m_HighestInstanceID) / 2;
    // Dividing the room, instead of multiplying the path ID, keeps a huge path ID from overflowing
    // the test.
    if (highestPathID < 0 || highestPathID > room / kStep)
        return false;
    first = TakeInstanceID();
    last = m_HighestInstanceID += int32_t(kStep * highestPathID);
    m_Preallocated = {fileIndex, first, last};
    return true;
}

void Remapper::ClearPreallocatedIDs()
{
    // The counter stays where it is, so the IDs of the range are not given again. They no longer
    // resolve, as the maps have no entries for them.
    m_Preallocated = {};
}

void Remapper::RemoveInstanceID(int32_t instanceID)
{
    const auto found = m_InstanceIDToIdentifier.find(instanceID);
    if (found == m_InstanceIDToIdentifier.end())
        return;
    // `found` points into the map that the next line changes, so it has to be used first.
    m_Files[found->second.serializedFileIndex].erase(found->second.pathID);
    m_InstanceIDToIdentifier.erase(instanceID);
}

void Remapper::RemoveFile(int32_t fileIndex)
{
    if (size_t(fileIndex) >= m_Files.size())
        return;
    for (const auto& [pathID, instanceID] : m_Files[fileIndex])
        m_InstanceIDToIdentifier.erase(instanceID);
    // The emptied slot stays, because the position in m_Files is the file index.
    m_Files[fileIndex].clear();
}

void Remapper::GetLoadedInstanceIDsOfFile(int32_t fileIndex, dynamic_array<int32_t>& instanceIDs) const
{
    if (size_t(fileIndex) < m_Files.size())
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kRead);
        for (const auto& [pathID, instanceID] : m_Files[fileIndex])
            if (Object::FindLoaded(instanceID))
                instanceIDs.push_back(instanceID);
    }
    // Sorts the whole array, including what the caller had put there before; that is also where
    // duplicates can come from.
    std::sort(instanceIDs.begin(), instanceIDs.end());
    instanceIDs.erase(std::unique(instanceIDs.begin(), instanceIDs.end()), instanceIDs.end());
}

/*
 * Keeps off-mesh connections in the navigation mesh by two routes. Links added at run time live in
 * m_LinkSlots, whose unused slots are chained from m_LinkFreeList through m_NextFree, and callers
 * hold versioned handles that FindLink checks before a slot is used. Component links have no slot:
 * their callers hold the mesh's own connection ref and pass it back. AddLink creates a missing
 * world, while the other calls that need one return without effect.
 */
#include "Modules/AI/World/NavMeshWorld.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>

// Links that the game adds while it runs. A handle is (version << 16) | slot.

constexpr uint32_t kMaxLinks = 65535;

// Returns null if the slot is out of range, unused or reused since. Handle 0x00020005 means slot 5
// at version 2: once that link is removed, the slot is at version 3 and the handle no longer
// matches. The pointer goes into m_LinkSlots, so an AddLink that grows the array can invalidate
// it.
const NavMeshManager::NavMeshLinkSlot* NavMeshManager::FindLink(uint32_t handle) const
{
    const uint32_t index = handle & 0xFFFF;
    return index < m_LinkSlots.size() && m_LinkSlots[index].m_IsInUse && m_LinkSlots[index].m_Version == handle >> 16
               ? &m_LinkSlots[index]
               : nullptr;
}

uint32_t NavMeshManager::AddLink(const NavMeshLinkData& link, const Vector3f& position, const Quaternionf& rotation)
{
    if (!m_World)
        CreateWorld();
    if (link.area == kNotWalkableArea)
        return 0;
    if (m_LinkFreeList == kNavMeshNone)
    {
        // The size doubles from 4 up to 32768 and is then cut off at 65535. At that limit newCount
        // equals count and the add fails. The highest slot is 65534, so an index fits the low 16
        // bits of a handle.
        const uint32_t count = m_LinkSlots.size(), newCount = std::min(count ? 2 * count : 4, kMaxLinks);
        if (newCount == count)
        {
            LogError("Failed to allocate NavMeshLink. Exceeding maximum count of %d.", kMaxLinks);
            return 0;
        }
        m_LinkSlots.resize(newCount);
        // The free list is empty here, so chaining the new slots is enough: growing from 4 to 8
        // links 4 to 5, 5 to 6 and 6 to 7, and 7 ends the list.
        for (uint32_t i = count; i < newCount; ++i)
            m_LinkSlots[i].m_NextFree = i + 1 < newCount ? i + 1 : kNavMeshNone;
        m_LinkFreeList = count;
    }
    const uint32_t index = m_LinkFreeList;
    NavMeshLinkSlot& slot = m_LinkSlots[index];
    m_LinkFreeList = slot.m_NextFree;
    slot.m_IsInUse = true;

    if (m_World)
    {
        Matrix4x4f matrix;
        matrix.SetTR(position, rotation);
        const Vector3f extents = GetLinkQueryExtents(link.agentTypeID);
        // The end points are relative to position and rotation and go to the mesh in world space.
        // Negative cost modifiers all become -1. The area selects a single flag bit, so area 3
        // gives flags 8.
        slot.m_Connection =
            m_World->navMesh.AddOffMeshConnection({.start = matrix.MultiplyPoint3(link.startPosition),
                                                   .end = matrix.MultiplyPoint3(link.endPosition),
                                                   .up = RotateVectorByQuat(rotation, Vector3f::kYAxis),
                                                   .width = link.width,
                                                   .costModifier = link.costModifier >= 0 ? link.costModifier : -1,
                                                   .bidirectional = link.bidirectional != 0,
                                                   .flags = 1u << (link.area & 31),
                                                   .area = uint8_t(link.area),
                                                   .agentTypeId = link.agentTypeID},
                                                  extents.x, extents.y);
    }
    return slot.m_Version << 16 | index;
}

void NavMeshManager::RemoveLink(uint32_t handle)
{
    if (!m_World || !FindLink(handle))
        return;
    NavMeshLinkSlot& slot = m_LinkSlots[handle & 0xFFFF];
    m_World->navMesh.RemoveOffMeshConnection(slot.m_Connection);
    slot.m_Connection = 0;
    slot.m_IsInUse = false;
    // The new version makes handles still held for this link stale. It wraps from 0xFFFF to 1 and
    // skips 0, because version 0 in slot 0 would give handle 0, which AddLink returns for failure.
    slot.m_Version = slot.m_Version == 0xFFFF ? 1 : slot.m_Version + 1;
    slot.m_NextFree = m_LinkFreeList;
    m_LinkFreeList = handle & 0xFFFF;
}

// A stale handle gives 0, the same as a link whose owner is 0.
int32_t NavMeshManager::GetLinkOwner(uint32_t handle) const
{
    int32_t owner = 0;
    const NavMeshLinkSlot* slot = FindLink(handle);
    if (slot && m_World)
        m_World->navMesh.GetOffMeshConnectionUserId(slot->m_Connection, owner);
    return owner;
}

bool NavMeshManager::SetLinkOwner(uint32_t handle, int32_t owner)
{
    const NavMeshLinkSlot* slot = FindLink(handle);
    if (!slot || !m_World)
        return false;
    m_World->navMesh.SetOffMeshConnectionUserId(slot->m_Connection, owner);
    return true;
}

// --- Components ---

NavMeshPolyRef NavMeshManager::AddOffMeshLinkConnection(const Vector3f& start, const Vector3f& end, int32_t owner,
                                                        bool bidirectional, uint32_t area, int32_t agentTypeID)
{
    if (!m_World)
        return 0;
    const Vector3f extents = GetLinkQueryExtents(agentTypeID);
    return m_World->navMesh.AddOffMeshConnection({.start = start,
                                                  .end = end,
                                                  .bidirectional = bidirectional,
                                                  .flags = 1u << (area & 31),
                                                  .area = uint8_t(area),
                                                  .userId = owner,
                                                  .agentTypeId = agentTypeID},
                                                 extents.x, extents.y);
}

void NavMeshManager::RemoveOffMeshLinkConnection(NavMeshPolyRef ref)
{
    if (m_World)
        m_World->navMesh.RemoveOffMeshConnection(ref);
}

void NavMeshManager::SetOffMeshLinkCostModifier(NavMeshPolyRef ref, float cost)
{
    if (m_World)
        m_World->navMesh.SetOffMeshConnectionCostModifier(ref, cost);
}

// The flags alone hold the activation, with 0 for off. The area stays untouched, so the flag can
// be rebuilt from it: a link of area 3 goes from 8 to 0 and back to 8.
void NavMeshManager::SetOffMeshLinkActivated(NavMeshPolyRef ref, bool activated)
{
    if (!m_World)
        return;
    uint32_t flags;
    uint8_t area;
    m_World->navMesh.GetPolyFlagsAndArea(ref, flags, area);
    if ((flags != 0) != activated)
        m_World->navMesh.SetOffMeshConnectionFlags(ref, activated ? 1u << area : 0);
}

bool NavMeshManager::GetOffMeshLinkEndPoints(NavMeshPolyRef ref, Vector3f& start, Vector3f& end) const
{
    const OffMeshConnection* connection = m_World ? m_World->navMesh.GetOffMeshConnectionByRef(ref) : nullptr;
    if (!connection)
        return false;
    start = connection->m_Ends[0].m_Position;
    end = connection->m_Ends[1].m_Position;
    return true;
}

bool NavMeshManager::IsOffMeshLinkOccupied(NavMeshPolyRef ref) const
{
    return m_CrowdManager && m_CrowdManager->IsOffMeshLinkOccupied(ref);
}

#pragma once

#include "Modules/AI/NavMesh/NavMeshQuery.h"

enum PathCorridorFlags : uint8_t
{
    kCorridorValid = 1,    ///< it leads to the target, as far as anybody knows
    kCorridorPartial = 2,  ///< it leads as near to the target as one gets
    kCorridorFullCheck = 4 ///< all of it must be checked, not only what is near
};

constexpr int32_t kMaxCorners = 4;

/// The next places at which an agent turns.
struct CornerBuffer
{
    const Vector3f& Last() const { return points[count - 1]; }
    uint8_t LastFlags() const { return count > 0 ? flags[count - 1] : 0; }

    int32_t count = 0;
    uint8_t flags[kMaxCorners];
    NavMeshPolyRef polys[kMaxCorners];
    Vector3f points[kMaxCorners];
    uint64_t inputHash = 0;       ///< of what the corners were found from: position, target, path and ground
    uint64_t inputHashAtTurn = 0; ///< the same with the next corner in place of the position; 0: the position matters
};

/// The polygons between the place where an agent stands and the one where it wants to be. The first one may be 0: then
/// it stands nowhere.
struct PathCorridor
{
    using bitwise_movable = PathCorridor;

    /// Begins a corridor for an agent that stands still.
    void Reset(NavMeshPolyRef poly, const Vector3f& point, const NavMesh& navMesh);
    void SetPath(const NavMeshPolyRef* path, int32_t count, const Vector3f& target, bool isPartial,
                 const NavMeshQuery& query);
    /// Moves the agent along the ground, as near to the position as that leads.
    void MovePosition(const Vector3f& position, const NavMeshQuery& query, const QueryFilter& filter);
    /// Finds the next corners, without those that are already reached, up to the first off-mesh connection. The buffer
    /// stays as it is if nothing has changed since it was filled.
    NavMeshStatus FindCorners(CornerBuffer& corners, const NavMeshQuery& query) const;
    /// Looks for a shorter way to polygons that are near.
    bool OptimizePathTopology(NavMeshQuery& query, const QueryFilter& filter);
    /// Whether the mesh has got or lost ways since the path was found.
    bool IsStale(const NavMesh& navMesh) const
    {
        return m_NavMeshVersion == 0 || m_NavMeshVersion != navMesh.GetOffMeshConnectionVersion();
    }

    NavMeshPolyRef GetFirstPoly() const { return m_Path.empty() ? 0 : m_Path[0]; }
    NavMeshPolyRef GetLastPoly() const { return m_Path.empty() ? 0 : m_Path.back(); }

    Vector3f m_Position = Vector3f::kZero;
    Vector3f m_Target = Vector3f::kZero;
    dynamic_array<NavMeshPolyRef> m_Path{kMemAI};
    uint8_t m_Flags = 0;
    uint32_t m_NavMeshVersion = 0;

private:
    bool IsReached(const Vector3f& point, const NavMeshQuery& query) const;
};

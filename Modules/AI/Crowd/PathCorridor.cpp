/*
 * Keeps the way of an agent as a list of polygons that begins below its feet and ends at its
 * target. Reset or SetPath fills the list, MovePosition slides the position over the mesh and puts
 * the front of the list right again, and FindCorners derives the next turns from both.
 * OptimizePathTopology may replace the front by a cheaper way. Position and first polygon belong
 * together, so a path given to SetPath has to begin where the agent stands.
 */
#include "Modules/AI/Crowd/PathCorridor.h"

#include "Modules/AI/NavMesh/NavigationGeometry.h"
#include "Runtime/Core/CityHash.h"

#include <algorithm>

/// The squared distance on the ground. The ground of the tile may be turned, even like a wall.
static float GetFlatDistanceSqr(const Vector3f& a, const Vector3f& b, const NavMeshTile* tile)
{
    const Vector3f offset = tile ? RotateVectorByQuat(Conjugate(tile->m_Rotation), a - b) : a - b;
    return offset.x * offset.x + offset.z * offset.z;
}

void PathCorridor::Reset(NavMeshPolyRef poly, const Vector3f& point, const NavMesh& navMesh)
{
    // The list gets one entry even for 0, so both its ends are 0 then. Position and target keep
    // their old values in that case.
    m_Path.assign(1, poly);
    if (poly != 0)
        m_Position = m_Target = point;
    m_Flags = poly != 0 ? kCorridorValid : 0;
    m_NavMeshVersion = navMesh.GetOffMeshConnectionVersion();
}

void PathCorridor::SetPath(const NavMeshPolyRef* path, int32_t count, const Vector3f& target, bool isPartial,
                           const NavMeshQuery& query)
{
    m_Path.assign(path, path + count);
    m_Flags = isPartial ? kCorridorValid | kCorridorPartial : kCorridorValid;
    // Needs the new list, since the last polygon is taken from it. On a partial path, that is
    // where the way ends, not where the caller wanted to go.
    query.ProjectToPoly(GetLastPoly(), target, m_Target);
}

constexpr float kReachedSqr = 0.0001F;

/// Finds the last polygon of the path on which an agent stands that has entered another one, and its place there. Who
/// walks along an edge stands on both sides of it, and at its end on even more polygons: from some of them, the path
/// would lead back to that end.
static size_t FindLastPolyBelow(const dynamic_array<NavMeshPolyRef>& path, Vector3f& position,
                                const NavMeshQuery& query)
{
    constexpr size_t kMaxSkipped = 8;
    // That is 0.2 in space, against 0.01 on the ground: the height may differ a little, but a
    // bridge above the same place doesn't count.
    constexpr float kSameFloorSqr = 0.04F;
    const Vector3f from = position;
    size_t last = 0;
    // A miss doesn't end the loop, because the path may leave the place and touch it again. All
    // distances count from the old position, so the result can't creep ahead from polygon to
    // polygon.
    for (size_t i = 1; i < path.size() && i <= kMaxSkipped && !IsOffMeshRef(path[i]); ++i)
    {
        Vector3f closest;
        if (NavMeshSucceeded(query.ClosestPointOnPoly(path[i], from, closest)) &&
            SqrMagnitude(closest - from) < kSameFloorSqr &&
            GetFlatDistanceSqr(closest, from, query.GetNavMesh()->GetTileByRef(path[i])) <= kReachedSqr)
        {
            position = closest;
            last = i;
        }
    }
    return last;
}

void PathCorridor::MovePosition(const Vector3f& position, const NavMeshQuery& query, const QueryFilter& filter)
{
    if (GetFlatDistanceSqr(position, m_Position, query.GetNavMesh()->GetTileByRef(GetFirstPoly())) == 0)
        return;
    constexpr int32_t kMaxVisited = 16;
    NavMeshPolyRef visited[kMaxVisited];
    int32_t count;
    Vector3f result;
    if (!NavMeshSucceeded(
            query.MoveLocation(GetFirstPoly(), m_Position, position, filter, result, visited, count, kMaxVisited)))
        return;
    MergePathStartReversed(m_Path, visited, count);
    query.ProjectToPoly(GetFirstPoly(), result, m_Position);
    // With one polygon visited, no edge was crossed. Otherwise the call also shifts the position
    // onto the polygon that becomes the first.
    if (count > 1)
        m_Path.erase(m_Path.begin(), m_Path.begin() + FindLastPolyBelow(m_Path, m_Position, query));
}

bool PathCorridor::IsReached(const Vector3f& point, const NavMeshQuery& query) const
{
    return GetFlatDistanceSqr(point, m_Position, query.GetNavMesh()->GetTileByRef(GetFirstPoly())) <= kReachedSqr;
}

NavMeshStatus PathCorridor::FindCorners(CornerBuffer& corners, const NavMeshQuery& query) const
{
    const NavMeshPolyRef* const path = m_Path.data();
    const int32_t size = m_Path.size();
    const auto getHash = [&](const Vector3f& from, int32_t first)
    {
        const Vector3f ends[] = {from, m_Target};
        const uint64_t seed = CityHash64WithSeed(ends, sizeof(ends), query.GetNavMesh()->GetGroundVersion());
        return CityHash64WithSeed(path + first, (size - first) * sizeof(*path), seed);
    };
    const uint64_t inputHash = getHash(m_Position, 0);
    if (corners.count > 0 && corners.inputHash == inputHash)
        return kNavMeshSuccess;

    // On its way to the next turn, an agent finds the same corners there and behind it.
    PathTurn turn;
    // Stays 0 where the corners depend on the position itself: without a turn ahead, at a turn
    // that is already reached, or with an off-mesh connection before it.
    uint64_t inputHashAtTurn = 0;
    if (size > 0 && NavMeshSucceeded(query.FindTurn({0, m_Position}, m_Target, path, size, turn)) &&
        !IsReached(turn.point, query) && std::none_of(path, path + turn.index, IsOffMeshRef))
        inputHashAtTurn = getHash(turn.point, std::min(turn.index, size - 1));
    const bool isKnown = corners.count > 0 && inputHashAtTurn != 0 && corners.inputHashAtTurn == inputHashAtTurn;
    corners.inputHash = inputHash;
    corners.inputHashAtTurn = inputHashAtTurn;
    if (isKnown)
        return kNavMeshSuccess;

    CornerBuffer found;
    const NavMeshStatus status = query.FindCorners(m_Position, m_Target, path, size, found.points, found.flags,
                                                   found.polys, found.count, kMaxCorners);
    // The hashes are already set, but with a count of 0 the next call searches again, even after a
    // failure.
    corners.count = 0;
    if (!NavMeshSucceeded(status) || found.count == 0)
        return status;

    int32_t first = 0;
    while (first < found.count && !(found.flags[first] & kCornerOffMeshConnection) &&
           IsReached(found.points[first], query))
        ++first;
    // The corner with the off-mesh connection is still copied, and then the loop ends. If all
    // corners are reached, the buffer stays empty and the call succeeds all the same.
    for (int32_t i = first; i < found.count && !(corners.LastFlags() & kCornerOffMeshConnection); ++i)
    {
        corners.points[corners.count] = found.points[i];
        corners.flags[corners.count] = found.flags[i];
        corners.polys[corners.count++] = found.polys[i];
    }
    return kNavMeshSuccess;
}

bool PathCorridor::OptimizePathTopology(NavMeshQuery& query, const QueryFilter& filter)
{
    if (m_Path.size() < 3)
        return false;
    constexpr int32_t kMaxIterations = 8, kMaxPolys = 8;
    NavMeshPolyRef path[kMaxPolys];
    int32_t count = 0;
    query.BeginFindPath(m_Path[0], m_Path.back(), m_Position, m_Target, &filter);
    query.UpdateFindPath(kMaxIterations);
    if (!NavMeshSucceeded(query.EndFindPathWithExisting(m_Path.data(), m_Path.size(), count)) ||
        !NavMeshSucceeded(query.GetPathResult(path, count, kMaxPolys)))
        return false;
    dynamic_array<NavMeshPolyRef> other(m_Path);
    if (!MergePathStart(other, path, count) || other == m_Path)
        return false;
    // The search only estimates lengths, and differently from each place: agents would turn back again and again.
    const auto getCost = [&](const dynamic_array<NavMeshPolyRef>& way)
    { return query.GetPathCost(m_Position, m_Target, way.data(), way.size(), filter); };
    // Equal costs keep the old path, so two ways of the same length don't take turns.
    if (!(getCost(other) < getCost(m_Path)))
        return false;
    m_Path.swap(other);
    return true;
}

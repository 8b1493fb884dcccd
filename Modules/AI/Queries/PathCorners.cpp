/*
 * Pulls a polygon path tight like a string and finds where it bends. FindTurn looks from one turn
 * for the next, and a turn with the index pathSize stands for the end of the path. FindCorners
 * goes from turn to turn and writes corners, adding those where off-mesh connections begin and
 * end. GetPathCost follows the same turns and sums up length times area cost. Positions pass
 * between these methods in world space.
 */
#include "Modules/AI/NavMesh/NavMeshQuery.h"
#include "Modules/AI/NavMesh/NavigationGeometry.h"

#include <cmath>

/// The corners that FindCorners finds.
struct NavMeshQuery::CornerList
{
    // There is no check for room, so callers must make sure that the list isn't full. The three
    // arrays belong to the caller and are filled in step.
    void Add(const Vector3f& position, uint8_t flag, NavMeshPolyRef poly)
    {
        positions[count] = position;
        flags[count] = flag;
        polys[count++] = poly;
    }
    bool IsFull() const { return count >= capacity; }

    Vector3f* positions;
    uint8_t* flags;
    NavMeshPolyRef* polys;
    int32_t capacity;
    int32_t count = 0;
};

namespace
{
/// The way from the apex to a point. Tiny parts of it become 0, so that a straight line stays straight.
Vector3f FromApex(const Vector3f& apex, const Vector3f& point)
{
    // Sideways offsets like 0.00005 would give a cross product just off 0 and with it a turn where
    // there is none.
    const auto clean = [](float value) { return std::abs(value) <= 0.0001F ? 0 : value; };
    const Vector3f offset = point - apex;
    return Vector3f(clean(offset.x), clean(offset.y), clean(offset.z));
}

/// The point of the portal nearest to the line from `from` to `to`.
Vector3f GetCrossing(const Vector3f& left, const Vector3f& right, const Vector3f& from, const Vector3f& to)
{
    const Vector3f u = right - left, v = to - from, w = left - from;
    const float uu = Dot(u, u), uv = Dot(u, v), vv = Dot(v, v), uw = Dot(u, w), vw = Dot(v, w);
    // Solves for the closest points of two lines and keeps the one on the portal. With the portal
    // from (0, 0, 0) to (4, 0, 0) and the line from (1, 0, -2) to (1, 0, 2), den is 256 and s is
    // 64 / 256 = 0.25, which gives (1, 0, 0). The clamp keeps the point between the portal's ends.
    const float den = uu * vv - uv * uv;
    // The lines are parallel, or one of them is a mere point, so no single point is nearest and
    // the middle is taken.
    if (den == 0)
        return (left + right) * 0.5F;
    const float s = std::clamp((uv * vw - vv * uw) / den, 0.0F, 1.0F);
    return left * (1 - s) + right * s;
}
} // namespace

/// Adds where the line from the last corner to the target enters and leaves off-mesh connections, then the target.
/// Returns false when there is no room for more.
bool NavMeshQuery::AppendPortalCorners(int32_t first, int32_t last, const NavMeshPolyRef* path, const Vector3f& target,
                                       bool includeLastPair, CornerList& corners) const
{
    if (corners.IsFull())
        return false;
    // A turn with index k lies on the portal between polygons k - 1 and k, so for a turn that pair
    // is left out: the target is already its corner. The end of the path lies on no portal, so
    // there the last pair counts too.
    for (int32_t i = first; i < (includeLastPair ? last : last - 1); ++i)
    {
        Vector3f left, right;
        if (IsOffMeshRef(path[i]) == IsOffMeshRef(path[i + 1]) ||
            !NavMeshSucceeded(GetPortalPoints(path[i], path[i + 1], left, right)))
            continue;
        // The list is empty here when start and end were the same and FindCorners took the start
        // out again.
        const Vector3f& from = corners.count > 0 ? corners.positions[corners.count - 1] : target;
        corners.Add(GetCrossing(left, right, from, target), IsOffMeshRef(path[i + 1]) ? kCornerOffMeshConnection : 0,
                    path[i + 1]);
        if (corners.IsFull())
            return false;
    }
    corners.Add(target, IsOffMeshRef(path[last]) ? kCornerOffMeshConnection : 0, path[last]);
    return true;
}

NavMeshStatus NavMeshQuery::FindTurn(const PathTurn& from, const Vector3f& end, const NavMeshPolyRef* path,
                                     int32_t pathSize, PathTurn& turn) const
{
    // A funnel from the apex through the portals. Where it closes, the path turns. All of it is in the space of the
    // tile that the apex lies in.
    const NavMeshTile* const tile = m_NavMesh->GetTileByRef(path[from.index]); // none for off-mesh connections
    const auto toLocal = [&](const Vector3f& point) { return tile ? tile->ToLocal(point) : point; };
    const Vector3f apex = toLocal(from.point);
    int32_t leftIndex = -1, rightIndex = -1;
    Vector3f funnelLeft = Vector3f::kZero, funnelRight = Vector3f::kZero;
    for (int32_t i = from.index + 1; i <= pathSize; ++i)
    {
        // After the last portal, the end itself is tested as a portal without width.
        Vector3f left = end, right = end;
        if (i < pathSize && !NavMeshSucceeded(GetPortalPoints(path[i - 1], path[i], left, right)))
            return kNavMeshFailure | kNavMeshInvalidParam;
        left = toLocal(left);
        right = toLocal(right);
        float t;
        if (i == 1 && DistancePointSegmentSqr2D(apex, left, right, t) < 4.0000004e-6F)
            continue; // the agent stands in this portal

        Vector3f l = FromApex(apex, left), r = FromApex(apex, right);
        // The tests below need the sides in a fixed order, whichever way round the portal was
        // given.
        if (Cross2D(l, r) < 0)
            std::swap(l, r);
        // The funnel closes when the new right side lies beyond its left side, or the other way
        // round. At first both sides are zero vectors, whose cross products are 0, so the first
        // portal can't close it.
        const bool turnsLeft = Cross2D(funnelLeft, r) < 0;
        if (turnsLeft || Cross2D(funnelRight, l) > 0)
        {
            const Vector3f corner = apex + (turnsLeft ? funnelLeft : funnelRight);
            turn = {turnsLeft ? leftIndex : rightIndex, tile ? tile->ToWorld(corner) : corner};
            return kNavMeshSuccess;
        }
        // A side only moves inwards, and its index tells which portal set it. That index is
        // greater than from.index, so each turn brings the caller further along the path. On a tie
        // the later portal wins.
        if (Cross2D(funnelLeft, l) >= 0)
        {
            funnelLeft = l;
            leftIndex = i;
        }
        if (Cross2D(funnelRight, r) <= 0)
        {
            funnelRight = r;
            rightIndex = i;
        }
    }
    turn = {pathSize, end};
    return kNavMeshSuccess;
}

NavMeshStatus NavMeshQuery::FindCorners(const Vector3f& start, const Vector3f& end, const NavMeshPolyRef* path,
                                        int32_t pathSize, Vector3f* corners, uint8_t* flags, NavMeshPolyRef* polys,
                                        int32_t& cornerCount, int32_t maxCorners) const
{
    if (pathSize < 1 || !m_NavMesh->IsValidPolyRef(path[0]))
    {
        cornerCount = 0;
        return kNavMeshFailure | kNavMeshInvalidParam;
    }
    CornerList list{corners, flags, polys, maxCorners};
    const auto finish = [&](NavMeshStatus details)
    {
        cornerCount = list.count;
        return kNavMeshSuccess | details;
    };
    if (list.IsFull())
        return finish(kNavMeshBufferTooSmall);
    list.Add(start, kCornerStart, path[0]);

    PathTurn last{0, start};
    for (PathTurn turn;; last = turn)
    {
        if (const NavMeshStatus status = FindTurn(last, end, path, pathSize, turn); !NavMeshSucceeded(status))
            return status;
        // Leaving before last is updated keeps the final real turn in it, from which the stretch
        // to the end is added below.
        if (turn.index == pathSize)
            break;
        if (!AppendPortalCorners(last.index, turn.index, path, turn.point, false, list))
            return finish(kNavMeshBufferTooSmall);
    }

    // The end is added further down and would otherwise be there twice. If the start equals the
    // end, only one corner remains.
    if (corners[list.count - 1] == end)
        --list.count;
    if (!AppendPortalCorners(last.index, pathSize - 1, path, end, true, list))
        return finish(kNavMeshBufferTooSmall);
    // Replaces the flag that was just added, so the last corner is marked as the end even on an
    // off-mesh connection.
    flags[list.count - 1] = kCornerEnd;
    return finish(0);
}

float NavMeshQuery::GetPathCost(const Vector3f& start, const Vector3f& end, const NavMeshPolyRef* path,
                                int32_t pathSize, const QueryFilter& filter) const
{
    float cost = 0;
    Vector3f position = start;
    PathTurn last{0, start};
    while (last.index < pathSize)
    {
        PathTurn turn;
        // An infinite cost makes a path with a broken link lose against any that holds together.
        if (!NavMeshSucceeded(FindTurn(last, end, path, pathSize, turn)))
            return __builtin_inff();
        for (int32_t i = last.index; i < turn.index; ++i)
        {
            Vector3f next = turn.point, left, right;
            if (i + 1 < turn.index && NavMeshSucceeded(GetPortalPoints(path[i], path[i + 1], left, right)))
            {
                next = GetCrossing(left, right, last.point, turn.point);
                // Who walks along an edge may cross it anywhere, but doesn't go back for that.
                const Vector3f ahead = turn.point - position;
                const float distance = Dot(next - position, ahead);
                // distance is the step along the way ahead, times the length of that way. With 4
                // to go and a crossing 5 ahead, 20 >= 16 ends the step at the turn. A crossing
                // behind the position adds no length.
                if (distance <= 0 || distance >= SqrMagnitude(ahead))
                    next = distance <= 0 ? position : turn.point;
            }
            // Each polygon charges for its own stretch: 3 units at cost 1 and 2 units at cost 4
            // make 11.
            cost += Magnitude(next - position) * GetPolyCost(m_NavMesh->FindPoly(path[i]), filter);
            position = next;
        }
        last = turn;
    }
    return cost;
}

/*
 * Moves a point over the mesh towards a target without leaving the polygons that a filter lets
 * through. A breadth-first search spreads from the start polygon to neighbours close to the
 * straight way and stops at the first polygon that contains the target. Failing that, the point
 * lands on the nearest spot of an edge that led to no new polygon. Search nodes remember their
 * parents, and from these the polygons passed are written out, start first.
 */
#include "Modules/AI/NavMesh/NavMeshNodePool.h"
#include "Modules/AI/NavMesh/NavMeshQuery.h"
#include "Modules/AI/NavMesh/NavigationGeometry.h"
#include "Modules/AI/Queries/PolyGeometry.h"

#include <cmath>

/// Points on an edge are inside.
static bool IsInside(const Vector3f& point, const PolyGeometry& poly)
{
    const Vector3f* const vertices = poly.vertices;
    // This needs a convex polygon with its inside on the right of each edge, seen with x to the
    // right and z up. For the edge from (0, 0) to (0, 1), the point (0.5, 0.5) gives 0 <= 0.5 and
    // passes. Without vertices the loop doesn't run and the result is true.
    for (int i = 0, j = poly.count - 1; i < poly.count; j = i++)
        if (!((point.z - vertices[j].z) * (vertices[i].x - vertices[j].x) <=
              (point.x - vertices[j].x) * (vertices[i].z - vertices[j].z)))
            return false;
    return true;
}

NavMeshStatus NavMeshQuery::MoveLocation(NavMeshPolyRef startRef, const Vector3f& startPos, const Vector3f& endPos,
                                         const QueryFilter& filter, Vector3f& result, NavMeshPolyRef* visited,
                                         int32_t& visitedCount, int32_t maxVisited, NavMeshNodePool* pool) const
{
    visitedCount = 0;
    const bool isFinite = std::isfinite(Magnitude(endPos)); // what is endlessly far away seems to be in any polygon
    if (!isFinite || !m_NavMesh->IsValidPolyRef(startRef))
        return kNavMeshFailure | kNavMeshInvalidParam;
    if (!filter.Passes(m_NavMesh->GetPolyFlags(startRef)))
        return kNavMeshFailure;
    const NavMeshTile* const startTile = m_NavMesh->GetTileByRef(startRef);
    const auto toLocal = [&](const Vector3f& point) { return startTile ? startTile->ToLocal(point) : point; };
    const Vector3f start = toLocal(startPos), end = toLocal(endPos);

    if (!pool)
        pool = m_TinyNodePool;
    // Nodes that an earlier search closed would otherwise be passed over in this one.
    pool->Clear();
    NavMeshNode* first = pool->GetNode(startRef);
    first->m_ParentAndState = kNodeClosed;
    constexpr uint32_t kMaxWaiting = 48;
    NavMeshNode* queue[kMaxWaiting] = {first}; // a ring

    // Only what lies around the straight way is looked at.
    const Vector3f center = (start + end) * 0.5F;
    // The margin leaves a small circle even when start and end coincide. A way of length 4 gives a
    // radius of 2.001.
    const float radius = Magnitude(end - start) * 0.5F + 0.001F;
    const auto isFarOff = [&](NavMeshPolyRef from, NavMeshPolyRef to, Vector3f left, Vector3f right)
    {
        // Within a tile the edge itself serves as the portal. Across tiles the portal is asked for
        // and brought into the space of the center, and a neighbor without one counts as far off.
        if (!AreInSameTile(to, from))
        {
            if (!NavMeshSucceeded(GetPortalPoints(from, to, left, right)))
                return true;
            left = toLocal(left);
            right = toLocal(right);
        }
        float t;
        return DistancePointSegmentSqr2D(center, left, right, t) > radius * radius;
    };

    Vector3f bestPosition = start;
    float bestDistance = __FLT_MAX__;
    NavMeshNode* bestNode = nullptr;
    for (uint32_t head = 0, tail = 1; head < tail;)
    {
        NavMeshNode& current = *queue[head++ % kMaxWaiting];
        const PolyGeometry poly(*m_NavMesh, current.m_Ref);
        // IsInside would be true for a polygon without vertices, and the search would end here.
        if (poly.count == 0)
            continue;
        if (IsInside(end, poly))
        {
            bestNode = &current;
            bestPosition = end;
            break;
        }
        poly.ForEachEdge(
            [&](const Vector3f& a, const Vector3f& b, std::span<const NavMeshPolyRef> neighbors)
            {
                bool leadsOn = false;
                for (const NavMeshPolyRef ref : neighbors)
                {
                    NavMeshNode* const node = pool->GetNode(ref);
                    if (!node || (node->m_ParentAndState & kNodeClosed) ||
                        !filter.Passes(m_NavMesh->GetPolyFlags(ref)) || isFarOff(current.m_Ref, ref, a, b))
                        continue;
                    leadsOn = true;
                    // Both indices only grow, so their difference is the number waiting. With head
                    // 5 and tail 53 all 48 places are taken, and 53 % 48 = 5 is the one to be read
                    // next. A neighbor turned away here stays open, so another polygon can still
                    // queue it.
                    if (tail - head >= kMaxWaiting)
                        continue;
                    node->m_ParentAndState = kNodeClosed;
                    // This has to follow the assignment, which overwrites the whole field, parent
                    // included.
                    pool->SetParent(*node, &current);
                    queue[tail++ % kMaxWaiting] = node;
                }
                if (leadsOn)
                    return;
                float t;
                const float distance = DistancePointSegmentSqr2D(end, a, b, t);
                if (distance < bestDistance)
                {
                    bestDistance = distance;
                    bestPosition = Lerp(a, b, t);
                    bestNode = &current;
                }
            });
    }

    NavMeshStatus status = kNavMeshSuccess;
    if (bestNode)
    {
        int32_t length;
        for (NavMeshNode* node = pool->ReverseParents(bestNode, length); node && visitedCount < maxVisited;
             node = pool->GetParent(*node))
            visited[visitedCount++] = node->m_Ref;
        // A path that just fills the buffer sets the flag too, such as 16 polygons in 16 places.
        if (visitedCount >= maxVisited)
            status |= kNavMeshBufferTooSmall;
    }
    result = startTile ? startTile->ToWorld(bestPosition) : bestPosition;
    return status;
}

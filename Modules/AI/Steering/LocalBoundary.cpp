/*
 * Gathers the nearest walls around a place on the navmesh, up to eight. Update starts at one
 * polygon, collects those near it, and takes an edge without a passable neighbour behind it as a
 * wall, in world space. Insert keeps the segments sorted by distance, so that a full list gives up
 * its farthest one.
 */
#include "Modules/AI/Steering/LocalBoundary.h"

#include "Modules/AI/NavMesh/NavMeshQuery.h"
#include "Modules/AI/NavMesh/NavigationGeometry.h"

void LocalBoundary::Update(NavMeshPolyRef poly, const Vector3f& position, NavMeshQuery& query,
                           const QueryFilter& filter, float range)
{
    Clear();
    if (!poly)
        return;
    m_Center = position;
    m_PolyRef = poly;

    constexpr int32_t kMaxPolys = 16, kMaxEdges = 18;
    NavMeshPolyRef polys[kMaxPolys], neighbors[kMaxEdges];
    Vector3f points[2 * kMaxEdges];
    int32_t polyCount, edgeCount;
    query.CollectLocalPolygons(poly, position, range, filter, polys, nullptr, polyCount, kMaxPolys);
    for (int32_t i = 0; i < polyCount; ++i)
    {
        const NavMeshTile* tile = query.GetNavMesh()->GetTileByRef(polys[i]);
        if (!NavMeshSucceeded(query.GetPolygonEdgeSegments(polys[i], filter, points, neighbors, edgeCount, kMaxEdges)))
            continue;
        for (int32_t edge = 0; edge < edgeCount; ++edge)
        {
            if (neighbors[edge] && filter.Passes(query.GetNavMesh()->GetPolyFlags(neighbors[edge])))
                continue;
            Segment wall{tile->ToWorld(points[2 * edge]), tile->ToWorld(points[2 * edge + 1])};
            float t;
            wall.distanceSqr = DistancePointSegmentSqr2D(position, wall.start, wall.end, t);
            if (wall.distanceSqr <= range * range)
                Insert(wall);
        }
    }
}

void LocalBoundary::Insert(const Segment& segment)
{
    int32_t place = 0;
    while (place < m_SegmentCount && m_Segments[place].distanceSqr < segment.distanceSqr)
        ++place;
    if (place == kMaxSegments)
        return;
    // The count grows first, so that the copy shifts only what still fits. With 8 segments and
    // place 3 it stays 8, entries 3 to 6 move to 4 to 7, and the old entry 7 is lost.
    m_SegmentCount = std::min(m_SegmentCount + 1, kMaxSegments);
    std::copy_backward(m_Segments + place, m_Segments + m_SegmentCount - 1, m_Segments + m_SegmentCount);
    m_Segments[place] = segment;
}

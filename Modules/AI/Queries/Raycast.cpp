/*
 * Follows a straight line over the mesh, as seen from above, from polygon to polygon until it ends
 * or meets an edge that it may not cross. Raycast clips the line against the current polygon, adds
 * the part inside to the distance and the cost, and asks FindPolyBehindEdge for the polygon beyond
 * the exit edge. That one goes through the polygon's links and uses LeadsThrough to pick the right
 * one where several share an edge. No search state is touched.
 */
#include "Modules/AI/NavMesh/NavMeshQuery.h"
#include "Modules/AI/NavMesh/NavigationGeometry.h"

#include <cmath>

namespace
{
/// Whether a link that covers only a part of an edge does so where the ray crosses it.
bool LeadsThrough(const NavMeshPolyLink& link, const Vector3f& a, const Vector3f& b, const Vector3f& crossing)
{
    if (link.m_Side == kSideInternal || (link.m_BMin == 0 && link.m_BMax == 255))
        return true;
    // Edges on an X side run along z, the others along x. If one runs from z = 0 to z = 8 and the
    // link covers 0.25 to 0.5 of it, a crossing at z = 3 lies within 2 to 4 and passes, one at z =
    // 5 does not.
    const int axis = link.m_Side == kSidePlusX || link.m_Side == kSideMinusX ? 2 : 0;
    const float from = a[axis] + (b[axis] - a[axis]) * link.GetBegin();
    const float to = a[axis] + (b[axis] - a[axis]) * link.GetEnd();
    return std::min(from, to) <= crossing[axis] && crossing[axis] <= std::max(from, to);
}

struct PolyPlace
{
    NavMeshPolyRef ref = 0;
    const NavMeshTile* tile = nullptr;
    const NavMeshPoly* poly = nullptr;
};

/// Returns the polygon that the ray comes to when it leaves another one over the edge from `a` to `b`. There may be
/// none.
PolyPlace FindPolyBehindEdge(const NavMesh& navMesh, const NavMeshTile& tile, const NavMeshPoly& poly, int edge,
                             const Vector3f& a, const Vector3f& b, const Vector3f& crossing)
{
    for (uint32_t i = tile.m_PolyFirstLink[&poly - tile.m_Polys]; i != kNavMeshNone; i = navMesh.GetLink(i).m_Next)
    {
        const NavMeshPolyLink& link = navMesh.GetLink(i);
        PolyPlace next = {link.m_Ref};
        if (link.m_Edge == edge && !IsOffMeshRef(link.m_Ref) && LeadsThrough(link, a, b, crossing) &&
            NavMeshSucceeded(navMesh.GetTileAndPolyByRef(link.m_Ref, next.tile, next.poly)) &&
            next.tile->GetOutline(*next.poly).hasArea)
            return next;
    }
    return {};
}
} // namespace

NavMeshStatus NavMeshQuery::Raycast(NavMeshPolyRef startRef, const Vector3f& startPos, const Vector3f& endPos,
                                    const QueryFilter& filter, NavMeshRaycastHit& hit, NavMeshPolyRef* polys,
                                    int32_t* polyCount, int32_t maxPolys) const
{
    hit = NavMeshRaycastHit();
    int32_t ignored;
    int32_t& count = polyCount ? *polyCount : ignored;
    count = 0;
    const NavMeshTile* const startTile = m_NavMesh->GetTileByRef(startRef);
    if (!startTile)
        return kNavMeshFailure | kNavMeshInvalidParam;
    // The line stays in the start tile's space for the whole walk, and the corners of later tiles
    // are compared with it as they are.
    const Vector3f start = startTile->ToLocal(startPos), end = startTile->ToLocal(endPos);
    const NavMeshTile* tile = nullptr;
    const NavMeshPoly* poly = nullptr; // none for off-mesh connections
    if (!IsOffMeshRef(startRef))
        m_NavMesh->GetTileAndPolyByRef(startRef, tile, poly);
    const bool isStartUsable = poly && tile->GetOutline(*poly).hasArea;

    NavMeshStatus status = kNavMeshSuccess;
    NavMeshPolyRef current = startRef, previous = startRef, checkpoint = 0;
    float cost = 0;
    constexpr int kMaxVisits = 65536; // whatever rounding and damaged tiles do
    for (int visits = 0; visits < kMaxVisits; ++visits)
    {
        hit.m_LastPoly = previous;
        hit.m_HitPoly = current;
        if (!poly || poly->m_VertCount == 0)
            break;
        Vector3f vertices[kNavMeshVertsPerPoly];
        for (int i = 0; i < poly->m_VertCount; ++i)
            vertices[i] = tile->m_Verts[poly->m_Verts[i]];

        float tmin, tmax;
        int entry, exit;
        const bool crosses = IntersectSegmentPoly2D(start, end, vertices, poly->m_VertCount, tmin, tmax, entry, exit);
        const bool startsBeside = current == startRef && tmax <= 0;
        // A line that misses the polygon ends the walk, with m_HitPoly still naming it. The start
        // polygon is excused when the line begins on or beyond its edge.
        if (exit != -1 && !crosses && !startsBeside)
            break;
        // The distance can only grow, even if rounding gives a smaller tmax. The cost is summed in
        // fractions of the line: 0.3 at cost 1 and 0.2 at cost 2 give 0.7, which becomes 7 for a
        // line of 10 m at the end.
        if (tmax > hit.m_T)
        {
            cost += (tmax - hit.m_T) * filter.m_AreaCost[poly->m_Area];
            hit.m_T = tmax;
        }
        if (count < maxPolys)
            polys[count++] = current;
        else
            status |= kNavMeshBufferTooSmall;
        hit.m_LastPoly = current;
        if (exit == -1)
        {
            hit.m_T = 1;
            break;
        }

        const Vector3f &a = vertices[exit], &b = vertices[(exit + 1) % poly->m_VertCount];
        const Vector3f crossing = Lerp(start, end, tmax);
        const PolyPlace next = FindPolyBehindEdge(*m_NavMesh, *tile, *poly, exit, a, b, crossing);
        // Each fifth visit sets a new mark, and coming back to it counts as blocked. That catches
        // circles of up to five polygons; kMaxVisits ends longer ones.
        if (visits % 5 == 0)
            checkpoint = current; // rounding could lead in a circle
        if (!next.ref || !filter.Passes(next.poly->m_Flags) || !isStartUsable || next.ref == checkpoint)
        {
            hit.m_HitPoly = next.ref;
            // Points back into the polygon, whose corners run clockwise from above: the edge from
            // (1, 0, 4) to (2, 0, 4) gives (0, 0, -1).
            const Vector3f normal(b.z - a.z, 0, a.x - b.x);
            if (const float length = SqrMagnitude(normal); length > 0)
                hit.m_Normal = startTile->DirectionToWorld(normal / std::sqrt(length));
            break;
        }
        previous = current;
        current = next.ref;
        tile = next.tile;
        poly = next.poly;
    }
    hit.m_PathCost = Magnitude(endPos - startPos) * cost;
    return status;
}

/*
 * Ties a query to a mesh, gives it the memory for searches, and answers questions about places:
 * the nearest polygon, the closest point, the height and the up axis. Polygons are measured in
 * their tile's space, so positions in the world go through ToLocal first and results through
 * ToWorld. ClosestPointOnPolyInTile does the main work, also for FindNearestPoly, which runs it on
 * the polygons that pass the filter. References may name off-mesh connections too, which have no
 * triangles and are handled on their own. The methods use the mesh without a check, so Init must
 * have been given one.
 */
#include "Modules/AI/NavMesh/NavMeshQuery.h"

#include "Modules/AI/NavMesh/NavMeshNodePool.h"
#include "Modules/AI/NavMesh/NavigationGeometry.h"

// Paths, rays and walls stand in Modules/AI/Queries/.

namespace
{
// Compared with squared distances: it stands for about 0.00035 units.
constexpr float kOnEdgeDistanceSqr = __FLT_EPSILON__;

/// Returns FLT_MAX for a polygon without triangles.
float GetHeight(const NavMeshTile& tile, const NavMeshPoly& poly, const Vector3f& position)
{
    float height = __FLT_MAX__;
    for (int n = 0; n < tile.GetDetail(poly).m_TriCount; ++n)
    {
        Vector3f corners[3];
        tile.GetDetailTriangle(poly, n, corners);
        // The first triangle that covers the position decides, even if others lie above or below
        // it.
        if (ClosestHeightOnTriangle(position, corners[0], corners[1], corners[2], height))
            return height;
    }
    // The point may lie just beside all triangles.
    float nearest = __FLT_MAX__;
    // Takes the height from the edge that is nearest as seen from above: a quarter of the way
    // along one that rises from 2 to 4, it is 2.5. Positions far outside get a height in this way
    // too, as GetPolyHeight and ProjectToPoly don't check whether they lie over the polygon.
    tile.ForEachDetailEdge(poly,
                           [&](const NavMeshTileLayout::DetailEdge& edge)
                           {
                               float t;
                               const float distance = DistancePointSegmentSqr2D(position, edge.start, edge.end, t);
                               if (distance < nearest)
                               {
                                   nearest = distance;
                                   height = edge.start.y + (edge.end.y - edge.start.y) * t;
                               }
                           });
    return height;
}

/// How far between the ends of a connection somebody is, from 0 at the start to 1 at the end.
float GetWayFromStart(const Vector3f& position, const Vector3f& start, const Vector3f& end)
{
    // Uses distances to both ends instead of a projection, so the result stays between 0 and 1
    // wherever the position is. With 3 to the start and 1 to the end, it is 0.75. The sum is 0
    // only when all three points are the same.
    const float fromStart = Magnitude(position - start), fromEnd = Magnitude(position - end);
    const float sum = fromStart + fromEnd;
    return sum > 0 ? fromStart / sum : 0;
}

// Keeps two winners, because the caller decides only afterwards whether a polygon over or under
// the centre takes precedence. For those only the height difference counts, for the others the
// whole distance. Both are squared, and can be compared with each other.
struct NearestPolyCallback : PolyQueryCallback
{
    struct Candidate
    {
        NavMeshPolyRef ref = 0;
        float distance = __FLT_MAX__;
        Vector3f point; // in the tile's space

        void Offer(NavMeshPolyRef newRef, float newDistance, const Vector3f& newPoint)
        {
            // At equal distances, the first one offered stays.
            if (newDistance < distance)
                *this = {newRef, newDistance, newPoint};
        }
    };

    NearestPolyCallback(const NavMeshQuery& query, const Vector3f& center, const QueryFilter& filter)
        : m_Query(query), m_Center(center), m_Filter(filter)
    {
    }

    void Process(const NavMeshTile& tile, const NavMeshPolyRef* refs, const NavMeshPoly* const* polys,
                 int count) override
    {
        const Vector3f center = tile.ToLocal(m_Center);
        for (int i = 0; i < count; ++i)
        {
            if (!m_Filter.Passes(polys[i]->m_Flags))
                continue;
            Vector3f point;
            if (m_Query.ClosestPointOnPolyInTile(tile, *polys[i], center, point))
                m_Containing.Offer(refs[i], (point.y - center.y) * (point.y - center.y), point);
            else
                m_Outside.Offer(refs[i], SqrMagnitude(point - center), point);
        }
    }

    const NavMeshQuery& m_Query;
    const Vector3f m_Center;
    const QueryFilter& m_Filter;
    Candidate m_Containing, m_Outside;
};

// Stores references until the array is full. Later batches still arrive, but nothing more is taken
// from them.
struct CollectPolysCallback : PolyQueryCallback
{
    CollectPolysCallback(const QueryFilter& filter, NavMeshPolyRef* refs, int32_t maxRefs)
        : m_Filter(filter), m_Refs(refs), m_MaxRefs(maxRefs)
    {
    }

    void Process(const NavMeshTile&, const NavMeshPolyRef* refs, const NavMeshPoly* const* polys, int count) override
    {
        for (int i = 0; i < count && m_Count < m_MaxRefs; ++i)
            if (m_Filter.Passes(polys[i]->m_Flags))
                m_Refs[m_Count++] = refs[i];
    }

    const QueryFilter& m_Filter;
    NavMeshPolyRef* const m_Refs;
    const int32_t m_MaxRefs;
    int32_t m_Count = 0;
};
} // namespace

NavMeshQuery::~NavMeshQuery()
{
    Release();
}

void NavMeshQuery::Release()
{
    // The mesh lists its queries so that it can clear their pointer when it goes. If it went
    // first, there is nothing to leave.
    if (m_NavMesh)
        erase(m_NavMesh->m_Queries, this);
    m_NavMesh = nullptr;
    // Comes before the pools are deleted, since the search points to nodes in them.
    ClearSearch();
    DeleteWithLabel(m_TinyNodePool, kMemAI);
    DeleteWithLabel(m_NodePool, kMemAI);
    DeleteWithLabel(m_OpenList, kMemAI);
    // Cleared so that Release can run again: Init calls it first, and the destructor calls it once
    // more.
    m_TinyNodePool = m_NodePool = nullptr;
    m_OpenList = nullptr;
}

NavMeshStatus NavMeshQuery::Init(NavMesh* navMesh, int32_t maxNodes)
{
    // Lets go of the former mesh and memory, even if the new mesh is null.
    Release();
    if (!navMesh)
        return kNavMeshFailure;
    m_NavMesh = navMesh;
    // The query is registered before its memory is there. After a failure it still has the mesh,
    // so GetNavMesh doesn't tell whether Init succeeded: look at the status.
    m_NavMesh->m_Queries.push_back(this);
    m_Filter = QueryFilter();

    m_TinyNodePool = NewWithLabel<NavMeshNodePool>(kMemAI, kTinyPoolSize, kTinyPoolSize / 2);
    if (!m_TinyNodePool->IsValid())
        return kNavMeshFailure | kNavMeshOutOfMemory;
    // Without nodes, the large pool and the open list stay null, but questions about places work.
    if (maxNodes <= 0)
        return kNavMeshSuccess;
    maxNodes = std::min(maxNodes, kMaxPoolSize);
    // The smallest power of two that isn't below the number of nodes: 1000 nodes get 1024, and
    // 4096 get 4096.
    int32_t hashSize = 2;
    while (hashSize < maxNodes)
        hashSize *= 2;
    m_NodePool = NewWithLabel<NavMeshNodePool>(kMemAI, maxNodes, hashSize);
    m_OpenList = NewWithLabel<NavMeshNodeQueue>(kMemAI, maxNodes + 1);
    return m_NodePool->IsValid() && m_OpenList->IsValid() ? kNavMeshSuccess : kNavMeshFailure | kNavMeshOutOfMemory;
}

NavMeshStatus NavMeshQuery::ClosestPointOnPoly(const NavMeshFoundPoly& poly, const Vector3f& position,
                                               Vector3f& closest) const
{
    if (poly.poly)
    {
        ClosestPointOnPolyInTile(*poly.tile, *poly.poly, poly.tile->ToLocal(position), closest);
        closest = poly.tile->ToWorld(closest);
        return kNavMeshSuccess;
    }
    const OffMeshConnection* const connection = poly.connection;
    if (!connection)
        return kNavMeshFailure | kNavMeshInvalidParam;
    const OffMeshConnectionEnd(&ends)[2] = connection->m_Ends;
    // A connection counts only while both of its ends are attached to polygons.
    if (!ends[0].m_ConnectedPoly || !ends[1].m_ConnectedPoly)
        return kNavMeshFailure;
    // A narrow connection has just two points. If both are equally near, the end is taken.
    if (!connection->IsWide())
    {
        const Vector3f &start = ends[0].m_SegmentStart, &end = ends[1].m_SegmentStart;
        closest = SqrMagnitude(start - position) < SqrMagnitude(end - position) ? start : end;
        return kNavMeshSuccess;
    }
    dynamic_array<Vector3f> segments(kMemTempAlloc);
    // On a wide connection, only the parts that links cover can be used. A link from 0.25 to 0.5
    // on a side of length 4 gives the piece from 1 to 2. `m_Edge` is the index of the end here.
    for (uint32_t i = connection->m_FirstLink; i != kNavMeshNone; i = m_NavMesh->GetLink(i).m_Next)
    {
        const NavMeshPolyLink& link = m_NavMesh->GetLink(i);
        const OffMeshConnectionEnd& end = ends[link.m_Edge];
        segments.push_back(Lerp(end.m_SegmentStart, end.m_SegmentEnd, link.GetBegin()));
        segments.push_back(Lerp(end.m_SegmentStart, end.m_SegmentEnd, link.GetEnd()));
    }
    closest = Vector3f::kInfinity;
    ClosestPointOnSegmentList(segments, position, closest);
    return kNavMeshSuccess;
}

/// Seen from above. Moves a position that is on an edge, or just beside it, onto that.
static bool LiesOver(const NavMeshTile& tile, const NavMeshPoly& poly, Vector3f& position)
{
    bool isInside = false, isOnEdge = false;
    Vector3f onEdge;
    for (int i = 0, j = poly.m_VertCount - 1; i < poly.m_VertCount; j = i++)
    {
        const Vector3f &from = tile.m_Verts[poly.m_Verts[j]], &to = tile.m_Verts[poly.m_Verts[i]];
        // Counts the edges to the right of the position; an odd number means inside. In a square
        // from 0 to 4, the position (1, 1) has only the edge at x = 4 to its right. The first
        // condition counts a shared corner once, and also rules out a division by zero.
        if ((to.z > position.z) != (from.z > position.z) &&
            position.x < (from.x - to.x) * (position.z - to.z) / (from.z - to.z) + to.x)
            isInside = !isInside;
        // Only those who stand about on the line of the edge may be on the edge.
        const float dx = to.x - from.x, dz = to.z - from.z;
        const float cross = dx * (position.z - from.z) - dz * (position.x - from.x);
        float t;
        // Compares the squared distance to the whole line without a root or a division. The factor
        // 2 leaves room for rounding, and the exact distance to the segment decides.
        if (cross * cross <= 2 * kOnEdgeDistanceSqr * (dx * dx + dz * dz) &&
            DistancePointSegmentSqr2D(position, from, to, t) < kOnEdgeDistanceSqr)
        {
            isOnEdge = true;
            onEdge = Lerp(from, to, t);
        }
    }
    // A position inside stays where it is, even close to an edge. The height of a moved one comes
    // from the polygon's edge; ClosestPointOnPolyInTile replaces it with that of the detail
    // triangles.
    if (!isInside && isOnEdge)
        position = onEdge;
    return isInside || isOnEdge;
}

bool NavMeshQuery::ClosestPointOnPolyInTile(const NavMeshTile& tile, const NavMeshPoly& poly, const Vector3f& position,
                                            Vector3f& closest) const
{
    const NavMeshOutline& outline = tile.GetOutline(poly);
    closest = position;
    // The outline's box is the cheap test and rules out polygons before their edges are walked.
    // LiesOver changes `closest` only when it returns true.
    if (outline.MayLieOver(position) && LiesOver(tile, poly, closest))
    {
        closest.y = GetHeight(tile, poly, closest);
        return true;
    }
    // An outline without edges leaves the first corner as the answer.
    if (!outline.FindNearestPoint(position, closest) && poly.m_VertCount > 0)
        closest = tile.m_Verts[poly.m_Verts[0]];
    return false;
}

NavMeshStatus NavMeshQuery::GetPolyHeight(NavMeshPolyRef ref, const Vector3f& position, float& height) const
{
    if (const OffMeshConnection* connection = m_NavMesh->GetOffMeshConnectionByRef(ref))
    {
        const Vector3f &start = connection->m_Ends[0].m_SegmentStart, &end = connection->m_Ends[1].m_SegmentStart;
        const float t = GetWayFromStart(position, start, end);
        height = start.y * (1 - t) + end.y * t;
        return kNavMeshSuccess;
    }
    const NavMeshTile* tile;
    const NavMeshPoly* poly;
    if (!NavMeshSucceeded(m_NavMesh->GetTileAndPolyByRef(ref, tile, poly)))
        return kNavMeshFailure | kNavMeshInvalidParam;
    height = GetHeight(*tile, *poly, position);
    return kNavMeshSuccess;
}

NavMeshStatus NavMeshQuery::ProjectToPoly(NavMeshPolyRef ref, const Vector3f& position, Vector3f& projected) const
{
    // Set first, so that an invalid reference gives the position back unchanged.
    projected = position;
    if (const OffMeshConnection* connection = m_NavMesh->GetOffMeshConnectionByRef(ref))
    {
        const auto middle = [](const OffMeshConnectionEnd& end)
        { return (end.m_SegmentStart + end.m_SegmentEnd) * 0.5F; };
        // The ends of a wide connection are segments, so their middles stand for them.
        const Vector3f start = middle(connection->m_Ends[0]), end = middle(connection->m_Ends[1]);
        const float t = GetWayFromStart(position, start, end);
        projected = start * (1 - t) + end * t;
        return kNavMeshSuccess;
    }
    const NavMeshTile* tile;
    const NavMeshPoly* poly;
    if (!NavMeshSucceeded(m_NavMesh->GetTileAndPolyByRef(ref, tile, poly)))
        return kNavMeshFailure | kNavMeshInvalidParam;
    Vector3f local = tile->ToLocal(position);
    // Moves along the tile's up axis. On a tilted surface, x and z in the world change as well.
    local.y = GetHeight(*tile, *poly, local);
    projected = tile->ToWorld(local);
    return kNavMeshSuccess;
}

NavMeshStatus NavMeshQuery::GetPolyUpAxis(NavMeshPolyRef ref, Vector3f& up) const
{
    if (const OffMeshConnection* connection = m_NavMesh->GetOffMeshConnectionByRef(ref))
    {
        up = connection->m_Up;
        return kNavMeshSuccess;
    }
    // The tile is enough, as its polygons share one up axis.
    const NavMeshTile* tile = m_NavMesh->GetTileByRef(ref);
    if (!tile)
        return kNavMeshFailure | kNavMeshInvalidParam;
    up = tile->DirectionToWorld(Vector3f::kYAxis);
    return kNavMeshSuccess;
}

NavMeshPolyRef NavMeshQuery::FindNearestPoly(const Vector3f& center, const Vector3f& extents, const QueryFilter& filter,
                                             bool preferContaining, Vector3f& nearest) const
{
    // Mostly there is ground close by. What lies farther away can't take its place.
    constexpr float kClose = 1, kRounding = 0.01F;
    NearestPolyCallback found(*this, center, filter);
    m_NavMesh->QueryPolygons(filter.m_AgentTypeId, center,
                             {std::min(extents.x, kClose), extents.y, std::min(extents.z, kClose)}, found);
    // The candidates hold squares. If nothing was found, the root of FLT_MAX is still far larger
    // than usual extents, and leads to the second search.
    const float distance =
        kRounding + std::sqrt(preferContaining ? found.m_Containing.distance
                                               : std::min(found.m_Containing.distance, found.m_Outside.distance));
    const float least = std::min({extents.x, extents.y, extents.z});
    // The first search was complete if a ball of this radius fits into its box. With extents of 5,
    // a polygon at 0.5 ends the search, while one at 2 leads to a second box that reaches 2.01 to
    // the sides. If the ball doesn't fit into the caller's box either, all of that is searched.
    if (std::max(extents.x, extents.z) > kClose && distance > std::min(least, kClose))
    {
        found.m_Containing = found.m_Outside = {};
        m_NavMesh->QueryPolygons(filter.m_AgentTypeId, center,
                                 distance <= least ? Vector3f(distance, extents.y, distance) : extents, found);
    }

    const MinMaxAABB box(center - extents, center + extents);
    // The polygons come from a comparison of bounds, so the point itself must be checked against
    // the caller's box. `nearest` is written only for an accepted candidate; if none is, it stays
    // as it was and the result is 0.
    const auto accept = [&](const NearestPolyCallback::Candidate& candidate)
    {
        const NavMeshTile* tile = m_NavMesh->GetTileByRef(candidate.ref);
        const Vector3f point = tile ? tile->ToWorld(candidate.point) : Vector3f::kZero;
        const bool isInBox = tile && box.Contains(point);
        if (isInBox)
            nearest = point;
        return isInBox;
    };
    // The order matters, as both calls write `nearest`: an accepted containing polygon replaces
    // the point of the outside one, and a rejected one leaves it.
    const NavMeshPolyRef outside = accept(found.m_Outside) ? found.m_Outside.ref : 0;
    // With ground 3 below the centre and another polygon 2 away, 9 is compared with 4, and the
    // other one wins unless `preferContaining` is set. It also wins a tie.
    if (!preferContaining && outside && found.m_Containing.distance >= found.m_Outside.distance)
        return outside;
    return accept(found.m_Containing) ? found.m_Containing.ref : outside;
}

int32_t NavMeshQuery::QueryPolygons(const Vector3f& center, const Vector3f& extents, const QueryFilter& filter,
                                    NavMeshPolyRef* refs, int32_t maxRefs) const
{
    CollectPolysCallback found(filter, refs, maxRefs);
    m_NavMesh->QueryPolygons(filter.m_AgentTypeId, center, extents, found);
    // A result equal to `maxRefs` may mean that there were more.
    return found.m_Count;
}

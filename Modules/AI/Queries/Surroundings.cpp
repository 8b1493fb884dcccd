/*
 * Answers what lies around a place on the mesh: the nearest wall, the polygons within a radius and
 * the borders of one polygon. FindClosestEdge spreads out from the start by distance through
 * ReachNode, and it clears m_NodePool and m_OpenList, so a path search that is under way is lost.
 * CollectLocalPolygons goes in rings and marks its polygons in m_TinyNodePool, which leaves a path
 * search alone. GetPolygonEdgeSegments keeps no state and sorts the links of a border edge in
 * EdgeIntervals to find the gaps between them.
 */
#include "Modules/AI/NavMesh/NavMeshNodePool.h"
#include "Modules/AI/NavMesh/NavMeshQuery.h"
#include "Modules/AI/NavMesh/NavigationGeometry.h"
#include "Modules/AI/Queries/PolyGeometry.h"

#include <algorithm>
#include <cmath>

namespace
{
void Project(const PolyCorners& poly, const Vector3f& axis, float& min, float& max)
{
    min = __FLT_MAX__;
    max = -__FLT_MAX__;
    for (int i = 0; i < poly.count; ++i)
    {
        const float along = poly.vertices[i].x * axis.x + poly.vertices[i].z * axis.z;
        min = std::min(min, along);
        max = std::max(max, along);
    }
}

/// Whether the polygons overlap by more than a hair, as seen from above.
bool DoOverlap(const PolyCorners& a, const PolyCorners& b)
{
    if (a.count == 0 || b.count == 0)
        return false;
    for (const PolyCorners* poly : {&a, &b})
        for (int i = 0, j = poly->count - 1; i < poly->count; j = i++)
        {
            const Vector3f &from = poly->vertices[j], &to = poly->vertices[i];
            // Convex shapes are apart if they are so along the perpendicular of at least one edge,
            // so the edges of both are tried. Squares from x = 0 to 1 and from 1 to 2 just touch:
            // 1 is more than 1 - 0.0001, and they do not count as overlapping.
            const Vector3f axis(to.z - from.z, 0, from.x - to.x);
            float minA, maxA, minB, maxB;
            Project(a, axis, minA, maxA);
            Project(b, axis, minB, maxB);
            if (minA + 0.0001F > maxB || minB > maxA - 0.0001F)
                return false;
        }
    return true;
}

/// A part of a border edge, in 1/255 of its length, and what it leads to.
struct EdgeInterval
{
    // Wider than the bytes of a link, because the end marks -1 and 256 have to fit.
    int16_t start, end;
    NavMeshPolyRef ref;
};

struct EdgeIntervals
{
    /// Inserts the interval in front of the first one that begins where this one ends, or later.
    void Insert(const EdgeInterval& interval)
    {
        if (count == kCapacity)
            return;
        // This keeps intervals sorted as long as they do not overlap: with 0 to 127 and 200 to 255
        // in the list, 127 to 200 lands between them, since 200 is the first start that is not
        // below its end.
        EdgeInterval* place = std::find_if(intervals, intervals + count,
                                           [&](const EdgeInterval& other) { return other.start >= interval.end; });
        std::copy_backward(place, intervals + count, intervals + count + 1);
        *place = interval;
        ++count;
    }

    static constexpr int kCapacity = 16;
    EdgeInterval intervals[kCapacity];
    int count = 0;
};
} // namespace

/// Goes to a polygon from another node, unless a shorter way there is known already. Returns false when there is no
/// room for the polygon's node.
bool NavMeshQuery::ReachNode(NavMeshPolyRef ref, const Vector3f& entry, const NavMeshNode& from)
{
    NavMeshNode* const node = m_NodePool->GetNode(ref);
    if (!node)
        return false;
    const uint32_t state = node->m_ParentAndState & (kNodeOpen | kNodeClosed);
    // There is no heuristic here and distances do not shrink along the way, so a closed node is
    // final, unlike in the path search.
    if (state & kNodeClosed)
        return true;
    if (!state)
        node->m_Pos = entry;
    const float total = from.m_Total + Magnitude(node->m_Pos - from.m_Pos);
    if (state && !(total < node->m_Total))
        return true;
    node->m_Total = total;
    node->m_ParentAndState = kNodeOpen;
    m_NodePool->SetParent(*node, &from);
    if (state)
        m_OpenList->Modify(node);
    else
        m_OpenList->Push(node);
    return true;
}

NavMeshStatus NavMeshQuery::FindClosestEdge(NavMeshPolyRef startRef, const Vector3f& center, const QueryFilter& filter,
                                            float& distance, Vector3f& position, Vector3f& normal, uint32_t* flags)
{
    const NavMeshTile* const startTile = m_NavMesh->GetTileByRef(startRef);
    if (!startTile || !m_NodePool)
        return kNavMeshFailure | kNavMeshInvalidParam;
    const Vector3f from = startTile->ToLocal(center);
    ClearSearch();
    m_NodePool->Clear();
    m_OpenList->Clear();
    NavMeshNode* start = m_NodePool->GetNode(startRef);
    start->m_Pos = from;
    start->m_ParentAndState = kNodeOpen;
    m_OpenList->Push(start);

    // Polygons are left out when they lie farther than the best wall.
    const auto isOpen = [&](NavMeshPolyRef ref) { return filter.Passes(m_NavMesh->GetPolyFlags(ref)); };
    NavMeshStatus status = kNavMeshSuccess;
    float best = __FLT_MAX__;
    Vector3f wall = Vector3f::kZero; // across it
    while (!m_OpenList->IsEmpty())
    {
        NavMeshNode& node = *m_OpenList->Pop();
        node.m_ParentAndState = (node.m_ParentAndState & kNodeParentMask) | kNodeClosed;
        const NavMeshNode* parent = m_NodePool->GetParent(node);
        const PolyGeometry poly(*m_NavMesh, node.m_Ref);
        poly.ForEachEdge(
            [&](const Vector3f& a, const Vector3f& b, std::span<const NavMeshPolyRef> neighbors)
            {
                // One neighbour that may be entered is enough for the edge not to count as a wall,
                // even if it covers just a part of it.
                if (std::ranges::any_of(neighbors, isOpen))
                    return;
                float t;
                const float toWall = DistancePointSegmentSqr2D(from, a, b, t);
                if (toWall > best)
                    return;
                best = toWall;
                position = Lerp(a, b, t);
                wall = Vector3f(b.z - a.z, 0, a.x - b.x);
                if (flags)
                    *flags = m_NavMesh->GetPolyFlags(node.m_Ref);
            });
        // The walls come first, so that best is as small as it can be before neighbours are
        // judged. An edge farther away than the best wall cannot lead to a nearer one.
        poly.ForEachEdge(
            [&](const Vector3f& a, const Vector3f& b, std::span<const NavMeshPolyRef> neighbors)
            {
                float t;
                if (neighbors.empty() || DistancePointSegmentSqr2D(from, a, b, t) > best)
                    return;
                for (const NavMeshPolyRef ref : neighbors)
                    if (!(parent && ref == parent->m_Ref) && isOpen(ref) && !ReachNode(ref, (a + b) * 0.5F, node))
                        status |= kNavMeshOutOfNodes;
            });
    }

    distance = std::sqrt(best);
    normal = Vector3f::kZero;
    // No wall was found. position and flags are left as they were, and distance is the root of the
    // largest float.
    if (best == __FLT_MAX__)
        return status;
    // On the wall, or just behind it, that one decides. Farther away it may be in line with a corner.
    constexpr float kOnWallSqr = 0.0001F;
    // Has to be computed before position is turned into world space, as from is in the tile's
    // space.
    const Vector3f away(from.x - position.x, 0, from.z - position.z);
    // At 0.005 m in front of a wall 1 m long the product is 0.005, and the direction away from it
    // is used. On the wall it is 0, and behind it negative, so the wall's own perpendicular is
    // taken, which points into the polygon.
    normal = best > kOnWallSqr || Dot(away, wall) > 0.0001F ? Normalize(away) : NormalizeSafe(wall);
    normal = startTile->DirectionToWorld(normal);
    position = startTile->ToWorld(position);
    return status;
}

NavMeshStatus NavMeshQuery::CollectLocalPolygons(NavMeshPolyRef startRef, const Vector3f& center, float radius,
                                                 const QueryFilter& filter, NavMeshPolyRef* refs,
                                                 NavMeshPolyRef* parents, int32_t& count, int32_t maxCount)
{
    count = 0;
    if (!m_NavMesh->IsValidPolyRef(startRef))
        return kNavMeshFailure | kNavMeshInvalidParam;
    const auto store = [&](NavMeshPolyRef ref, NavMeshPolyRef parent)
    {
        if (count >= maxCount)
            return false;
        refs[count] = ref;
        if (parents)
            parents[count] = parent;
        ++count;
        return true;
    };

    // The nodes serve as marks here: closed means that the polygon was dealt with. No costs or
    // parents are kept in them.
    m_TinyNodePool->Clear();
    NavMeshNode* node = m_TinyNodePool->GetNode(startRef);
    node->m_ParentAndState = kNodeClosed;
    if (!store(startRef, 0))
        return kNavMeshSuccess | kNavMeshBufferTooSmall;

    constexpr int kMaxWaiting = 48;
    NavMeshPolyRef queue[kTinyPoolSize] = {startRef}; // each polygon waits but once
    for (int first = 0, last = 1; first < last; ++first)
    {
        const NavMeshPolyRef current = queue[first];
        const uint32_t firstLink = m_NavMesh->GetFirstLink(current);
        for (uint32_t i = firstLink; i != kNavMeshNone; i = m_NavMesh->GetLink(i).m_Next)
        {
            const NavMeshPolyRef ref = m_NavMesh->GetLink(i).m_Ref;
            Vector3f left, right;
            float t;
            // A full pool gives no node, and the polygon is then passed over. One that fails a
            // later test is not marked, so another polygon may still reach it over a nearer edge.
            if (IsOffMeshRef(ref) || !(node = m_TinyNodePool->GetNode(ref)) || (node->m_ParentAndState & kNodeClosed) ||
                !filter.Passes(m_NavMesh->GetPolyFlags(ref)) ||
                !NavMeshSucceeded(GetPortalPoints(current, ref, left, right)) ||
                DistancePointSegmentSqr2D(center, left, right, t) > radius * radius)
                continue;
            // Marked before the overlap test, so a polygon that fails it is not tried again from
            // elsewhere.
            node->m_ParentAndState = kNodeClosed;

            const PolyCorners poly(*m_NavMesh, ref);
            // Keeps other floors out: a polygon is dropped if it lies above or below a stored one.
            // Those that the current polygon links to are exempt, so slight overlaps between
            // direct neighbours do no harm.
            const auto isInTheWay = [&](NavMeshPolyRef other) {
                return m_NavMesh->FindLink(firstLink, other) == kNavMeshNone &&
                       DoOverlap(poly, PolyCorners(*m_NavMesh, other));
            };
            if (std::any_of(refs, refs + count, isInTheWay))
                continue;
            if (!store(ref, current))
                return kNavMeshSuccess | kNavMeshBufferTooSmall;
            // When 48 are waiting behind the current one, further polygons are still stored, but
            // the search does not go on from them.
            if (last - first - 1 < kMaxWaiting)
                queue[last++] = ref;
        }
    }
    return kNavMeshSuccess;
}

NavMeshStatus NavMeshQuery::GetPolygonEdgeSegments(NavMeshPolyRef ref, const QueryFilter& filter, Vector3f* segments,
                                                   NavMeshPolyRef* segmentRefs, int32_t& count,
                                                   int32_t maxSegments) const
{
    const NavMeshTile* tile;
    const NavMeshPoly* poly;
    if (IsOffMeshRef(ref) || !NavMeshSucceeded(m_NavMesh->GetTileAndPolyByRef(ref, tile, poly)))
        return kNavMeshFailure | kNavMeshInvalidParam;
    count = 0;
    NavMeshStatus status = kNavMeshSuccess;
    const auto store = [&](const Vector3f& start, const Vector3f& end, NavMeshPolyRef neighbor)
    {
        if (count >= maxSegments)
        {
            status |= kNavMeshBufferTooSmall;
            return;
        }
        // Two points go in for one segment, so the buffer needs room for twice maxSegments.
        segments[2 * count] = start;
        segments[2 * count + 1] = end;
        if (segmentRefs)
            segmentRefs[count] = neighbor;
        ++count;
    };

    for (int i = 0, j = poly->m_VertCount - 1; i < poly->m_VertCount; j = i++)
    {
        const Vector3f &a = tile->m_Verts[poly->m_Verts[j]], &b = tile->m_Verts[poly->m_Verts[i]];
        const uint16_t code = poly->m_Neis[j];
        if (!(code & kNavMeshBorder))
        {
            // Inside a tile the code is the neighbour's index plus one, and 0 means none: code 3
            // is polygon 2 of the same tile.
            const NavMeshPolyRef neighbor = code ? m_NavMesh->GetTileRef(tile) | (code - 1u) : 0;
            // Without segmentRefs just the walls are wanted, and an edge with a passable neighbour
            // is left out.
            if (segmentRefs || !neighbor || !filter.Passes(m_NavMesh->GetPolyFlags(neighbor)))
                store(a, b, neighbor);
            continue;
        }

        EdgeIntervals edge;
        for (uint32_t k = m_NavMesh->GetFirstLink(ref); k != kNavMeshNone; k = m_NavMesh->GetLink(k).m_Next)
        {
            const NavMeshPolyLink& link = m_NavMesh->GetLink(k);
            if (link.m_Edge == j && !IsOffMeshRef(link.m_Ref) && filter.Passes(m_NavMesh->GetPolyFlags(link.m_Ref)))
                edge.Insert({link.m_BMin, link.m_BMax, link.m_Ref});
        }
        // The two marks let the loop below find gaps at the ends as well. With one link from 0 to
        // 127, its end differs from the start of the last mark, 255, and the part from 127 to 255
        // becomes a wall. Without links 0 meets 255, and the whole edge is one.
        edge.Insert({-1, 0, 0});
        edge.Insert({255, 256, 0});
        const auto pointAt = [&](int16_t position) { return Lerp(a, b, position / 255.0F); };
        for (int k = 1; k < edge.count; ++k)
        {
            const EdgeInterval &previous = edge.intervals[k - 1], &interval = edge.intervals[k];
            if (segmentRefs && interval.ref)
                store(pointAt(interval.start), pointAt(interval.end), interval.ref);
            if (previous.end != interval.start)
                store(pointAt(previous.end), pointAt(interval.start), 0);
        }
    }
    return status;
}

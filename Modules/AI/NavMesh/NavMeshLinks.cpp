#include "Modules/AI/NavMesh/NavigationGeometry.h"

#include <algorithm>
#include <cmath>

/// An edge with the heights of its polygon along it.
struct NavMesh::EdgeProfile
{
    static constexpr int kMaxCollected = 64, kMaxPoints = 16;

    int count = 0;
    Vector3f points[kMaxCollected];
};

/// An edge that lies at the border towards another tile.
struct NavMesh::BorderEdge
{
    int32_t poly;
    int edge;
    float across, left, right; ///< from the border, and along it
};

struct NavMesh::ConnectingPoly
{
    NavMeshPolyRef ref;
    float min, max; ///< what both edges cover, along the border
};

namespace
{
/// The coordinate along a border.
float AlongBorder(const Vector3f& point, uint8_t side)
{
    return side == kSidePlusX || side == kSideMinusX ? point.z : point.x;
}
float AcrossBorder(const Vector3f& point, uint8_t side)
{
    return side == kSidePlusX || side == kSideMinusX ? point.x : point.z;
}

/// Heights above a border, from left to right.
struct ProjectedProfile
{
    template <class Profile>
    ProjectedProfile(const Profile& profile, uint8_t side) : count(profile.count)
    {
        for (int i = 0; i < count; ++i)
            points[i] = Vector2f(AlongBorder(profile.points[i], side), profile.points[i].y);
        if (!(points[count - 1].x > points[0].x))
            std::reverse(points, points + count);
    }

    static float GetHeight(const Vector2f& a, const Vector2f& b, float u)
    {
        return b.x > a.x ? a.y + (b.y - a.y) * ((u - a.x) / (b.x - a.x)) : a.y;
    }

    /// Whether they come near each other in height, or cross.
    bool Touches(const ProjectedProfile& other, float tolerance) const
    {
        const float toleranceSqr = tolerance * tolerance;
        for (int i = 1; i < count; ++i)
            for (int j = 1; j < other.count; ++j)
            {
                const Vector2f &a = points[i - 1], &b = points[i], &c = other.points[j - 1], &d = other.points[j];
                const float margin = std::min(0.1F * std::min(b.x - a.x, d.x - c.x), 0.01F);
                const float low = std::max(a.x, c.x) + margin, high = std::min(b.x, d.x) - margin;
                if (!(low <= high))
                    continue;
                const float atLow = GetHeight(c, d, low) - GetHeight(a, b, low);
                const float atHigh = GetHeight(c, d, high) - GetHeight(a, b, high);
                if (atLow * atHigh < 0 || atHigh * atHigh <= toleranceSqr || atLow * atLow <= toleranceSqr)
                    return true;
            }
        return false;
    }

    int count;
    Vector2f points[16];
};

uint8_t ToPortalRange(float t)
{
    return t > 0 ? uint8_t(std::min(t, 1.0F) * 255) : 0;
}

bool IsIdentity(const Vector3f& position, const Quaternionf& rotation)
{
    constexpr float kTolerance = 1e-10F;
    const auto isNear = [&](const Quaternionf& difference) { return Dot(difference, difference) <= kTolerance; };
    return SqrMagnitude(position) <= kTolerance &&
           (isNear(rotation - Quaternionf::kIdentity) || isNear(rotation + Quaternionf::kIdentity));
}

/// Keeps the order. A tile that is at the same place already is replaced.
void AddLocation(dynamic_array<TileLocation>& locations, const TileLocation& added)
{
    auto place = std::ranges::lower_bound(locations, added, &TileLocation::IsBefore);
    if (place == locations.end() || !place->IsAtSamePlaceAs(added))
        place = locations.emplace(place);
    *place = added;
}
} // namespace

// --- Tiles ---

NavMeshStatus NavMesh::AddTile(uint8_t* data, int32_t dataSize, uint32_t flags, int32_t surfaceId,
                               NavMeshPolyRef* tileRef)
{
    CompleteDependencies();
    NavMeshTileLayout layout;
    if (dataSize < int32_t(sizeof(NavMeshTileHeader)))
        return kNavMeshFailure;
    const NavMeshTileHeader& header = *reinterpret_cast<const NavMeshTileHeader*>(data);
    if (!GetTileDataLayout(data, layout))
        return kNavMeshFailure | (header.magic != kNavMeshMagic ? kNavMeshWrongMagic : kNavMeshWrongVersion);
    if (GetTileDataSize(header) != uint64_t(dataSize))
        return kNavMeshFailure;
    if (!IsTileDataConsistent(layout))
        return kNavMeshFailure | kNavMeshWrongVersion; // it was written by other rules

    auto* firstLinks = static_cast<uint32_t*>(
        AllocateWithLabel(header.polyCount * sizeof(uint32_t), 16, kMemAI, kMemoryFailureExpected));
    NavMeshOutline* const outlines = NavMeshOutline::MakeAll(layout);
    const uint32_t index = firstLinks && outlines ? m_Tiles.Allocate() : kNavMeshNone;
    if (index == kNavMeshNone)
    {
        FreeWithLabel(firstLinks, kMemAI);
        FreeWithLabel(outlines, kMemAI);
        return kNavMeshFailure | kNavMeshOutOfMemory;
    }

    NavMeshSurfaceData& surface = FindOrCreateSurface(surfaceId);
    AddLocation(surface.m_Tiles, {header.x, header.y, index});
    const AABB bounds((header.bmin + header.bmax) * 0.5F, (header.bmax - header.bmin) * 0.5F);
    surface.m_WorldBounds.Encapsulate(MinMaxAABB(TransformAABBByPose(bounds, surface.m_Position, surface.m_Rotation)));

    NavMeshTile& tile = m_Tiles[index];
    static_cast<NavMeshTileLayout&>(tile) = layout;
    tile.m_SurfaceId = surfaceId;
    tile.m_PolyFirstLink = firstLinks;
    tile.m_PolyOutlines = outlines;
    tile.m_Data = data;
    tile.m_DataSize = dataSize;
    tile.m_Flags = flags;
    tile.m_Next = 0;
    tile.m_Transformed = !IsIdentity(surface.m_Position, surface.m_Rotation);
    tile.m_Rotation = tile.m_Transformed ? surface.m_Rotation : Quaternionf::kIdentity;
    tile.m_Position = tile.m_Transformed ? surface.m_Position : Vector3f::kZero;

    ConnectIntLinks(index);
    const struct
    {
        uint8_t side;
        int32_t x, y;
    } neighbors[] = {{kSidePlusX, 1, 0}, {kSidePlusZ, 0, 1}, {kSideMinusX, -1, 0}, {kSideMinusZ, 0, -1}};
    for (const auto& [side, x, y] : neighbors)
        if (const NavMeshTile* neighbor = FindTileAt(surface, header.x + x, header.y + y))
        {
            ConnectExtLinks(tile, *neighbor, side, surface.m_Settings.cellSize);
            ConnectExtLinks(*neighbor, tile, OppositeSide(side), surface.m_Settings.cellSize);
        }
    ConnectOffMeshConnectionsForTile(tile);
    if (tileRef)
        *tileRef = GetTileRef(&tile);
    return kNavMeshSuccess;
}

NavMeshStatus NavMesh::RemoveTile(NavMeshPolyRef tileRef, int32_t surfaceId, uint8_t** data, int32_t* dataSize)
{
    CompleteDependencies();
    const NavMeshTile* found = GetTileByRef(tileRef);
    if (!found || !found->IsLive())
        return kNavMeshFailure | kNavMeshInvalidParam;
    const uint32_t index = DecodeTileIndex(tileRef);
    NavMeshTile& tile = m_Tiles[index];

    dynamic_array<TileLocation>& locations = FindOrCreateSurface(surfaceId).m_Tiles;
    erase_if(locations, [&](const TileLocation& location)
             { return location.x == tile.m_Header->x && location.y == tile.m_Header->y; });
    UnconnectLinks(tile);
    UnconnectOffMeshConnectionsForTile(tileRef);
    ++m_GroundVersion;

    const bool freesData = tile.m_Flags & kTileFreeData;
    if (data)
        *data = freesData ? nullptr : tile.m_Data;
    if (dataSize)
        *dataSize = freesData ? 0 : tile.m_DataSize;
    if (freesData)
        FreeWithLabel(tile.m_Data, kMemAI);
    FreeWithLabel(tile.m_PolyFirstLink, kMemAI);
    FreeWithLabel(tile.m_PolyOutlines, kMemAI);

    const uint32_t salt = tile.m_Salt;
    tile = NavMeshTile();
    tile.m_Salt = GetNextSalt(salt);
    m_Tiles.Free(index);
    return kNavMeshSuccess;
}

// --- Links ---

/// When there is no memory for another link, the link is missing, and nothing else happens.
void NavMesh::PushLink(uint32_t& firstLink, NavMeshPolyLink link, const NavMeshTile* tile, const Vector3f& edgeStart,
                       const Vector3f& edgeEnd)
{
    const uint32_t index = m_Links.Allocate();
    if (index == kNavMeshNone)
        return;
    link.m_Left = edgeStart;
    link.m_Right = edgeEnd;
    const bool coversAll =
        link.m_BMin == 0 && (link.m_BMax == 255 || (link.m_BMax == 0 && link.m_Side == kSideInternal));
    if (!coversAll)
    {
        link.m_Left = Lerp(edgeStart, edgeEnd, link.GetBegin());
        link.m_Right = Lerp(edgeStart, edgeEnd, std::min(link.GetEnd(), 1.0F));
    }
    if (tile)
    {
        link.m_Left = tile->ToWorld(link.m_Left);
        link.m_Right = tile->ToWorld(link.m_Right);
    }
    link.m_Next = firstLink;
    m_Links[index] = link;
    firstLink = index;
    ++m_WayVersion;
    ++m_GroundVersion;
}

void NavMesh::RemoveLink(NavMeshPolyRef from, NavMeshPolyRef to)
{
    const NavMeshTile* tile;
    const NavMeshPoly* poly;
    OffMeshConnection* connection = GetLiveOffMeshConnection(from);
    uint32_t* next = connection ? &connection->m_FirstLink
                     : NavMeshSucceeded(GetTileAndPolyByRef(from, tile, poly))
                         ? &tile->m_PolyFirstLink[poly - tile->m_Polys]
                         : nullptr;
    if (!next)
        return;
    while (*next != kNavMeshNone && m_Links[*next].m_Ref != to)
        next = &m_Links[*next].m_Next;
    const uint32_t index = *next;
    if (index == kNavMeshNone)
        return;
    *next = m_Links[index].m_Next;
    if (connection) // a wide end may still lie on other ground
    {
        const uint8_t edge = m_Links[index].m_Edge;
        uint32_t other = connection->m_FirstLink;
        while (other != kNavMeshNone && m_Links[other].m_Edge != edge)
            other = m_Links[other].m_Next;
        connection->m_Ends[edge].m_ConnectedPoly = other != kNavMeshNone ? m_Links[other].m_Ref : 0;
    }
    m_Links.Free(index);
    ++m_GroundVersion;
}

void NavMesh::ConnectIntLinks(uint32_t tileIndex)
{
    const NavMeshTile& tile = m_Tiles[tileIndex];
    const NavMeshPolyRef tileRef = GetTileRef(&tile);
    for (int32_t i = 0; i < tile.m_Header->polyCount; ++i)
    {
        const NavMeshPoly& poly = tile.m_Polys[i];
        tile.m_PolyFirstLink[i] = kNavMeshNone;
        for (int edge = poly.m_VertCount - 1; edge >= 0; --edge)
            if (const uint16_t neighbor = poly.m_Neis[edge]; neighbor != 0 && !(neighbor & kNavMeshBorder))
                PushLink(tile.m_PolyFirstLink[i], {.m_Ref = tileRef | (neighbor - 1u), .m_Edge = uint8_t(edge)}, &tile,
                         tile.m_Verts[poly.m_Verts[edge]], tile.m_Verts[poly.m_Verts[(edge + 1) % poly.m_VertCount]]);
    }
}

void NavMesh::ConnectExtLinks(const NavMeshTile& tile, const NavMeshTile& target, uint8_t side, float tolerance)
{
    const uint8_t targetSide = OppositeSide(side);
    dynamic_array<BorderEdge> targetEdges(kMemTempAlloc);
    for (int32_t i = 0; i < target.m_Header->polyCount; ++i)
    {
        const NavMeshPoly& poly = target.m_Polys[i];
        for (int edge = 0; edge < poly.m_VertCount; ++edge)
        {
            if (poly.m_Neis[edge] != (kNavMeshBorder | targetSide))
                continue;
            const Vector3f& start = target.m_Verts[poly.m_Verts[edge]];
            const auto [left, right] =
                std::minmax({AlongBorder(start, side),
                             AlongBorder(target.m_Verts[poly.m_Verts[(edge + 1) % poly.m_VertCount]], side)});
            targetEdges.push_back({i, edge, AcrossBorder(start, side), left, right});
        }
    }

    for (int32_t i = 0; i < tile.m_Header->polyCount; ++i)
    {
        const NavMeshPoly& poly = tile.m_Polys[i];
        for (int edge = 0; edge < poly.m_VertCount; ++edge)
        {
            if (poly.m_Neis[edge] != (kNavMeshBorder | side))
                continue;
            EdgeProfile profile;
            BuildEdgeProfile(tile, poly, edge, profile);
            constexpr int kMaxNeighbors = 4;
            ConnectingPoly found[kMaxNeighbors];
            const int count =
                FindConnectingPolys(profile, target, targetSide, targetEdges, found, kMaxNeighbors, tolerance);

            const Vector3f& edgeStart = tile.m_Verts[poly.m_Verts[edge]];
            const Vector3f& edgeEnd = tile.m_Verts[poly.m_Verts[(edge + 1) % poly.m_VertCount]];
            const float start = AlongBorder(edgeStart, side), end = AlongBorder(edgeEnd, side);
            for (int k = 0; k < count; ++k)
            {
                const float t0 = (found[k].min - start) / (end - start), t1 = (found[k].max - start) / (end - start);
                PushLink(tile.m_PolyFirstLink[i],
                         {.m_Ref = found[k].ref,
                          .m_Edge = uint8_t(edge),
                          .m_Side = side,
                          .m_BMin = ToPortalRange(std::min(t0, t1)),
                          .m_BMax = ToPortalRange(std::max(t0, t1))},
                         &tile, edgeStart, edgeEnd);
            }
        }
    }
}

int NavMesh::FindConnectingPolys(const EdgeProfile& profile, const NavMeshTile& target, uint8_t side,
                                 const dynamic_array<BorderEdge>& targetEdges, ConnectingPoly* found, int maxCount,
                                 float tolerance) const
{
    if (profile.count < 2)
        return 0;
    const float border = AcrossBorder(profile.points[0], side);
    const ProjectedProfile projected(profile, side);
    const float left = projected.points[0].x, right = projected.points[projected.count - 1].x;
    const NavMeshPolyRef targetRef = GetTileRef(&target);
    int count = 0;
    for (const BorderEdge& edge : targetEdges)
    {
        if (count == maxCount)
            break;
        const NavMeshPolyRef ref = targetRef | uint32_t(edge.poly);
        if (std::abs(border - edge.across) > 0.01F || edge.right < left || edge.left > right ||
            (count > 0 && found[count - 1].ref == ref)) // once a polygon
            continue;
        EdgeProfile other;
        if (!BuildEdgeProfile(target, target.m_Polys[edge.poly], edge.edge, other))
            continue;
        const ProjectedProfile otherProjected(other, side);
        if (projected.Touches(otherProjected, tolerance))
            found[count++] = {
                ref, std::max(projected.points[0].x, otherProjected.points[0].x),
                std::min(projected.points[projected.count - 1].x, otherProjected.points[otherProjected.count - 1].x)};
    }
    return count;
}

/// Returns false for an edge that is too short.
bool NavMesh::BuildEdgeProfile(const NavMeshTile& tile, const NavMeshPoly& poly, int edge, EdgeProfile& profile)
{
    const Vector3f start = tile.m_Verts[poly.m_Verts[edge]];
    const Vector3f end = tile.m_Verts[poly.m_Verts[(edge + 1) % poly.m_VertCount]];
    const Vector3f direction(end.x - start.x, 0, end.z - start.z);
    Vector3f* points = profile.points;
    int count = 0;
    points[count++] = start;

    const NavMeshPolyDetail& detail = tile.GetDetail(poly);
    if (detail.m_VertCount > 0)
    {
        const float length = SqrMagnitude(direction);
        if (length < 3.9999996e-8F)
            return false;
        const auto getT = [&](const Vector3f& point)
        { return std::clamp(Dot(point - start, direction) / length, 0.0F, 1.0F); };
        for (int i = 0; i < detail.m_VertCount && count < EdgeProfile::kMaxCollected - 1; ++i)
        {
            const Vector3f point = tile.m_DetailVerts[detail.m_VertBase + i];
            const float t = getT(point);
            Vector3f beside = start + direction * t - point;
            beside.y = 0;
            if (t >= 0.0001F && t <= 0.9999F && SqrMagnitude(beside) <= 0.0001F)
                points[count++] = point;
        }
        std::sort(points + 1, points + count, [&](const Vector3f& a, const Vector3f& b) { return getT(a) < getT(b); });
    }
    points[count++] = end;

    // The points that matter least go.
    while (count > EdgeProfile::kMaxPoints)
    {
        int least = 1;
        float leastDistance = __FLT_MAX__;
        for (int i = 1; i < count - 1; ++i)
        {
            float t;
            const float distance = DistancePointSegmentSqr(points[i], points[i - 1], points[i + 1], t);
            if (distance < leastDistance)
            {
                leastDistance = distance;
                least = i;
            }
        }
        std::copy(points + least + 1, points + count--, points + least);
    }
    profile.count = count;
    return true;
}

void NavMesh::UnconnectLinks(const NavMeshTile& tile)
{
    const NavMeshPolyRef tileRef = GetTileRef(&tile);
    for (int32_t i = 0; i < tile.m_Header->polyCount; ++i)
        for (uint32_t& first = tile.m_PolyFirstLink[i]; first != kNavMeshNone;)
        {
            const uint32_t link = first;
            first = m_Links[link].m_Next;
            m_Links.Free(link);
            RemoveLink(m_Links[link].m_Ref, tileRef | uint32_t(i));
        }
}

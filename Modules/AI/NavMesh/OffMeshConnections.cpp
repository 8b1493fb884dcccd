#include "Modules/AI/NavMesh/NavigationGeometry.h"
#include "Runtime/Logging/LogEntry.h"

namespace
{
constexpr uint32_t kMaxOffMeshConnections = 65535;

Vector3f GetHalfWidth(const OffMeshConnection& connection)
{
    return NormalizeSafe(connection.m_Axis) * (connection.m_Width * 0.5F);
}

/// The part of a segment, in the tile's space, that lies over a polygon, if that is near enough below or above it.
bool FindOverlap(const Vector3f& a, const Vector3f& b, const NavMeshTile& tile, const NavMeshPoly& poly,
                 float heightTolerance, float& tmin, float& tmax)
{
    const auto flat = [](const Vector3f& point) { return Vector2f(point.x, point.z); };
    tmin = 1;
    tmax = 0;
    bool isNear = false;
    for (int n = 0; n < tile.GetDetail(poly).m_TriCount; ++n)
    {
        Vector3f corners[3];
        tile.GetDetailTriangle(poly, n, corners);
        float t0, t1;
        if (!IntersectSegmentTriangle2D(flat(a), flat(b), flat(corners[0]), flat(corners[1]), flat(corners[2]), t0, t1))
            continue;
        tmin = std::min(tmin, t0);
        tmax = std::max(tmax, t1);
        const Vector3f normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
        isNear = isNear || SegmentPlaneVerticalDistanceSqr(Lerp(a, b, t0), Lerp(a, b, t1), normal, corners[0]) <
                               heightTolerance * heightTolerance;
    }
    return isNear;
}

struct PolysBelowSegment : PolyQueryCallback
{
    PolysBelowSegment(const Vector3f& start, const Vector3f& end, float heightTolerance)
        : m_Start(start), m_End(end), m_HeightTolerance(heightTolerance)
    {
    }

    void Process(const NavMeshTile& tile, const NavMeshPolyRef* refs, const NavMeshPoly* const* polys,
                 int count) override
    {
        const Vector3f start = tile.ToLocal(m_Start), end = tile.ToLocal(m_End);
        for (int i = 0; i < count && m_Count < kCapacity; ++i)
        {
            Found& found = m_Found[m_Count];
            if (!FindOverlap(start, end, tile, *polys[i], m_HeightTolerance, found.tmin, found.tmax))
                continue;
            found.ref = refs[i];
            ++m_Count;
        }
    }

    struct Found
    {
        NavMeshPolyRef ref;
        float tmin, tmax;
    };
    static constexpr int kCapacity = 32;

    const Vector3f m_Start, m_End;
    const float m_HeightTolerance;
    int m_Count = 0;
    Found m_Found[kCapacity];
};
} // namespace

// --- Connections ---

NavMeshPolyRef NavMesh::AddOffMeshConnection(const OffMeshConnectionParams& params, float radius, float climb)
{
    CompleteDependencies();
    const uint32_t index = m_OffMeshConnections.Allocate();
    if (index >= kMaxOffMeshConnections)
    {
        if (index != kNavMeshNone)
            m_OffMeshConnections.Free(index);
        LogError("Failed to allocate OffMeshLink. Exceeding maximum count of %d.", kMaxOffMeshConnections);
        return 0;
    }

    OffMeshConnection& connection = m_OffMeshConnections[index];
    connection = {.m_AgentTypeId = params.agentTypeId,
                  .m_Up = params.up,
                  .m_Width = params.width,
                  .m_CostModifier = params.costModifier,
                  .m_Bidirectional = params.bidirectional,
                  .m_Flags = params.flags,
                  .m_Area = uint8_t(params.area & 31),
                  .m_LinkType = params.linkType,
                  .m_UserId = params.userId,
                  .m_Salt = connection.m_Salt,
                  .m_Next = m_FirstActiveOffMeshConnection,
                  .m_SurfaceId = params.surfaceId,
                  .m_IsLive = true};
    if (connection.m_Next != kNavMeshNone)
        m_OffMeshConnections[connection.m_Next].m_Previous = index;
    m_FirstActiveOffMeshConnection = index;
    connection.m_Ends[0].m_Position = params.start;
    connection.m_Ends[1].m_Position = params.end;
    connection.m_Axis = Cross(params.up, NormalizeSafe(params.end - params.start, Vector3f::kZAxis));
    const Vector3f halfWidth = params.width > 0 ? GetHalfWidth(connection) : Vector3f::kZero;
    for (const OffMeshConnectionEnd& end : connection.m_Ends)
    {
        connection.m_Bounds.Encapsulate(end.m_Position - halfWidth);
        connection.m_Bounds.Encapsulate(end.m_Position + halfWidth);
    }

    ConnectOffMeshConnection(index, radius, climb);
    ChangeOffMeshConnectionVersion();
    return EncodeOffMeshRef(connection.m_Salt, index);
}

NavMeshStatus NavMesh::RemoveOffMeshConnection(NavMeshPolyRef ref)
{
    CompleteDependencies();
    OffMeshConnection* connection = GetLiveOffMeshConnection(ref);
    if (!connection)
        return kNavMeshFailure | kNavMeshInvalidParam;
    const uint32_t index = DecodePolyIndex(ref);
    UnlinkOffMeshConnection(index);

    const uint32_t next = connection->m_Next, previous = connection->m_Previous;
    (previous != kNavMeshNone ? m_OffMeshConnections[previous].m_Next : m_FirstActiveOffMeshConnection) = next;
    if (next != kNavMeshNone)
        m_OffMeshConnections[next].m_Previous = previous;

    connection->m_IsLive = false;
    connection->m_Salt = GetNextSalt(connection->m_Salt);
    m_OffMeshConnections.Free(index);
    ChangeOffMeshConnectionVersion();
    return kNavMeshSuccess;
}

void NavMesh::ReattachOffMeshConnections()
{
    CompleteDependencies();
    for (const NavMeshSurfaceData& surface : m_Surfaces)
    {
        const float radius = surface.m_Settings.agentRadius, climb = surface.m_Settings.agentClimb;
        const Vector3f reach(radius, climb, radius);
        const MinMaxAABB bounds(surface.m_WorldBounds.m_Min - reach, surface.m_WorldBounds.m_Max + reach);
        for (uint32_t i = m_FirstActiveOffMeshConnection; i != kNavMeshNone; i = m_OffMeshConnections[i].m_Next)
        {
            const OffMeshConnection& connection = m_OffMeshConnections[i];
            const bool isAttached = connection.m_Ends[0].m_ConnectedPoly && connection.m_Ends[1].m_ConnectedPoly;
            if (!isAttached && connection.m_AgentTypeId == surface.m_Settings.agentTypeID &&
                IntersectMinMaxAABB(connection.m_Bounds, bounds))
                ConnectOffMeshConnection(i, radius, climb);
        }
    }
}

const OffMeshConnection* NavMesh::GetFirstOffMeshConnection() const
{
    return m_FirstActiveOffMeshConnection != kNavMeshNone ? &m_OffMeshConnections[m_FirstActiveOffMeshConnection]
                                                          : nullptr;
}

const OffMeshConnection* NavMesh::GetNextOffMeshConnection(const OffMeshConnection* connection) const
{
    return connection->m_Next != kNavMeshNone ? &m_OffMeshConnections[connection->m_Next] : nullptr;
}

OffMeshConnection* NavMesh::GetLiveOffMeshConnection(NavMeshPolyRef ref)
{
    return const_cast<OffMeshConnection*>(GetOffMeshConnectionByRef(ref));
}

void NavMesh::ChangeOffMeshConnectionVersion()
{
    ++m_WayVersion;
    if (++m_OffMeshConnectionVersion == 0)
        m_OffMeshConnectionVersion = 1;
}

// --- Their links to the ground ---

void NavMesh::ConnectOffMeshConnection(uint32_t index, float radius, float climb)
{
    if (m_OffMeshConnections[index].IsWide())
        ConnectOffMeshSegment(index, climb);
    else
        ConnectOffMeshPoint(index, radius, climb);
}

/// Each end goes to the nearest ground, also when that comes later.
void NavMesh::ConnectOffMeshPoint(uint32_t index, float radius, float climb)
{
    OffMeshConnection& connection = m_OffMeshConnections[index];
    struct
    {
        NavMeshPolyRef ref;
        Vector3f point;
    } ground[2];
    bool isNew = false;
    for (int i = 0; i < 2; ++i)
    {
        const OffMeshConnectionEnd& end = connection.m_Ends[i];
        ground[i] = {end.m_ConnectedPoly, end.m_SegmentStart};
        Vector3f point;
        const NavMeshPolyRef ref = FindNearestPoly(connection.m_AgentTypeId, end.m_Position, {radius, climb, radius},
                                                   &point, connection.m_SurfaceId);
        const Vector3f offset = point - end.m_Position;
        if (!ref || offset.x * offset.x + offset.z * offset.z > radius * radius || !(std::abs(offset.y) <= climb))
            continue;
        constexpr float kAsNear = 1e-6F;
        if (end.m_ConnectedPoly && SqrMagnitude(offset) + kAsNear >= SqrMagnitude(end.m_SegmentStart - end.m_Position))
            continue;
        ground[i] = {ref, point};
        isNew = true;
    }
    if (!isNew)
        return;
    UnlinkOffMeshConnection(index);
    for (uint8_t i = 0; i < 2; ++i)
    {
        OffMeshConnectionEnd& end = connection.m_Ends[i];
        end.m_SegmentStart = end.m_SegmentEnd = ground[i].point;
        if (ground[i].ref)
            LinkOffMeshConnection(index, i, ground[i].ref, 0, 0);
    }
}

void NavMesh::ConnectOffMeshSegment(uint32_t index, float climb)
{
    UnlinkOffMeshConnection(index);
    OffMeshConnection& connection = m_OffMeshConnections[index];
    // The two ends run in opposite directions: an agent that leaves at a quarter of one arrives at three quarters of
    // the other.
    Vector3f halfWidth = GetHalfWidth(connection);
    for (uint8_t i = 0; i < 2; ++i, halfWidth = -halfWidth)
    {
        OffMeshConnectionEnd& end = connection.m_Ends[i];
        end.m_SegmentStart = end.m_Position - halfWidth;
        end.m_SegmentEnd = end.m_Position + halfWidth;
        end.m_ConnectedPoly = 0;
        const Vector3f low = Min(end.m_SegmentStart, end.m_SegmentEnd) - Vector3f(0, climb, 0);
        const Vector3f high = Max(end.m_SegmentStart, end.m_SegmentEnd) + Vector3f(0, climb, 0);
        PolysBelowSegment polys(end.m_SegmentStart, end.m_SegmentEnd, climb);
        QueryPolygons(connection.m_AgentTypeId, (low + high) * 0.5F, (high - low) * 0.5F, polys,
                      connection.m_SurfaceId);
        for (int n = 0; n < polys.m_Count; ++n)
        {
            const PolysBelowSegment::Found& found = polys.m_Found[n];
            const uint8_t bmin = uint8_t(found.tmin * 255), bmax = uint8_t(found.tmax * 255);
            if (bmin < bmax)
                LinkOffMeshConnection(index, i, found.ref, bmin, bmax);
            else
                end.m_ConnectedPoly = found.ref;
        }
    }
}

void NavMesh::LinkOffMeshConnection(uint32_t index, uint8_t end, NavMeshPolyRef poly, uint8_t bmin, uint8_t bmax)
{
    OffMeshConnection& connection = m_OffMeshConnections[index];
    OffMeshConnectionEnd& from = connection.m_Ends[end];
    from.m_ConnectedPoly = poly;
    NavMeshPolyLink link{.m_Ref = poly, .m_Edge = end, .m_BMin = bmin, .m_BMax = bmax};
    PushLink(connection.m_FirstLink, link, nullptr, from.m_SegmentStart, from.m_SegmentEnd);
    if (end == 0 || connection.m_Bidirectional)
    {
        link.m_Ref = EncodeOffMeshRef(connection.m_Salt, index);
        PushLink(m_Tiles[DecodeTileIndex(poly)].m_PolyFirstLink[DecodePolyIndex(poly)], link, nullptr,
                 from.m_SegmentStart, from.m_SegmentEnd);
    }
}

void NavMesh::UnlinkOffMeshConnection(uint32_t index)
{
    OffMeshConnection& connection = m_OffMeshConnections[index];
    const NavMeshPolyRef ref = EncodeOffMeshRef(connection.m_Salt, index);
    while (connection.m_FirstLink != kNavMeshNone)
    {
        const NavMeshPolyRef poly = m_Links[connection.m_FirstLink].m_Ref;
        RemoveLink(poly, ref);
        RemoveLink(ref, poly);
    }
}

void NavMesh::ConnectOffMeshConnectionsForTile(const NavMeshTile& tile)
{
    const NavMeshSurfaceData* surface = FindSurface(tile.m_SurfaceId);
    const float radius = surface->m_Settings.agentRadius, climb = surface->m_Settings.agentClimb;
    const NavMeshTileHeader& header = *tile.m_Header;
    MinMaxAABB bounds;
    for (int i = 0; i < 8; ++i)
        bounds.Encapsulate(tile.ToWorld({i & 1 ? header.bmax.x : header.bmin.x, i & 2 ? header.bmax.y : header.bmin.y,
                                         i & 4 ? header.bmax.z : header.bmin.z}));
    bounds.m_Min -= Vector3f(radius, climb, radius);
    bounds.m_Max += Vector3f(radius, climb, radius);
    for (uint32_t i = m_FirstActiveOffMeshConnection; i != kNavMeshNone; i = m_OffMeshConnections[i].m_Next)
        if (m_OffMeshConnections[i].m_AgentTypeId == header.agentTypeId &&
            IntersectMinMaxAABB(m_OffMeshConnections[i].m_Bounds, bounds))
            ConnectOffMeshConnection(i, radius, climb);
}

void NavMesh::UnconnectOffMeshConnectionsForTile(NavMeshPolyRef tileRef)
{
    for (uint32_t i = m_FirstActiveOffMeshConnection; i != kNavMeshNone; i = m_OffMeshConnections[i].m_Next)
    {
        const NavMeshPolyRef ref = EncodeOffMeshRef(m_OffMeshConnections[i].m_Salt, i);
        for (uint32_t link = m_OffMeshConnections[i].m_FirstLink; link != kNavMeshNone;)
        {
            const NavMeshPolyRef poly = m_Links[link].m_Ref;
            link = m_Links[link].m_Next;
            if (AreInSameTile(poly, tileRef))
            {
                RemoveLink(ref, poly);
                RemoveLink(poly, ref);
            }
        }
    }
}

// --- Where they lead, and their settings ---

NavMeshStatus NavMesh::GetOffMeshConnectionPolyEndPoints(NavMeshPolyRef previous, NavMeshPolyRef ref, Vector3f& start,
                                                         Vector3f& end) const
{
    const OffMeshConnection* connection = GetOffMeshConnectionByRef(ref);
    if (!connection)
        return kNavMeshFailure | kNavMeshInvalidParam;
    const uint32_t link = FindLink(connection->m_FirstLink, previous);
    if (link == kNavMeshNone)
        return kNavMeshFailure;
    const int edge = m_Links[link].m_Edge;
    start = connection->m_Ends[edge].m_Position;
    end = connection->m_Ends[1 - edge].m_Position;
    return kNavMeshSuccess;
}

NavMeshStatus NavMesh::GetOffMeshConnectionEndPoints(NavMeshPolyRef previous, NavMeshPolyRef ref, NavMeshPolyRef next,
                                                     const Vector3f& position, Vector3f& start, Vector3f& end) const
{
    const OffMeshConnection* connection = GetOffMeshConnectionByRef(ref);
    if (!connection)
        return kNavMeshFailure | kNavMeshInvalidParam;
    const uint32_t in = FindLink(connection->m_FirstLink, previous), out = FindLink(connection->m_FirstLink, next);
    if (in == kNavMeshNone || out == kNavMeshNone)
        return kNavMeshFailure;
    const NavMeshPolyLink &inLink = m_Links[in], &outLink = m_Links[out];
    const OffMeshConnectionEnd &from = connection->m_Ends[inLink.m_Edge], &to = connection->m_Ends[1 - inLink.m_Edge];
    if (!connection->IsWide())
    {
        start = from.m_Position;
        end = to.m_Position;
        return kNavMeshSuccess;
    }
    const auto pointAt = [](const OffMeshConnectionEnd& end, const NavMeshPolyLink& link, float t)
    {
        const float low = link.GetBegin(), high = std::max(link.GetEnd(), low);
        return Lerp(end.m_SegmentStart, end.m_SegmentEnd, std::clamp(t, low, high));
    };
    float t;
    DistancePointSegmentSqr2D(position, from.m_SegmentStart, from.m_SegmentEnd, t);
    start = pointAt(from, inLink, t);
    end = pointAt(to, outLink, 1 - t);
    return kNavMeshSuccess;
}

NavMeshStatus NavMesh::SetOffMeshConnectionCostModifier(NavMeshPolyRef ref, float costModifier)
{
    CompleteDependencies();
    OffMeshConnection* connection = GetLiveOffMeshConnection(ref);
    if (!connection)
        return kNavMeshFailure | kNavMeshInvalidParam;
    connection->m_CostModifier = costModifier < 0 ? -1 : costModifier;
    ChangeOffMeshConnectionVersion();
    return kNavMeshSuccess;
}

NavMeshStatus NavMesh::SetOffMeshConnectionFlags(NavMeshPolyRef ref, uint32_t flags)
{
    CompleteDependencies();
    OffMeshConnection* connection = GetLiveOffMeshConnection(ref);
    if (!connection)
        return kNavMeshFailure | kNavMeshInvalidParam;
    connection->m_Flags = flags;
    ChangeOffMeshConnectionVersion();
    return kNavMeshSuccess;
}

NavMeshStatus NavMesh::GetOffMeshConnectionUserId(NavMeshPolyRef ref, int32_t& userId) const
{
    const OffMeshConnection* connection = GetOffMeshConnectionByRef(ref);
    if (!connection)
        return kNavMeshFailure | kNavMeshInvalidParam;
    userId = connection->m_UserId;
    return kNavMeshSuccess;
}

NavMeshStatus NavMesh::SetOffMeshConnectionUserId(NavMeshPolyRef ref, int32_t userId)
{
    CompleteDependencies();
    OffMeshConnection* connection = GetLiveOffMeshConnection(ref);
    if (!connection)
        return kNavMeshFailure | kNavMeshInvalidParam;
    connection->m_UserId = userId;
    return kNavMeshSuccess;
}

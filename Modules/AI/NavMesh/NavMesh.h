#pragma once

#include "Modules/AI/Data/NavMeshBuildSettings.h"
#include "Modules/AI/NavMesh/NavMeshOutline.h"
#include "Modules/AI/NavMesh/NavMeshPool.h"
#include "Modules/AI/NavMesh/NavMeshTileFormat.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/Quaternionf.h"

class NavMeshQuery;

/// The result of an operation. Scripts get the number as it is; ask for success by its bit alone.
using NavMeshStatus = uint32_t;
constexpr NavMeshStatus kNavMeshFailure = 1u << 31;
constexpr NavMeshStatus kNavMeshSuccess = 1u << 30;
constexpr NavMeshStatus kNavMeshInProgress = 1u << 29;
// Bits that tell details.
constexpr NavMeshStatus kNavMeshDetails = 0xFFFFFF;
constexpr NavMeshStatus kNavMeshWrongMagic = 0x1;
constexpr NavMeshStatus kNavMeshWrongVersion = 0x2;
constexpr NavMeshStatus kNavMeshOutOfMemory = 0x4;
constexpr NavMeshStatus kNavMeshInvalidParam = 0x8;
constexpr NavMeshStatus kNavMeshBufferTooSmall = 0x10;
constexpr NavMeshStatus kNavMeshOutOfNodes = 0x20;
constexpr NavMeshStatus kNavMeshPartialResult = 0x40;

constexpr bool NavMeshSucceeded(NavMeshStatus status)
{
    return status & kNavMeshSuccess;
}

/// Names a polygon or an off-mesh connection; 0 names none. It outlives what it names, and is then no longer valid.
///
/// | bits | |
/// |---|---|
/// | 0 to 15 | the polygon in its tile, or the connection |
/// | 16 to 19 | the type |
/// | 20 to 47 | the tile; all set for connections |
/// | 48 to 63 | the salt: it changes when the tile or the connection goes |
using NavMeshPolyRef = uint64_t;

enum NavMeshPolyType : uint32_t
{
    kPolyTypeGround = 0,
    kPolyTypeOffMeshConnection = 1
};

constexpr uint32_t kNavMeshTileMask = 0xFFFFFFF;
constexpr uint32_t DecodePolyIndex(NavMeshPolyRef ref)
{
    return ref & 0xFFFF;
}
constexpr uint32_t DecodePolyType(NavMeshPolyRef ref)
{
    return (ref >> 16) & 15;
}
constexpr uint32_t DecodeTileIndex(NavMeshPolyRef ref)
{
    return (ref >> 20) & kNavMeshTileMask;
}
constexpr uint32_t DecodeSalt(NavMeshPolyRef ref)
{
    return ref >> 48;
}
constexpr NavMeshPolyRef EncodeTileRef(uint32_t salt, uint32_t tile)
{
    return NavMeshPolyRef(salt) << 48 | NavMeshPolyRef(tile) << 20;
}
constexpr NavMeshPolyRef EncodeOffMeshRef(uint32_t salt, uint32_t index)
{
    return EncodeTileRef(salt, kNavMeshTileMask) | kPolyTypeOffMeshConnection << 16 | index;
}
constexpr bool IsOffMeshRef(NavMeshPolyRef ref)
{
    return DecodePolyType(ref) == kPolyTypeOffMeshConnection;
}
constexpr bool AreInSameTile(NavMeshPolyRef a, NavMeshPolyRef b)
{
    return DecodeTileIndex(a) == DecodeTileIndex(b);
}

/// Leads from a polygon or a connection to one that it touches. All links of one owner make a list.
struct NavMeshPolyLink
{
    NavMeshPolyRef m_Ref = 0;
    uint32_t m_Next = kNavMeshNone;
    uint8_t m_Edge = 0; ///< the polygon's edge; for a connection its end: 0 start, 1 end
    uint8_t m_Side = kSideInternal;
    /// The part of the edge that leads over, in 1/255 of its length. It is 0, 0 for links inside a tile and for those
    /// of points.
    uint8_t m_BMin = 0;
    uint8_t m_BMax = 0;
    Vector3f m_Left, m_Right; ///< the ends of that part, in the world

    // Where the part lies on the edge, from 0 to 1
    float GetBegin() const { return m_BMin * kPerByte; }
    float GetEnd() const { return m_BMax * kPerByte; }

private:
    static constexpr float kPerByte = 0.003921569F; // 1 / 255
};

/// A tile in use, or a free slot. Its data lie in the space of its surface.
struct NavMeshTile : NavMeshTileLayout
{
    bool IsLive() const { return m_Header != nullptr; }
    const NavMeshOutline& GetOutline(const NavMeshPoly& poly) const { return m_PolyOutlines[&poly - m_Polys]; }

    Vector3f ToLocal(const Vector3f& point) const
    {
        return m_Transformed ? RotateVectorByQuat(Conjugate(m_Rotation), point - m_Position) : point;
    }
    Vector3f ToWorld(const Vector3f& point) const
    {
        return m_Transformed ? RotateVectorByQuat(m_Rotation, point) + m_Position : point;
    }
    Vector3f DirectionToWorld(const Vector3f& direction) const
    {
        return m_Transformed ? RotateVectorByQuat(m_Rotation, direction) : direction;
    }

    int32_t m_SurfaceId = 0;
    uint32_t m_Salt = 1;
    uint32_t* m_PolyFirstLink = nullptr;      ///< for each polygon
    NavMeshOutline* m_PolyOutlines = nullptr; ///< likewise
    uint8_t* m_Data = nullptr;
    uint32_t m_DataSize = 0;
    uint32_t m_Flags = 0;
    uint32_t m_Next = 0;
    Quaternionf m_Rotation = Quaternionf::kIdentity;
    Vector3f m_Position = Vector3f::kZero;
    bool m_Transformed = false;
};

/// The mesh frees the tile's data.
constexpr uint32_t kTileFreeData = 1;

struct TileLocation
{
    bool IsBefore(const TileLocation& other) const { return x != other.x ? x < other.x : y < other.y; }
    bool IsAtSamePlaceAs(const TileLocation& other) const { return x == other.x && y == other.y; }

    int32_t x, y;
    uint32_t tileIndex;
};

/// A surface: tiles that were built together and stand together.
struct NavMeshSurfaceData
{
    using bitwise_movable = NavMeshSurfaceData;

    int32_t m_Id = 0;
    NavMeshBuildSettings m_Settings;
    MinMaxAABB m_WorldBounds; ///< of all tiles that were ever there
    Quaternionf m_Rotation{0, 0, 0, 0};
    Vector3f m_Position = Vector3f::kZero;
    dynamic_array<TileLocation> m_Tiles{kMemAI}; ///< by x, then y
};

struct OffMeshConnectionParams
{
    Vector3f start = Vector3f::kZero;
    Vector3f end = Vector3f::kZero;
    Vector3f up = Vector3f::kYAxis;
    float width = 0;
    float costModifier = -1;
    bool bidirectional = false;
    uint32_t flags = 0;
    uint8_t area = 0;
    uint16_t linkType = 0;
    int32_t userId = 0;
    int32_t agentTypeId = 0;
    int32_t surfaceId = 0; ///< 0: any
};

struct OffMeshConnectionEnd
{
    Vector3f m_Position = Vector3f::kZero; ///< as it was given
    /// The ends of the line across the connection. Without width, both are the point on the ground.
    Vector3f m_SegmentStart = Vector3f::kZero;
    Vector3f m_SegmentEnd = Vector3f::kZero;
    NavMeshPolyRef m_ConnectedPoly = 0;
};

/// A way that no polygons make: a jump, a ladder, a door. It counts as a polygon in paths. With a width, its ends are
/// segments, and lead to every polygon below them.
struct OffMeshConnection
{
    int32_t m_AgentTypeId = 0;
    MinMaxAABB m_Bounds;
    OffMeshConnectionEnd m_Ends[2]; ///< start and end
    Vector3f m_Axis = Vector3f::kZero;
    Vector3f m_Up = Vector3f::kZero;
    float m_Width = 0;
    float m_CostModifier = 0; ///< -1: the area's cost
    bool m_Bidirectional = false;
    uint32_t m_Flags = 0; ///< bit `a` for area `a`; 0: closed
    uint8_t m_Area = 0;
    uint16_t m_LinkType = 0;
    int32_t m_UserId = 0;
    uint32_t m_FirstLink = kNavMeshNone;
    uint32_t m_Salt = 1;
    uint32_t m_Next = kNavMeshNone, m_Previous = kNavMeshNone;
    int32_t m_SurfaceId = 0;
    bool m_IsLive = false; ///< false: a free slot

    bool IsWide() const { return m_Width > 0 && SqrMagnitude(m_Axis) > __FLT_EPSILON__; }
};

/// The polygon of a tile, or the connection, that a reference names. Converts to false when it has gone.
struct NavMeshFoundPoly
{
    explicit operator bool() const { return poly || connection; }
    uint32_t GetFlags() const { return poly ? poly->m_Flags : connection ? connection->m_Flags : 0; }
    uint8_t GetArea() const { return poly ? poly->m_Area : connection ? connection->m_Area : 0; }
    uint32_t GetFirstLink() const
    {
        return poly ? tile->m_PolyFirstLink[poly - tile->m_Polys] : connection ? connection->m_FirstLink : kNavMeshNone;
    }

    const NavMeshTile* tile = nullptr;
    const NavMeshPoly* poly = nullptr;
    const OffMeshConnection* connection = nullptr;
};

/// Receives polygons in batches of up to 32.
class PolyQueryCallback
{
public:
    virtual void Process(const NavMeshTile& tile, const NavMeshPolyRef* refs, const NavMeshPoly* const* polys,
                         int count) = 0;

protected:
    ~PolyQueryCallback() = default;
};

/// The ground that agents walk on: surfaces made of tiles, tiles made of convex polygons, links between them, and
/// off-mesh connections. NavMeshQuery asks it questions.
///
///     const int32_t surface = navMesh.AddSurface(1, settings, position, rotation);
///     NavMeshPolyRef tile;
///     navMesh.AddTile(data, size, kTileFreeData, surface, &tile);
///
/// Changed on the main thread only. Jobs that read it leave their fence: every change waits for them first.
class NavMesh
{
public:
    NavMesh() = default;
    NavMesh(const NavMesh&) = delete;
    ~NavMesh();

    // --- Surfaces and tiles ---

    /// Adds a surface. Returns its ID, which is never 0. `tileCountHint` makes room.
    int32_t AddSurface(int32_t tileCountHint, const NavMeshBuildSettings& settings, const Vector3f& position,
                       const Quaternionf& rotation);
    /// Removes a surface whose tiles have gone already. Returns false when there is no such surface.
    bool RemoveSurface(int32_t surfaceId);
    void SetSurfaceSettings(int32_t surfaceId, const NavMeshBuildSettings& settings);
    const NavMeshSurfaceData* FindSurface(int32_t surfaceId) const;
    NavMeshStatus GetSurfaceTransform(int32_t surfaceId, Vector3f& position, Quaternionf& rotation) const;

    /// Adds a tile, which uses the data as they are, without a copy: they stay until the tile is removed. A tile in the
    /// same cell is no longer found by its neighbours.
    NavMeshStatus AddTile(uint8_t* data, int32_t dataSize, uint32_t flags, int32_t surfaceId,
                          NavMeshPolyRef* tileRef = nullptr);
    /// Removes a tile. Gives back its data, unless the mesh had to free them.
    NavMeshStatus RemoveTile(NavMeshPolyRef tileRef, int32_t surfaceId, uint8_t** data = nullptr,
                             int32_t* dataSize = nullptr);

    template <class Visit>
    void ForEachTile(Visit visit) const
    {
        for (uint32_t i = 0; i < m_Tiles.GetCapacity(); ++i)
            if (m_Tiles[i].IsLive())
                visit(m_Tiles[i]);
    }

    // --- What references name. None of them need be valid. ---

    NavMeshPolyRef GetTileRef(const NavMeshTile* tile) const;
    /// The tile of a polygon. Null for off-mesh connections.
    const NavMeshTile* GetTileByRef(NavMeshPolyRef ref) const;
    NavMeshStatus GetTileAndPolyByRef(NavMeshPolyRef ref, const NavMeshTile*& tile, const NavMeshPoly*& poly) const;
    NavMeshFoundPoly FindPoly(NavMeshPolyRef ref) const;
    bool IsValidPolyRef(NavMeshPolyRef ref) const { return bool(FindPoly(ref)); }
    /// The type of agents for a polygon's ground. Returns -1 when there is no polygon.
    int32_t GetPolyAgentTypeId(NavMeshPolyRef ref) const;
    /// The surface of a polygon. Returns 0 when there is none, and for off-mesh connections.
    int32_t GetPolySurfaceId(NavMeshPolyRef ref) const;
    uint32_t GetPolyFlags(NavMeshPolyRef ref) const { return FindPoly(ref).GetFlags(); }
    void GetPolyFlagsAndArea(NavMeshPolyRef ref, uint32_t& flags, uint8_t& area) const
    {
        const NavMeshFoundPoly found = FindPoly(ref);
        flags = found.GetFlags();
        area = found.GetArea();
    }
    /// Reads the corners of a polygon, in the tile's space, and for each edge up to `neighborsPerEdge` polygons beyond
    /// it, with 0 behind the last. Both outputs may be null. Returns the number of corners, which is 0 for off-mesh
    /// connections.
    int GetPolyGeometry(NavMeshPolyRef ref, Vector3f* vertices, NavMeshPolyRef* neighbors, int neighborsPerEdge) const;

    /// The first link of a polygon or connection, or kNavMeshNone. The next one is its `m_Next`.
    uint32_t GetFirstLink(NavMeshPolyRef ref) const { return FindPoly(ref).GetFirstLink(); }
    const NavMeshPolyLink& GetLink(uint32_t index) const { return m_Links[index]; }
    /// Finds the first link of a list that leads there, or returns kNavMeshNone.
    uint32_t FindLink(uint32_t firstLink, NavMeshPolyRef ref) const
    {
        while (firstLink != kNavMeshNone && m_Links[firstLink].m_Ref != ref)
            firstLink = m_Links[firstLink].m_Next;
        return firstLink;
    }

    // --- Polygons whose bounds overlap a box. Areas and types don't matter. ---

    /// Finds the polygons in a box. Agent type -1 and surface 0 stand for any.
    void QueryPolygons(int32_t agentTypeId, const Vector3f& center, const Vector3f& extents,
                       PolyQueryCallback& callback, int32_t surfaceId = 0) const;
    /// Finds the polygons of a tile in a box, which is in the tile's space.
    void QueryPolygonsInTile(const NavMeshTile& tile, const Vector3f& center, const Vector3f& extents,
                             PolyQueryCallback& callback) const;
    /// Finds the polygon in the box whose ground is nearest. Returns 0 when there is none. `point` may be null.
    NavMeshPolyRef FindNearestPoly(int32_t agentTypeId, const Vector3f& center, const Vector3f& extents,
                                   Vector3f* point, int32_t surfaceId = 0) const;

    // --- Off-mesh connections. An end is attached to ground at most `radius` aside and `climb` above or below. ---

    /// Adds a connection. Returns 0, and logs an error, when there are too many.
    NavMeshPolyRef AddOffMeshConnection(const OffMeshConnectionParams& params, float radius, float climb);
    NavMeshStatus RemoveOffMeshConnection(NavMeshPolyRef ref);
    /// Attaches ends whose ground has gone to other ground that is there.
    void ReattachOffMeshConnections();
    const OffMeshConnection* GetFirstOffMeshConnection() const;
    const OffMeshConnection* GetNextOffMeshConnection(const OffMeshConnection* connection) const;
    const OffMeshConnection* GetOffMeshConnectionByRef(NavMeshPolyRef ref) const;
    /// The ends of a connection, for somebody who comes from the polygon `previous`.
    NavMeshStatus GetOffMeshConnectionPolyEndPoints(NavMeshPolyRef previous, NavMeshPolyRef ref, Vector3f& start,
                                                    Vector3f& end) const;
    /// The same ends, but as near to `position` as the width of the connection allows.
    NavMeshStatus GetOffMeshConnectionEndPoints(NavMeshPolyRef previous, NavMeshPolyRef ref, NavMeshPolyRef next,
                                                const Vector3f& position, Vector3f& start, Vector3f& end) const;
    /// Sets the cost of a connection. Below 0, the area's cost counts.
    NavMeshStatus SetOffMeshConnectionCostModifier(NavMeshPolyRef ref, float costModifier);
    NavMeshStatus SetOffMeshConnectionFlags(NavMeshPolyRef ref, uint32_t flags);
    NavMeshStatus GetOffMeshConnectionUserId(NavMeshPolyRef ref, int32_t& userId) const;
    NavMeshStatus SetOffMeshConnectionUserId(NavMeshPolyRef ref, int32_t userId);
    /// A number that changes with every connection that comes, goes, or is set. It is never 0.
    uint32_t GetOffMeshConnectionVersion() const { return m_OffMeshConnectionVersion; }

    /// A number that changes whenever there may be ways that there weren't before.
    uint32_t GetWayVersion() const { return m_WayVersion; }
    /// A number that changes whenever a tile goes, and with every link between polygons that comes or goes.
    uint64_t GetGroundVersion() const { return m_GroundVersion; }

    // --- Jobs that read the mesh ---

    void AddDependency(const JobFence& fence) { m_Dependencies.push_back(fence); }
    void PurgeCompletedDependencies();
    void CompleteDependencies();

private:
    friend NavMeshQuery; // the mesh tells its queries when it goes

    struct EdgeProfile;
    struct BorderEdge;
    struct ConnectingPoly;

    NavMeshSurfaceData& FindOrCreateSurface(int32_t surfaceId);
    const NavMeshTile* FindTileAt(const NavMeshSurfaceData& surface, int32_t x, int32_t y) const;

    /// Adds a link to a list. `tile` tells where the edge lies; null stands for the world.
    void PushLink(uint32_t& firstLink, NavMeshPolyLink link, const NavMeshTile* tile, const Vector3f& edgeStart,
                  const Vector3f& edgeEnd);
    void RemoveLink(NavMeshPolyRef from, NavMeshPolyRef to);
    void ConnectIntLinks(uint32_t tileIndex);
    void ConnectExtLinks(const NavMeshTile& tile, const NavMeshTile& target, uint8_t side, float tolerance);
    int FindConnectingPolys(const EdgeProfile& profile, const NavMeshTile& target, uint8_t side,
                            const dynamic_array<BorderEdge>& targetEdges, ConnectingPoly* found, int maxCount,
                            float tolerance) const;
    static bool BuildEdgeProfile(const NavMeshTile& tile, const NavMeshPoly& poly, int edge, EdgeProfile& profile);
    void UnconnectLinks(const NavMeshTile& tile);

    OffMeshConnection* GetLiveOffMeshConnection(NavMeshPolyRef ref);
    void ConnectOffMeshConnection(uint32_t index, float radius, float climb);
    void ConnectOffMeshPoint(uint32_t index, float radius, float climb);
    void ConnectOffMeshSegment(uint32_t index, float climb);
    void LinkOffMeshConnection(uint32_t index, uint8_t end, NavMeshPolyRef poly, uint8_t bmin, uint8_t bmax);
    void UnlinkOffMeshConnection(uint32_t index);
    void ConnectOffMeshConnectionsForTile(const NavMeshTile& tile);
    void UnconnectOffMeshConnectionsForTile(NavMeshPolyRef tileRef);
    void ChangeOffMeshConnectionVersion();

    dynamic_array<NavMeshSurfaceData> m_Surfaces{kMemAI}; // by ID
    NavMeshPool<NavMeshTile> m_Tiles;
    NavMeshPool<NavMeshPolyLink> m_Links;
    NavMeshPool<OffMeshConnection> m_OffMeshConnections;
    uint32_t m_FirstActiveOffMeshConnection = kNavMeshNone;
    uint32_t m_OffMeshConnectionVersion = 1;
    uint32_t m_WayVersion = 1;
    uint64_t m_GroundVersion = 1;
    dynamic_array<JobFence> m_Dependencies;
    dynamic_array<NavMeshQuery*> m_Queries;
};

// Searches ask these for every polygon that they come across.

inline const NavMeshTile* NavMesh::GetTileByRef(NavMeshPolyRef ref) const
{
    const uint32_t index = DecodeTileIndex(ref);
    return ref != 0 && index < m_Tiles.GetCapacity() && m_Tiles[index].m_Salt == DecodeSalt(ref) ? &m_Tiles[index]
                                                                                                 : nullptr;
}

inline NavMeshStatus NavMesh::GetTileAndPolyByRef(NavMeshPolyRef ref, const NavMeshTile*& tile,
                                                  const NavMeshPoly*& poly) const
{
    if (ref == 0)
        return kNavMeshFailure;
    const NavMeshTile* found = GetTileByRef(ref);
    const uint32_t index = DecodePolyIndex(ref);
    if (!found || !found->IsLive() || index >= uint32_t(found->m_Header->polyCount))
        return kNavMeshFailure | kNavMeshInvalidParam;
    tile = found;
    poly = &found->m_Polys[index];
    return kNavMeshSuccess;
}

inline const OffMeshConnection* NavMesh::GetOffMeshConnectionByRef(NavMeshPolyRef ref) const
{
    const uint32_t index = DecodePolyIndex(ref);
    if (!IsOffMeshRef(ref) || index >= m_OffMeshConnections.GetCapacity())
        return nullptr;
    const OffMeshConnection& connection = m_OffMeshConnections[index];
    return connection.m_IsLive && connection.m_Salt == DecodeSalt(ref) ? &connection : nullptr;
}

inline NavMeshFoundPoly NavMesh::FindPoly(NavMeshPolyRef ref) const
{
    NavMeshFoundPoly found;
    if (IsOffMeshRef(ref))
        found.connection = GetOffMeshConnectionByRef(ref);
    else
        GetTileAndPolyByRef(ref, found.tile, found.poly);
    return found;
}

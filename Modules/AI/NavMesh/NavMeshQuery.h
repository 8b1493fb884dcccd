#pragma once

#include "Modules/AI/NavMesh/NavMesh.h"
#include "Modules/AI/NavMesh/QueryFilter.h"

class NavMeshNodePool;
class NavMeshNodeQueue;
struct NavMeshNode;

// The kinds of corners in a path. Scripts know the numbers. 0 is a turn, or the place where the path leaves an off-mesh
// connection.
constexpr uint8_t kCornerStart = 1;
constexpr uint8_t kCornerEnd = 2;
constexpr uint8_t kCornerOffMeshConnection = 4; ///< the path enters an off-mesh connection

struct NavMeshRaycastHit
{
    float m_T = 0;                       ///< how much of the way was free; 1: all of it
    Vector3f m_Normal = Vector3f::kZero; ///< of the wall, if there was one
    float m_PathCost = 0;                ///< of the way that was free
    NavMeshPolyRef m_LastPoly = 0;       ///< where the ray ended
    NavMeshPolyRef m_HitPoly = 0;        ///< what it ran into; 0 for a wall
};

/// A place at which somebody who walks straight along a path has to turn.
struct PathTurn
{
    int32_t index; ///< the place in the path of the polygon that begins there
    Vector3f point;
};

/// Asks a navigation mesh where things are, and how to get from one place to another. Brings its own memory for that:
/// one thread at a time may use it, and searches share it. Positions are in the world's space.
///
///     NavMeshQuery query;
///     query.Init(&navMesh, 4096);
///     Vector3f start, end;
///     const NavMeshPolyRef from = query.FindNearestPoly(a, extents, filter, true, start);
///     const NavMeshPolyRef to = query.FindNearestPoly(b, extents, filter, true, end);
///     query.BeginFindPath(from, to, start, end, &filter);
///     query.UpdateFindPath(1000);
///     query.EndFindPath(size);
///     query.GetPathResult(path, size, maxSize);
///
/// If the mesh is destroyed first, the query is left without one: check GetNavMesh before you ask.
class NavMeshQuery
{
public:
    NavMeshQuery() = default;
    NavMeshQuery(const NavMeshQuery&) = delete;
    ~NavMeshQuery();

    /// Prepares the query for a mesh, once, on the main thread. With 0 nodes there are no path searches. Null stands
    /// for no mesh.
    NavMeshStatus Init(NavMesh* navMesh, int32_t maxNodes);
    NavMesh* GetNavMesh() const { return m_NavMesh; }

    // --- Places ---

    NavMeshStatus ClosestPointOnPoly(NavMeshPolyRef ref, const Vector3f& position, Vector3f& closest) const
    {
        return ClosestPointOnPoly(m_NavMesh->FindPoly(ref), position, closest);
    }
    /// Finds the point of a polygon that is closest to a position. Everything is in the tile's space. Returns whether
    /// the position lies over the polygon.
    bool ClosestPointOnPolyInTile(const NavMeshTile& tile, const NavMeshPoly& poly, const Vector3f& position,
                                  Vector3f& closest) const;
    /// Finds the ground's height. The position and the height are in the tile's space.
    NavMeshStatus GetPolyHeight(NavMeshPolyRef ref, const Vector3f& position, float& height) const;
    /// Moves the position up or down onto the polygon.
    NavMeshStatus ProjectToPoly(NavMeshPolyRef ref, const Vector3f& position, Vector3f& projected) const;
    NavMeshStatus GetPolyUpAxis(NavMeshPolyRef ref, Vector3f& up) const;
    /// Finds the nearest polygon, or returns 0 when none has a point in the box. With `preferContaining`, the one below
    /// or above the centre wins, however near another one is.
    NavMeshPolyRef FindNearestPoly(const Vector3f& center, const Vector3f& extents, const QueryFilter& filter,
                                   bool preferContaining, Vector3f& nearest) const;
    int32_t QueryPolygons(const Vector3f& center, const Vector3f& extents, const QueryFilter& filter,
                          NavMeshPolyRef* refs, int32_t maxRefs) const;

    // --- The search for a path, in as many steps as you like ---

    /// Begins a path search. The filter must stay until the search has ended.
    NavMeshStatus BeginFindPath(NavMeshPolyRef start, NavMeshPolyRef end, const Vector3f& startPos,
                                const Vector3f& endPos, const QueryFilter* filter);
    /// Begins a path search with a filter of the query's own. `areaCosts` has 32 elements, or is null for those that
    /// the filter had.
    NavMeshStatus BeginFindPath(NavMeshPolyRef start, NavMeshPolyRef end, const Vector3f& startPos,
                                const Vector3f& endPos, int32_t agentTypeId, uint32_t areaMask, const float* areaCosts);
    NavMeshStatus UpdateFindPath(int32_t maxIterations, int32_t* doneIterations = nullptr);
    /// Ends a path search. It may be called before the search is done: the path then leads as near as it got.
    NavMeshStatus EndFindPath(int32_t& pathSize);
    /// Ends a path search. The path leads to the last polygon of an existing path that the search has reached.
    NavMeshStatus EndFindPathWithExisting(const NavMeshPolyRef* existing, int32_t existingSize, int32_t& pathSize);
    NavMeshStatus GetPathResult(NavMeshPolyRef* path, int32_t& pathSize, int32_t maxPathSize);

    // --- Along a path ---

    /// Finds the edge that leads from one polygon to the next.
    NavMeshStatus GetPortalPoints(NavMeshPolyRef from, NavMeshPolyRef to, Vector3f& left, Vector3f& right) const;
    /// Finds the next turn after another one, or after the start of the path, which has the index 0. When there is
    /// none, it gives the end, and the path's size.
    NavMeshStatus FindTurn(const PathTurn& from, const Vector3f& end, const NavMeshPolyRef* path, int32_t pathSize,
                           PathTurn& turn) const;
    /// Finds all turns, and the places where the path enters and leaves off-mesh connections. All outputs have room for
    /// `maxCorners`.
    NavMeshStatus FindCorners(const Vector3f& start, const Vector3f& end, const NavMeshPolyRef* path, int32_t pathSize,
                              Vector3f* corners, uint8_t* flags, NavMeshPolyRef* polys, int32_t& cornerCount,
                              int32_t maxCorners) const;
    /// Tells what it costs to go along a path, straight from turn to turn. It is infinite when the path is broken.
    float GetPathCost(const Vector3f& start, const Vector3f& end, const NavMeshPolyRef* path, int32_t pathSize,
                      const QueryFilter& filter) const;

    // --- Around a place ---

    /// Walks straight over the ground until something is in the way. `polys` may be null.
    NavMeshStatus Raycast(NavMeshPolyRef start, const Vector3f& startPos, const Vector3f& endPos,
                          const QueryFilter& filter, NavMeshRaycastHit& hit, NavMeshPolyRef* polys = nullptr,
                          int32_t* polyCount = nullptr, int32_t maxPolys = 0) const;
    /// Finds the nearest wall that can be reached. It ends a path search. Without a wall, `distance` is infinite, and
    /// the position is not set. `flags` may be null.
    NavMeshStatus FindClosestEdge(NavMeshPolyRef start, const Vector3f& center, const QueryFilter& filter,
                                  float& distance, Vector3f& position, Vector3f& normal, uint32_t* flags);
    /// Collects the polygons within the radius, without those that lie above or below others. `parents` may be null.
    NavMeshStatus CollectLocalPolygons(NavMeshPolyRef start, const Vector3f& center, float radius,
                                       const QueryFilter& filter, NavMeshPolyRef* refs, NavMeshPolyRef* parents,
                                       int32_t& count, int32_t maxCount);
    /// Reads the polygon's walls, two points each, in the tile's space. With `segmentRefs`, it also gives the edges
    /// that lead to other polygons, and names these; it is 0 for walls.
    NavMeshStatus GetPolygonEdgeSegments(NavMeshPolyRef ref, const QueryFilter& filter, Vector3f* segments,
                                         NavMeshPolyRef* segmentRefs, int32_t& count, int32_t maxSegments) const;
    /// Moves a position towards another one, along the ground and around nothing. `visited` are the polygons from the
    /// first to that of the result. The pool is cleared; by default it is a small one of the query's own.
    NavMeshStatus MoveLocation(NavMeshPolyRef start, const Vector3f& startPos, const Vector3f& endPos,
                               const QueryFilter& filter, Vector3f& result, NavMeshPolyRef* visited,
                               int32_t& visitedCount, int32_t maxVisited, NavMeshNodePool* pool = nullptr) const;

private:
    friend NavMesh; // clears m_NavMesh when it goes

    struct CornerList;
    struct SearchStep;

    void Release();
    void ClearSearch();
    NavMeshStatus ClosestPointOnPoly(const NavMeshFoundPoly& poly, const Vector3f& position, Vector3f& closest) const;
    static float GetPolyCost(const NavMeshFoundPoly& poly, const QueryFilter& filter);
    bool PlaceNode(NavMeshNode& node, const NavMeshFoundPoly& poly, const NavMeshPolyLink& link,
                   const SearchStep& step);
    void ExpandNeighbour(const NavMeshPolyLink& link, const SearchStep& step);
    bool ReachNode(NavMeshPolyRef ref, const Vector3f& entry, const NavMeshNode& from);
    NavMeshStatus FinishPath(NavMeshNode* last, int32_t& pathSize);
    bool AppendPortalCorners(int32_t first, int32_t last, const NavMeshPolyRef* path, const Vector3f& target,
                             bool includeLastPair, CornerList& corners) const;

    NavMesh* m_NavMesh = nullptr;

    // The path search
    NavMeshStatus m_FindPathStatus = 0; // 0: none
    NavMeshNode* m_BestNode = nullptr;  // nearest to the end, so far
    NavMeshNode* m_PathHead = nullptr;  // once the search has ended
    float m_BestHeuristic = 0;
    NavMeshPolyRef m_StartRef = 0;
    NavMeshPolyRef m_EndRef = 0;
    Vector3f m_EndPos = Vector3f::kZero;
    const QueryFilter* m_FindPathFilter = nullptr;
    QueryFilter m_Filter;

    NavMeshNodePool* m_TinyNodePool = nullptr;
    NavMeshNodePool* m_NodePool = nullptr;
    NavMeshNodeQueue* m_OpenList = nullptr;
};

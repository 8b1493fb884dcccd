/*
 * Connects the script classes NavMeshWorld and NavMeshQuery with the native navigation code. Small
 * functions take pointers and references from scripts, check that there is a query with a mesh,
 * turn area masks and costs into a filter, and hand the work to NavMeshQuery or NavMesh. Where
 * that check fails, scripts get a failure status or a neutral value such as false, -1 or an
 * identity matrix. Create and Destroy bracket the life of a query, and BindNavMeshQueryCalls
 * registers everything by name.
 */
#include "Modules/AI/AICalls.h"
#include "Modules/AI/Data/NavMeshProjectSettings.h"
#include "Modules/AI/NavMesh/NavMeshHit.h"
#include "Modules/AI/NavMesh/NavMeshNodePool.h"
#include "Modules/AI/NavMesh/NavMeshQuery.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/Matrix4x4f.h"

// Jobs call most of these, on any thread: nothing here locks, or allocates but for a moment. Scripts hold worlds and
// queries by their bare addresses, also when the mesh has gone.

#define WORLD "QuarnEngine.Experimental.AI.NavMeshWorld::"
#define QUERY "QuarnEngine.Experimental.AI.NavMeshQuery::"

namespace
{
using PolygonId = const NavMeshPolyRef&;

/// The layout in which scripts have a location.
struct NavMeshLocation
{
    NavMeshPolyRef polygon;
    Vector3f position;
};
// The reference takes 8 bytes and the position 12, and alignment adds 4 bytes of padding at the
// end. A change here has to be made in the script's struct as well.
static_assert(sizeof(NavMeshLocation) == 24);

/// A script's struct may be in use behind the last field.
void CopyToScript(NavMeshLocation& result, const NavMeshLocation& location)
{
    // Assigning the whole struct could write all 24 bytes, padding included. Field by field, only
    // the first 20 are touched.
    result.polygon = location.polygon;
    result.position = location.position;
}

const NavMesh* GetMesh(const NavMeshQuery* query)
{
    // No query and a query without a mesh both give null, so callers get by with one test.
    return query ? query->GetNavMesh() : nullptr;
}

QueryFilter MakeFilter(uint32_t areaMask, int32_t agentTypeId = -1)
{
    // The area costs stay as the constructor leaves them. That is enough for MoveLocation, which
    // only asks the filter what may pass.
    QueryFilter filter;
    filter.m_AreaMask = areaMask;
    filter.m_AgentTypeId = agentTypeId;
    return filter;
}

/// Makes a filter for these areas. Without costs, it takes those of the project.
QueryFilter MakeFilterWithCosts(uint32_t areaMask, const float* costs)
{
    // A given array must hold kNavMeshAreaCount costs, as that many are read whatever the mask
    // says.
    QueryFilter filter = MakeFilter(areaMask);
    if (costs)
        std::copy_n(costs, kNavMeshAreaCount, filter.m_AreaCost);
    else
        GetNavMeshProjectSettings().GetAreaCosts(filter.m_AreaCost);
    return filter;
}

NavMeshQuery* Create(NavMesh* const& world, int32_t nodePoolSize)
{
    // The script's address is only compared with that of the living mesh and never followed, so an
    // outdated one does no harm here. If they differ, the query is still made, but without a mesh,
    // and calls that test GetMesh then fail.
    NavMesh* const mesh = GetNavMeshManager().GetNavMesh(); // there is no other that could still be alive
    auto* query = NewWithLabel<NavMeshQuery>(kMemAI);
    query->Init(world == mesh ? mesh : nullptr, nodePoolSize);
    return query;
}

NavMeshStatus BeginFindPath(NavMeshQuery* query, const NavMeshLocation& start, const NavMeshLocation& end,
                            uint32_t areaMask, const float* costs)
{
    // The filter is a temporary that lives until the call has returned, so the pointer to its
    // costs must not be used after that.
    return query ? query->BeginFindPath(start.polygon, end.polygon, start.position, end.position, -1, areaMask,
                                        MakeFilterWithCosts(areaMask, costs).m_AreaCost)
                 : kNavMeshFailure;
}

NavMeshStatus UpdateFindPath(NavMeshQuery* query, int32_t iterations, int32_t& done)
{
    // Set before the test, so that a script reads 0 and not an old value when there is no mesh.
    done = 0;
    return GetMesh(query) ? query->UpdateFindPath(iterations, &done) : kNavMeshFailure;
}

NavMeshStatus EndFindPath(NavMeshQuery* query, int32_t& size)
{
    size = 0;
    return GetMesh(query) ? query->EndFindPath(size) : kNavMeshFailure;
}

int32_t GetPathResult(NavMeshQuery* query, NavMeshPolyRef* path, int32_t maxSize)
{
    // Stays 0 without a mesh, which a script sees as an empty path.
    int32_t size = 0;
    if (GetMesh(query))
        query->GetPathResult(path, size, maxSize);
    return size;
}

bool IsPositionInPolygon(const NavMeshQuery* query, const Vector3f& position, PolygonId polygon)
{
    Vector3f closest;
    // A position is in the polygon when the closest point on it is the position itself, give or
    // take the tolerance of CompareApproximately. Points on the border therefore count. The order
    // matters, as closest is only set once ClosestPointOnPoly has run.
    return GetMesh(query) && NavMeshSucceeded(query->ClosestPointOnPoly(polygon, position, closest)) &&
           CompareApproximately(closest, position);
}

NavMeshStatus GetClosestPointOnPoly(const NavMeshQuery* query, PolygonId polygon, const Vector3f& position,
                                    Vector3f& nearest)
{
    // When the mesh or the polygon fails the test, nearest is not written and keeps what the
    // caller had in it.
    return GetMesh(query) && GetMesh(query)->IsValidPolyRef(polygon)
               ? query->ClosestPointOnPoly(polygon, position, nearest)
               : kNavMeshFailure;
}

void MapLocation(const NavMeshQuery* query, const Vector3f& position, const Vector3f& extents, int32_t agentTypeId,
                 uint32_t areaMask, NavMeshLocation& result)
{
    // Without a mesh, the script gets polygon 0 at the origin. The search fills this local copy,
    // so that the script's struct is written by CopyToScript alone.
    NavMeshLocation location{0, Vector3f::kZero};
    if (GetMesh(query))
        location.polygon =
            query->FindNearestPoly(position, extents, MakeFilter(areaMask, agentTypeId), true, location.position);
    CopyToScript(result, location);
}

/// A location that can't move stays as it is.
template <class GetAreaMask>
void Move(const NavMeshQuery* query, NavMeshLocation* locations, const Vector3f* targets, int32_t count,
          const GetAreaMask& getAreaMask)
{
    if (!GetMesh(query) || count <= 0)
        return;
    // One pool serves the whole batch, since MoveLocation clears it at the start of each search.
    // Without it, the search would fall back on the query's own pool, which jobs working on the
    // same query would then share.
    NavMeshNodePool pool(kTinyPoolSize, kTinyPoolSize / 2, kMemTempAlloc);
    for (int32_t i = 0; i < count; ++i)
    {
        constexpr int32_t kMaxVisited = 16;
        NavMeshPolyRef visited[kMaxVisited];
        int32_t visitedCount;
        Vector3f result;
        NavMeshLocation& location = locations[i];
        // Besides failures, this skips moves that found no polygon at all: MoveLocation reports
        // success for these, but there would be no last entry to read below.
        if (!NavMeshSucceeded(query->MoveLocation(location.polygon, location.position, targets[i],
                                                  MakeFilter(getAreaMask(i)), result, visited, visitedCount,
                                                  kMaxVisited, &pool)) ||
            visitedCount == 0)
            continue;
        // The polygons are listed from the start on, so the last one is where the move ended.
        // After a move through 5 polygons that is visited[4]. The position is then projected onto
        // this same polygon, so that both fields belong together.
        location.polygon = visited[visitedCount - 1];
        query->ProjectToPoly(location.polygon, result, location.position);
    }
}

void MoveLocation(const NavMeshQuery* query, const NavMeshLocation& location, const Vector3f& target, uint32_t areaMask,
                  NavMeshLocation& result)
{
    // Working on a copy means that a move that fails still hands the script a full location,
    // namely the one it started from.
    NavMeshLocation moved = location;
    Move(query, &moved, &target, 1, [&](int32_t) { return areaMask; });
    CopyToScript(result, moved);
}

const NavMeshTile* GetTurnedTile(const NavMeshQuery* query, PolygonId polygon)
{
    const NavMeshTile* tile = GetMesh(query) ? GetMesh(query)->GetTileByRef(polygon) : nullptr;
    // A tile that isn't transformed is treated like none, so both matrix functions then return
    // identity.
    return tile && tile->m_Transformed ? tile : nullptr;
}

NavMeshStatus Raycast(const NavMeshQuery* query, const NavMeshLocation& start, const Vector3f& target,
                      uint32_t areaMask, const float* costs, NavMeshHit& hit, NavMeshPolyRef* path, int32_t& pathCount,
                      int32_t maxPath)
{
    // Both outputs are reset first, so that each early return below leaves an empty hit and a path
    // of length 0.
    hit = NavMeshHit();
    pathCount = 0;
    const NavMesh* mesh = GetMesh(query);
    if (!mesh)
        return kNavMeshFailure;
    // A ray can't start in a polygon whose flags share no bit with the mask. With flags 4 and mask
    // 3, for example, the result of the & is 0.
    if (!(mesh->GetPolyFlags(start.polygon) & areaMask))
        return kNavMeshFailure | kNavMeshInvalidParam;
    NavMeshRaycastHit ray;
    const NavMeshStatus status = query->Raycast(start.polygon, start.position, target,
                                                MakeFilterWithCosts(areaMask, costs), ray, path, &pathCount, maxPath);
    if (!NavMeshSucceeded(status))
        return status;
    // m_T is the part of the way that the ray covered. From x = 0 to x = 8 with m_T = 0.25, the
    // point lies at x = 2 before it is projected onto the last polygon.
    query->ProjectToPoly(ray.m_LastPoly, start.position * (1 - ray.m_T) + target * ray.m_T, hit.position);
    hit.normal = ray.m_Normal;
    hit.distance = ray.m_PathCost;
    hit.mask = mesh->GetPolyFlags(ray.m_HitPoly);
    // A ray that gets all the way to the target has hit nothing.
    hit.hit = ray.m_T < 1;
    return status;
}

/// Finds all corners of a polygon or connection, in the world. Returns how many there are.
int GetCorners(const NavMesh& mesh, NavMeshPolyRef polygon, Vector3f (&corners)[kNavMeshVertsPerPoly])
{
    if (const OffMeshConnection* connection = mesh.GetOffMeshConnectionByRef(polygon))
    {
        // Each end fills two corners, the first end 0 and 1, the second 2 and 3. Without a width,
        // both corners of an end are the same point, so the count is 4 either way.
        const bool isWide = connection->m_Width > 0;
        for (int i = 0; i < 2; ++i)
        {
            const OffMeshConnectionEnd& end = connection->m_Ends[i];
            corners[2 * i] = isWide ? end.m_SegmentStart : end.m_Position;
            corners[2 * i + 1] = isWide ? end.m_SegmentEnd : end.m_Position;
        }
        return 4;
    }
    const int count = mesh.GetPolyGeometry(polygon, corners, nullptr, 0);
    // The tile is used without a test, so callers must have checked the reference, as
    // GetEdgesAndNeighbors does.
    const NavMeshTile* tile = mesh.GetTileByRef(polygon);
    for (int i = 0; i < count; ++i)
        corners[i] = tile->ToWorld(corners[i]);
    return count;
}

/// Finds the edges of a polygon, and the polygons behind them. Both counts tell how many there are, however many fit.
NavMeshStatus GetEdgesAndNeighbors(const NavMeshQuery* query, PolygonId polygon, int32_t maxVertices,
                                   int32_t maxNeighbors, Vector3f* vertices, NavMeshPolyRef* neighbors,
                                   uint8_t* edgeIndices, int32_t& vertexCount, int32_t& neighborCount)
{
    const NavMesh* mesh = GetMesh(query);
    // Both early returns leave the counts and buffers as the caller had them.
    if (!mesh)
        return kNavMeshFailure;
    if (!mesh->IsValidPolyRef(polygon))
        return kNavMeshFailure | kNavMeshInvalidParam;

    NavMeshStatus status = kNavMeshSuccess;
    Vector3f corners[kNavMeshVertsPerPoly];
    vertexCount = GetCorners(*mesh, polygon, corners);
    const int32_t copied = vertices ? std::min(vertexCount, maxVertices) : 0;
    if (copied > 0)
        std::copy_n(corners, copied, vertices);
    // Asking with no buffer or no room is a way to get just the count and sets no flag. With 6
    // corners and room for 4, the first 4 are copied, the count is 6 and the flag is set.
    if (copied > 0 && vertexCount > copied)
        status |= kNavMeshBufferTooSmall;

    neighborCount = 0;
    // The count goes up in the loop header, so links that no longer fit are still counted after
    // the continue.
    for (uint32_t i = mesh->GetFirstLink(polygon); i != kNavMeshNone; i = mesh->GetLink(i).m_Next, ++neighborCount)
    {
        const NavMeshPolyLink& link = mesh->GetLink(i);
        if (neighborCount >= maxNeighbors)
        {
            // Without either buffer the caller only wants the count, so nothing is missing.
            if (neighbors || edgeIndices)
                status |= kNavMeshBufferTooSmall;
            continue;
        }
        if (neighbors)
            neighbors[neighborCount] = link.m_Ref;
        // The ends of a connection are its corners 0 and 2.
        if (edgeIndices)
            edgeIndices[neighborCount] = link.m_Edge * (IsOffMeshRef(polygon) || IsOffMeshRef(link.m_Ref) ? 2 : 1);
    }
    return status;
}
} // namespace

static void GetDefaultWorld(NavMesh*& world)
{
    NavMeshManager& manager = GetNavMeshManager();
    // The world is made when it is first asked for, and later calls return the same one while it
    // lives.
    if (!manager.GetNavMesh())
        manager.CreateWorld();
    world = manager.GetNavMesh();
}

static void AddDependency(NavMesh* world, const JobFence& fence)
{
    // The comparison comes before the call because the address may belong to a mesh that is gone.
    // The fence is then dropped, as there is nothing left to wait for it.
    if (world && world == GetNavMeshManager().GetNavMesh())
        world->AddDependency(fence);
}

static bool GetPortalPoints(const NavMeshQuery* query, PolygonId polygon, PolygonId neighbor, Vector3f& left,
                            Vector3f& right)
{
    return GetMesh(query) && NavMeshSucceeded(query->GetPortalPoints(polygon, neighbor, left, right));
}

static Matrix4x4f PolygonLocalToWorldMatrix(const NavMeshQuery* query, PolygonId polygon)
{
    Matrix4x4f matrix = Matrix4x4f::identity;
    if (const NavMeshTile* tile = GetTurnedTile(query, polygon))
        matrix.SetTR(tile->m_Position, tile->m_Rotation);
    return matrix;
}

static Matrix4x4f PolygonWorldToLocalMatrix(const NavMeshQuery* query, PolygonId polygon)
{
    Matrix4x4f matrix = Matrix4x4f::identity;
    // The counterpart of PolygonLocalToWorldMatrix. Both must take the same tile, position and
    // rotation, or a point sent there and back would not return to its place.
    if (const NavMeshTile* tile = GetTurnedTile(query, polygon))
        matrix.SetTRInverse(tile->m_Position, tile->m_Rotation);
    return matrix;
}

void BindNavMeshQueryCalls()
{
    // The prefix and the name are joined into one literal. It has to match the script's
    // declaration to the letter, including the suffix.
    BindInternalCall<&GetDefaultWorld>(WORLD "GetDefaultWorld_Injected");
    BindInternalCall<&AddDependency>(WORLD "AddDependencyInternal_Injected");

    BindInternalCall<&Create>(QUERY "Create_Injected");
    // Create allocates with kMemAI, so the memory must be given back under the same label.
    BindInternalCall(QUERY "Destroy", [](NavMeshQuery* query) { DeleteWithLabel(query, kMemAI); });
    BindInternalCall<&BeginFindPath>(QUERY "BeginFindPath_Injected");
    BindInternalCall<&UpdateFindPath>(QUERY "UpdateFindPath");
    BindInternalCall<&EndFindPath>(QUERY "EndFindPath");
    BindInternalCall<&GetPathResult>(QUERY "GetPathResult");

    BindInternalCall(QUERY "IsValidPolygon_Injected", [](const NavMeshQuery* query, PolygonId polygon)
                     { return GetMesh(query) && GetMesh(query)->IsValidPolyRef(polygon); });
    BindInternalCall(QUERY "GetAgentTypeIdForPolygon_Injected", [](const NavMeshQuery* query, PolygonId polygon)
                     { return GetMesh(query) ? GetMesh(query)->GetPolyAgentTypeId(polygon) : -1; });
    // The type is decoded from the reference alone, so a polygon that is no longer valid still
    // gets an answer. The mesh only decides whether there is one to give.
    BindInternalCall(QUERY "GetPolygonType_Injected", [](const NavMeshQuery* query, PolygonId polygon)
                     { return GetMesh(query) ? DecodePolyType(polygon) : uint32_t(kPolyTypeOffMeshConnection); });
    BindInternalCall<&IsPositionInPolygon>(QUERY "IsPositionInPolygon_Injected");
    BindInternalCall<&GetClosestPointOnPoly>(QUERY "GetClosestPointOnPoly_Injected");
    BindInternalCall<&GetPortalPoints>(QUERY "GetPortalPoints_Injected");
    BindInternalCall<&PolygonLocalToWorldMatrix>(QUERY "PolygonLocalToWorldMatrix_Injected");
    BindInternalCall<&PolygonWorldToLocalMatrix>(QUERY "PolygonWorldToLocalMatrix_Injected");
    BindInternalCall<&GetEdgesAndNeighbors>(QUERY "GetEdgesAndNeighbors_Injected");

    BindInternalCall<&MapLocation>(QUERY "MapLocation_Injected");
    // Here each location has a mask of its own, so areaMasks must hold count entries, just like
    // targets.
    BindInternalCall(QUERY "MoveLocations", [](const NavMeshQuery* query, NavMeshLocation* locations,
                                               const Vector3f* targets, const uint32_t* areaMasks, int32_t count)
                     { Move(query, locations, targets, count, [&](int32_t i) { return areaMasks[i]; }); });
    BindInternalCall(QUERY "MoveLocationsInSameAreas", [](const NavMeshQuery* query, NavMeshLocation* locations,
                                                          const Vector3f* targets, int32_t count, uint32_t areaMask)
                     { Move(query, locations, targets, count, [&](int32_t) { return areaMask; }); });
    BindInternalCall<&MoveLocation>(QUERY "MoveLocation_Injected");
    BindInternalCall<&Raycast>(QUERY "Raycast_Injected");
}

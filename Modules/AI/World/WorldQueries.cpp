/*
 * Answers questions about the mesh by snapping the caller's point to a polygon with
 * FindNearestPoly and running the mesh query from there. Queries that fill a NavMeshHit reset it
 * first, so a failed one leaves no old result behind. CalculatePath stores polygons and snapped
 * end points in a NavMeshPath, from which CalculateCorners later derives the corner points.
 * CalculateTriangulation needs no start point and visits the tiles directly.
 */
#include "Modules/AI/World/NavMeshPath.h"
#include "Modules/AI/World/NavMeshWorld.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/Rounding.h"

// What scripts and agents ask of the whole world.

NavMeshPolyRef NavMeshManager::FindNearestPoly(const Vector3f& position, const Vector3f& extents,
                                               const QueryFilter& filter, bool preferContaining,
                                               Vector3f& nearest) const
{
    // Without a world this gives 0, the same as when no polygon is found. The callers below rely
    // on that: a polygon other than 0 proves that m_World can be used.
    return m_World ? m_World->query.FindNearestPoly(position, extents, filter, preferContaining, nearest) : 0;
}

// Returns true if something blocks the ray before the target. False has two meanings: if no start
// polygon is found or the query fails, hit keeps its defaults, but if the ray gets through, hit is
// filled in with the point reached.
bool NavMeshManager::Raycast(NavMeshHit& hit, const Vector3f& source, const Vector3f& target,
                             const QueryFilter& filter) const
{
    hit = NavMeshHit();
    const Vector3f extents = GetQueryExtents(filter.m_AgentTypeId);
    Vector3f start;
    const NavMeshPolyRef poly = FindNearestPoly(source, extents, filter, true, start);
    NavMeshRaycastHit ray;
    if (poly == 0 || !NavMeshSucceeded(m_World->query.Raycast(poly, start, target, filter, ray)))
        return false;

    // The ray's parameter runs from 0 at the snapped start to 1 at the target: with start x = 0,
    // target x = 8 and 0.25, the hit is at x = 2. That point is on a straight line, which needn't
    // follow the surface, so it is projected to the last polygon.
    hit.position = start * (1 - ray.m_T) + target * ray.m_T;
    m_World->query.ProjectToPoly(ray.m_LastPoly, hit.position, hit.position);
    m_World->heights.GetHeight(hit.position, m_World->navMesh.GetPolySurfaceId(poly));
    hit.normal = ray.m_Normal;
    // Measured from the caller's source, not from the snapped start, so it includes the distance
    // between the two.
    hit.distance = Magnitude(hit.position - source);
    hit.mask = m_World->navMesh.GetPolyFlags(ray.m_HitPoly);
    hit.hit = ray.m_T < 1;
    return hit.hit;
}

bool NavMeshManager::SamplePosition(NavMeshHit& hit, const Vector3f& source, const QueryFilter& filter,
                                    float maxDistance) const
{
    hit = NavMeshHit();
    Vector3f point;
    const NavMeshPolyRef poly =
        FindNearestPoly(source, Vector3f(maxDistance, maxDistance, maxDistance), filter, true, point);
    if (poly == 0)
        return false;
    // The search covers a box, whose corners are farther away than maxDistance. With a maxDistance
    // of 1, a point that is off by 0.8 in both x and z is in the box but 1.13 away, and is refused
    // here.
    const float distance = Magnitude(point - source);
    if (distance > maxDistance)
        return false;
    m_World->heights.GetHeight(point, m_World->navMesh.GetPolySurfaceId(poly));
    hit = {point, Vector3f::kZero, distance, m_World->navMesh.GetPolyFlags(poly), 1};
    return true;
}

bool NavMeshManager::FindClosestEdge(NavMeshHit& hit, const Vector3f& source, const QueryFilter& filter)
{
    hit = NavMeshHit();
    const Vector3f extents = GetQueryExtents(filter.m_AgentTypeId);
    Vector3f point;
    const NavMeshPolyRef poly = FindNearestPoly(source, extents, filter, true, point);
    if (poly == 0)
        return false;
    // The query writes to a local, so if it fails after writing some values, hit still has its
    // defaults.
    NavMeshHit found;
    if (!NavMeshSucceeded(m_World->query.FindClosestEdge(poly, point, filter, found.distance, found.position,
                                                         found.normal, &found.mask)))
        return false;
    hit = found;
    hit.hit = 1;
    return true;
}

// Returns the number of polygons, or 0 on failure. The status starts as kPathInvalid and is raised
// only at the end, so each early return leaves the path marked invalid.
int32_t NavMeshManager::CalculatePath(NavMeshPath& path, const Vector3f& source, const Vector3f& target,
                                      const QueryFilter& filter)
{
    path.m_OffMeshConnectionVersion = 0;
    path.m_Status = kPathInvalid;
    path.m_Polygons.clear();
    if (!m_World || !IsFinite(source) || !IsFinite(target))
        return 0;

    const Vector3f extents = GetQueryExtents(filter.m_AgentTypeId);
    Vector3f start, end;
    // The target is looked up first, and without a polygon there the lookup for the source is
    // skipped.
    const NavMeshPolyRef endPoly = FindNearestPoly(target, extents, filter, false, end);
    const NavMeshPolyRef startPoly = endPoly ? FindNearestPoly(source, extents, filter, false, start) : 0;
    if (startPoly == 0)
        return 0;

    constexpr int32_t kMaxIterations = 65535;
    NavMeshQuery& query = m_World->query;
    int32_t count = 0;
    // The search state stays in the shared query between these calls, so they must run in this
    // order, with no other path search on that query in between until GetPathResult has copied the
    // polygons.
    NavMeshStatus status = query.BeginFindPath(startPoly, endPoly, start, end, &filter);
    if (!(status & kNavMeshFailure))
        status = query.UpdateFindPath(kMaxIterations);
    if (!(status & kNavMeshFailure))
        status = query.EndFindPath(count);
    if (!NavMeshSucceeded(status) || count <= 0)
        return 0;
    // Capacity goes up in steps of 32, so 5 polygons reserve 32 and 33 reserve 64. A path that is
    // filled again with a similar length needn't allocate.
    path.m_Polygons.reserve(RoundUp(count, 32)); // scripts use a path again and again
    path.m_Polygons.resize(count);
    query.GetPathResult(path.m_Polygons.data(), count, count);
    path.m_Polygons.resize(count);
    path.m_OffMeshConnectionVersion = m_World->navMesh.GetOffMeshConnectionVersion();
    path.m_SourcePosition = start;
    path.m_TargetPosition = end;
    // A partial path ends before the target's polygon. Its target becomes the point of the last
    // polygon that is closest to the wanted end, so that CalculateCorners gets an end point on the
    // path.
    if (status & kNavMeshPartialResult)
    {
        if (count == 0 ||
            !NavMeshSucceeded(query.ClosestPointOnPoly(path.m_Polygons.back(), end, path.m_TargetPosition)))
            return 0;
        path.m_Status = kPathPartial;
    }
    else if (count > 0)
    {
        path.m_Status = kPathComplete;
    }
    return count;
}

int32_t NavMeshManager::CalculateCorners(const NavMeshPath& path, Vector3f* corners, int32_t capacity) const
{
    // A path has at least a start and an end, so room for fewer than two corners is refused.
    if (capacity < 2 || !m_World || path.m_Polygons.empty())
        return 0;
    dynamic_array<uint8_t> flags(kMemTempAlloc);
    dynamic_array<NavMeshPolyRef> polys(kMemTempAlloc);
    flags.resize(capacity);
    polys.resize(capacity);
    int32_t count = 0;
    return NavMeshSucceeded(m_World->query.FindCorners(path.m_SourcePosition, path.m_TargetPosition,
                                                       path.m_Polygons.data(), path.m_Polygons.size(), corners,
                                                       flags.data(), polys.data(), count, capacity))
               ? count
               : 0;
}

void NavMeshManager::CalculateTriangulation(NavMeshTriangulation& triangulation) const
{
    triangulation = NavMeshTriangulation();
    if (!m_World)
        return;
    m_World->navMesh.ForEachTile(
        [&](const NavMeshTile& tile)
        {
            const NavMeshPolyRef tileRef = m_World->navMesh.GetTileRef(&tile);
            for (int32_t i = 0; i < tile.m_Header->polyCount; ++i)
            {
                const NavMeshPoly& poly = tile.m_Polys[i];
                const int32_t first = triangulation.vertices.size();
                for (int corner = 0; corner < poly.m_VertCount; ++corner)
                {
                    Vector3f vertex = tile.ToWorld(tile.m_Verts[poly.m_Verts[corner]]);
                    m_World->query.ProjectToPoly(tileRef | i, vertex, vertex);
                    triangulation.vertices.push_back(vertex);
                    if (corner < 2)
                        continue;
                    // Splits the polygon into a fan around its first corner. A quad gives the
                    // triangles 0, 1, 2 and 0, 2, 3, and one area for each. Polygons don't share
                    // vertices here, so first is where this polygon's own begin.
                    for (const int32_t index : {0, corner - 1, corner})
                        triangulation.indices.push_back(first + index);
                    triangulation.areas.push_back(poly.m_Area);
                }
            }
        });
}

/*
 * Checks the navigation data object and the low-level queries from script code, through four
 * static methods that Expect aborts or passes on their results. CheckData and CheckQueries stand
 * alone, though the second needs its floor in the default world. LeaveQuery and
 * CheckThatNothingIsFound belong together: the first stores a query in s_Left, and the second uses
 * it once the mesh is gone.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Navigation.h"

using namespace QuarnEngine;

namespace
{

void CheckData()
{
    using namespace QuarnEngine::AI;
    auto* data = New<NavMeshData>(7);
    data->SetPosition({1, 2, 3});
    data->SetRotation({0, 1, 0, 0});
    Expect(data->GetPosition() == Vector3{1, 2, 3} && data->GetRotation().y == 1 && !data->HasHeightMeshData());
    Expect(data->GetSourceBounds().extents == Vector3{});

    NavMeshBuildSettings settings = data->GetBuildSettings();
    Expect(settings.agentHeight == 2 && settings.tileSize == 256);
    Expect(settings.GetValidationReport({}).empty());
    settings.agentSlope = 70;
    Expect(settings.GetValidationReport({}).size() == 2);
}

using namespace QuarnEngine::Experimental::AI;

/// Asks for ways on a floor of 4 x 4 squares, which was turned by a quarter about the origin.
void CheckQueries()
{
    NavMeshQuery query(NavMeshWorld::GetDefaultWorld(), 100);
    const Vector3 reach = {0.1F, 1, 0.1F};
    // The height is wrong by 0.5 on purpose: it lies within the reach of 1, and the location found
    // is on the surface near y = 0.
    const NavMeshLocation start = query.MapLocation({0.5F, 0.5F, -0.5F}, reach, 0);
    const NavMeshLocation end = query.MapLocation({3.5F, 0, -3.5F}, reach, 0);
    Expect(query.IsValid(start.polygon) && query.GetPolygonType(start.polygon) == 0);
    Expect(std::abs(start.position.y) < 0.001F && query.GetAgentTypeId(start.polygon) == 0);
    Expect(query.MapLocation({9, 0, 9}, reach, 0).polygon == PolygonId());

    int32_t done, size;
    PolygonId path[16];
    // The calls must come in this order: begin, update until success, end for the size, and then
    // fetch the polygons.
    Expect(query.BeginFindPath(start, end) == kPathInProgress);
    Expect(query.UpdateFindPath(100, &done) == kPathSuccess && done >= 7);
    // From one corner square to the opposite one it is three steps along each axis, so 1 + 3 + 3 =
    // 7 polygons.
    Expect(query.EndFindPath(&size) == kPathSuccess && size == 7);
    Expect(query.GetPathResult(path) == 7 && path[0] == start.polygon && path[6] == end.polygon);
    ExpectThrows<System::ArgumentException>([&] { query.BeginFindPath(start, end, kAllAreas, std::vector<float>(3)); });

    Vector3 left, right, nearest;
    // Only neighbours share a portal, so the two ends of the path have none.
    Expect(query.GetPortalPoints(path[0], path[1], &left, &right) &&
           !query.GetPortalPoints(path[0], path[6], &left, &right));
    NavMeshLocation location;
    Expect(query.CreateLocation(start.position, start.polygon, location) && location.polygon == start.polygon);
    // CreateLocation does not pull a point onto the polygon: 0.001 above it is already refused,
    // and the location then holds the null polygon.
    Expect(!query.CreateLocation({0.5F, 0.001F, -0.5F}, start.polygon, location) && location.polygon == PolygonId());
    Expect(query.GetClosestPointOnPoly(start.polygon, {0.5F, 9, 3}, &nearest) == kPathSuccess);

    NavMeshHit hit;
    // From x = 0.5 to 3.5 the ray stays on the floor, crosses four squares and covers a distance
    // of 3.
    Expect(query.Raycast(&hit, path, &size, start, {3.5F, 0, -0.5F}) == kPathSuccess && hit.hit == 0 && size == 4);
    Expect(std::abs(hit.distance - 3) < 0.01F && hit.mask == 1);
    Expect(query.Raycast(&hit, path, &size, start, {9, 0, -0.5F}) == kPathSuccess && hit.hit == 1 && hit.mask == 0);
    // The floor ends at x = 4, and the normal there points back along -x.
    Expect(std::abs(hit.position.x - 4) < 0.01F && std::abs(hit.normal.x + 1) < 0.01F);
    Expect(query.Raycast(&hit, {}, &size, start, {9, 0, 0}, 2) == (kPathFailure | kPathInvalidParam));
    // A refused ray still sets its outputs.
    Expect(std::isinf(hit.distance) && size == 0);

    // One location that can move, one null location that has to stay null, and one whose target
    // lies off the floor, so that it stops at the edge x = 4.
    NavMeshLocation moving[] = {start, {}, end};
    const Vector3 targets[] = {{1.5F, 0, -0.5F}, {1, 1, 1}, {9, 0, -3.5F}};
    query.MoveLocationsInSameAreas(moving, targets);
    Expect(std::abs(moving[0].position.x - 1.5F) < 0.001F && !(moving[0].polygon == start.polygon));
    Expect(moving[1].polygon == PolygonId() && moving[1].position == Vector3{});
    Expect(std::abs(moving[2].position.x - 4) < 0.001F);
    // The floor is area 0, which is bit 1 of a mask. A mask of 2 leaves it out, so the location
    // stays where it was.
    const int32_t masks[] = {2, 2, 2};
    moving[0] = start;
    query.MoveLocations(moving, targets, masks);
    Expect(moving[0].position == start.position);
    Expect(std::abs(query.MoveLocation(start, targets[0]).position.x - 1.5F) < 0.001F);

    // One vertex too few for a square: the call still succeeds, adds the flag for a small buffer
    // and reports the full counts. A corner square has two neighbours.
    Vector3 vertices[3];
    PolygonId neighbors[4];
    uint8_t edges[4];
    int32_t vertexCount, neighborCount;
    Expect(query.GetEdgesAndNeighbors(start.polygon, vertices, neighbors, edges, &vertexCount, &neighborCount) ==
           (kPathSuccess | kPathBufferTooSmall));
    Expect(vertexCount == 4 && neighborCount == 2 && query.IsValid(neighbors[1]));
    // Empty buffers ask for the counts alone and do not raise that flag.
    Expect(query.GetEdgesAndNeighbors(start.polygon, {}, {}, {}, &vertexCount, &neighborCount) == kPathSuccess);
    // The quarter turn puts -1 in this element, and the inverse matrix has +1 there.
    Expect(std::abs(query.PolygonLocalToWorldMatrix(start.polygon).m[2] + 1) < 0.001F);
    Expect(std::abs(query.PolygonWorldToLocalMatrix(start.polygon).m[2] - 1) < 0.001F);
    query.Dispose();
}

NavMeshQuery s_Left;
void LeaveQuery()
{
    s_Left = NavMeshQuery(NavMeshWorld::GetDefaultWorld(), 100);
}
/// The mesh has gone, or there was none.
void CheckThatNothingIsFound()
{
    // The first pass has a query without a mesh, and the second has the same query after Dispose.
    // Both must give the same answers.
    for (const bool hasQuery : {true, false})
    {
        int32_t count;
        PolygonId path[4];
        NavMeshHit hit;
        // This id came from no query, so the lookups below have to fall back to their answers for
        // an unknown polygon.
        const PolygonId polygon = {0x1000000000000};
        Expect(s_Left.MapLocation({}, {9, 9, 9}, -1).polygon == PolygonId() && !s_Left.IsValid(polygon));
        Expect(s_Left.GetPolygonType(polygon) == 1 && s_Left.GetAgentTypeId(polygon) == -1);
        Expect(s_Left.BeginFindPath({}, {}) == kPathFailure && s_Left.UpdateFindPath(1, &count) == kPathFailure);
        Expect(s_Left.EndFindPath(&count) == kPathFailure && s_Left.GetPathResult(path) == 0);
        Expect(s_Left.Raycast(&hit, path, &count, {}, {}) == kPathFailure && std::isinf(hit.distance));
        // A location that cannot move keeps its own position instead of being reset.
        Expect(s_Left.MoveLocation({polygon, {1, 2, 3}}, {}).position == Vector3{1, 2, 3});
        Expect(s_Left.PolygonLocalToWorldMatrix(polygon).m[0] == 1);
        if (hasQuery)
            s_Left.Dispose();
    }
}

const auto s_Calls = Class<void, System::Object>("Game.NavigationCalls")
                         .StaticMethod("CheckData", &CheckData)
                         .StaticMethod("CheckQueries", &CheckQueries)
                         .StaticMethod("LeaveQuery", &LeaveQuery)
                         .StaticMethod("CheckThatNothingIsFound", &CheckThatNothingIsFound);

} // namespace

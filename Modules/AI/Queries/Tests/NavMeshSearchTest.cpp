/*
 * Checks path search, ray, wall and movement queries on floors made of unit squares, one polygon
 * for each. The floors are drawn as text plans, whose first row has the greatest z. For random
 * mazes the expected answers come from simple methods that work on the plan alone, and the same
 * maze is built from one tile and from sixteen, so the links between tiles have to give what the
 * inner neighbours give. The other tests use small floors with results worked out by hand.
 */
#include "Tests/Support/NavMeshFloor.h"

#include <cmath>
#include <queue>
#include <random>

using GameData::FloorTile;

namespace
{
constexpr int kSize = 16;
using Plan = std::vector<std::string>;

/// A third of the squares are missing.
Plan MakeMaze(uint32_t seed)
{
    // The standard fixes the numbers of this generator, so a seed gives the same maze on each
    // platform. The remainder is used because the library's distributions may differ.
    std::mt19937 random(seed);
    Plan plan(kSize, std::string(kSize, '0'));
    for (std::string& row : plan)
        for (char& square : row)
            if (random() % 3 == 0)
                square = '#';
    return plan;
}

/// Builds the plan's floor out of any number of tiles.
std::unique_ptr<NavMeshFloor> Build(const Plan& plan, int tilesAcross)
{
    const int size = kSize / tilesAcross;
    auto floor = std::make_unique<NavMeshFloor>(size);
    for (int x = 0; x < tilesAcross; ++x)
        for (int y = 0; y < tilesAcross; ++y)
        {
            Plan part;
            // Cuts the tile's rows out of the plan, counted from its bottom. With tiles of 4, y =
            // 0 takes rows 12 to 15 and y = 3 takes rows 0 to 3.
            for (int row = 0; row < size; ++row)
                part.push_back(plan[kSize - (y + 1) * size + row].substr(x * size, size));
            floor->Add(FloorTile(x, y, size, part));
        }
    return floor;
}

bool IsFree(const Plan& plan, int x, int z)
{
    // The bounds come first, since they guard the access to the plan. z = 0 is its last row, 15.
    return x >= 0 && z >= 0 && x < kSize && z < kSize && plan[kSize - 1 - z][x] != '#';
}

/// Finds the squares that can be reached from one.
std::vector<bool> Flood(const Plan& plan, int x, int z)
{
    std::vector<bool> reached(kSize * kSize);
    std::queue<int> queue;
    const auto visit = [&](int x, int z)
    {
        // A square is marked when it enters the queue, so it gets in once. Diagonal steps are left
        // out, as polygons are joined over edges and not at corners.
        if (IsFree(plan, x, z) && !reached[z * kSize + x])
        {
            reached[z * kSize + x] = true;
            queue.push(z * kSize + x);
        }
    };
    for (visit(x, z); !queue.empty(); queue.pop())
    {
        // Undoes z * 16 + x: 37 is x = 5, z = 2.
        const int at = queue.front(), x = at % kSize, z = at / kSize;
        visit(x + 1, z);
        visit(x - 1, z);
        visit(x, z + 1);
        visit(x, z - 1);
    }
    return reached;
}

float GetLength(const std::vector<Vector3f>& corners)
{
    float length = 0;
    for (size_t i = 1; i < corners.size(); ++i)
        length += Magnitude(corners[i] - corners[i - 1]);
    return length;
}

Vector3f Middle(int x, int z)
{
    return Vector3f(x + 0.5F, 0, z + 0.5F);
}
} // namespace

TEST(NavMeshSearchTest, MazesAreTheSameInOneTileAndInMany)
{
    std::mt19937 random(5);
    int reachable = 0;
    for (uint32_t seed = 0; seed < 12; ++seed)
    {
        const Plan plan = MakeMaze(seed);
        const auto whole = Build(plan, 1), cut = Build(plan, 4);
        for (int n = 0; n < 20; ++n)
        {
            const int x = random() % kSize, z = random() % kSize, endX = random() % kSize, endZ = random() % kSize;
            if (!IsFree(plan, x, z) || !IsFree(plan, endX, endZ))
                continue;
            const Vector3f start = Middle(x, z), end = Middle(endX, endZ);
            const bool isReachable = Flood(plan, x, z)[endZ * kSize + endX];
            reachable += isReachable;

            float lengths[2];
            for (NavMeshFloor* floor : {whole.get(), cut.get()})
            {
                NavMeshStatus status;
                const std::vector<NavMeshPolyRef> path = floor->FindPath(start, end, {}, &status);
                ASSERT_FALSE(path.empty());
                // A maze that cuts the end off still gives a path, to the square nearest to it,
                // and the status has to say so.
                EXPECT_EQ(status, kNavMeshSuccess | (isReachable ? 0 : kNavMeshPartialResult));
                for (size_t i = 1; i < path.size(); ++i)
                {
                    Vector3f left, right;
                    EXPECT_EQ(floor->query.GetPortalPoints(path[i - 1], path[i], left, right), kNavMeshSuccess);
                    EXPECT_NEAR(Magnitude(right - left), 1, 0.001F);
                }
                // The corners lie where free squares touch: no straight part leaves the floor.
                const std::vector<Vector3f> corners = floor->FindCorners(start, isReachable ? end : start);
                for (size_t i = 1; i < corners.size(); ++i)
                    for (float t = 0.05F; t < 1; t += 0.1F)
                    {
                        const Vector3f point = Lerp(corners[i - 1], corners[i], t);
                        // A straight part may run along the border of a square or through a
                        // corner, where rounding decides which square a point falls into. One free
                        // square at a hair's distance is enough.
                        const auto isNearFree = [&](float dx, float dz)
                        { return IsFree(plan, std::floor(point.x + dx), std::floor(point.z + dz)); };
                        EXPECT_TRUE(isNearFree(0.01F, 0.01F) || isNearFree(-0.01F, -0.01F) ||
                                    isNearFree(0.01F, -0.01F) || isNearFree(-0.01F, 0.01F));
                    }
                lengths[floor == cut.get()] = GetLength(corners);
            }
            // The search compares ways through the points where it crosses edges, not along the
            // final corners, so the two floors may settle on slightly different routes.
            EXPECT_NEAR(lengths[0], lengths[1], 0.8F);

            // The nearest wall, and the way until one.
            float distances[2], hits[2];
            for (NavMeshFloor* floor : {whole.get(), cut.get()})
            {
                const bool isCut = floor == cut.get();
                const NavMeshPolyRef ref = floor->FindPoly(start);
                Vector3f position, normal;
                EXPECT_EQ(floor->query.FindClosestEdge(ref, start, {}, distances[isCut], position, normal, nullptr),
                          kNavMeshSuccess);
                EXPECT_NEAR(Magnitude(position - start), distances[isCut], 0.001F);
                // The product equals the distance only if the normal has length 1 and points from
                // the wall to the start.
                EXPECT_NEAR(Dot(normal, start - position), distances[isCut], 0.001F) << "away from there";
                NavMeshRaycastHit hit;
                // Between the middles of squares a diagonal would run exactly through corners, and
                // it would be open which square comes next. The small offset avoids that. No
                // buffer for the polygons is passed, hence the flag.
                EXPECT_EQ(floor->query.Raycast(ref, start, end + Vector3f(0.13F, 0, 0.07F), {}, hit),
                          kNavMeshSuccess | kNavMeshBufferTooSmall);
                hits[isCut] = hit.m_T;
            }
            EXPECT_NEAR(distances[0], distances[1], 0.001F);
            EXPECT_NEAR(hits[0], hits[1], 0.001F);
            float free = 0;
            const Vector3f way = end + Vector3f(0.13F, 0, 0.07F) - start;
            // Walks along the same line on the plan until it meets a missing square. The step of
            // 0.0005 stays below the tolerance of 0.001.
            while (free < 1 && IsFree(plan, std::floor(start.x + way.x * free), std::floor(start.z + way.z * free)))
                free += 0.0005F;
            EXPECT_NEAR(hits[0], std::min(free, 1.0F), 0.001F);
        }
    }
    // Guards the test itself: with too few reachable ends it would say little about whole paths.
    EXPECT_GT(reachable, 20);
}

TEST(NavMeshSearchTest, CostsDecideWhichWayIsShort)
{
    const Plan plan = {"00000000", "0######0", "0######0", "0######0", "0######0", "0######0", "0######0", "22222222"};
    NavMeshFloor floor(8);
    floor.Add(FloorTile(0, 0, 8, plan));
    const Vector3f start(0.5F, 0, 0.5F), end(7.5F, 0, 0.5F);
    QueryFilter filter;
    EXPECT_NEAR(GetLength(floor.FindCorners(start, end, filter)), 7, 0.001F);
    filter.m_AreaCost[2] = 5;
    // Straight on, 7 m at cost 5 make 35. Round the block it is 0.7 + 6 + 6 + 6 + 0.7, about 19.4
    // m, and just the two ends of it lie in area 2.
    EXPECT_GT(GetLength(floor.FindCorners(start, end, filter)), 18);
    // Whatever scripts set, the search ends.
    for (const float cost : {-1.0F, __builtin_nanf(""), __builtin_inff()})
    {
        SCOPED_TRACE(cost);
        filter.m_AreaCost[0] = filter.m_AreaCost[2] = cost;
        // The straight row has eight squares, so no path to the end can be shorter.
        EXPECT_GE(floor.FindPath(start, end, filter).size(), 8);
    }
    filter = QueryFilter();
    EXPECT_FALSE(floor.FindPath(start, {__builtin_nanf(""), 0, 0}, filter).size() > 1);
    // Now just area 0 is allowed, and the start lies in area 2.
    filter.m_AreaMask = 1;
    EXPECT_TRUE(floor.FindPath(start, end, filter).empty()) << "it stands where it may not be";
}

TEST(NavMeshSearchTest, SearchesGoInStepsAndNoticeWhenTheGroundGoes)
{
    NavMeshFloor floor(4);
    const NavMeshPolyRef tiles[] = {floor.Add(FloorTile(0, 0, 4)), floor.Add(FloorTile(1, 0, 4))};
    NavMeshQuery& query = floor.query;
    const Vector3f start(0.5F, 0, 0.5F), end(7.5F, 0, 0.5F);
    // A tile's reference is also that of its polygon 0, and the others are or-ed into it.
    const NavMeshPolyRef first = tiles[0], last = tiles[1] | 3;
    const QueryFilter filter;
    NavMeshPolyRef path[8];
    int32_t size, done;

    EXPECT_EQ(query.EndFindPath(size), kNavMeshFailure) << "nothing to end";
    EXPECT_EQ(query.BeginFindPath(first, last, start, end, &filter), kNavMeshInProgress);
    // Too early, as the search has not been ended. It must not be lost by this: the next call goes
    // on with it.
    EXPECT_EQ(query.GetPathResult(path, size, 8), kNavMeshFailure);
    EXPECT_EQ(query.UpdateFindPath(3, &done), kNavMeshInProgress);
    EXPECT_EQ(done, 3);
    EXPECT_EQ(query.EndFindPath(size), kNavMeshSuccess | kNavMeshPartialResult);
    // Three squares were expanded, and the third one reached the fourth, which is the nearest to
    // the end so far.
    EXPECT_EQ(size, 4);
    query.UpdateFindPath(3, &done); // has ended
    query.EndFindPath(size);
    EXPECT_EQ(size, 4);
    EXPECT_EQ(query.GetPathResult(path, size, 4), kNavMeshSuccess | kNavMeshPartialResult | kNavMeshBufferTooSmall);
    EXPECT_EQ(path[3], tiles[0] | 3);

    query.BeginFindPath(first, last, start, end, &filter);
    query.UpdateFindPath(1000);
    // The last one was not reached by the search, so the path ends at the one before it and has
    // three polygons.
    const NavMeshPolyRef existing[] = {first, tiles[0] | 1, tiles[0] | 2, tiles[1] | 99};
    EXPECT_EQ(query.EndFindPathWithExisting(existing, 4, size), kNavMeshSuccess);
    EXPECT_EQ(size, 3);

    query.BeginFindPath(first, last, start, end, &filter);
    query.UpdateFindPath(3);
    // Goes between two steps, while the search still has its end in this tile.
    floor.navMesh.RemoveTile(tiles[1], floor.surface);
    EXPECT_EQ(query.UpdateFindPath(3, &done), kNavMeshFailure);
    EXPECT_EQ(query.EndFindPath(size), kNavMeshFailure);
    EXPECT_EQ(query.BeginFindPath(first, last, start, end, &filter), kNavMeshFailure | kNavMeshInvalidParam);
    EXPECT_EQ(query.BeginFindPath(first, first, start, end, &filter), kNavMeshSuccess);
    EXPECT_EQ(query.GetPathResult(path, size, 0), kNavMeshSuccess | kNavMeshBufferTooSmall);
    EXPECT_EQ(size, 0);
}

TEST(NavMeshSearchTest, PathsLeadOverJumps)
{
    NavMeshFloor floor(4);
    floor.Add(FloorTile(0, 0, 4));
    floor.Add(FloorTile(2, 0, 4));
    // Bridges the gap between the tiles, from x = 4 to x = 8. Nothing here makes it lead both
    // ways, which the search from the far side relies on below.
    const NavMeshPolyRef jump =
        floor.navMesh.AddOffMeshConnection({.start = {3.5F, 0, 0.5F}, .end = {8.5F, 0, 0.5F}, .flags = 1}, 0.5F, 0.4F);
    const Vector3f start(0.5F, 0, 0.5F), end(11.5F, 0, 0.5F);
    const std::vector<NavMeshPolyRef> path = floor.FindPath(start, end);
    Vector3f corners[8];
    uint8_t flags[8];
    NavMeshPolyRef polys[8];
    int32_t count;
    const auto find = [&](int32_t capacity)
    { return floor.query.FindCorners(start, end, path.data(), path.size(), corners, flags, polys, count, capacity); };
    EXPECT_EQ(find(8), kNavMeshSuccess);
    ASSERT_EQ(count, 4);
    // Start, take-off, landing and end. The landing has no flag of its own.
    EXPECT_EQ(std::string(flags, flags + 4), std::string({kCornerStart, kCornerOffMeshConnection, 0, kCornerEnd}));
    EXPECT_EQ(corners[1], Vector3f(3.5F, 0, 0.5F));
    EXPECT_EQ(polys[1], jump);
    EXPECT_EQ(corners[2], Vector3f(8.5F, 0, 0.5F));
    for (int32_t capacity = 0; capacity < 4; ++capacity)
    {
        EXPECT_EQ(find(capacity), kNavMeshSuccess | kNavMeshBufferTooSmall);
        EXPECT_EQ(count, capacity);
    }

    // Nobody comes back, and a closed one leads nowhere.
    NavMeshStatus status;
    floor.FindPath(end, start, {}, &status);
    EXPECT_EQ(status, kNavMeshSuccess | kNavMeshPartialResult);
    // Without flags the connection passes no filter, so the path stops short of the gap.
    floor.navMesh.SetOffMeshConnectionFlags(jump, 0);
    floor.FindPath(start, end, {}, &status);
    EXPECT_EQ(status, kNavMeshSuccess | kNavMeshPartialResult);
}

TEST(NavMeshSearchTest, LocationsMoveAlongTheGround)
{
    NavMeshFloor floor(4);
    // The square at x = 1, z = 2 is missing, and the one at x = 3, z = 0 has area 3. The cases
    // below run into both.
    floor.Add(FloorTile(0, 0, 4, {"0000", "0#00", "0000", "0003"}));
    floor.Add(FloorTile(1, 0, 4));
    const struct
    {
        Vector3f from, to, result;
        // The start polygon counts too: from x = 0.5 to x = 6.5 there are seven.
        size_t visited;
    } cases[] = {
        {{0.5F, 0, 0.5F}, {0.7F, 0, 0.6F}, {0.7F, 0, 0.6F}, 1}, {{0.5F, 0, 1.5F}, {6.5F, 0, 1.5F}, {6.5F, 0, 1.5F}, 7},
        {{1.5F, 0, 1.5F}, {1.5F, 0, 2.4F}, {1.5F, 0, 2}, 1}, // the gap
        {{7.5F, 0, 0.5F}, {7.5F, 0, -3}, {7.5F, 0, 0}, 1},   // the end
        {{2.5F, 0, 0.5F}, {3.5F, 0, 0.5F}, {3, 0, 0.5F}, 1}, // ground that it may not walk on
    };
    QueryFilter filter;
    filter.m_AreaMask = 1;
    for (const auto& each : cases)
    {
        Vector3f result;
        NavMeshPolyRef visited[16];
        int32_t count;
        EXPECT_EQ(
            floor.query.MoveLocation(floor.FindPoly(each.from), each.from, each.to, filter, result, visited, count, 16),
            kNavMeshSuccess);
        EXPECT_TRUE(CompareApproximately(result, each.result)) << &each - cases << ": " << result.x << ' ' << result.z;
        EXPECT_EQ(count, each.visited) << &each - cases;
        EXPECT_EQ(visited[0], floor.FindPoly(each.from));
    }
    Vector3f result;
    int32_t count;
    const Vector3f forbidden(3.5F, 0, 0.5F);
    EXPECT_EQ(
        floor.query.MoveLocation(floor.FindPoly(forbidden), forbidden, forbidden, filter, result, nullptr, count, 0),
        kNavMeshFailure);
    // Infinite places must give an error rather than a position that is no number.
    const Vector3f here(0.5F, 0, 0.5F), nowhere(-__builtin_inff(), 0, __builtin_inff());
    EXPECT_FALSE(NavMeshSucceeded(
        floor.query.MoveLocation(floor.FindPoly(here), here, nowhere, filter, result, nullptr, count, 0)));
}

TEST(NavMeshSearchTest, WallsAroundAPlaceAreThoseOfItsFloor)
{
    // A bridge of one polygon over a floor, joined at its far end.
    GameData::GroundTile tile = FloorTile(0, 0, 4);
    // Taken before the corners are added, as the new polygon's indices begin there.
    const uint16_t first = tile.vertices.size();
    tile.vertices.insert(tile.vertices.end(), {{1, 3, 0}, {1, 3, 4}, {2, 3, 4}, {2, 3, 0}});
    tile.polygons.push_back({{first, uint16_t(first + 1), uint16_t(first + 2), uint16_t(first + 3)}});
    // The tile's bounds have to reach up to the bridge.
    tile.max[1] = 3;
    NavMeshFloor floor(4);
    floor.Add(tile);
    floor.Add(FloorTile(1, 0, 4, {"0000", "0000", "#000", "#000"}));

    const Vector3f center(3.5F, 0, 1.5F);
    const NavMeshPolyRef start = floor.FindPoly(center);
    NavMeshPolyRef refs[32], parents[32];
    int32_t count;
    // The three edges with ground behind them are 0.5 from the centre. The next squares lie behind
    // edges that are at least 0.7 away, outside the radius.
    EXPECT_EQ(floor.query.CollectLocalPolygons(start, center, 0.6F, {}, refs, parents, count, 32), kNavMeshSuccess);
    EXPECT_EQ(count, 4) << "itself, and three neighbours";
    EXPECT_EQ(parents[1], start);
    EXPECT_EQ(floor.query.CollectLocalPolygons(start, center, 9, {}, refs, parents, count, 32), kNavMeshSuccess);
    // The bridge is within this radius, but it lies over squares of the floor. What remains is 16
    // squares of the first tile and 14 of the second, 30 in all.
    EXPECT_EQ(std::count(refs, refs + count, floor.FindPoly({1.5F, 3, 1.5F})), 0);
    EXPECT_EQ(count, 30);

    const auto countSegments = [&](const Vector3f& at, bool withPortals, uint32_t areas)
    {
        QueryFilter filter;
        filter.m_AreaMask = areas;
        // Room for the 16 segments that are allowed below, with two points each.
        Vector3f segments[32];
        int32_t count;
        EXPECT_EQ(floor.query.GetPolygonEdgeSegments(floor.FindPoly(at), filter, segments, withPortals ? refs : nullptr,
                                                     count, 16),
                  kNavMeshSuccess);
        return count;
    };
    EXPECT_EQ(countSegments(center, false, ~0u), 1) << "beside it there is no ground";
    EXPECT_EQ(countSegments({3.5F, 0, 2.5F}, false, ~0u), 0);
    EXPECT_EQ(countSegments({3.5F, 0, 2.5F}, true, ~0u), 4);
    // No square has area 1, which is what mask 2 lets through, so each of the four edges is a
    // wall.
    EXPECT_EQ(countSegments({3.5F, 0, 2.5F}, false, 2), 4) << "none may be walked on";
}

/*
 * Times path finding on a navigation mesh, the search for neighbours among walking agents, and
 * whole updates of a crowd. Boost does comparable work for the first two: A* over a grid graph and
 * nearest points in an R-tree. Way supplies both path searches with the same end points, and Crowd
 * gives the remaining benchmarks the same 1,000 agents already on the move. Arguments choose the
 * way, or whether job threads exist.
 */
#include "Modules/AI/Steering/NeighbourSearch.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/NavMeshFloor.h"

#define BOOST_ALLOW_DEPRECATED_HEADERS // Boost includes its own
#include <benchmark/benchmark.h>
#include <boost/geometry.hpp>
#include <boost/geometry/index/rtree.hpp>
#include <boost/graph/adjacency_list.hpp>
#include <boost/graph/astar_search.hpp>

// Paths over a floor of 60 x 60 squares, straight across (0) and from corner to corner (1); beside Boost's search in a
// graph of the squares' middles, which knows neither heights nor how wide an edge is. The neighbours of 1,000 agents on
// their way, beside the 8 nearest in Boost's tree.

namespace
{
constexpr int kSize = 60;

// End points in the middles of squares: (0.5, 30.5) to (59.5, 30.5) when straight, (0.5, 0.5) to
// (59.5, 59.5) when diagonal.
struct Way
{
    explicit Way(int64_t isDiagonal)
        : start(0.5F, 0, isDiagonal ? 0.5F : 30.5F), end(59.5F, 0, isDiagonal ? 59.5F : 30.5F)
    {
    }
    Vector3f start, end;
};

void FindPath(benchmark::State& state)
{
    NavMeshFloor floor(kSize);
    floor.Add(GameData::FloorTile(0, 0, kSize));
    const Way way(state.range(0));
    const NavMeshPolyRef start = floor.FindPoly(way.start), end = floor.FindPoly(way.end);
    const QueryFilter filter;
    // One entry per square, 3,600 in all, is enough, as a path does not cross a square twice. The
    // same number limits the steps of the search.
    std::vector<NavMeshPolyRef> path(kSize * kSize);
    int32_t size;
    for (auto _ : state)
    {
        // The search is made in steps that depend on each other: begin, advance, end, which yields
        // the size, and only then fetch that many polygons.
        floor.query.BeginFindPath(start, end, way.start, way.end, &filter);
        floor.query.UpdateFindPath(kSize * kSize);
        floor.query.EndFindPath(size);
        floor.query.GetPathResult(path.data(), size, path.size());
    }
}
BENCHMARK(FindPath)->Arg(0)->Arg(1);

using Graph = boost::adjacency_list<boost::vecS, boost::vecS, boost::undirectedS, boost::no_property,
                                    boost::property<boost::edge_weight_t, float>>;

// Estimates the rest of the way by the straight distance. Squares are numbered row by row, so 61
// is x = 1, z = 1. Since edges lead only to the four neighbours and cost 1, the estimate is never
// too high: from corner to corner it is about 83.4 against 118 steps, so the path found is a
// shortest one.
struct DistanceTo : boost::astar_heuristic<Graph, float>
{
    explicit DistanceTo(int end) : end(end) {}
    float operator()(int square) const
    {
        const float x = square % kSize - end % kSize, z = square / kSize - end / kSize;
        return std::sqrt(x * x + z * z);
    }
    int end;
};

struct Found
{
};
// Boost's A* goes on until it has seen everything it can reach, so an exception ends it as soon as
// the target is taken from the queue. Its cost is final by then.
struct StopAt : boost::default_astar_visitor
{
    explicit StopAt(int end) : end(end) {}
    void examine_vertex(size_t square, const Graph&) const
    {
        if (int(square) == end)
            throw Found();
    }
    int end;
};

void FindPathInBoostGraph(benchmark::State& state)
{
    Graph graph(kSize * kSize);
    for (int z = 0; z < kSize; ++z)
        for (int x = 0; x < kSize; ++x)
        {
            // Each square adds only the edges to the right and upwards. The graph is undirected,
            // so this connects all neighbours exactly once, with 2 * 60 * 59 = 7,080 edges.
            if (x + 1 < kSize)
                add_edge(z * kSize + x, z * kSize + x + 1, 1.0F, graph);
            if (z + 1 < kSize)
                add_edge(z * kSize + x, (z + 1) * kSize + x, 1.0F, graph);
        }
    const Way way(state.range(0));
    // Cuts off the fractions: (0.5, 30.5) becomes 30 * 60 + 0 = 1800.
    const auto getSquare = [](const Vector3f& point) { return int(point.z) * kSize + int(point.x); };
    const int start = getSquare(way.start), end = getSquare(way.end);
    std::vector<size_t> parents(kSize * kSize);
    for (auto _ : state)
        try
        {
            astar_search(graph, start, DistanceTo(end), boost::predecessor_map(parents.data()).visitor(StopAt(end)));
        }
        catch (const Found&)
        {
        }
}
BENCHMARK(FindPathInBoostGraph)->Arg(0)->Arg(1);

/// 1,000 agents who have been walking for two seconds.
struct Crowd
{
    Crowd()
    {
        floor.Add(GameData::FloorTile(0, 0, 64));
        manager.Init(1000);
        manager.SetNavMesh(&floor.navMesh, nullptr, 4096);
        manager.SetPathfindingIterationsPerFrame(1'000'000); // all begin at once
        for (int i = 0; i < 1000; ++i)
        {
            // Rows of 32 agents, 1.9 apart, from 1 to 59.9 on both axes. Each one heads for its
            // place mirrored at the middle, the first from (1, 1) to (62, 62), so that the ways
            // cross and agents meet.
            const Vector3f place(1 + i % 32 * 1.9F, 0, 1 + i / 32 * 1.9F);
            agents.push_back(manager.AddAgent(place, ~0u, 0, {}));
            manager.SetAgentDestination(agents.back(), Vector3f(63 - place.x, 0, 63 - place.z));
        }
        // 100 steps of 0.02 seconds.
        for (int i = 0; i < 100; ++i)
            manager.Update(0.02F);
    }

    // Declared before the manager, which is given its mesh, and so destroyed after it.
    NavMeshFloor floor{64};
    CrowdManager manager;
    std::vector<CrowdHandle> agents;
};

void CollectAllNeighbours(benchmark::State& state)
{
    Crowd crowd;
    // Copies, so that the search leaves the agents of the crowd as they are.
    dynamic_array<CrowdAgent> agents;
    for (const CrowdHandle agent : crowd.agents)
        agents.push_back(*crowd.manager.GetAgent(agent));
    ProximityGrid grid(agents.size());
    const CrowdUpdateContext context{agents, {}, nullptr, grid, crowd.floor.navMesh, 2, 0.02F};
    for (auto _ : state)
    {
        // The grid is filled anew each time, as it would be after agents have moved, and finished
        // before the first search.
        grid.Prepare(8, 8);
        for (uint32_t i = 0; i < agents.size(); ++i)
        {
            // The box covers the way of the next two seconds and a margin of 0.5. Velocities may
            // be negative, hence minimum and maximum: from x = 10 at -1 it spans 7.5 to 10.5.
            const Vector3f from = agents[i].m_Position, to = from + agents[i].m_Velocity * 2;
            grid.Insert(GetProximityItem(agents[i], i), {std::min(from.x, to.x) - 0.5F, std::min(from.z, to.z) - 0.5F},
                        {std::max(from.x, to.x) + 0.5F, std::max(from.z, to.z) + 0.5F});
        }
        grid.Finish();
        NeighbourSearch search;
        for (CrowdAgent& agent : agents)
            search.CollectNeighbours(agent, context);
    }
}
BENCHMARK(CollectAllNeighbours);

void FindNearestInBoostTree(benchmark::State& state)
{
    namespace geometry = boost::geometry;
    using Point = geometry::model::point<float, 2, geometry::cs::cartesian>;
    Crowd crowd;
    std::vector<std::pair<Point, int>> points;
    for (const CrowdHandle agent : crowd.agents)
    {
        const Vector3f& position = crowd.manager.GetAgent(agent)->m_Position;
        points.emplace_back(Point(position.x, position.z), points.size());
    }
    std::vector<std::pair<Point, int>> nearest;
    for (auto _ : state)
    {
        // Building the tree is timed, too, like the filling of the grid in CollectAllNeighbours.
        const geometry::index::rtree<std::pair<Point, int>, geometry::index::quadratic<16>> tree(points);
        for (const auto& [point, index] : points)
        {
            // The query appends, so the previous agent's result has to go first.
            nearest.clear();
            tree.query(geometry::index::nearest(point, 9), std::back_inserter(nearest)); // itself among them
        }
    }
}
BENCHMARK(FindNearestInBoostTree);

/// 0: all on one thread.
void UpdateCrowd(benchmark::State& state)
{
    // Made before the crowd and destroyed after it, so that the threads are there for all of its
    // updates.
    std::unique_ptr<JobThreads> threads(state.range(0) ? new JobThreads : nullptr);
    Crowd crowd;
    // Each iteration continues where the last one stopped.
    for (auto _ : state)
        crowd.manager.Update(0.02F);
}
BENCHMARK(UpdateCrowd)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

/// 300 agents hunt somebody who runs in a circle.
void HuntInCrowd(benchmark::State& state)
{
    Crowd crowd;
    while (crowd.agents.size() > 300)
    {
        crowd.manager.RemoveAgent(crowd.agents.back());
        crowd.agents.pop_back();
    }
    // Far less than the million of the constructor, so that new paths have to share a small budget
    // in each update.
    crowd.manager.SetPathfindingIterationsPerFrame(100);
    float angle = 0;
    for (auto _ : state)
    {
        // 0.005 per step of 0.02 seconds is 0.25 radians per second; at a radius of 20 the prey
        // runs 5 units per second. Its circle spans 12 to 52 and stays on the floor of 64.
        angle += 0.005F;
        for (const CrowdHandle agent : crowd.agents)
            crowd.manager.SetAgentDestination(agent, {32 + 20 * std::cos(angle), 0, 32 + 20 * std::sin(angle)});
        crowd.manager.Update(0.02F);
    }
}
BENCHMARK(HuntInCrowd)->Unit(benchmark::kMicrosecond);
} // namespace

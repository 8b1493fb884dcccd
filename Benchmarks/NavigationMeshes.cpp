/*
 * Times the building of a navigation mesh tile and the carving of obstacles out of a finished one.
 * Yard supplies the boxes to the engine's builder and, turned into one list of triangles, to a
 * bare sequence of Recast calls. For carving, GetObstaclePlace puts the obstacles at the same
 * places in the engine's tile and in the outlines that Clipper cuts. The counters for tiles and
 * polygons show that the builds produced something.
 */
#include "Modules/AI/Builder/NavMeshBuildState.h"
#include "Modules/AI/Builder/RecastObjects.h"
#include "Modules/AI/Builder/SourceGeometry.h"
#include "Modules/AI/Carving/CarveNavMeshTile.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/NavigationSystem.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <numbers>
#include <polyclipping/clipper.hpp>

// A tile of 256 x 256 voxels with 100 boxes on it, beside the same Recast calls alone. 10 round obstacles cut out of a
// tile of 64 squares, beside outlines alone.

namespace
{
struct Yard : NavigationSystem
{
    Yard()
    {
        const auto add = [&](const Vector3f& position, const Vector3f& size, const Vector3f& angles)
        {
            NavMeshBuildSource& source = sources.emplace_back();
            source.transform.SetTR(position, EulerToQuaternion(angles));
            source.size = size;
            source.shape = kSourceShapeBox;
        };
        // The ground reaches from 0.3 to 42.3 and has its top at about 0.5; the tilt is tiny.
        add({21.3F, 0, 21.3F}, {42, 1, 42}, {0.001F, 0, 0});
        for (int i = 0; i < 100; ++i)
            add({float(i % 10) * 4 + 3, 0.5F, float(i / 10) * 4 + 3}, {1.5F, 1, 1.5F}, {0, float(i), 0});
    }

    std::vector<NavMeshBuildSource> sources;
    // Middle and half size: 42.6 units wide, which are about 256 voxels of 1/6.
    AABB bounds{{21.3F, 0, 21.3F}, {21.3F, 10, 21.3F}};
};

void BuildTile(benchmark::State& state)
{
    Yard yard;
    for (auto _ : state)
    {
        // New data for each iteration, so that no build finds the tiles of the one before. Making
        // and destroying it is part of the time.
        NavMeshData& data = *MakeObject<NavMeshData>();
        data.Reset();
        NavMeshBuildState build(data);
        // The order matters: sources are collected first, then the work is planned for the bounds,
        // then the results are put into the data.
        build.PrepareSources(yard.sources.data(), yard.sources.size(), yard.bounds);
        build.Plan({}, yard.bounds);
        build.Integrate(yard.bounds);
        state.counters["tiles"] = double(data.m_NavMeshTiles.size());
        DestroyObjectImmediate(&data);
    }
}
BENCHMARK(BuildTile)->Unit(benchmark::kMillisecond);

void BuildTileWithRecastAlone(benchmark::State& state)
{
    Yard yard;
    dynamic_array<Vector3f> vertices;
    dynamic_array<int32_t> triangles;
    for (const NavMeshBuildSource& source : yard.sources)
    {
        BuildSourceRecord record{};
        record.m_Transform = source.transform;
        record.m_Shape = source.shape;
        record.m_Size = source.size;
        dynamic_array<Vector3f> points;
        dynamic_array<int32_t> corners;
        MeshTriangles(record, points, corners);
        // Corners count from the start of their own box and are shifted by the vertices already
        // collected: with 8 present, 3 becomes 11. This has to happen before the box's own points
        // are added.
        for (const int32_t corner : corners)
            triangles.push_back(corner + int32_t(vertices.size()));
        for (const Vector3f& point : points)
            vertices.push_back(point);
    }
    const int count = int(triangles.size() / 3);
    // Voxels are 1/6 wide and half as high, so heights below count in steps of 1/12.
    constexpr float kCell = 1 / 6.0F;
    // One unit, or 6 voxels, beyond the tile on each side: 256 + 2 * 6 = 268 cells.
    const float min[] = {-1, -0.6F, -1}, max[] = {43.7F, 3.1F, 43.7F};
    for (auto _ : state)
    {
        rcContext context(false);
        const Heightfield solid(rcAllocHeightfield());
        rcCreateHeightfield(&context, *solid, 268, 268, min, max, kCell, kCell / 2);
        // Starts as zeros, which matters because the next call marks only triangles flat enough to
        // walk on and leaves the others as they are.
        std::vector<uint8_t> areas(count);
        rcMarkWalkableTriangles(&context, 45, vertices[0].GetPtr(), int(vertices.size()), triangles.data(), count,
                                areas.data());
        rcRasterizeTriangles(&context, vertices[0].GetPtr(), int(vertices.size()), triangles.data(), areas.data(),
                             count, *solid, 5);
        // The filters need all triangles rasterized and come before the compact heightfield, which
        // is built from what they leave walkable. 24 steps are 2 units of headroom, and 5 are
        // about 0.42 units of climbing, less than the half unit from the ground to the top of a
        // box.
        rcFilterLowHangingWalkableObstacles(&context, 5, *solid);
        rcFilterLedgeSpans(&context, 24, 5, *solid);
        rcFilterWalkableLowHeightSpans(&context, 24, *solid);
        const CompactHeightfield open(rcAllocCompactHeightfield());
        const ContourSet contours(rcAllocContourSet());
        const PolyMesh mesh(rcAllocPolyMesh());
        const PolyMeshDetail detail(rcAllocPolyMeshDetail());
        rcBuildCompactHeightfield(&context, 24, 5, *solid, *open);
        // Takes 3 voxels, half a unit, off every edge before regions are formed, so that these
        // already have their final outline.
        rcErodeWalkableArea(&context, 3, *open);
        // The 6 is the border in voxels and matches the extra unit around the tile in min and max.
        rcBuildRegionsMonotone(&context, *open, 6, 72, 0);
        // A maximum edge length of 0 means that long edges are not split, despite the flag.
        rcBuildContours(&context, *open, 1.3F, 0, *contours, RC_CONTOUR_TESS_WALL_EDGES);
        rcBuildPolyMesh(&context, *contours, 6, *mesh);
        rcBuildPolyMeshDetail(&context, *mesh, *open, 6 * kCell, kCell / 2, *detail);
        state.counters["polygons"] = mesh->npolys;
    }
}
BENCHMARK(BuildTileWithRecastAlone)->Unit(benchmark::kMillisecond);

// Four to a row: index 9 is column 1 of row 2, at x = 2.83 and z = 5.5. With ten obstacles the
// places stay within the 8 x 8 units of the tile.
Vector3f GetObstaclePlace(int index)
{
    return {0.9F + float(index % 4) * 1.93F, 0, 1.1F + float(index / 4) * 2.2F};
}

void CarveTile(benchmark::State& state)
{
    const std::string tile = GameData::FloorTile(0, 0, 8).Bytes();
    dynamic_array<NavMeshCarveShape> shapes;
    for (int i = 0; i < 10; ++i)
    {
        NavMeshCarveShape& shape = shapes.emplace_back();
        shape.m_Shape = kObstacleShapeCapsule;
        shape.m_Center = GetObstaclePlace(i);
        shape.m_Extents = {0.3F, 1, 0.3F};
        shape.m_XAxis = Vector3f::kXAxis;
        shape.m_YAxis = Vector3f::kYAxis;
        shape.m_ZAxis = Vector3f::kZAxis;
        // Lowest and highest corner, unlike the middle and half size of Yard's bounds. They hold
        // for upright shapes only, as the axes are not considered.
        shape.m_Bounds = {shape.m_Center - shape.m_Extents, shape.m_Center + shape.m_Extents};
    }
    for (auto _ : state)
    {
        uint8_t* data;
        uint32_t size;
        // Reads the same untouched tile each time and returns a carved copy in new memory, which
        // is released below under the label of its allocation.
        CarveNavMeshTile(data, size, reinterpret_cast<const uint8_t*>(tile.data()), shapes, Vector3f::kZero,
                         Quaternionf::kIdentity, 2, 0.3F, 0.004F);
        FreeWithLabel(data, kMemAI);
    }
}
BENCHMARK(CarveTile)->Unit(benchmark::kMicrosecond);

void CutOutlinesWithPolyclipping(benchmark::State& state)
{
    using namespace ClipperLib;
    Paths octagons(10), squares;
    for (int i = 0; i < 10; ++i)
        for (int corner = 0; corner < 8; ++corner)
        {
            const double angle = corner * std::numbers::pi / 4;
            // Clipper calculates with integers, so a unit becomes 1,000. The first corner of the
            // first octagon lies at 900 + 600 = 1500, 1100.
            octagons[i].push_back(IntPoint(cInt(GetObstaclePlace(i).x * 1000 + 600 * std::cos(angle)),
                                           cInt(GetObstaclePlace(i).z * 1000 + 600 * std::sin(angle))));
        }
    // 8 x 8 squares of one unit each, the floor of CarveTile.
    for (int x = 0; x < 8000; x += 1000)
        for (int z = 0; z < 8000; z += 1000)
            squares.push_back({{x, z}, {x + 1000, z}, {x + 1000, z + 1000}, {x, z + 1000}});
    // Each of the 64 squares is cut on its own against all ten octagons, so it stays a separate
    // piece and is not merged with its neighbours.
    for (auto _ : state)
        for (const Path& square : squares)
        {
            Clipper clipper;
            Paths left;
            clipper.AddPath(square, ptSubject, true);
            clipper.AddPaths(octagons, ptClip, true);
            // With the non-zero rule an outline is filled whichever way round its corners run.
            clipper.Execute(ctDifference, left, pftNonZero, pftNonZero);
            benchmark::DoNotOptimize(left);
        }
}
BENCHMARK(CutOutlinesWithPolyclipping)->Unit(benchmark::kMicrosecond);
} // namespace

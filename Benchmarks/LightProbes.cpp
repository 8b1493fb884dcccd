/*
 * Times three uses of 10,000 random light probes: joining them into tetrahedra, beside Qhull;
 * finding the cell around a moving point, beside CGAL; and filling a volume with 1 or 8 threads.
 * MakeProbes has a fixed seed and supplies the same points throughout. The two searches share
 * FollowObject, which moves the point and leaves the lookup to the callable it is given.
 */
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "GameData/Lighting.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/LightProbes/LightProbeInterpolation.h"
#include "Runtime/Lighting/LightProbes/LightProbeTetrahedralization.h"
#include "Runtime/Lighting/LightProbes/ProbeGrid.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/StoredObjects.h"

#include <CGAL/Delaunay_triangulation_3.h>
#include <CGAL/Exact_predicates_inexact_constructions_kernel.h>
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

extern "C"
{
#include <libqhull_r/qhull_ra.h>
}

namespace
{
constexpr int kProbeCount = 10'000;

dynamic_array<Vector3f> MakeProbes()
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> coordinate(-50, 50);
    dynamic_array<Vector3f> probes;
    for (int i = 0; i < kProbeCount; ++i)
        probes.emplace_back(coordinate(random), coordinate(random), coordinate(random));
    return probes;
}

// --- The cells between them ---

void MakeLightProbeCells(benchmark::State& state)
{
    LightProbeData data;
    data.m_Positions = MakeProbes();
    for (auto _ : state)
        TetrahedralizeProbes(data);
}
BENCHMARK(MakeLightProbeCells)->Unit(benchmark::kMillisecond);

void MakeLightProbeCellsWithQhull(benchmark::State& state)
{
    std::vector<double> points;
    for (const Vector3f& probe : MakeProbes())
        points.insert(points.end(), {probe.x, probe.y, probe.z});
    // d asks for the Delaunay cells, Qbb scales the last coordinate and Qt splits facets that
    // aren't simplices. It is an array because qh_new_qhull takes text that isn't const.
    char options[] = "qhull d Qbb Qt";
    for (auto _ : state)
    {
        qhT qhull;
        qh_zero(&qhull, stderr);
        // False leaves the points with the vector, so they are still there in the next round. The
        // null output file keeps Qhull from printing results.
        qh_new_qhull(&qhull, 3, kProbeCount, points.data(), False, options, nullptr, nullptr);
        qh_freeqhull(&qhull, qh_ALL);
    }
}
BENCHMARK(MakeLightProbeCellsWithQhull)->Unit(benchmark::kMillisecond);

// --- The cell around something that moves a little each frame ---

constexpr float kStep = 0.3F;

template <class Find>
void FollowObject(benchmark::State& state, const Find& find)
{
    float time = 0;
    for (auto _ : state)
    {
        // 0.3 / 40 = 0.0075 radians on a circle of radius 40 are 0.3 units a call, to which the
        // height adds a little. No coordinate passes 40, so the point stays within the cube from
        // -50 to 50 that holds the probes.
        time += kStep / 40;
        find(Vector3f(40 * std::sin(time), 30 * std::sin(time * 0.7F), 40 * std::cos(time)));
    }
}

void FindLightProbeCell(benchmark::State& state)
{
    LightProbeData data;
    data.m_Positions = MakeProbes();
    TetrahedralizeProbes(data);
    // Lives outside the lambda, so that its value lasts from one call to the next; -1 is no index
    // of a cell.
    int32_t cell = -1;
    FollowObject(state,
                 [&](const Vector3f& position)
                 {
                     float weights[4];
                     GetLightProbeInterpolationWeights(data, position, cell, weights);
                     benchmark::DoNotOptimize(weights);
                 });
}
BENCHMARK(FindLightProbeCell);

void FindLightProbeCellWithCGAL(benchmark::State& state)
{
    using Kernel = CGAL::Exact_predicates_inexact_constructions_kernel;
    CGAL::Delaunay_triangulation_3<Kernel> cells;
    for (const Vector3f& probe : MakeProbes())
        cells.insert(Kernel::Point_3(probe.x, probe.y, probe.z));
    // Any cell will do as the first start. Afterwards the walk starts from the cell found last,
    // and as the point moves little, it is short.
    auto cell = cells.infinite_cell();
    FollowObject(state,
                 [&](const Vector3f& position)
                 {
                     cell = cells.locate(Kernel::Point_3(position.x, position.y, position.z), cell);
                     benchmark::DoNotOptimize(cell);
                 });
}
BENCHMARK(FindLightProbeCellWithCGAL);

// --- All of a large volume ---

struct LightScene : JobThreads, GameObjectSystem
{
    LightScene()
    {
        SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>());
        SetManagerPtrInContext(kRenderSettings, MakeObject<RenderSettings>());
        LightProbes& probes = *MakeObject<LightProbes>();
        std::vector<std::array<float, 3>> positions;
        for (const Vector3f& probe : MakeProbes())
            positions.push_back({probe.x, probe.y, probe.z});
        GameData::StoredObject stored = GameData::LightProbes(positions);
        stored["m_Data"]["m_ProbeSets"].Append()["m_Size"] = kProbeCount;
        // One entry for each probe, to match the positions and m_Size.
        for (int i = 0; i < kProbeCount; ++i)
            stored["m_BakedCoefficients"].Append();
        ReadStored(probes, stored);
        GetCurrentLightProbes().AddLightProbes(probes);
        TetrahedralizeCurrentLightProbes(false);
    }
    // Runs before the bases are destroyed, so the probes are taken out while the systems below
    // still exist.
    ~LightScene() { GetCurrentLightProbes().Clear(); }
};

void FillLightProbeVolume(benchmark::State& state)
{
    LightScene scene;
    // 1 leaves no workers and this thread fills the volume alone; 8 gives 7 beside it.
    SetJobQueueMaximumActiveThreadCount(int32_t(state.range(0)) - 1); // this one helps
    LightProbeContext probes;
    probes.Init();
    constexpr uint32_t kSize = 32;
    // Four Vector4f for each of the 32,768 cells, 64 bytes a cell and 2,097,152 in all. The size
    // counts on full floats, so hasHalfFloats is false.
    std::vector<uint8_t> image(size_t(4 * kSize * kSize * kSize) * sizeof(Vector4f));
    const ProbeGrid grid = {.size = {kSize, kSize, kSize},
                            .bounds = MinMaxAABB(AABB(Vector3f::kZero, {40, 40, 40})),
                            .toWorld = Matrix4x4f::identity,
                            .hint = -1,
                            .hasHalfFloats = false,
                            .light = image.data(),
                            .realtime = nullptr};
    for (auto _ : state)
        FillProbeGrid(grid, probes);
}
BENCHMARK(FillLightProbeVolume)->Arg(1)->Arg(8)->ArgName("threads")->Unit(benchmark::kMillisecond)->UseRealTime();
} // namespace

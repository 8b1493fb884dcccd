/*
 * Times 2D physics against other libraries on the same input: whole steps through the engine, the
 * bare solver and Chipmunk, then queries in a grid of boxes, then the merging and cutting of
 * polygons against Clipper and libtess2. PlaceBoxes, MakeRays and MakeStar supply both sides, with
 * fixed seeds where they draw random numbers. Worlds and grids are built in constructors, before
 * the timed loop, and the worlds run 100 steps there to settle.
 */
#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Colliders/PathDecomposition2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Queries/SceneQuery2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Modules/Physics2D/Solver/PhysicsWorld2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/Physics2DSystem.h"

#include <benchmark/benchmark.h>
#include <chipmunk/chipmunk.h>
#include <polyclipping/clipper.hpp>
#include <random>
#include <tesselator.h>

// Steps of 0.02 seconds for many boxes that never rest, with game objects that follow. Queries among 10,000 boxes.

namespace
{
enum World
{
    kPyramid,
    kBin,
    kApart
};

// At 0.02 seconds a step this is 2 seconds of simulated time, spent before the clock starts.
constexpr int kStepsToSettle = 100;
constexpr float kBinWidth = 60;

// Gives the centres of boxes of side 1 above a floor whose top is at 0. The generator starts from
// the same seed in each call, so the engine, the solver and Chipmunk begin with the same places.
std::vector<Vector2f> PlaceBoxes(int64_t world)
{
    std::mt19937 random(1);
    // For the bin. Columns 1.15 apart can come as near as 1.15 - 0.4 = 0.75, so some boxes overlap
    // at first and are pushed apart while the world settles. The last column reaches 28.35 + 0.2 +
    // 0.5 = 29.05 at most, still inside the wall at 30.
    std::uniform_real_distribution<float> shift(-0.2F, 0.2F);
    std::vector<Vector2f> places;
    // Row y holds 40 - y boxes, 820 in all. Taking off y / 2 puts each row over the gaps of the
    // one below: row 0 starts at -20 * 1.05 = -21, row 1 at -19.5 * 1.05 = -20.475.
    if (world == kPyramid)
        for (int y = 0; y < 40; ++y)
            for (int x = y; x < 40; ++x)
                places.emplace_back((float(x) - float(y) / 2 - 20) * 1.05F, float(y) + 0.5F);
    else if (world == kBin)
        for (int i = 0; i < 5000; ++i)
            places.emplace_back(float(i % 50) * 1.15F - 28 + shift(random), float(i / 50) * 1.1F + 0.6F);
    else
        for (int i = 0; i < 10000; ++i)
            places.emplace_back(float(i) * 2 - 10000, 0.5F);
    return places;
}

// JobThreads stands first among the bases, so it is built before the physics system and destroyed
// after it.
struct Engine2D : JobThreads, Physics2DSystem
{
    explicit Engine2D(int64_t world, bool useJobs = false)
    {
        PhysicsJobOptions2D options;
        options.useMultithreading = useJobs;
        GetPhysics2DSettings()->SetJobOptions(options);
        // The floor's top is at -0.5 + 0.5 = 0 and the walls' inner faces are at -30 and 30. These
        // three get no Rigidbody2D.
        AddBox({0, -0.5F}, {30000, 1});
        AddBox({-kBinWidth / 2 - 0.5F, 100}, {1, 200});
        AddBox({kBinWidth / 2 + 0.5F, 100}, {1, 200});
        // Boxes at rest would otherwise fall asleep and drop out of the work that is to be timed.
        for (const Vector2f& place : PlaceBoxes(world))
            Add<Rigidbody2D>(AddBox(place, Vector2f::kOne)).SetSleepMode(kNeverSleep2D);
        Step(kStepsToSettle);
    }

    static GameObject& AddBox(const Vector2f& place, const Vector2f& size)
    {
        GameObject& box = MakeGameObject("Box", {place.x, place.y, 0});
        Add<BoxCollider2D>(box).SetSize(size);
        return box;
    }
};

/// The solver alone.
struct SolverWorld : JobThreads
{
    explicit SolverWorld(int64_t worldKind, bool useJobs) : world({0, -9.81F})
    {
        // These options are global, not part of the world. The destructor sets them back to their
        // defaults, or later benchmarks would inherit the choice made here.
        g_SolverSettings2D.jobOptions.useMultithreading = useJobs;
        world.allowSleep = false;
        AddBox(PhysicsBodyType2D::kStatic, {0, -0.5F}, {30000, 1});
        AddBox(PhysicsBodyType2D::kStatic, {-kBinWidth / 2 - 0.5F, 100}, {1, 200});
        AddBox(PhysicsBodyType2D::kStatic, {kBinWidth / 2 + 0.5F, 100}, {1, 200});
        for (const Vector2f& place : PlaceBoxes(worldKind))
            AddBox(PhysicsBodyType2D::kDynamic, place, Vector2f::kOne);
        for (int i = 0; i < kStepsToSettle; ++i)
            Step();
    }
    ~SolverWorld() { g_SolverSettings2D.jobOptions = {}; }
    void AddBox(PhysicsBodyType2D type, const Vector2f& place, const Vector2f& size)
    {
        PolygonShape2D shape;
        // SetAsBox takes half of each side, so a box of 1 x 1 passes 0.5 twice. With density 1 its
        // mass is 1, like that of the Chipmunk bodies.
        shape.SetAsBox(size.x / 2, size.y / 2);
        world.CreateBody({.type = type, .position = place})
            ->CreateFixture({.shape = &shape, .friction = 0.4F, .density = 1});
    }
    void Step() { world.Step(0.02F, 8, 3); }

    PhysicsWorld2D world;
};

/// Its solver runs 10 times.
struct Chipmunk
{
    // Sets up a space without boxes, from which ChipmunkGrid starts. The other constructor runs
    // this one first and then adds its world.
    Chipmunk() : space(cpSpaceNew())
    {
        cpSpaceSetGravity(space, cpv(0, -9.81));
        cpSpaceSetIterations(space, 10);
        cpSpaceSetCollisionSlop(space, 0.01);
    }
    explicit Chipmunk(int64_t world) : Chipmunk()
    {
        // The static body stays at the origin, so these bounds are world coordinates: the floor
        // and walls of SolverWorld, given by their edges.
        AddBox(cpSpaceGetStaticBody(space), cpBBNew(-15000, -1, 15000, 0));
        AddBox(cpSpaceGetStaticBody(space), cpBBNew(-kBinWidth / 2 - 1, 0, -kBinWidth / 2, 200));
        AddBox(cpSpaceGetStaticBody(space), cpBBNew(kBinWidth / 2, 0, kBinWidth / 2 + 1, 200));
        for (const Vector2f& place : PlaceBoxes(world))
        {
            // The moment of a 1 x 1 box of mass 1 is (1 + 1) / 12, about 0.167. Chipmunk lets
            // nothing sleep unless a time threshold is set, so no call is needed to keep the boxes
            // awake.
            cpBody* body = cpSpaceAddBody(space, cpBodyNew(1, cpMomentForBox(1, 1, 1)));
            cpBodySetPosition(body, cpv(place.x, place.y));
            AddBox(body, cpBBNew(-0.5, -0.5, 0.5, 0.5));
        }
        for (int i = 0; i < kStepsToSettle; ++i)
            Step();
    }
    // A space does not free its shapes, hence the list of them. They go before the space, since
    // removing them needs it and some hang on its own static body.
    ~Chipmunk()
    {
        for (cpShape* shape : shapes)
        {
            cpSpaceRemoveShape(space, shape);
            cpShapeFree(shape);
        }
        cpSpaceFree(space); // and the bodies with the process
    }
    void AddBox(cpBody* body, const cpBB& box)
    {
        shapes.push_back(cpSpaceAddShape(space, cpBoxShapeNew2(body, box, 0)));
        // Chipmunk multiplies the frictions of two touching shapes: 0.6 * 0.6 = 0.36, close to the
        // 0.4 of the solver's fixtures.
        cpShapeSetFriction(shapes.back(), 0.6);
    }
    void Step() { cpSpaceStep(space, 0.02); }

    cpSpace* space;
    std::vector<cpShape*> shapes;
};

// --- Steps ---

void StepBoxes2D(benchmark::State& state)
{
    Engine2D world(state.range(0), state.range(1));
    for (auto _ : state)
        Physics2DSystem::Step();
}
// Six runs: three worlds, each without and with jobs. Real time is reported because the processor
// time of the main thread leaves out what job threads do.
BENCHMARK(StepBoxes2D)
    ->ArgsProduct({{kPyramid, kBin, kApart}, {false, true}})
    ->ArgNames({"world", "jobs"})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void StepBoxes2D_Solver(benchmark::State& state)
{
    SolverWorld world(state.range(0), state.range(1));
    for (auto _ : state)
        world.Step();
}
BENCHMARK(StepBoxes2D_Solver)
    ->ArgsProduct({{kPyramid, kBin, kApart}, {false, true}})
    ->ArgNames({"world", "jobs"})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void StepBoxes2D_Chipmunk(benchmark::State& state)
{
    Chipmunk world(state.range());
    for (auto _ : state)
        world.Step();
}
BENCHMARK(StepBoxes2D_Chipmunk)->Arg(kPyramid)->Arg(kBin)->Arg(kApart)->Unit(benchmark::kMillisecond)->UseRealTime();

// --- Queries among 100 x 100 boxes, 4 apart ---

constexpr float kSpacing = 4;

struct EngineGrid : Physics2DSystem
{
    EngineGrid()
    {
        // Box 205 stands in column 5 of row 2, at (20, 8). Without a Rigidbody2D the boxes stay
        // where they are put.
        for (int i = 0; i < 10000; ++i)
            Engine2D::AddBox({float(i % 100) * kSpacing, float(i / 100) * kSpacing}, Vector2f::kOne);
        Physics2DManager& manager = *GetPhysics2DManager();
        scene = manager.GetPhysicsScene(manager.GetDefaultPhysicsScene());
        Step();
    }
    PhysicsSceneWorld* scene;
};

struct ChipmunkGrid : Chipmunk
{
    ChipmunkGrid()
    {
        for (int i = 0; i < 10000; ++i)
        {
            // Remainder and division are done in whole numbers before the float factor comes in:
            // 205 / 100 * 4 is 8, not 8.2.
            const double x = i % 100 * kSpacing, y = i / 100 * kSpacing;
            AddBox(cpSpaceGetStaticBody(space), cpBBNew(x - 0.5, y - 0.5, x + 0.5, y + 0.5));
        }
    }
};

struct TestRay
{
    Vector2f from;
    Vector2f direction;
};
std::vector<TestRay> MakeRays()
{
    std::mt19937 random(2);
    std::uniform_real_distribution<float> place(0, 400), angle(0, 6.283F);
    std::vector<TestRay> rays;
    // Braces are evaluated from left to right, so a ray draws x, y and then its angle. Turning (1,
    // 0) gives a direction of length 1; the Chipmunk queries rely on that when they multiply it by
    // kRayLength to get an end point.
    for (int i = 0; i < 1000; ++i)
        rays.push_back({{place(random), place(random)}, Rotation2D(angle(random)).Apply({1, 0})});
    return rays;
}
constexpr float kRayLength = 400;

void CastRays2D(benchmark::State& state)
{
    EngineGrid grid;
    const std::vector<TestRay> rays = MakeRays();
    for (auto _ : state)
        for (const TestRay& ray : rays)
            benchmark::DoNotOptimize(
                SceneQuery2D(grid.scene, MakeLayerFilter2D(-1)).Raycast(ray.from, ray.direction, kRayLength, 1));
    // An iteration casts all 1000 rays, so the rate counts queries and not rounds.
    state.SetItemsProcessed(state.iterations() * rays.size());
}
BENCHMARK(CastRays2D);

void CastRays2D_Chipmunk(benchmark::State& state)
{
    ChipmunkGrid grid;
    const std::vector<TestRay> rays = MakeRays();
    for (auto _ : state)
        for (const TestRay& ray : rays)
        {
            cpSegmentQueryInfo hit;
            const Vector2f to = ray.from + kRayLength * ray.direction;
            benchmark::DoNotOptimize(cpSpaceSegmentQueryFirst(grid.space, cpv(ray.from.x, ray.from.y), cpv(to.x, to.y),
                                                              0, CP_SHAPE_FILTER_ALL, &hit));
        }
    state.SetItemsProcessed(state.iterations() * rays.size());
}
BENCHMARK(CastRays2D_Chipmunk);

void CastCircles2D(benchmark::State& state)
{
    EngineGrid grid;
    const std::vector<TestRay> rays = MakeRays();
    CircleShape2D circle(0.5F);
    for (auto _ : state)
        for (const TestRay& ray : rays)
            benchmark::DoNotOptimize(SceneQuery2D(grid.scene, MakeLayerFilter2D(-1))
                                         .ShapeCast(circle, {ray.from, {}}, ray.direction, kRayLength, 1));
    state.SetItemsProcessed(state.iterations() * rays.size());
}
BENCHMARK(CastCircles2D);

// A segment query with a radius of 0.5 sweeps the same area as a circle of that radius, which
// makes it the counterpart of ShapeCast.
void CastCircles2D_Chipmunk(benchmark::State& state)
{
    ChipmunkGrid grid;
    const std::vector<TestRay> rays = MakeRays();
    for (auto _ : state)
        for (const TestRay& ray : rays)
        {
            cpSegmentQueryInfo hit;
            const Vector2f to = ray.from + kRayLength * ray.direction;
            benchmark::DoNotOptimize(cpSpaceSegmentQueryFirst(grid.space, cpv(ray.from.x, ray.from.y), cpv(to.x, to.y),
                                                              0.5, CP_SHAPE_FILTER_ALL, &hit));
        }
    state.SetItemsProcessed(state.iterations() * rays.size());
}
BENCHMARK(CastCircles2D_Chipmunk);

// A box of side 1 is found when its centre lies within 7 + 0.5 = 7.5 of the place on both axes.
// Centres 4 apart fit 3 or 4 times into that span of 15, so a query well inside the grid finds 9
// to 16 boxes.
constexpr float kOverlapSize = 14;

void OverlapBoxes2D(benchmark::State& state)
{
    EngineGrid grid;
    const std::vector<TestRay> rays = MakeRays();
    PolygonShape2D box;
    box.SetAsBox(kOverlapSize / 2, kOverlapSize / 2);
    for (auto _ : state)
        for (const TestRay& ray : rays)
            benchmark::DoNotOptimize(SceneQuery2D(grid.scene, MakeLayerFilter2D(-1)).OverlapShape(box, {ray.from, {}}));
    state.SetItemsProcessed(state.iterations() * rays.size());
}
BENCHMARK(OverlapBoxes2D);

void OverlapBoxes2D_Chipmunk(benchmark::State& state)
{
    ChipmunkGrid grid;
    const std::vector<TestRay> rays = MakeRays();
    // This body never joins the space. The query brings the shape to the body's position by
    // itself, so moving the body is enough.
    cpBody* body = cpBodyNewKinematic();
    cpShape* box = cpBoxShapeNew(body, kOverlapSize, kOverlapSize, 0);
    for (auto _ : state)
        for (const TestRay& ray : rays)
        {
            int count = 0;
            cpBodySetPosition(body, cpv(ray.from.x, ray.from.y));
            cpSpaceShapeQuery(
                grid.space, box, [](cpShape*, cpContactPointSet*, void* data) { ++*static_cast<int*>(data); }, &count);
            benchmark::DoNotOptimize(count);
        }
    state.SetItemsProcessed(state.iterations() * rays.size());
    // Neither belongs to the space or to the grid's list of shapes, so they are freed here, the
    // shape before the body it refers to.
    cpShapeFree(box);
    cpBodyFree(body);
}
BENCHMARK(OverlapBoxes2D_Chipmunk);

// --- Geometry ---

void MergeComposite(benchmark::State& state)
{
    Physics2DSystem system;
    GameObject& level = Physics2DSystem::MakeGameObject("Level", {});
    Physics2DSystem::Add<Rigidbody2D>(level).SetBodyType(kStaticRigidbody);
    for (int i = 0; i < 1000; ++i)
    {
        auto& box = Physics2DSystem::Add<BoxCollider2D>(level);
        // Box 123 gets the offset (23, 4): 50 to a row, 1 apart, and rows 2 apart, so that rows do
        // not touch.
        box.SetOffset({float(i % 50), float(i / 50 * 2)});
        box.SetUsedByComposite(true);
    }
    auto& composite = Physics2DSystem::Add<CompositeCollider2D>(level);
    composite.SetGenerationType(kGenerateManually);
    for (auto _ : state)
        composite.GenerateGeometry();
    benchmark::DoNotOptimize(composite.GetPaths());
}
BENCHMARK(MergeComposite)->Unit(benchmark::kMicrosecond);

void MergeComposite_Clipper(benchmark::State& state)
{
    for (auto _ : state)
    {
        ClipperLib::Clipper clipper;
        for (int i = 0; i < 1000; ++i)
        {
            constexpr ClipperLib::cInt kUnit = 10000000;
            // Clipper works in whole numbers, so a side of 1 becomes kUnit. Neighbours in a row
            // share an edge and rows keep a gap of one side, so the union is 20 strips of 50
            // squares.
            const ClipperLib::cInt x = i % 50 * kUnit, y = i / 50 * 2 * kUnit;
            clipper.AddPath({{x, y}, {x + kUnit, y}, {x + kUnit, y + kUnit}, {x, y + kUnit}}, ClipperLib::ptSubject,
                            true);
        }
        ClipperLib::Paths merged;
        clipper.Execute(ClipperLib::ctUnion, merged, ClipperLib::pftNonZero, ClipperLib::pftNonZero);
        benchmark::DoNotOptimize(merged);
    }
}
BENCHMARK(MergeComposite_Clipper)->Unit(benchmark::kMicrosecond);

Path2D MakeStar()
{
    Path2D star;
    // Even points lie at radius 2 and odd ones at radius 1, 12 degrees apart, which makes 15
    // spikes. The first point is not repeated at the end.
    for (int i = 0; i < 30; ++i)
        star.push_back(Rotation2D(float(i) * 6.2832F / 30).Apply({i & 1 ? 1.0F : 2.0F, 0}));
    return star;
}

void CutPolygon(benchmark::State& state)
{
    PathList2D paths;
    paths.push_back(MakeStar());
    for (auto _ : state)
    {
        PathList2D pieces(kMemTempAlloc);
        DecomposePaths(paths, {}, state.range(), pieces);
        benchmark::DoNotOptimize(pieces);
    }
}
BENCHMARK(CutPolygon)->Arg(false)->Arg(true)->ArgName("delaunay")->Unit(benchmark::kMicrosecond);

void CutPolygon_Tess2(benchmark::State& state)
{
    const Path2D star = MakeStar();
    for (auto _ : state)
    {
        TESStesselator* tesselator = tessNewTess(nullptr);
        tessAddContour(tesselator, 2, star.data(), sizeof(Vector2f), int(star.size()));
        // Asks for polygons of up to 8 corners with 2 coordinates each. The elements belong to the
        // tesselator, so they are read before it is deleted.
        tessTesselate(tesselator, TESS_WINDING_ODD, TESS_POLYGONS, 8, 2, nullptr);
        benchmark::DoNotOptimize(tessGetElements(tesselator));
        tessDeleteTess(tesselator);
    }
}
BENCHMARK(CutPolygon_Tess2)->Unit(benchmark::kMicrosecond);
} // namespace

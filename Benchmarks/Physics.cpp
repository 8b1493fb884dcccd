/*
 * Compares the engine's physics with Bullet, in steps of many boxes and in rays cast into a heap.
 * PlaceBoxes and MakeRays use fixed seeds, so both sides get the same boxes and rays. EngineWorld
 * and BulletWorld build a floor and the boxes and let them settle in their constructors, before
 * the measured loops start. The variants in jobs create their threads before the world.
 */
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/BatchQueries.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/PhysicsSystem.h"

#include <benchmark/benchmark.h>
#include <btBulletDynamicsCommon.h>
#include <memory>
#include <random>

// Steps of 0.02 seconds for many boxes that never rest, with game objects that follow. Rays into a heap of them.

namespace
{
// Passed to the benchmarks as their argument, which reaches PlaceBoxes as a plain integer.
enum World
{
    kPyramid,
    kHeap,
    kApart,
};

std::vector<Vector3f> PlaceBoxes(int64_t world)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> shift(-0.2F, 0.2F);
    std::vector<Vector3f> places;
    // Row y holds 40 - y boxes, 820 in all. Taking away y / 2 moves each row half a place inwards:
    // row 0 starts at x = -20 * 1.05 = -21 and row 1 at -19.5 * 1.05 = -20.475.
    if (world == kPyramid)
        for (int y = 0; y < 40; ++y)
            for (int x = y; x < 40; ++x)
                places.emplace_back((float(x) - float(y) / 2 - 20) * 1.05F, float(y) + 0.5F, 0);
    else if (world == kHeap)
        for (int y = 0; y < 20; ++y)
            for (int i = 0; i < 256; ++i)
                places.emplace_back(float(i % 16) * 1.3F + shift(random), float(y) * 1.1F + 0.5F,
                                    float(i / 16) * 1.3F + shift(random));
    else
        for (int i = 0; i < 10000; ++i)
            places.emplace_back(float(i % 100) * 2 - 100, 0.5F, float(i / 100) * 2 - 100);
    return places;
}

constexpr int kStepsToSettle = 100;
const Vector3f kFloorSize(1000, 1, 1000);

/// Alone, PhysX runs on the main thread.
struct EngineWorld : PhysicsSystem
{
    explicit EngineWorld(int64_t world)
    {
        // A threshold of 0 keeps resting boxes from falling asleep, which would leave the steps
        // with little to do. BulletWorld does the same through DISABLE_DEACTIVATION.
        GetPhysicsManager().SetSleepThreshold(0);
        // The floor is 1 thick and its middle is at -0.5, so its surface is at 0, where the lowest
        // boxes start.
        Add<BoxCollider>(MakeGameObject("Floor", {0, -0.5F, 0})).SetSize(kFloorSize);
        for (const Vector3f& place : PlaceBoxes(world))
        {
            GameObject& box = MakeGameObject("Box", place);
            Add<BoxCollider>(box);
            Add<Rigidbody>(box);
        }
        Step(kStepsToSettle);
    }
};

struct BulletWorld
{
    explicit BulletWorld(int64_t kind)
    {
        world.setGravity({0, -9.81F, 0});
        Add({0, -0.5F, 0}, floorShape, 0);
        for (const Vector3f& place : PlaceBoxes(kind))
            Add(place, boxShape, 1);
        for (int i = 0; i < kStepsToSettle; ++i)
            Step();
    }
    // The bodies are declared after the world and so are destroyed before it. Taking them out
    // first keeps the world from touching deleted bodies in its own destructor.
    ~BulletWorld()
    {
        for (const auto& body : bodies)
            world.removeRigidBody(body.get());
    }

    void Add(const Vector3f& place, btBoxShape& shape, float mass)
    {
        btVector3 inertia(0, 0, 0);
        // A mass of 0 means a static body, whose inertia has to stay zero. This is the case of the
        // floor.
        if (mass > 0)
            shape.calculateLocalInertia(mass, inertia);
        // There is no motion state, so the start transform in the description decides where the
        // body begins.
        btRigidBody::btRigidBodyConstructionInfo description(mass, nullptr, &shape, inertia);
        description.m_startWorldTransform.setIdentity();
        description.m_startWorldTransform.setOrigin({place.x, place.y, place.z});
        bodies.push_back(std::make_unique<btRigidBody>(description));
        bodies.back()->setActivationState(DISABLE_DEACTIVATION);
        world.addRigidBody(bodies.back().get());
    }
    // No substeps: Bullet makes exactly one step of 0.02 and does not split or interpolate it.
    void Step() { world.stepSimulation(0.02F, 0); }

    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    btDiscreteDynamicsWorld world{&dispatcher, &broadphase, &solver, &configuration};
    // Bullet takes half the size along each axis, hence the division here and 0.5 for boxes of
    // size 1.
    btBoxShape floorShape{{kFloorSize.x / 2, kFloorSize.y / 2, kFloorSize.z / 2}};
    btBoxShape boxShape{{0.5F, 0.5F, 0.5F}};
    std::vector<std::unique_ptr<btRigidBody>> bodies;
};
} // namespace

static void StepBoxes(benchmark::State& state)
{
    EngineWorld world(state.range());
    for (auto _ : state)
        PhysicsSystem::Step();
}
BENCHMARK(StepBoxes)->Arg(kPyramid)->Arg(kHeap)->Arg(kApart)->Unit(benchmark::kMillisecond)->UseRealTime();

static void StepBoxesInJobs(benchmark::State& state)
{
    // Runs the same benchmark with job threads present, which have to be there before StepBoxes
    // builds its world.
    const JobThreads threads;
    StepBoxes(state);
}
BENCHMARK(StepBoxesInJobs)->Arg(kPyramid)->Arg(kHeap)->Arg(kApart)->Unit(benchmark::kMillisecond)->UseRealTime();

static void StepBoxes_Bullet(benchmark::State& state)
{
    BulletWorld world(state.range());
    for (auto _ : state)
        world.Step();
}
BENCHMARK(StepBoxes_Bullet)->Arg(kPyramid)->Arg(kHeap)->Arg(kApart)->Unit(benchmark::kMillisecond)->UseRealTime();

// --- Rays ---

static constexpr int kRays = 100000;

static std::vector<Ray> MakeRays()
{
    std::mt19937 random(2);
    std::uniform_real_distribution<float> number(-1, 1);
    std::vector<Ray> rays;
    for (int i = 0; i < kRays; ++i)
    {
        // Starts lie between -20 and 40 in x and z and between 5 and 15 in height, so some rays
        // begin beside the heap and some within it.
        const Vector3f origin(10 + number(random) * 30, 10 + number(random) * 5, 10 + number(random) * 30);
        // Taking away 0.5 moves the range of y to -1.5 up to 0.5, so about three quarters of the
        // rays point down.
        rays.emplace_back(origin, Normalize(Vector3f(number(random), number(random) - 0.5F, number(random) + 0.01F)));
    }
    return rays;
}

static void CastRays(benchmark::State& state)
{
    EngineWorld world(kHeap);
    const std::vector<Ray> rays = MakeRays();
    for (auto _ : state)
        for (const Ray& ray : rays)
        {
            RaycastHit hit;
            benchmark::DoNotOptimize(SceneQuery::Raycast(GetDefaultPhysicsScene(), ray, 100, {}, hit));
        }
}
BENCHMARK(CastRays)->Unit(benchmark::kMillisecond)->UseRealTime();

static void CastRaysInJobs(benchmark::State& state)
{
    const JobThreads threads;
    EngineWorld world(kHeap);
    std::vector<RaycastCommand> commands;
    for (const Ray& ray : MakeRays())
        commands.push_back({ray.origin, ray.direction, GetDefaultPhysicsScene(), 100, {-1, false, {}, false}});
    // Holds one hit for each command, and stays the same size through the rounds.
    std::vector<RaycastHit> hits(commands.size());
    const ScriptingClassPtr jobClass = ScriptingSystem::FindGameClass("Game.LastJob");
    const ScriptJobParameters parameters = {JobFence(), ScriptJobParameters::ScheduleMode(1),
                                            JobReflectionData::Create(jobClass, jobClass, {}), nullptr};
    ScriptingExceptionPtr exception = nullptr;
    for (auto _ : state)
    {
        ScheduleBatchQueries(parameters, commands.data(), kRays, hits.data(), 32, 1, &exception);
        // The next round writes into the same hits, so the queries have to finish first.
        SyncBatchQueries();
    }
}
BENCHMARK(CastRaysInJobs)->Unit(benchmark::kMillisecond)->UseRealTime();

static void CastRays_Bullet(benchmark::State& state)
{
    BulletWorld world(kHeap);
    const std::vector<Ray> rays = MakeRays();
    for (auto _ : state)
        for (const Ray& ray : rays)
        {
            // Bullet wants two end points instead of a direction and a length. The directions have
            // length 1, so this matches the distance of 100 in the other ray benchmarks.
            const Vector3f end = ray.GetPoint(100);
            const btVector3 from(ray.origin.x, ray.origin.y, ray.origin.z), to(end.x, end.y, end.z);
            // The callback remembers the closest hit so far, so each ray needs a new one; an old
            // one would hide hits farther away.
            btCollisionWorld::ClosestRayResultCallback result(from, to);
            world.world.rayTest(from, to, result);
            benchmark::DoNotOptimize(result.hasHit());
        }
}
BENCHMARK(CastRays_Bullet)->Unit(benchmark::kMillisecond)->UseRealTime();

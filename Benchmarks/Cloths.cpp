/*
 * Compares the engine's cloth with a soft body of Bullet in the same scene: a sheet of 2 by 2
 * units, held at two corners, falls on a ball. The argument is the number of particles along a
 * side. Both run 50 frames before timing starts, so the sheet has already dropped, and then time
 * single frames.
 */
#include "Modules/Cloth/Solver/ClothSimulation.h"

#include <BulletSoftBody/btSoftBodyHelpers.h>
#include <BulletSoftBody/btSoftBodyRigidBodyCollisionConfiguration.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>
#include <benchmark/benchmark.h>
#include <btBulletDynamicsCommon.h>

// Frames of 0.02 seconds, in two steps, for a sheet that hangs from two corners over a ball.

static constexpr float kFrame = 0.02F;
// One second of simulated time.
static constexpr int kFramesToSettle = 50;
static constexpr float kBallRadius = 0.4F;

static void SimulateCloth(benchmark::State& state)
{
    const auto size = uint32_t(state.range());
    // The sheet goes from -1 to 1, and n particles leave n - 1 gaps: 16 of them are 2/15 apart.
    const float spacing = 2 / float(size - 1);
    dynamic_array<Float4> particles;
    dynamic_array<uint32_t> triangles;
    for (uint32_t i = 0; i < size * size; ++i)
    {
        const uint32_t x = i % size, z = i / size;
        // For a side of 16 these are particles 0 and 15. Their fourth component is 0, that of the
        // others 1.
        const bool isFixed = z == 0 && (x == 0 || x == size - 1);
        particles.push_back(Float4{float(x) * spacing - 1, 0, float(z) * spacing - 1, isFixed ? 0.0F : 1.0F});
        // Particles of the last column and row start no cell. Particle 0 of a side of 16 gives the
        // triangles 0, 16, 1 and 1, 16, 17, both wound the same way.
        if (x + 1 < size && z + 1 < size)
            for (const uint32_t corner : {0u, size, 1u, 1u, size, size + 1})
                triangles.push_back(i + corner);
    }
    ClothSimulation cloth(particles, triangles);
    ClothSettings settings;
    // Keeps a sheet that has come to rest from dropping out of the simulation, like
    // DISABLE_DEACTIVATION for Bullet.
    settings.sleepThreshold = 0;
    cloth.SetSettings(settings);
    cloth.SetGravity({0, -9.81F, 0});
    const Float4 ball = {0, -0.8F, 0, kBallRadius};
    cloth.SetSpheres({&ball, 1}, false);
    for (int i = 0; i < kFramesToSettle; ++i)
        cloth.Simulate(kFrame);
    for (auto _ : state)
        cloth.Simulate(kFrame);
}
BENCHMARK(SimulateCloth)->Arg(16)->Arg(32)->Arg(64)->Unit(benchmark::kMicrosecond);

static void SimulateCloth_Bullet(benchmark::State& state)
{
    const auto size = int(state.range());
    btSoftBodyRigidBodyCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher(&configuration);
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    btSoftRigidDynamicsWorld world(&dispatcher, &broadphase, &solver, &configuration);
    world.setGravity({0, -9.81F, 0});
    // Soft bodies take their gravity from here, not from the world's setting.
    world.getWorldInfo().m_gravity = {0, -9.81F, 0};

    btSphereShape shape(kBallRadius);
    // A mass of 0 makes the ball static.
    btRigidBody ball(btRigidBody::btRigidBodyConstructionInfo(0, nullptr, &shape));
    ball.setWorldTransform(btTransform(btQuaternion::getIdentity(), {0, -0.8F, 0}));
    world.addRigidBody(&ball);
    // Bits for the first two corners passed to CreatePatch, the same ones that are held above.
    constexpr int kTwoCorners = 1 + 2;
    btSoftBody* cloth = btSoftBodyHelpers::CreatePatch(world.getWorldInfo(), {-1, 0, -1}, {1, 0, -1}, {-1, 0, 1},
                                                       {1, 0, 1}, size, size, kTwoCorners, true);
    cloth->setActivationState(DISABLE_DEACTIVATION);
    world.addSoftBody(cloth);
    const auto simulate = [&]
    {
        for (int i = 0; i < 2; ++i)
            world.stepSimulation(kFrame / 2, 0);
    };
    for (int i = 0; i < kFramesToSettle; ++i)
        simulate();
    for (auto _ : state)
        simulate();
    // The world must let go of both bodies first: the cloth is deleted here, and the ball is
    // destroyed before the world, being declared after it.
    world.removeSoftBody(cloth);
    delete cloth;
    world.removeRigidBody(&ball);
}
BENCHMARK(SimulateCloth_Bullet)->Arg(16)->Arg(32)->Arg(64)->Unit(benchmark::kMicrosecond);

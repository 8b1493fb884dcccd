#include "Modules/Physics/Queries/ParticleQueries.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/GameObject.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gtest/gtest.h>

struct ParticleQueriesTest : testing::Test, PhysicsSystem
{
    /// Four drops fall from the height 2 to -2, at x = 0, 1, 2 and 3.
    static void Rain(ParticleSweeps& drops)
    {
        for (int i = 0; i < 4; ++i)
        {
            drops.particles[i] = i;
            drops.startX[i] = drops.endX[i] = float(i);
            drops.startY[i] = 2;
            drops.endY[i] = -2;
            drops.radius[i] = 0.1F;
        }
    }
};

TEST_F(ParticleQueriesTest, DropsFallOnWhatIsThere)
{
    auto& table = Add<BoxCollider>(MakeGameObject("Table", {0.5F, 0, 0}));
    table.SetSize({1.5F, 1, 1});
    auto& boat = Add<SphereCollider>(MakeGameObject("Boat", {2, 0, 0}));
    auto& cloud = Add<BoxCollider>(MakeGameObject("Cloud", {1, 1, 0}));
    cloud.SetSize({5, 0.5F, 1});
    cloud.SetIsTrigger(true);
    auto& body = Add<Rigidbody>(boat.GetGameObject());

    ParticleSweeps drops = {};
    Rain(drops);
    ParticleCollisionSettings settings = {.layerMask = ~0u,
                                          .maxColliders = 10,
                                          .colliderForce = 3,
                                          .collidesWithDynamic = true,
                                          .multiplyForceBySize = false,
                                          .multiplyForceBySpeed = true,
                                          .multiplyForceByAngle = false};
    const float times[4] = {0.5F, 0.5F, 0.5F, 0.5F};
    dynamic_array<ParticleCollision> collisions;
    dynamic_array<ParticleForce> forces;
    SweepParticlesThroughScene(GetDefaultPhysicsScene(), times, {&drops, 1}, 4, settings, collisions, forces);
    ASSERT_EQ(collisions.size(), 3u); // the last one falls beside it all
    for (int i = 0; i < 3; ++i)
    {
        const ParticleCollision& hit = collisions[size_t(i)];
        EXPECT_EQ(hit.particle, i);
        EXPECT_LT(Magnitude(hit.position - Vector3f(float(i), 0.6F, 0)), 0.01F);
        EXPECT_LT(Magnitude(hit.normal - Vector3f::kYAxis), 0.01F);
        EXPECT_EQ(hit.colliderID, (i < 2 ? table.GetInstanceID() : boat.GetInstanceID()));
    }
    ASSERT_EQ(forces.size(), 1u);
    EXPECT_EQ(forces[0].body, &body);
    EXPECT_LT(Magnitude(forces[0].force - Vector3f(0, -24, 0)), 0.01F); // 3 by a speed of 8

    settings.collidesWithDynamic = false;
    collisions.clear();
    SweepParticlesThroughScene(GetDefaultPhysicsScene(), times, {&drops, 1}, 1, settings, collisions, forces);
    EXPECT_EQ(collisions.size(), 1u); // there is only one drop
}

TEST_F(ParticleQueriesTest, DropsTellWhichTriggersTheyMeet)
{
    Collider* const colliders[] = {nullptr, &Add<SphereCollider>(MakeGameObject("A", {1, 0, 0})),
                                   &Add<SphereCollider>(MakeGameObject("B", {1, 1, 0})),
                                   &Add<SphereCollider>(MakeGameObject("C", {3, 0, 0}))};
    const struct
    {
        ParticleTriggerMode mode;
        uint32_t second, last;
    } cases[] = {{kMeetAnyCollider, 0, 0}, {kMeetFirstCollider, 1, 3}, {kMeetAllColliders, 6, 8}};
    for (const auto& [mode, second, last] : cases)
    {
        SCOPED_TRACE(mode);
        ParticleTriggerSweeps drops = {};
        Rain(drops);
        SweepParticlesAtColliders({&drops, 1}, colliders, mode);
        EXPECT_EQ(drops.isHit[0], 0u);
        EXPECT_EQ(drops.isHit[1], 1u);
        EXPECT_EQ(drops.isHit[3], 1u);
        EXPECT_EQ(drops.colliders[1], second);
        EXPECT_EQ(drops.colliders[3], last);
    }
}

#include "Modules/ParticleSystem/Tests/ParticleFixture.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Tests/Support/PhysicsSystem.h"

/// Particles that fly along z, with a wall between 1 and 2.
struct ParticlePhysicsTest : ParticleFixture
{
    ParticlePhysicsTest()
    {
        StartPhysics();
        wall = &Add<BoxCollider>(MakeGameObject("wall", {0, 0, 1.5f}));
        wall->SetSize({10, 10, 1});
        PhysicsSystem::Step();
    }
    ~ParticlePhysicsTest() override
    {
        DestroyAllObjects();
        StopPhysics();
    }

    BoxCollider* wall;
};

TEST_F(ParticlePhysicsTest, WallsThrowParticlesBack)
{
    ParticleSystem& system = MakeSystem();
    CollisionModule& collision = system.GetModules().collision;
    collision.enabled = true;
    collision.type = CollisionModule::Type::kWorld;
    collision.bounce.Reset(MinMaxCurve::kConstant, 1);
    collision.dampen.Reset(MinMaxCurve::kConstant, 0);
    Emit(system, 3);
    RunFrames(5);
    EXPECT_GT(system.GetParticles().velocity.z[0], 4.9f);
    RunFrames(10);
    for (size_t i = 0; i < 3; ++i)
    {
        EXPECT_LT(system.GetParticles().velocity.z[i], -4.9f);
        EXPECT_LT(system.GetParticles().position.z[i], 1);
    }
}

TEST_F(ParticlePhysicsTest, ParticlesEnterAndLeaveTriggers)
{
    ParticleSystem& system = MakeSystem();
    TriggerModule& trigger = system.GetModules().trigger;
    trigger.enabled = true;
    trigger.primitives.resize(1);
    trigger.primitives[0] = PPtr<Component>(wall);
    trigger.inside = trigger.outside = TriggerModule::Action::kIgnore;
    trigger.enter = TriggerModule::Action::kCallback;
    trigger.exit = TriggerModule::Action::kKill;
    Emit(system, 1);
    size_t entered = 0;
    float last = 0;
    for (int i = 0; i < 50 && system.GetParticles().GetCount() > 0; ++i)
    {
        last = system.GetParticles().position.z[0];
        GetTimeManager().Update(0);
        ParticleSystemManager::Get().BeginUpdateAll();
        system.AwaitJob();
        entered += system.GetParticles().triggerEvents[kParticleEnter].size(); // until scripts have heard of it
        ParticleSystemManager::Get().EndUpdateAll();
    }
    EXPECT_EQ(system.GetParticles().GetCount(), 0);
    EXPECT_EQ(entered, 1);
    EXPECT_GT(last, 2);
    EXPECT_LT(last, 3);
}

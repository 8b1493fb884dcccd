#include "Modules/ParticleSystem/Tests/ParticleFixture.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Physics2DModule.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Tests/Support/Physics2DSystem.h"
#include "Tests/Support/PhysicsSystem.h"

#include <algorithm>
#include <cmath>
#include <gmock/gmock.h>
#include <set>

/// Particles that fly along z, with a wall between 1 and 2.
struct ParticlePhysicsTest : ParticleFixture
{
    ParticlePhysicsTest()
    {
        StartPhysics();
        wall = &Add<BoxCollider>(MakeGameObject("wall", {0, 0, 1.5F}));
        wall->SetSize({10, 10, 1});
        PhysicsSystem::Step();
        quality = MakeObject<QualitySettings>();
        quality->Reset();
        SetManagerPtrInContext(kQualitySettings, quality);
    }
    ~ParticlePhysicsTest() override
    {
        DestroyAllObjects();
        StopPhysics();
    }

    /// Against the wall, on a square of this side. There are more particles than may ask the physics in a frame.
    ParticleSystem& MakeRain(float side)
    {
        quality->SetParticleRaycastBudget(40);
        ParticleSystem& system = MakeSystem();
        system.GetModules().shape.enabled = true;
        system.GetModules().shape.type = ParticleShapeType::kBox;
        system.GetModules().shape.scale = {side, side, 0.1F};
        system.GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, 1);
        system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 200);
        CollisionModule& collision = system.GetModules().collision;
        collision.enabled = true;
        collision.type = CollisionModule::Type::kWorld;
        collision.quality = CollisionModule::Quality::kMedium;
        return system;
    }

    BoxCollider* wall;
    QualitySettings* quality;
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
    EXPECT_GT(system.GetParticles().velocity.z[0], 4.9F);
    RunFrames(10);
    for (size_t i = 0; i < 3; ++i)
    {
        EXPECT_LT(system.GetParticles().velocity.z[i], -4.9F);
        EXPECT_LT(system.GetParticles().position.z[i], 1);
    }
}

/// A script that divides by 0 puts one there.
TEST_F(ParticlePhysicsTest, FloorsHoldParticlesBesideOneThatIsNowhere)
{
    StartPhysics2D();
    Add<BoxCollider>(MakeGameObject("floor", {0, -2, 0})).SetSize({10, 2, 10});
    Add<BoxCollider2D>(MakeGameObject("floor", {0, -2, 0})).SetSize({10, 2});
    PhysicsSystem::Step();
    Physics2DSystem::Step();
    for (const auto mode : {CollisionModule::Mode::k2D, CollisionModule::Mode::k3D})
    {
        ParticleSystem& system = MakeSystem();
        CollisionModule& collision = system.GetModules().collision;
        collision.enabled = true;
        collision.type = CollisionModule::Type::kWorld;
        collision.collisionMode = mode;
        Emit(system, 6);
        for (size_t i = 0; i < 6; ++i)
            system.GetParticles().velocity.Set(i, {0, -5, 0});
        system.GetParticles().position.x[0] = NAN;
        RunFrames(20);
        for (size_t i = 1; i < 6; ++i)
            EXPECT_GT(system.GetParticles().position.y[i], -1) << int(mode) << ' ' << i;
    }
    DestroyAllObjects();
    StopPhysics2D();
}

TEST_F(ParticlePhysicsTest, AllParticlesTakeTheirTurnsToAskThePhysics)
{
    ParticleSystem& system = MakeRain(9);
    RunFrames(100);
    const dynamic_array<float>& heights = system.GetParticles().position.z;
    EXPECT_LT(std::count_if(heights.begin(), heights.end(), [](float height) { return height > 2; }), 20);
}

TEST_F(ParticlePhysicsTest, WallsAreFoundWhenAsManyComeInEachFrameAsMayAsk)
{
    for (const float lifetime : {3.0F, 0.3F})
    {
        ParticleSystem& system = MakeRain(2);
        system.GetTransform().SetPosition({0, 0, -5});
        system.GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, lifetime);
        system.GetModules().initial.startSpeed.Reset(MinMaxCurve::kConstant, 15 / lifetime);
        quality->SetParticleRaycastBudget(4); // 200 in a second
        RunFrames(500);
        const dynamic_array<float>& ways = system.GetParticles().position.z;
        EXPECT_LT(std::ranges::count_if(ways, [](float way) { return way > 7; }), 20) << lifetime;
        system.GetGameObject().SetActive(false);
    }
}

TEST_F(ParticlePhysicsTest, KnownWallsStayWhereTheyAre)
{
    ParticleSystem& system = MakeSystem(); // in local space
    CollisionModule& collision = system.GetModules().collision;
    collision.enabled = true;
    collision.type = CollisionModule::Type::kWorld;
    collision.quality = CollisionModule::Quality::kMedium;
    collision.radiusScale = 0.1F;
    const auto getHighest = [&]
    {
        Emit(system, 1);
        float highest = 0;
        for (int frame = 0; frame < 30; ++frame)
        {
            RunFrames(1);
            highest = std::max(highest, system.GetParticles().position.z[0]);
        }
        system.Clear();
        return highest;
    };
    EXPECT_NEAR(getHighest(), 0.95F, 0.1F);
    system.GetTransform().SetPosition({0, 0, -0.5F});
    quality->SetParticleRaycastBudget(0); // only what is known
    EXPECT_NEAR(getHighest(), 1.45F, 0.1F);
}

TEST_F(ParticlePhysicsTest, WallsThatAreGoneAreForgotten)
{
    ParticleSystem& system = MakeRain(4);
    const auto countPassed = [&]
    { return std::ranges::count_if(system.GetParticles().position.z, [](float height) { return height > 2; }); };
    RunFrames(200);
    EXPECT_LT(countPassed(), 10);
    wall->SetEnabled(false);
    RunFrames(200);
    EXPECT_GT(countPassed(), 100);
}

/// Leaves on a slope, which slide more and more slowly.
TEST_F(ParticlePhysicsTest, NothingSinksIntoSlopes)
{
    StartPhysics2D();
    const Quaternionf slope = EulerToQuaternion(Vector3f(0, 0, 0.1F));
    GameObject &ground = MakeGameObject("ground", {50, -2, 0}), &ground2D = MakeGameObject("ground", {50, -2, 0});
    for (GameObject* object : {&ground, &ground2D})
        object->GetTransform()->SetRotation(slope);
    Add<BoxCollider>(ground).SetSize({40, 2, 40});
    Add<BoxCollider2D>(ground2D).SetSize({40, 2});
    PhysicsSystem::Step();
    Physics2DSystem::Step();
    for (const auto mode : {CollisionModule::Mode::k2D, CollisionModule::Mode::k3D})
        for (const auto quality : {CollisionModule::Quality::kHigh, CollisionModule::Quality::kMedium})
        {
            ParticleSystem& system = MakeSystem("leaves", {50, 0, 0});
            system.GetTransform().SetRotation(EulerToQuaternion(Vector3f(1.5707963F, 0, 0))); // down
            ParticleSystemModules& modules = system.GetModules();
            modules.initial.gravityModifier.Reset(MinMaxCurve::kConstant, 1);
            modules.emission.rateOverTime.Reset(MinMaxCurve::kConstant, 20);
            modules.collision.enabled = true;
            modules.collision.type = CollisionModule::Type::kWorld;
            modules.collision.collisionMode = mode;
            modules.collision.quality = quality;
            modules.collision.bounce.Reset(MinMaxCurve::kConstant, 0.3F);
            modules.collision.dampen.Reset(MinMaxCurve::kConstant, 0.2F);
            RunFrames(150);
            const size_t count = system.GetParticles().GetCount();
            EXPECT_GT(count, 50U);
            for (size_t i = 0; i < count; ++i)
            {
                const Vector3f place = system.GetTransform().TransformPoint(system.GetParticles().position.Get(i));
                EXPECT_GT(ground.GetTransform()->InverseTransformPoint(place).y, 1) << int(mode) << int(quality);
            }
        }
    DestroyAllObjects();
    StopPhysics2D();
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

/// A trail that outlives its particle changes nothing.
TEST_F(ParticlePhysicsTest, DropsSplashOnce)
{
    using Action = TriggerModule::Action;
    struct Case
    {
        Action inside;
        Action enter;
        bool losesTrails = false;
    };
    for (const Case& each : {Case{Action::kIgnore, Action::kKill}, Case{Action::kIgnore, Action::kKill, true},
                             Case{Action::kCallback, Action::kIgnore}})
    {
        std::vector<size_t> counts[2]; // in each frame
        for (const bool hasTrail : {false, true})
        {
            ParticleSystem &splash = MakeSystem("splash"), &drop = MakeSystem("drop");
            SetBurst(splash, 1);
            ParticleSystemModules& modules = drop.GetModules();
            modules.initial.startLifetime.Reset(MinMaxCurve::kConstant, 0.3F);
            modules.sub.enabled = modules.trigger.enabled = true;
            modules.sub.subEmitters.push_back({PPtr<ParticleSystem>(&splash), SubEmitterType::kTrigger});
            modules.trail.enabled = hasTrail;
            modules.trail.dieWithParticles = false;
            modules.trigger.primitives.assign(1, PPtr<Component>(wall));
            modules.trigger.inside = each.inside;
            modules.trigger.enter = each.enter;
            modules.trigger.outside = modules.trigger.exit = Action::kIgnore;
            Emit(drop, 1);
            for (int i = 0; i < 40; ++i)
            {
                if (i == 12) // either way, the trail goes at once
                    (each.losesTrails ? modules.trail.enabled : modules.trail.worldSpace) = !each.losesTrails;
                RunFrames(1);
                counts[hasTrail].push_back(splash.GetParticles().GetCount());
            }
        }
        EXPECT_GT(counts[0].back(), 0u);
        EXPECT_EQ(counts[0], counts[1]);
    }
}

/// Fireworks are timed by it.
TEST_F(ParticlePhysicsTest, RocketsBurstOnceWhenTheirTrailHasGone)
{
    for (const bool losesTrail : {false, true})
    {
        ParticleSystem &sparks = MakeSystem("sparks"), &rocket = MakeSystem("rocket");
        SetBurst(sparks, 1);
        ParticleSystemModules& modules = rocket.GetModules();
        modules.initial.startLifetime.Reset(MinMaxCurve::kConstant, 0.4F);
        modules.sub.enabled = modules.trail.enabled = true;
        modules.sub.subEmitters.push_back({PPtr<ParticleSystem>(&sparks), SubEmitterType::kDeath});
        modules.trail.dieWithParticles = false;
        modules.trail.lifetime.Reset(MinMaxCurve::kConstant, 1); // as long as the rocket's
        Emit(rocket, 1);
        std::vector<size_t> counts;
        for (int i = 0; i < 60; ++i)
        {
            if (i == 30)
                modules.trail.enabled = !losesTrail;
            RunFrames(1);
            counts.push_back(sparks.GetParticles().GetCount());
        }
        EXPECT_NEAR(std::ranges::find(counts, 1u) - counts.begin(), losesTrail ? 30 : 40, 2);
        EXPECT_EQ(counts.back(), 1);
    }
}

TEST_F(ParticlePhysicsTest, EventsOfLongFramesFollowTheirParticles)
{
    GetTimeManager().SetCaptureDeltaTime(0.13F); // of several steps
    ParticleSystem& system = MakeSystem();
    TriggerModule& trigger = system.GetModules().trigger;
    trigger.enabled = true;
    trigger.primitives.resize(1);
    trigger.primitives[0] = PPtr<Component>(wall);
    trigger.inside = TriggerModule::Action::kIgnore;
    trigger.enter = TriggerModule::Action::kCallback;
    trigger.radiusScale = 0.01F;
    ParticleBuffer& particles = system.GetParticles();
    size_t entered = 0;
    for (int i = 0; i < 20; ++i)
    {
        const size_t before = particles.GetCount();
        Emit(system, i % 3 < 2 ? 8 : 0);
        for (size_t particle = before; particle < particles.GetCount(); particle += 2)
            particles.invStartLifetime[particle] = 1 / 0.36F; // dies just after the next ones have entered
        GetTimeManager().Update(0);
        ParticleSystemManager::Get().BeginUpdateAll();
        system.AwaitJob();
        for (const ParticleTriggerEntry& entry : particles.triggerEvents[kParticleEnter])
        {
            ASSERT_TRUE(particles.IsCurrent(entry)) << "in frame " << i;
            EXPECT_GT(particles.position.z[entry.particleIndex], 0.9F);
            ++entered;
        }
        ParticleSystemManager::Get().EndUpdateAll();
    }
    EXPECT_GT(entered, 90);
}

TEST_F(ParticlePhysicsTest, TriggersOfBothKindsAreToldApart)
{
    InitializePhysics2DModule();
    auto* settings = MakeObject<Physics2DSettings>();
    settings->Reset();
    SetManagerPtrInContext(kPhysics2DSettings, settings);
    settings->AwakeFromLoad(kAwakeDefault);

    ParticleSystem& system = MakeSystem();
    TriggerModule& trigger = system.GetModules().trigger;
    trigger.enabled = true;
    trigger.inside = TriggerModule::Action::kCallback;
    trigger.colliderQueryMode = kMeetAllColliders;
    trigger.primitives.resize(3); // one is missing
    trigger.primitives[1] = PPtr<Component>(&Add<BoxCollider2D>(MakeGameObject("square", {0, 0, 0})));
    trigger.primitives[2] = PPtr<Component>(wall);
    Emit(system, 1);
    std::set<uint32_t> met;
    for (int i = 0; i < 30; ++i)
    {
        GetTimeManager().Update(0);
        ParticleSystemManager::Get().BeginUpdateAll();
        system.AwaitJob();
        for (const ParticleTriggerEntry& entry : system.GetParticles().triggerEvents[kParticleInside])
            met.insert(entry.colliders);
        ParticleSystemManager::Get().EndUpdateAll();
    }
    EXPECT_THAT(met, testing::ElementsAre(1, 3));
    DestroyAllObjects();
    CleanupPhysics2DModule();
}

TEST_F(ParticlePhysicsTest, SparksWithoutTimeScaleInheritHowFastTheirBodyLooks)
{
    ParticleSystem& system = MakeSystem();
    system.SetUseUnscaledTime(true);
    Add<Rigidbody>(system.GetGameObject()).SetVelocity({10, 0, 0});
    double now = GetTimeSinceStartup();
    for (const float timeScale : {1.0F, 0.1F, 0.0F})
    {
        GetTimeManager().SetTimeScale(timeScale);
        GetTimeManager().Update(now += 0.02);
        ParticleSystemManager::Get().BeginUpdateAll();
        ParticleSystemManager::Get().EndUpdateAll();
        EXPECT_NEAR(system.GetState().emitterVelocity.x, 10 * timeScale, 0.001F);
    }
    GetTimeManager().SetTimeScale(1);
}

TEST_F(ParticlePhysicsTest, SparksInheritTheSpeedOfWhoeverCarriesThem)
{
    ParticleSystem& system = MakeSystem();
    for (const float speed : {10.0F, 3.0F})
    {
        GameObject& carrier = MakeGameObject("carrier", {0, 0, 0});
        Add<Rigidbody>(carrier).SetVelocity({speed, 0, 0});
        system.GetTransform().SetParent(carrier.GetTransform());
        GetTimeManager().Update(0);
        ParticleSystemManager::Get().BeginUpdateAll();
        ParticleSystemManager::Get().EndUpdateAll();
        EXPECT_NEAR(system.GetState().emitterVelocity.x, speed, 0.001F);
    }
}

// Its transform rests between steps, but has a velocity all the same.
TEST_F(ParticlePhysicsTest, SparksInTheSpaceOfTheirBodyStayAtTheirEmitter)
{
    GameObject& car = MakeGameObject("car", {0, 0, 0});
    Add<Rigidbody>(car).SetVelocity({30, 0, 0});
    ParticleSystem& system = MakeSystem();
    system.GetTransform().SetParent(car.GetTransform());
    system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kCustom;
    system.GetMainSettings().customSimulationSpace = PPtr<Transform>(car.GetTransform());
    system.GetModules().initial.startSpeed.Reset(MinMaxCurve::kConstant, 0);
    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 200);
    Restart(system);
    RunFrames(2);
    const ParticleBuffer& particles = system.GetParticles();
    ASSERT_GT(particles.GetCount(), 4U);
    for (size_t i = 0; i < particles.GetCount(); ++i)
        EXPECT_NEAR(particles.position.Get(i).x, 0, 0.001F);
}

#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Tests/ParticleFixture.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>
#include <vector>

namespace
{
using ParticleSimulationTest = ParticleFixture;

/// Lets a frame pass in which nobody sees the system.
void LookAway(ParticleSystem& system)
{
    GetRendererUpdateManager().UpdateAll(GetRendererScene());
    ParticleFixture::RunFrames(1);
    ASSERT_TRUE(system.GetState().culled);
}

std::multiset<uint32_t> GetSeeds(const ParticleBuffer& particles)
{
    return {particles.randomSeed.begin(), particles.randomSeed.end()};
}

/// The places of the particles along z, from the nearest to the farthest.
std::vector<float> GetHeights(const ParticleBuffer& particles)
{
    std::vector<float> heights(particles.position.z.begin(), particles.position.z.end());
    std::sort(heights.begin(), heights.end());
    return heights;
}
} // namespace

TEST_F(ParticleSimulationTest, SameSeedGivesSameParticles)
{
    auto& system = Add<ParticleSystem>(MakeGameObject("sparks", Vector3f::kZero));
    system.GetMainSettings().autoRandomSeed = false;
    system.GetMainSettings().randomSeed = 1;
    system.ResetSeeds();
    Emit(system, 4);
    const ParticleBuffer& particles = system.GetParticles();
    ASSERT_EQ(particles.GetCount(), 4u);
    EXPECT_EQ(particles.randomSeed[0], 0xdbfff5aau);
    EXPECT_LT(Magnitude(particles.position.Get(0) - Vector3f(0.47593F, -0.00094F, 0)), 0.0001F);
    EXPECT_LT(Magnitude(particles.velocity.Get(0) - Vector3f(1.08329F, -0.00215F, 4.88124F)), 0.0001F);
}

TEST_F(ParticleSimulationTest, ParticlesFlyAndDie)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().looping = false;
    system.GetMainSettings().lengthInSec = 0.05F;
    system.GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, 0.11F);
    SetBurst(system, 3);
    Restart(system);
    for (int frame = 1; frame <= 5; ++frame)
    {
        RunFrames(1);
        ASSERT_EQ(system.GetParticles().GetCount(), 3u) << frame;
        EXPECT_NEAR(system.GetParticles().position.z[2], 5 * (0.02F * frame - 0.0001F), 0.0001F);
        EXPECT_GE(system.GetWorldBounds().m_Center.z + system.GetWorldBounds().m_Extent.z, 0.1F * frame);
    }
    EXPECT_TRUE(system.IsAlive() && !system.IsEmitting());
    RunFrames(1);
    EXPECT_TRUE(system.IsFinished());
    EXPECT_TRUE(ParticleSystemManager::Get().GetActiveSystems().empty());
}

TEST_F(ParticleSimulationTest, ParticlesComeAtTheirRate)
{
    ParticleSystem& system = MakeSystem();
    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 20);
    RunFrames(50);
    ASSERT_NEAR(float(system.GetParticles().GetCount()), 20, 1);
    const std::vector<float> heights = GetHeights(system.GetParticles());
    for (size_t i = 1; i < heights.size(); ++i)
        EXPECT_NEAR(heights[i] - heights[i - 1], 5 / 20.0F, 0.001F);

    // What moves leaves them behind, one for each tenth of a unit.
    ParticleSystem& moving = MakeSystem("comet");
    moving.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kWorld;
    moving.GetModules().initial.startSpeed.Reset(MinMaxCurve::kConstant, 0);
    moving.GetModules().emission.rateOverDistance.Reset(MinMaxCurve::kConstant, 10);
    RunFrames(1);
    moving.GetTransform().SetPosition({0, 0, 1});
    RunFrames(1);
    const std::vector<float> places = GetHeights(moving.GetParticles());
    ASSERT_EQ(places.size(), 10u);
    for (size_t i = 0; i < places.size(); ++i)
        EXPECT_NEAR(places[i], 0.1F * float(i), 0.101F);
    EXPECT_NEAR(places[9] - places[0], 0.9F, 0.001F);
}

TEST_F(ParticleSimulationTest, StartDelayTakesPartOfAStep)
{
    GetTimeManager().SetCaptureDeltaTime(0.25F);
    GetTimeManager().SetMaximumParticleDeltaTime(1);
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().startDelay.Reset(MinMaxCurve::kConstant, 0.3F);
    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 100);
    Restart(system);
    RunFrames(1);
    EXPECT_EQ(system.GetParticles().GetCount(), 0u);
    RunFrames(1);
    EXPECT_NEAR(float(system.GetParticles().GetCount()), 20, 1);
    EXPECT_NEAR(system.GetState().time, 0.2F, 0.001F);
}

TEST_F(ParticleSimulationTest, ModulesLeaveNothingBehindWhenSwitchedOff)
{
    ParticleSystem& system = MakeSystem();
    ParticleSystemModules& modules = system.GetModules();
    Emit(system, 1);
    modules.size.curve.Reset(MinMaxCurve::kConstant, 3);
    modules.velocity.speedModifier.Reset(MinMaxCurve::kConstant, 0);
    bool* const switches[] = {&modules.size.enabled, &modules.velocity.enabled, &modules.rotation.enabled};
    for (bool* isOn : switches)
        *isOn = true;
    RunFrames(1);
    const ParticleBuffer& particles = system.GetParticles();
    EXPECT_EQ(particles.GetSizes().x[0], 3);
    EXPECT_EQ(particles.position.z[0], 0);
    const float rotation = particles.rotation.z[0];
    EXPECT_GT(rotation, 0);

    for (bool* isOn : switches)
        *isOn = false;
    RunFrames(1);
    EXPECT_EQ(particles.GetSizes().x[0], 1);
    EXPECT_NEAR(particles.position.z[0], 0.1F, 0.0001F);
    EXPECT_EQ(particles.rotation.z[0], rotation);
}

TEST_F(ParticleSimulationTest, EmittersMoveWithoutBeingDrawn)
{
    ParticleSystem& system = MakeSystem();
    RunFrames(1);
    system.FindRenderer()->SetEnabled(false);
    RunFrames(1);
    system.GetTransform().SetPosition({3, 0, 0});
    RunFrames(1);
    EXPECT_EQ(system.GetState().localToWorld.GetPosition().x, 3);
}

TEST_F(ParticleSimulationTest, EmissionSurvivesRatesThatAreNoNumbers)
{
    ParticleSystem& system = MakeSystem();
    MinMaxCurve& rate = system.GetModules().emission.rateOverTime;
    rate.Reset(MinMaxCurve::kTwoConstants, 50);
    rate.SetMinScalar(NAN);
    RunFrames(1);
    EXPECT_EQ(system.GetParticles().GetCount(), 0u);
    rate.SetMinScalar(50);
    RunFrames(5);
    EXPECT_NEAR(float(system.GetParticles().GetCount()), 5, 1);
}

TEST_F(ParticleSimulationTest, NewParticlesComeSomewhereAfterSpeedsThatAreNoNumbers)
{
    ParticleSystem& system = MakeSystem();
    ParticleSystemModules& modules = system.GetModules();
    modules.shape.enabled = modules.noise.enabled = true;
    modules.shape.type = ParticleShapeType::kCircle;
    modules.shape.arc.mode = MultiModeParameter::Mode::kLoop;
    for (const float speed : {NAN, 1.0F})
    {
        modules.shape.arc.speed.Reset(MinMaxCurve::kConstant, speed);
        modules.noise.scrollSpeed.Reset(MinMaxCurve::kConstant, speed);
        RunFrames(1);
    }
    EXPECT_TRUE(std::isfinite(modules.noise.scrollOffset));
    Emit(system, 1);
    EXPECT_TRUE(std::isfinite(Magnitude(system.GetParticles().position.Get(0))));
}

TEST_F(ParticleSimulationTest, LongTimesTakeLargeSteps)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().lengthInSec = 0.5F;
    const auto context = ParticleSystemUpdateContext::Create(system, 0, 0);
    EXPECT_EQ(GetNextStep(*context, 12, 0.02F, 0.02F), 0.5F);
    EXPECT_EQ(GetNextStep(*context, 6, 0.02F, 0.5F), 0.5F);
    EXPECT_EQ(GetNextStep(*context, 5, 0.02F, 0.5F), 0.02F);
    EXPECT_EQ(GetNextStep(*context, 0.01F, 0.02F, 0.02F), 0.01F);
}

TEST_F(ParticleSimulationTest, NobodyIsLostAmongGroupsOfFour)
{
    ParticleSystem& system = MakeSystem();
    ParticleBuffer& particles = system.GetParticles();
    for (size_t old = 0; old < 10; ++old)
        for (size_t added = 1; added < 30; added += 3)
        {
            system.Clear();
            Emit(system, old);
            const std::multiset<uint32_t> before = GetSeeds(particles);
            Emit(system, added);
            const std::multiset<uint32_t> after = GetSeeds(particles);
            ASSERT_EQ(after.size(), old + added);
            EXPECT_TRUE(std::includes(after.begin(), after.end(), before.begin(), before.end()));
            EXPECT_EQ(std::set<uint32_t>(after.begin(), after.end()).size(), old + added);

            // The dead leave, whoever takes their slots.
            std::multiset<uint32_t> alive;
            for (size_t i = 0; i < particles.GetCount(); ++i)
            {
                if (particles.randomSeed[i] % 3 == 0)
                    particles.agePercent[i] = ParticleBuffer::kDeadAge;
                else
                    alive.insert(particles.randomSeed[i]);
            }
            KillDeadParticles(*ParticleSystemUpdateContext::Create(system, 0, 0), 0);
            EXPECT_EQ(GetSeeds(particles), alive);
        }
}

TEST_F(ParticleSimulationTest, RingBuffersReplaceTheOldest)
{
    ParticleSystem& system = MakeSystem();
    system.GetModules().initial.maxNumParticles = 10;
    system.GetMainSettings().ringBufferMode = ParticleSystemRingBufferMode::kPauseUntilReplaced;
    ParticleBuffer& particles = system.GetParticles();
    Emit(system, 10);
    const std::vector<uint32_t> first(particles.randomSeed.begin(), particles.randomSeed.end());
    RunFrames(300); // longer than they live
    ASSERT_EQ(particles.GetCount(), 10u);
    Emit(system, 2);
    ASSERT_EQ(particles.GetCount(), 10u);
    for (size_t i = 0; i < 10; ++i)
        EXPECT_EQ(particles.randomSeed[i] == first[i], i >= 2);

    // Or they live on behind the ring, and die there.
    system.GetMainSettings().ringBufferMode = ParticleSystemRingBufferMode::kLoopUntilReplaced;
    Restart(system);
    Emit(system, 10);
    const std::multiset<uint32_t> ring = GetSeeds(particles);
    Emit(system, 4);
    EXPECT_EQ(particles.GetCount(), 14u);
    const std::multiset<uint32_t> all = GetSeeds(particles);
    EXPECT_TRUE(std::includes(all.begin(), all.end(), ring.begin(), ring.end()));
    RunFrames(260);
    EXPECT_EQ(particles.GetCount(), 10u);

    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 1e9F); // from a damaged file
    RunFrames(3);
    EXPECT_LT(particles.GetCount(), 1'000'000u);
}

TEST_F(ParticleSimulationTest, PrewarmedSystemsHaveBeenRunningEachTime)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().prewarm = true;
    system.GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, 0.5F);
    system.GetModules().initial.maxNumParticles = 5;
    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 10);
    Restart(system);
    const std::vector<float> heights = GetHeights(system.GetParticles());
    EXPECT_GE(heights.size(), 4U);

    system.StopHierarchy(true, false);
    RunFrames(60);
    ASSERT_EQ(system.GetParticles().GetCount(), 0U) << "they have faded";
    system.PlayHierarchy();
    EXPECT_EQ(GetHeights(system.GetParticles()), heights);
}

TEST_F(ParticleSimulationTest, PrewarmedSystemsStartBesideEachOther)
{
    ParticleSystem* systems[3];
    for (ParticleSystem*& system : systems)
    {
        system = &MakeSystem();
        system->GetMainSettings().prewarm = true;
        system->GetModules().noise.enabled = &system != &systems[1]; // the others can't take the short cut
        system->GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 10);
    }
    for (ParticleSystem* system : systems)
        Restart(*system);
    EXPECT_FALSE(systems[0]->GetLastJob().IsEmpty()) << "the others have waited for it";
    for (ParticleSystem* system : systems)
    {
        system->SyncJobs();
        EXPECT_NEAR(float(system->GetParticles().GetCount()), 50, 1);
    }
}

TEST_F(ParticleSimulationTest, PrewarmedSystemsShowNoneThatHasDied)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().prewarm = true;
    system.GetModules().initial.startLifetime.Reset(MinMaxCurve::kTwoConstants, 5);
    system.GetModules().initial.startLifetime.SetMinScalar(1);
    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 100);
    Restart(system);
    system.SyncJobs();
    EXPECT_TRUE(system.GetState().proceduralSupported);
    const dynamic_array<float>& ages = system.GetParticles().agePercent;
    EXPECT_GT(ages.size(), 200U);
    EXPECT_LT(*std::max_element(ages.begin(), ages.end()), 100);
}

TEST_F(ParticleSimulationTest, PrewarmedSystemsHaveBeenRunning)
{
    ParticleSystem& system = MakeSystem();
    ParticleSystemMainSettings& settings = system.GetMainSettings();
    settings.prewarm = true;
    system.GetModules().initial.gravityModifier.Reset(MinMaxCurve::kConstant, 0.5F);
    system.GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, 3);
    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 10);

    // At once, or step by step where the short cut does not hold: the same particles, give or take the newest one.
    std::vector<float> heights[2], falls[2];
    for (int i = 0; i < 2; ++i)
    {
        settings.stopAction = i == 0 ? ParticleSystemStopAction::kNone : ParticleSystemStopAction::kCallback;
        system.GetState().startDelayRemaining = 1; // from before, when it had to wait for its start
        Restart(system);
        system.SyncJobs();
        EXPECT_EQ(system.GetState().proceduralSupported, i == 0);
        heights[i] = GetHeights(system.GetParticles());
        falls[i].assign(system.GetParticles().position.y.begin(), system.GetParticles().position.y.end());
        std::sort(falls[i].begin(), falls[i].end());
    }
    ASSERT_NEAR(float(heights[0].size()), 30, 1);
    ASSERT_NEAR(float(heights[1].size()), float(heights[0].size()), 1);
    for (size_t i = 0; i < std::min(heights[0].size(), heights[1].size()); ++i)
    {
        EXPECT_NEAR(heights[0][i], heights[1][i], 0.6F);
        EXPECT_NEAR(falls[0][falls[0].size() - 1 - i], falls[1][falls[1].size() - 1 - i], 1.5F);
    }

    // They have been slowed down for all of that time.
    settings.stopAction = ParticleSystemStopAction::kNone;
    system.GetModules().velocity.enabled = true;
    system.GetModules().velocity.speedModifier.Reset(MinMaxCurve::kConstant, 0);
    Restart(system);
    system.SyncJobs();
    EXPECT_EQ(GetHeights(system.GetParticles()).back(), 0);

    // They have been pulled back, some more than others.
    VelocityModule& velocity = system.GetModules().velocity;
    velocity.speedModifier.Reset(MinMaxCurve::kConstant, 1);
    velocity.radial.Reset(MinMaxCurve::kTwoConstants, 0);
    EXPECT_TRUE(system.ComputeProceduralSupported());
    velocity.radial.SetMinScalar(-2);
    EXPECT_FALSE(system.ComputeProceduralSupported());
}

TEST_F(ParticleSimulationTest, DyingParticlesSetOffOthers)
{
    // Two rockets share their stars, which leave smoke.
    ParticleSystem& smoke = MakeSystem("smoke");
    ParticleSystem& stars = MakeSystem("stars");
    const auto addSubEmitter = [](ParticleSystem& system, ParticleSystem& child, SubEmitterType type)
    {
        SubModule& module = system.GetModules().sub;
        module.enabled = true;
        module.subEmitters.push_back({PPtr<ParticleSystem>(&child), type});
    };
    SetBurst(stars, 5);
    smoke.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 50);
    addSubEmitter(stars, smoke, SubEmitterType::kBirth);
    ParticleSystem* rockets[2];
    for (int i = 0; i < 2; ++i)
    {
        rockets[i] = &MakeSystem("rocket", {float(i), 0, 0});
        rockets[i]->GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, 0.2F);
        addSubEmitter(*rockets[i], stars, SubEmitterType::kDeath);
        SetBurst(*rockets[i], 1);
        Restart(*rockets[i]);
    }
    RunFrames(8);
    EXPECT_EQ(stars.GetParticles().GetCount(), 0u);
    RunFrames(7);
    ASSERT_EQ(stars.GetParticles().GetCount(), 10u);
    int left = 0;
    for (size_t i = 0; i < 10; ++i)
    {
        left += stars.GetParticles().position.x[i] < 0.5F;
        EXPECT_GT(stars.GetParticles().position.z[i], 0.9F);
    }
    EXPECT_EQ(left, 5);
    EXPECT_GT(smoke.GetParticles().GetCount(), 10u);
    EXPECT_FALSE(stars.IsEmitting());
}

TEST_F(ParticleSimulationTest, SmokeBeginsWhereItsRocketDoesAtAnySpeed)
{
    for (const float speed : {0.2F, 1.0F, 5.0F})
    {
        ParticleSystem &rocket = MakeSystem("rocket"), &smoke = MakeSystem("smoke");
        smoke.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kWorld;
        smoke.GetMainSettings().simulationSpeed = speed;
        smoke.GetModules().initial.startSpeed.Reset(MinMaxCurve::kConstant, 0);
        smoke.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 100);
        rocket.GetModules().sub.enabled = true;
        rocket.GetModules().sub.subEmitters.push_back({PPtr<ParticleSystem>(&smoke)});
        SetBurst(rocket, 1);
        Restart(rocket);
        RunFrames(10); // of 0.1 units
        const dynamic_array<float>& places = smoke.GetParticles().position.z;
        ASSERT_GE(places.size(), 18);
        std::vector<float> sorted(places.begin(), places.end());
        std::sort(sorted.begin(), sorted.end());
        EXPECT_GT(sorted[0], -0.001F) << speed;
        for (size_t i = 1; i < sorted.size(); ++i)
            EXPECT_NEAR(sorted[i] - sorted[i - 1], 0.05F, 0.001F) << speed;
    }
}

TEST_F(ParticleSimulationTest, SubEmittersGoThroughTheirStartDelay)
{
    ParticleSystem& smoke = MakeSystem("smoke");
    smoke.GetMainSettings().startDelay.Reset(MinMaxCurve::kConstant, 0.1F);
    Restart(smoke);
    ParticleSystem& rocket = MakeSystem("rocket");
    rocket.GetModules().sub.enabled = true;
    rocket.GetModules().sub.subEmitters.push_back({PPtr<ParticleSystem>(&smoke)});
    RunFrames(10);
    EXPECT_NEAR(smoke.GetState().time, 0.1F, 0.001F);
}

TEST_F(ParticleSimulationTest, FormerSubEmittersPlayByThemselves)
{
    ParticleSystem &fountain = MakeSystem("fountain"), &drops = MakeSystem("drops");
    drops.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 100);
    fountain.GetModules().sub.enabled = true;
    fountain.GetModules().sub.subEmitters.push_back({PPtr<ParticleSystem>(&drops)});
    RunFrames(5);
    EXPECT_EQ(drops.GetParticles().GetCount(), 0);
    fountain.StopHierarchy(false, true);
    RunFrames(5);
    drops.Play(true);
    RunFrames(5);
    EXPECT_GT(drops.GetParticles().GetCount(), 5);
}

TEST_F(ParticleSimulationTest, ScriptsEmitWhileASubEmitterPlaysByItself)
{
    ParticleSystem &fountain = MakeSystem("fountain"), &drops = MakeSystem("drops");
    fountain.GetModules().sub.enabled = true;
    fountain.GetModules().sub.subEmitters.push_back({PPtr<ParticleSystem>(&drops)});
    fountain.StopHierarchy(false, true);
    drops.Play(true);
    Emit(drops, 10);
    GetTimeManager().Update(0);
    ParticleSystemManager::Get().BeginUpdateAll();
    EXPECT_FALSE(drops.GetLastJob().IsEmpty());
    fountain.SyncJobs(ParticleSystem::kWaitForRendering);
    fountain.Emit(3);
    ParticleSystemManager::Get().EndUpdateAll();
    EXPECT_EQ(fountain.GetParticles().GetCount(), 3);
    EXPECT_EQ(drops.GetParticles().GetCount(), 10);
}

TEST_F(ParticleSimulationTest, WhatScriptsSetOffFliesOnWithoutItsOrigin)
{
    ParticleSystem &rocket = MakeSystem("rocket"), &stars = MakeSystem("stars");
    SetBurst(stars, 5);
    rocket.GetModules().sub.enabled = true;
    rocket.GetModules().sub.subEmitters.push_back({PPtr<ParticleSystem>(&stars), SubEmitterType::kManual});
    rocket.StopHierarchy(false, true);
    RunFrames(2);
    Restart(stars); // it plays by itself now
    stars.StopHierarchy(false, true);
    ParticleRecord spark = {};
    spark.startLifetime = spark.remainingLifetime = 1;
    spark.position = {9, 0, 0};
    rocket.TriggerSubEmitter(0, {&spark, 1});
    RunFrames(10);
    EXPECT_EQ(stars.GetParticles().GetCount(), 5);
    EXPECT_NEAR(stars.GetParticles().position.z[0], 1, 0.001F);
    EXPECT_NEAR(stars.GetWorldBounds().GetCenter().x, 9, 0.001F);
    RunFrames(250);
    EXPECT_EQ(stars.GetParticles().GetCount(), 0);
}

TEST_F(ParticleSimulationTest, ParticlesAreSeenWhenWhoeverMayEmitThemBeginsAnew)
{
    ParticleSystem &fountain = MakeSystem("fountain"), &drops = MakeSystem("drops", {9, 0, 0});
    fountain.GetModules().sub.subEmitters.push_back({PPtr<ParticleSystem>(&drops)});
    drops.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kWorld;
    drops.MarkScriptModified();
    for (const int emitted : {3, 0}) // before there are any, and while they fly
    {
        fountain.Play(true);
        drops.Emit(emitted);
        RunFrames(1);
        EXPECT_EQ(drops.GetParticles().GetCount(), 3);
        EXPECT_NEAR(drops.GetWorldBounds().GetCenter().x, 9, 0.001F) << emitted;
    }
}

TEST_F(ParticleSimulationTest, NoiseChangesSizesByNegativeAmounts)
{
    ParticleSystem& system = MakeSystem();
    NoiseModule& noise = system.GetModules().noise;
    noise.enabled = true;
    noise.sizeAmount.Reset(MinMaxCurve::kConstant, -1);
    Emit(system, 1);
    RunFrames(1);
    EXPECT_NE(system.GetParticles().GetSizes().x[0], 1);
}

TEST_F(ParticleSimulationTest, ParticlesOfScriptsBeginWithoutTheNoiseOfOthers)
{
    ParticleSystem& system = MakeSystem();
    NoiseModule& noise = system.GetModules().noise;
    noise.enabled = true;
    noise.sizeAmount.Reset(MinMaxCurve::kConstant, 1);
    Emit(system, 1);
    RunFrames(1);
    ParticleRecord spark = ReadParticle(system.GetParticles(), 0);
    system.Clear();
    system.EmitParticle(spark);
    EXPECT_EQ(system.GetParticles().GetSizes().x[0], 1);
}

TEST_F(ParticleSimulationTest, SystemsThatLeadBackToThemselvesEnd)
{
    ParticleSystem& a = MakeSystem("a");
    ParticleSystem& b = MakeSystem("b");
    for (ParticleSystem* system : {&a, &b})
    {
        SetBurst(*system, 1);
        system->GetModules().sub.enabled = true;
        for (ParticleSystem* other : {&a, &b})
            system->GetModules().sub.subEmitters.push_back({PPtr<ParticleSystem>(other), SubEmitterType::kBirth});
    }
    RunFrames(5);
    Emit(a, 1);
    RunFrames(5);
    a.Simulate(ParticleSystem::kSimulateFixedSteps, 1);
}

TEST_F(ParticleSimulationTest, StopActionsWaitForAllParticles)
{
    ParticleSystem& system = MakeSystem();
    ParticleSystem& child = MakeSystem("embers");
    child.GetTransform().SetParent(system.GetGameObject().GetTransform());
    for (ParticleSystem* each : {&system, &child})
    {
        each->GetMainSettings().looping = false;
        each->GetMainSettings().lengthInSec = 0.05F;
        each->GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, each == &child ? 0.4F : 0.1F);
        SetBurst(*each, 1);
        Restart(*each);
    }
    system.GetMainSettings().stopAction = ParticleSystemStopAction::kDisable;
    RunFrames(10);
    EXPECT_TRUE(system.IsFinished() && system.GetGameObject().IsActive());
    RunFrames(20);
    EXPECT_FALSE(system.GetGameObject().IsActive());
}

TEST_F(ParticleSimulationTest, HiddenSystemsThatAreSwitchedOffHaveNoStopAction)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().cullingMode = ParticleSystemCullingMode::kPause;
    system.GetMainSettings().stopAction = ParticleSystemStopAction::kDestroy;
    RunFrames(1);
    LookAway(system);
    const PPtr<GameObject> gameObject(&system.GetGameObject());
    gameObject->Deactivate();
    RunFrames(1);
    GetDelayedCallManager().Update(kRunDynamicFrameRate);
    EXPECT_NE(static_cast<GameObject*>(gameObject), nullptr);
}

TEST_F(ParticleSimulationTest, HiddenSystemsThatHaveEndedBeginAnewWithoutTheirOldParticles)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().cullingMode = ParticleSystemCullingMode::kPause;
    system.GetMainSettings().looping = false;
    system.Emit(3);
    RunFrames(1);
    LookAway(system);
    system.GetState().cullTime -= 100;
    ASSERT_TRUE(system.IsFinished());
    system.Play(true);
    EXPECT_FALSE(system.IsFinished());
    system.OnBecameVisible();
    EXPECT_EQ(system.GetParticles().GetCount(), 0);
}

TEST_F(ParticleSimulationTest, HiddenSystemsEndByTheClockOfTheGame)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().cullingMode = ParticleSystemCullingMode::kPause;
    system.GetMainSettings().looping = false;
    system.GetMainSettings().lengthInSec = 0.5F;
    system.GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, 0.5F);
    system.Emit(3);
    RunFrames(1);
    LookAway(system);
    const double delta = GetTimeManager().GetDeltaTime();
    system.SetUseUnscaledTime(true);
    RunFrames(int(2 / delta)); // in which the real clock stands still
    EXPECT_FALSE(system.IsFinished());
    system.SetUseUnscaledTime(false);
    RunFrames(int(0.8 / delta));
    EXPECT_FALSE(system.IsFinished());
    RunFrames(int(0.4 / delta));
    EXPECT_TRUE(system.IsFinished());
}

TEST_F(ParticleSimulationTest, SystemsThatCatchUpAreAsIfTheyHadNeverBeenHidden)
{
    const struct
    {
        const char* name;
        void (*change)(ParticleSystem&);
        void (*changeWhileHidden)(ParticleSystem&);
    } cases[] = {
        {"slow", [](ParticleSystem& system) { system.GetMainSettings().simulationSpeed = 0.25F; }, nullptr},
        {"slow, and ends", [](ParticleSystem& system) { system.GetMainSettings().simulationSpeed = 0.25F; },
         [](ParticleSystem& system) { system.StopHierarchy(true, false); }},
        {"begins late",
         [](ParticleSystem& system)
         {
             system.GetMainSettings().looping = false;
             system.GetMainSettings().lengthInSec = 0.5F;
             system.GetMainSettings().startDelay.Reset(MinMaxCurve::kConstant, 3);
             Restart(system);
         },
         nullptr},
        {"gets more", [](ParticleSystem& system) { system.GetMainSettings().lengthInSec = 2.5F; },
         [](ParticleSystem& system) { system.Emit(5); }},
    };
    for (const auto& each : cases)
    {
        SCOPED_TRACE(each.name);
        ParticleSystem* const systems[] = {&MakeSystem("seen"), &MakeSystem("hidden")};
        for (ParticleSystem* system : systems)
        {
            system->GetMainSettings().lengthInSec = 1.5F;
            system->GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, 1);
            system->GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 30);
            each.change(*system);
        }
        RunFrames(10);
        GetRendererUpdateManager().UpdateAll(GetRendererScene());
        ParticleSystem& hidden = *systems[1];
        hidden.GetMainSettings().cullingMode = ParticleSystemCullingMode::kPauseAndCatchup;
        hidden.OnBecameInvisible();
        ASSERT_TRUE(hidden.GetState().culled);
        RunFrames(10);
        for (ParticleSystem* system : systems)
            if (each.changeWhileHidden)
                each.changeWhileHidden(*system);
        RunFrames(80);
        EXPECT_TRUE(systems[0]->IsAlive() && hidden.IsAlive());
        hidden.OnBecameVisible();
        EXPECT_NEAR(hidden.GetParticles().GetCount(), systems[0]->GetParticles().GetCount(), 1.01);
        constexpr float kBeforeTheChange = 0.21F;
        EXPECT_NEAR(hidden.GetState().time, systems[0]->GetState().time, kBeforeTheChange);
        for (ParticleSystem* system : systems)
            system->GetGameObject().Deactivate();
    }
}

TEST_F(ParticleSimulationTest, FiresThatWereOutAlreadySmokeLessAfterALookAway)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().lengthInSec = 1;
    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 10);
    const double delta = GetTimeManager().GetDeltaTime();
    RunFrames(int(6 / delta));
    system.StopEmitting();
    system.GetMainSettings().cullingMode = ParticleSystemCullingMode::kPauseAndCatchup;
    LookAway(system);
    RunFrames(int(3 / delta));
    system.OnBecameVisible();
    EXPECT_NEAR(double(system.GetParticles().GetCount()), 20, 1); // they live for 5 seconds
}

TEST_F(ParticleSimulationTest, FiresThatWereLitUnseenBurnWhenSomebodyComesBy)
{
    ParticleSystem& system = MakeSystem();
    ParticleSystemMainSettings& settings = system.GetMainSettings();
    settings.lengthInSec = 1;
    settings.cullingMode = ParticleSystemCullingMode::kPauseAndCatchup;
    settings.startDelay.Reset(MinMaxCurve::kConstant, 0.5F);
    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 10);
    Restart(system);
    LookAway(system);
    RunFrames(int(20 / GetTimeManager().GetDeltaTime()));
    system.OnBecameVisible();
    EXPECT_NEAR(float(system.GetParticles().GetCount()), 50, 1); // they live for 5 seconds
}

TEST_F(ParticleSimulationTest, EffectsThatEndWhileNobodyLooksPlayAgain)
{
    ParticleSystem& system = MakeSystem();
    ParticleSystemMainSettings& settings = system.GetMainSettings();
    settings.lengthInSec = 1;
    settings.looping = false;
    system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 10);
    const int second = int(1 / GetTimeManager().GetDeltaTime());
    for (const bool hasEnded : {false, true})
    {
        SCOPED_TRACE(hasEnded);
        settings.cullingMode = ParticleSystemCullingMode::kPauseAndCatchup;
        Restart(system);
        GetRendererUpdateManager().UpdateAll(GetRendererScene());
        RunFrames(hasEnded ? 2 * second : 1);
        system.OnBecameInvisible();
        ASSERT_TRUE(system.GetState().culled);
        RunFrames(2 * second);
        system.OnBecameVisible();
        EXPECT_NEAR(float(system.GetParticles().GetCount()), 10, 1);
        system.SetCullingMode(ParticleSystemCullingMode::kAlwaysSimulate); // it stays in sight
        system.Play(true);
        RunFrames(second / 2);
        EXPECT_NEAR(float(system.GetParticles().GetCount()), 15, 1);
    }
}

TEST_F(ParticleSimulationTest, WhatScriptsEmitIsThereAfterALookAway)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().cullingMode = ParticleSystemCullingMode::kPause;
    system.StopHierarchy(false, true);
    for (const int emitted : {3, 2}) // first in sight, then after all have ended out of sight
    {
        SCOPED_TRACE(emitted);
        system.GetState().stopTime = -100;
        system.Emit(emitted);
        RunFrames(1);
        LookAway(system);
        EXPECT_FALSE(system.IsFinished());
        EXPECT_EQ(system.GetParticles().GetCount(), emitted);
    }
    system.OnBecameVisible();
    EXPECT_EQ(system.GetParticles().GetCount(), 2);
}

TEST_F(ParticleSimulationTest, SystemsShareTheirQuestionsToThePhysics)
{
    auto* quality = MakeObject<QualitySettings>();
    quality->Reset();
    SetManagerPtrInContext(kQualitySettings, quality);
    quality->SetParticleRaycastBudget(100);
    ParticleSystem* systems[3];
    const size_t counts[] = {50, 10, 80}, budgets[] = {52, 12, 40}; // whole groups of four
    for (int i = 0; i < 3; ++i)
    {
        systems[i] = &MakeSystem();
        CollisionModule& collision = systems[i]->GetModules().collision;
        collision.enabled = true;
        collision.type = CollisionModule::Type::kWorld;
        collision.quality = CollisionModule::Quality::kMedium;
        Emit(*systems[i], counts[i]);
    }
    RunFrames(1);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(systems[i]->GetState().collisionQueryBudget, budgets[i]) << i;
}

TEST_F(ParticleSimulationTest, WhoeverAsksForTheBoundsChangesNothing)
{
    // A rocket that a script moves while the job runs.
    const auto fly = [](bool asks)
    {
        ParticleSystem& system = MakeSystem();
        system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kWorld;
        system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 250);
        for (int frame = 1; frame <= 10; ++frame)
        {
            GetTimeManager().Update(0);
            ParticleSystemManager::Get().BeginUpdateAll();
            system.GetTransform().SetPosition({float(frame), 0, 0});
            if (asks)
                system.FindRenderer()->GetWorldAABB();
            ParticleSystemManager::Get().EndUpdateAll();
        }
        const dynamic_array<float>& places = system.GetParticles().position.x;
        return std::vector<float>(places.begin(), places.begin() + system.GetParticles().GetCount());
    };
    EXPECT_EQ(fly(true), fly(false));
}

/// A ship becomes flat when a script scales it by two numbers only.
TEST_F(ParticleSimulationTest, EffectsOnFlatShipsBeginInTheirPlace)
{
    Transform& ship = *MakeGameObject("ship", {3, 0, 0}).GetTransform();
    ship.SetLocalScale({2, 2, 0});
    for (const bool isPausedBefore : {false, true}) // with the whole game, say
    {
        ParticleSystem& system = MakeSystem();
        system.StopHierarchy(true, true);
        system.GetTransform().SetPosition({7, 2, 0});
        system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kCustom;
        system.GetMainSettings().customSimulationSpace = PPtr<Transform>(&ship);
        SetBurst(system, 1);
        if (isPausedBefore)
            system.PauseHierarchy(true);
        system.PlayHierarchy();
        RunFrames(1);
        const Vector3f& center = system.FindRenderer()->GetWorldAABB().GetCenter();
        EXPECT_NEAR(center.x, 7, 1) << isPausedBefore;
        EXPECT_NEAR(center.y, 2, 1) << isPausedBefore;
    }
}

TEST_F(ParticleSimulationTest, OwnBoundsGrowWithAllParents)
{
    ParticleSystem& system = MakeSystem();
    GameObject& parent = MakeGameObject("parent", Vector3f::kZero);
    parent.GetTransform()->SetLocalScale({3, 3, 3});
    system.GetTransform().SetParent(parent.GetTransform(), Transform::kKeepLocalPose);
    RunFrames(1);
    system.FindRenderer()->SetLocalBounds(AABB(Vector3f::kZero, Vector3f::kOne));
    EXPECT_EQ(system.FindRenderer()->GetWorldAABB().GetExtent(), Vector3f(3, 3, 3));
}

/// The world pulls at them in one direction, and later in another one; or the place that they came from was larger.
TEST_F(ParticleSimulationTest, BoundsHoldWhatHasTurnedWithItsEmitter)
{
    for (int cause = 0; cause < 5; ++cause)
    {
        ParticleSystem& system = MakeSystem();
        ParticleSystemModules& modules = system.GetModules();
        modules.emission.rateOverTime.Reset(MinMaxCurve::kConstant, 50);
        modules.initial.startLifetime.Reset(MinMaxCurve::kConstant, 1);
        modules.initial.gravityModifier.Reset(MinMaxCurve::kConstant, cause == 0);
        modules.force.enabled = cause == 1;
        modules.velocity.enabled = cause == 2;
        modules.force.inWorldSpace = modules.velocity.inWorldSpace = true;
        modules.force.y.Reset(MinMaxCurve::kConstant, 10);
        modules.velocity.y.Reset(MinMaxCurve::kConstant, 10);
        modules.lifetimeByEmitterSpeed.enabled = cause == 3;
        modules.lifetimeByEmitterSpeed.curve.Reset(MinMaxCurve::kConstant, 4);
        modules.shape.enabled = cause == 4;
        system.GetMainSettings().scalingMode = ParticleSystemScalingMode::kShape;
        Restart(system);
        ASSERT_TRUE(system.GetState().proceduralSupported && !system.GetState().modifiedAtRuntime);
        for (int frame = 0; frame < 200; ++frame)
        {
            system.GetTransform().SetLocalRotation(EulerToQuaternion({0.05F * float(frame), 0, 0}));
            system.GetTransform().SetLocalScale(Vector3f::kOne * (cause == 4 ? 20.0F / float(frame + 1) : 1));
            RunFrames(1);
            system.SyncJobs(ParticleSystem::kWaitForRendering);
            const AABB bounds = system.GetState().bounds.ToAABB();
            const ParticleBuffer& particles = system.GetParticles();
            for (size_t i = 0; i < particles.GetCount(); ++i)
                ASSERT_TRUE(bounds.Contains(particles.position.Get(i))) << cause << " in frame " << frame;
        }
    }
}

TEST_F(ParticleSimulationTest, BoundsHoldWhatIsDrawnInAnySpace)
{
    GameObject& ship = MakeGameObject("ship", Vector3f::kZero);
    ship.GetTransform()->SetLocalScale({0.1F, 0.1F, 0.1F});
    for (const auto space : {ParticleSystemSimulationSpace::kLocal, ParticleSystemSimulationSpace::kWorld,
                             ParticleSystemSimulationSpace::kCustom})
    {
        ParticleSystem& system = MakeSystem();
        system.GetTransform().SetLocalScale({4, 4, 4});
        system.GetMainSettings().simulationSpace = space;
        system.GetMainSettings().customSimulationSpace = PPtr<Transform>(ship.GetTransform());
        system.FindRenderer()->SetSetting(&ParticleRendererSettings::pivot, {1, 0, 0}); // in sizes
        SetBurst(system, 1);
        system.PlayHierarchy();
        RunFrames(1);
        EXPECT_GT(system.FindRenderer()->GetWorldAABB().GetExtent().x, 4 * 1.5F) << int(space);
    }
}

/// A rocket has come down again. Somebody may see its trail alone, or the top of it.
TEST_F(ParticleSimulationTest, BoundsHoldTrailsInTheirWidth)
{
    for (const bool isInWorld : {false, true})
    {
        ParticleSystem& rocket = MakeSystem("rocket", {5, 0, 0});
        ParticleSystemModules& modules = rocket.GetModules();
        modules.trail.enabled = true;
        modules.trail.worldSpace = isInWorld;
        modules.trail.widthOverTrail.Reset(MinMaxCurve::kConstant, 6);
        modules.force.enabled = true;
        modules.force.z.Reset(MinMaxCurve::kConstant, -10);
        SetBurst(rocket, 1);
        Restart(rocket);
        RunFrames(50);
        EXPECT_NEAR(rocket.GetParticles().position.z[0], 0, 0.1F);
        const AABB bounds = rocket.FindRenderer()->GetWorldAABB();
        EXPECT_GT(bounds.GetMax().z, 1 + 3) << isInWorld;
        EXPECT_GT(bounds.GetMax().x, 5 + 3 - 0.001F) << isInWorld;
    }
}

TEST_F(ParticleSimulationTest, SomeRiseAndShrinkWhereOthersDoNothing)
{
    ParticleSystem& smoke = MakeSystem();
    ParticleSystemModules& modules = smoke.GetModules();
    modules.noise.enabled = true;
    MinMaxCurve* const curves[] = {&modules.initial.gravityModifier, &modules.noise.sizeAmount,
                                   &modules.noise.rotationAmount};
    for (MinMaxCurve* const curve : curves)
    {
        curve->Reset(MinMaxCurve::kTwoConstants, 0);
        curve->SetMinScalar(-1);
    }
    SetBurst(smoke, 1);
    Restart(smoke);
    RunFrames(5);
    const ParticleBuffer& particles = smoke.GetParticles();
    EXPECT_GT(particles.velocity.y[0], 0.01F);
    EXPECT_NE(particles.GetSizes().x[0], 1);
    EXPECT_NE(particles.rotation.z[0], 0);
}

TEST_F(ParticleSimulationTest, LightsThatRenewThemselvesByBurstsNeverGoOut)
{
    for (const bool isEven : {true, false})
        for (const bool isRepeated : {true, false})
            for (const float lifetime : {0.1F, 0.2F, 0.5F})
            {
                ParticleSystem& glow = MakeSystem();
                glow.GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, lifetime);
                SetBurst(glow, 1);
                ParticleSystemEmissionBurst& burst = glow.GetModules().emission.bursts[0];
                burst.cycleCount = isRepeated ? 0 : 1;
                burst.repeatInterval = lifetime;
                glow.GetMainSettings().lengthInSec = isRepeated ? 5 : lifetime;
                Restart(glow);
                int wrongFrames = 0;
                for (int frame = 0; frame < 200; ++frame)
                {
                    GetTimeManager().SetCaptureDeltaTime(isEven ? 1 / 60.0F : 0.0163F + 0.0001F * float(frame * 3 % 8));
                    RunFrames(1);
                    wrongFrames += glow.GetParticles().GetCount() != 1;
                }
                EXPECT_EQ(wrongFrames, 0) << isEven << isRepeated << lifetime;
            }
}

#include "Modules/ParticleSystem/Noise/NoiseField.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Modules/ParticleSystem/Tests/ParticleFixture.h"
#include "Modules/Wind/WindZone.h"
#include "Modules/Wind/WindZoneRegistry.h"
#include "Runtime/Math/QuaternionMath.h"

#include <cmath>

namespace
{
struct ParticleMotionTest : ParticleFixture
{
    /// Makes a particle that lives for long, at x = 2, and does not move by itself.
    static ParticleSystem& MakeParticle()
    {
        ParticleSystem& system = MakeSystem("mote");
        system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kWorld;
        system.GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, 100);
        system.GetModules().initial.startSpeed.Reset(MinMaxCurve::kConstant, 0);
        Emit(system, 1);
        system.GetParticles().position.Set(0, {2, 0, 0});
        return system;
    }
    static Vector3f GetPlace(ParticleSystem& system) { return system.GetParticles().position.Get(0); }
};
} // namespace

TEST_F(ParticleMotionTest, ASparkBouncesOffTheGround)
{
    ParticleSystem& system = MakeSystem("spark", {0, 2, 0});
    system.GetTransform().SetRotation(EulerToQuaternion(Vector3f(-1.5707963F, 0, 0)));
    ParticleSystemMainSettings& settings = system.GetMainSettings();
    settings.simulationSpace = ParticleSystemSimulationSpace::kWorld;
    settings.looping = false;
    ParticleSystemModules& modules = system.GetModules();
    modules.initial.startSize.Reset(MinMaxCurve::kConstant, 0.2F);
    modules.force.enabled = modules.force.inWorldSpace = true;
    modules.force.y.Reset(MinMaxCurve::kConstant, -9.81F);
    modules.collision.enabled = modules.collision.collisionMessages = true;
    modules.collision.type = CollisionModule::Type::kPlanes;
    modules.collision.bounce.Reset(MinMaxCurve::kConstant, 0.5F);
    modules.collision.planes.push_back(PPtr<Transform>(MakeGameObject("ground", Vector3f::kZero).GetTransform()));
    SetBurst(system, 1);
    Restart(system);
    int frame = 0;
    for (const float height : {3.225F, 1.997F, 0.668F, 0.350F})
    {
        for (int i = 0; i < 25; ++i)
        {
            RunFrames(1);
            ++frame;
            EXPECT_EQ(!system.GetParticles().collisionEvents.empty(), frame == 65) << frame;
        }
        EXPECT_NEAR(GetPlace(system).y, height, 0.001F) << frame;
    }
}

TEST_F(ParticleMotionTest, SparksOfAWideTiltedEmitterMeetTheSameGround)
{
    Vector3f places[2];
    for (const bool isInWorld : {false, true})
    {
        ParticleSystem& system = MakeSystem("spark", {0, 2, 0});
        system.GetTransform().SetRotation(EulerToQuaternion(Vector3f(1.2F, 0.5F, 0.4F)));
        system.GetTransform().SetLocalScale({3, 1, 1});
        system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace(isInWorld);
        ParticleSystemModules& modules = system.GetModules();
        modules.initial.startSize.Reset(MinMaxCurve::kConstant, 0.001F);
        modules.collision.enabled = true;
        modules.collision.planes.push_back(PPtr<Transform>(MakeGameObject("ground", Vector3f::kZero).GetTransform()));
        SetBurst(system, 1);
        Restart(system);
        RunFrames(50);
        places[isInWorld] =
            isInWorld ? GetPlace(system) : system.GetState().localToWorld.MultiplyPoint3(GetPlace(system));
    }
    EXPECT_GT(places[1].y, 2);
    EXPECT_LT(Magnitude(places[1] - places[0]), 0.01F);
}

TEST_F(ParticleMotionTest, SparksLieOnSkewedGround)
{
    ParticleSystem& system = MakeParticle();
    system.GetParticles().position.Set(0, {2, 1, 0});
    ParticleSystemModules& modules = system.GetModules();
    modules.force.enabled = modules.force.inWorldSpace = true;
    modules.force.y.Reset(MinMaxCurve::kConstant, -9.81F);
    modules.collision.enabled = true;
    modules.collision.radiusScale = 0.001F;
    modules.collision.bounce.Reset(MinMaxCurve::kConstant, 0);
    Transform& parent = *MakeGameObject("house", Vector3f::kZero).GetTransform();
    Transform& ground = *MakeGameObject("ground", Vector3f::kZero).GetTransform();
    ground.SetParent(&parent);
    parent.SetLocalScale({3, 1, 1});
    ground.SetLocalEulerAngles({0, 0, 30});
    modules.collision.planes.push_back(PPtr<Transform>(&ground));
    RunFrames(50);
    const Vector3f place = GetPlace(system), slope = ground.TransformVector(Vector3f::kXAxis);
    EXPECT_NEAR(place.y / place.x, slope.y / slope.x, 0.01F);
}

TEST_F(ParticleMotionTest, OrbitsAreRound)
{
    ParticleSystem& system = MakeParticle();
    VelocityModule& velocity = system.GetModules().velocity;
    velocity.enabled = true;
    velocity.orbitalZ.Reset(MinMaxCurve::kConstant, 1.5707963F);
    RunFrames(50);
    EXPECT_LT(Magnitude(GetPlace(system) - Vector3f(0, 2, 0)), 0.01F);
    velocity.orbitalZ.Reset(MinMaxCurve::kConstant, 0);
    velocity.radial.Reset(MinMaxCurve::kConstant, 3);
    velocity.x.Reset(MinMaxCurve::kConstant, 1);
    velocity.speedModifier.Reset(MinMaxCurve::kConstant, 0.5F);
    RunFrames(1);
    EXPECT_LT(Magnitude(GetPlace(system) - Vector3f(0.01F, 2.03F, 0)), 0.001F);
}

TEST_F(ParticleMotionTest, NoiseNeitherGathersNorThinsOut)
{
    // What flows out of a small box, for a flow of about 1.
    constexpr float kStep = 0.01F;
    ParticleSystem& system = MakeSystem("fog");
    system.GetModules().initial.startSpeed.Reset(MinMaxCurve::kConstant, 0);
    NoiseModule& noise = system.GetModules().noise;
    noise.enabled = true;
    noise.damping = false;
    noise.octaves = 2;
    Emit(system, 6 * 100);
    ParticleBuffer& particles = system.GetParticles();
    for (const NoiseModule::Quality quality :
         {NoiseModule::Quality::k1D, NoiseModule::Quality::k2D, NoiseModule::Quality::k3D})
    {
        noise.quality = quality;
        for (size_t i = 0; i < particles.GetCount(); ++i)
        {
            const size_t box = i / 6, side = i % 6;
            Vector3f place(float(box) * 0.37F, float(box) * 0.21F, float(box) * 0.11F);
            place[int(side / 2)] += side % 2 ? kStep : -kStep;
            particles.position.Set(i, place);
            particles.animatedVelocity.Set(i, Vector3f::kZero);
        }
        noise.Update(system.GetMainSettings(), system.GetState(), particles, 0, particles.GetCount(), Splat(0), false);
        float mean = 0, worst = 0;
        for (size_t box = 0; box < 100; ++box)
        {
            float divergence = 0;
            for (size_t side = 0; side < 6; ++side)
            {
                const Vector3f flow = particles.animatedVelocity.Get(box * 6 + side);
                divergence += flow[int(side / 2)] * (side % 2 ? 1 : -1);
                mean += Magnitude(flow) / 600;
            }
            worst = std::max(worst, std::abs(divergence));
        }
        EXPECT_GT(mean, 0.2F);
        EXPECT_LT(worst, 0.005F) << int(quality);
    }
}

TEST_F(ParticleMotionTest, NoiseScrollsSmoothlyAfterDays)
{
    constexpr double kRound = 8192; // after which the field repeats, at the frequency of 0.5
    ParticleSystem& system = MakeParticle();
    NoiseModule& noise = system.GetModules().noise;
    noise.enabled = true;
    noise.octaves = 2;
    ParticleBuffer& particles = system.GetParticles();
    const auto getFlow = [&](double scrolled)
    {
        noise.scrollOffset = scrolled;
        particles.animatedVelocity.Set(0, Vector3f::kZero);
        noise.Update(system.GetMainSettings(), system.GetState(), particles, 0, 1, Splat(0), false);
        return particles.animatedVelocity.Get(0);
    };
    EXPECT_LT(Magnitude(getFlow(1000 * kRound + 0.3) - getFlow(0.3)), 0.001F);
    EXPECT_GT(Magnitude(getFlow(0.5) - getFlow(0.3)), 0.01F);
}

TEST_F(ParticleMotionTest, WindCarriesThemAlong)
{
    SetWindModuleInterface(&WindZoneRegistry::Get());
    ParticleSystem& system = MakeParticle();
    system.GetModules().externalForces.enabled = true;
    auto& zone = Add<WindZone>(MakeGameObject("fan", {0, 0, 0}));
    zone.Set(&WindZoneSettings::pulseMagnitude, 0.0F);
    RunFrames(5);
    const Vector3f velocity = system.GetParticles().velocity.Get(0);
    EXPECT_NEAR(velocity.z, 0.1F, 1e-5F);
    EXPECT_EQ(velocity.x, 0);
    zone.Set(&WindZoneSettings::main, INFINITY); // by a script that divides by 0
    RunFrames(1);
    EXPECT_EQ(system.GetParticles().velocity.Get(0), velocity);
    zone.Set(&WindZoneSettings::main, 1.0F);
    zone.Set(&WindZoneSettings::mode, kSphericalWind);
    zone.Set(&WindZoneSettings::radius, 4.0F); // half of the way: three quarters of the strength
    RunFrames(5);
    EXPECT_NEAR(system.GetParticles().velocity.Get(0).x, 0.075F, 0.001F);
    SetWindModuleInterface(nullptr);
}

TEST_F(ParticleMotionTest, ForceFieldsPullWhatIsNear)
{
    ParticleSystem& system = MakeParticle();
    system.GetModules().externalForces.enabled = true;
    auto& field = Add<ParticleSystemForceField>(MakeGameObject("planet", Vector3f::kZero));
    field.ChangeParameters().endRange = 1;
    RunFrames(5);
    EXPECT_EQ(GetPlace(system), Vector3f(2, 0, 0));
    field.ChangeParameters().endRange = 5;
    field.ChangeParameters().shape = ForceFieldShape(4); // which there isn't
    RunFrames(5);
    EXPECT_EQ(GetPlace(system), Vector3f(2, 0, 0));
    field.ChangeParameters().shape = ForceFieldShape::kSphere;
    field.GetTransform().SetLocalScale({1, 1, 0}); // by a script that gives two numbers
    RunFrames(10);
    EXPECT_LT(GetPlace(system).x, 1.9F);
    EXPECT_EQ(GetPlace(system).y, 0);

    field.ChangeParameters().directionX.Reset(MinMaxCurve::kConstant, NAN);
    RunFrames(1);
    EXPECT_LT(GetPlace(system).x, 1.9F);

    const Vector3f place = GetPlace(system);
    ExternalForcesModule& forces = system.GetModules().externalForces;
    forces.influenceFilter = ExternalForcesModule::Filter::kList;
    EXPECT_FALSE(forces.IsAffectedBy(&field));
    system.GetParticles().velocity.Set(0, Vector3f::kZero);
    RunFrames(1);
    EXPECT_EQ(GetPlace(system), place);
}

TEST_F(ParticleMotionTest, TrailsBeginAnewInAnotherSpace)
{
    ParticleSystem& system = MakeParticle();
    system.GetTransform().SetPosition({100, 0, 0});
    system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kLocal;
    TrailModule& trail = system.GetModules().trail;
    trail.enabled = true;
    trail.minVertexDistance = 0;
    system.GetParticles().velocity.Set(0, {0, 1, 0});
    const ParticleTrails& trails = system.GetParticles().trails;
    trail.trailClock = 4095.99; // which begins anew after an hour
    RunFrames(3);
    EXPECT_EQ(trails.Get(0).count, 3u);
    EXPECT_LT(std::fabs(trail.trailClock - trails.GetPoint(0, 0).time), 1);
    trail.worldSpace = true;
    RunFrames(1);
    ASSERT_EQ(trails.Get(0).count, 1u);
    EXPECT_GT(trails.GetNewest(0).position.x, 100);
}

TEST_F(ParticleMotionTest, ParticlesInheritASteadyVelocityFromWhatFixedStepsMove)
{
    ParticleSystem& system = MakeSystem();
    system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kWorld;
    ParticleSystemModules& modules = system.GetModules();
    modules.initial.startSpeed.Reset(MinMaxCurve::kConstant, 0);
    modules.emission.rateOverTime.Reset(MinMaxCurve::kConstant, 1000);
    modules.inheritVelocity.enabled = true;
    modules.inheritVelocity.curve.Reset(MinMaxCurve::kConstant, 1);

    TimeManager& time = GetTimeManager();
    for (const int frameRate : {30, 60, 144, 600})
    {
        time.SetCaptureDeltaTime(1.0F / float(frameRate));
        for (int frame = 0; frame < frameRate; ++frame)
        {
            time.Update(0);
            while (time.StepFixedTime())
                system.GetTransform().SetPosition({0, 0, 10 * float(time.GetCurTime())});
            if (frame == frameRate / 2) // when it is known how it moves
                system.Clear();
            ParticleSystemManager::Get().BeginUpdateAll();
            ParticleSystemManager::Get().EndUpdateAll();
        }
        const ParticleBuffer& particles = system.GetParticles();
        ASSERT_GT(particles.GetCount(), 400u);
        for (size_t i = 0; i < particles.GetCount(); ++i)
            ASSERT_NEAR(particles.velocity.z[i], 10, 0.01F) << "at " << frameRate << " frames a second";
    }
}

#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Particles.h"
#include "ScriptClasses/PhysicsCommands.h"
#include "ScriptClasses/Script.h"

#include <algorithm>
#include <cmath>

using namespace QuarnEngine;

namespace
{

using Curve = ParticleSystem::MinMaxCurve;
using Mode = ParticleSystemCurveMode;

ParticleSystem* MakeSystem()
{
    return New<GameObject>("sparks")->AddComponent<ParticleSystem>();
}

void CheckCurves()
{
    const ParticleSystem::EmissionModule emission = MakeSystem()->GetEmission();
    Expect(emission.GetEnabled() && emission.GetRateOverTimeMultiplier() == 10);
    emission.SetRateOverTime(-5);
    Expect(emission.GetRateOverTime().constantMax == 0);
    emission.SetRateOverTime(Curve(2, 3e7F));
    Curve rate = emission.GetRateOverTime();
    Expect(rate.mode == Mode::TwoConstants && rate.constantMin == 2 && rate.constantMax == 1e7F);

    auto* ramp = New<AnimationCurve>(std::initializer_list<Keyframe>{{0, 0}, {1, 1}});
    emission.SetRateOverTime(Curve(4, ramp));
    emission.SetRateOverTimeMultiplier(6);
    rate = emission.GetRateOverTime();
    Expect(rate.mode == Mode::Curve && rate.multiplier == 6 && rate.curveMin == nullptr);
    Expect(rate.curveMax != ramp && rate.curveMax->Evaluate(1) == 1);
}

void CheckBursts()
{
    const ParticleSystem::EmissionModule emission = MakeSystem()->GetEmission();
    emission.SetBurstCount(12);
    Expect(emission.GetBurstCount() == 8);
    emission.SetBurst(1, {.time = -2, .count = -3, .repeatCount = -7, .improbability = 0.25F});
    emission.SetBurst(800, {});
    const ParticleSystem::Burst burst = emission.GetBurst(1);
    Expect(burst.time == 0 && burst.count.constantMax == 0 && burst.repeatCount == -1);
    Expect(burst.repeatInterval == 0.0001F && burst.improbability == 0.25F);
    emission.SetBurstCount(2);
    Expect(emission.GetBurst(5).repeatCount == -1);
}

void CheckOtherModules()
{
    ParticleSystem* const system = MakeSystem();
    const ParticleSystem::ShapeModule shape = system->GetShape();
    shape.SetShapeType(25);
    shape.SetRadius(0);
    shape.SetArcMode(2);
    shape.SetArcSpeed(Curve(-1, 1));
    shape.SetBoxThickness({2, -1, 0.5F});
    Expect(shape.GetShapeType() == 20 && shape.GetRadius() == 0.0001F && shape.GetArcMode() == 2);
    Expect(shape.GetArcSpeedMultiplier() == 1 && shape.GetBoxThickness() == Vector3{1, 0, 0.5F});
    auto* mesh = New<Mesh>("rock");
    shape.SetMesh(mesh);
    Expect(shape.GetMesh() == mesh);

    system->GetLifetimeByEmitterSpeed().SetRange({-1, 4});
    Expect(system->GetLifetimeByEmitterSpeed().GetRange().x == 0);
    system->GetColorOverLifetime().SetColor(Color{1, 0.5F, 0, 1});
    Expect(system->GetColorOverLifetime().GetColor().colorMax.g == 0.5F);

    const ParticleSystem::CustomDataModule data = system->GetCustomData();
    data.SetMode(1, 7);
    data.SetVector(1, 3, 5);
    Expect(data.GetMode(1) == 2 && data.GetVector(1, 3).constantMax == 5);
    ExpectThrows<System::IndexOutOfRangeException>([&] { data.GetVector(1, 4); });
    ExpectThrows<System::IndexOutOfRangeException>([&] { data.SetMode(-1, 0); });

    auto* const renderer = system->GetComponent<ParticleSystemRenderer>();
    CallEngine<"QuarnEngine.ParticleSystemRenderer::set_maxParticleSize">(renderer, -0.1F); // counted down too far
    Expect(CallEngine<"QuarnEngine.ParticleSystemRenderer::get_maxParticleSize", float>(renderer) == 0);
    const auto* const boost = New<GameObject>("boost")->AddComponent<ParticleSystemForceField>();
    CallEngine<"QuarnEngine.ParticleSystemForceField::set_drag_Injected">(boost, Curve(-1));
    Expect(CallEngine<"QuarnEngine.ParticleSystemForceField::get_drag_Injected", Curve>(boost).constantMax == -1);
}

void CheckMainModule()
{
    ParticleSystem* const system = MakeSystem();
    const ParticleSystem::MainModule main = system->GetMain();
    main.SetDuration(0);
    main.SetStartLifetimeMultiplier(-3);
    main.SetStopAction(7);
    main.SetMaxParticles(-10);
    Expect(main.GetDuration() == 0.05F && main.GetStartLifetime().constantMax == 0.0001F);
    Expect(main.GetStopAction() == 3 && main.GetMaxParticles() == 0);
    main.SetEmitterVelocity({1, 2, 3});
    Expect(main.GetEmitterVelocityMode() == 2 && main.GetEmitterVelocity() == Vector3{1, 2, 3});
    system->SetRandomSeed(5);
    Expect(system->GetRandomSeed() == 5 && !system->GetUseAutoRandomSeed());
}

void CheckStartDelay()
{
    ParticleSystem* const system = MakeSystem();
    system->Simulate(0);
    for (int i = 0; i < 10; ++i)
    {
        system->GetMain().SetStartDelay(1);
        system->Simulate(0.2F, true, false);
    }
    Expect(system->GetParticleCount() > 5); // a script that repeats it doesn't hold them up
}

void CheckPlayback()
{
    ParticleSystem* const system = MakeSystem();
    Expect(system->IsPlaying());
    system->Stop(true, true);
    Expect(system->IsStopped() && !system->IsAlive());
    system->GetShape().SetEnabled(false);
    system->GetMain().SetStartLifetime(3);
    system->Simulate(1);
    Expect(system->IsPaused() && system->GetParticleCount() > 5 && std::abs(system->GetTime() - 1) < 0.03F);
    system->Clear();

    system->Emit(3);
    ParticleSystem::EmitParams wanted;
    wanted.particle.position = {7, 0, 0};
    wanted.particle.startSize = {2, 2, 2};
    wanted.hasPosition = wanted.hasStartSize = true;
    system->Emit(wanted, 2);
    auto* particles = Array<ParticleSystem::Particle>::New(10);
    Expect(system->GetParticles(particles) == 5);
    ParticleSystem::Particle* const first = particles->begin();
    Expect(first[4].position == wanted.particle.position && first[4].startLifetime == 3);
    Expect(system->GetCurrentSize(first[4]) == 2);
    first[0].remainingLifetime = 0;
    first[1].remainingLifetime = 100;
    system->SetParticles(particles, 3);
    Expect(system->GetParticleCount() == 2 && first[1].remainingLifetime == 3);
    ExpectThrows<System::ArgumentException>([&] { system->GetParticles(particles, 2); });
    ExpectThrows<System::ArgumentNullException>([&] { system->GetParticles(nullptr); });
}

/// Scripts can make modules that belong to no system.
void CheckStrayModules()
{
    const ParticleSystem::ShapeModule shape;
    Expect(!shape.GetEnabled() && shape.GetTextureClipChannel() == 3 && shape.GetMesh() == nullptr);
    Expect(shape.GetArcSpeed().constantMax == 1);
    ExpectThrows<System::NullReferenceException>([&] { shape.SetRadius(1); });
    ExpectThrows<System::NullReferenceException>([] { ParticleSystem::CustomDataModule().SetMode(0, 1); });
}

// --- What scripts ask in LateUpdate, while a job moves the particles. The first that waits for it ends it. ---

ParticleSystem* FindSparks()
{
    return GameObject::Find("sparks")->GetComponent<ParticleSystem>();
}

void AskForModules()
{
    const ParticleSystem::EmissionModule emission = FindSparks()->GetEmission();
    Expect(emission.GetEnabled() && emission.GetRateOverTimeMultiplier() == 10);
}

void AskForSizes()
{
    ParticleSystem::Particle particle = {};
    particle.startSize = {2, 2, 2};
    Expect(FindSparks()->GetCurrentSize(particle) == 2);
}

void AskForProceduralSimulation()
{
    CallEngine<"QuarnEngine.ParticleSystem::get_proceduralSimulationSupported", bool>(FindSparks());
}

void AskForCollisions()
{
    Expect(CallEngine<"QuarnEngine.ParticleSystemExtensionsImpl::GetSafeCollisionEventSize", int32_t>(FindSparks()) ==
           0);
}

void ExchangeMesh()
{
    CallEngine<"QuarnEngine.ParticleSystemRenderer::set_mesh">(FindSparks()->GetComponent<ParticleSystemRenderer>(),
                                                               static_cast<Mesh*>(nullptr));
}

// --- Jobs of scripts on the particles ---

/// The arrays in which a system keeps its particles.
struct ParticleArrays
{
    int32_t count;
    float* positions[3];
    float* velocities[3];
    void* others[25];
};

struct PushJob
{
    float speed;
};
const auto s_PushJob = Class<PushJob>("Game.PushJob");

struct PushFunction : System::Delegate
{
    /// The list begins with the system.
    void Invoke(PushJob& job, int64_t list, int64_t, JobRanges& ranges, int32_t thread)
    {
        ParticleArrays particles;
        CallEngine<"QuarnEngine.ParticleSystem::CopyManagedJobData">(*reinterpret_cast<void**>(list), &particles);
        int32_t begin = 0, end = particles.count;
        const auto push = [&] {
            std::for_each(particles.velocities[0] + begin, particles.velocities[0] + end,
                          [&](float& x) { x += job.speed; });
        };
        if (thread < 0)
            push();
        else
            while (GetWorkStealingRange(ranges, thread, &begin, &end))
                push();
    }
};
const auto s_PushFunction =
    Class<PushFunction, System::Delegate>("Game.PushFunction").Method("Invoke", &PushFunction::Invoke);

/// One job has them all, another shares them among threads.
void PushByJobs()
{
    ParticleSystem* const sparks = FindSparks();
    PushJob job = {1000};
    static void* const s_ReflectionData =
        CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::CreateJobReflectionData", void*>(
            Type::Of<PushJob>(), Type::Of<PushJob>(), static_cast<System::Object*>(New<PushFunction>()),
            static_cast<System::Object*>(nullptr), static_cast<System::Object*>(nullptr));
    JobScheduleParameters parameters = {
        CallEngine<"QuarnEngine.ParticleSystem::GetManagedJobHandle_Injected", JobHandle>(sparks), 1, s_ReflectionData,
        &job};
    void* const list = CallEngine<"QuarnEngine.ParticleSystem::GetManagedJobData", void*>(sparks);
    parameters.dependsOn =
        CallEngine<"QuarnEngine.ParticleSystem::ScheduleManagedJob_Injected", JobHandle>(&parameters, list);
    CallEngine<"QuarnEngine.ParticleSystem::SetManagedJobHandle_Injected">(
        sparks,
        CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForDeferArraySize_Injected", JobHandle>(
            &parameters, 4, list, static_cast<void*>(nullptr)));

    Array<ParticleSystem::Particle>* const particles = Array<ParticleSystem::Particle>::New(100);
    const int32_t count = sparks->GetParticles(particles);
    Expect(count >= 20);
    for (int32_t i = 0; i < count; ++i)
        Expect(std::abs((*particles)[i].velocity.x - 2000) < 100);
}

void AskForTriggers()
{
    Expect(CallEngine<"QuarnEngine.ParticleSystemExtensionsImpl::GetSafeTriggerParticlesSize", int32_t>(FindSparks(),
                                                                                                        0) == 0);
}

const auto s_ParticleModuleCalls = Class<void>("Game.ParticleModuleCalls")
                                       .StaticMethod("CheckCurves", &CheckCurves)
                                       .StaticMethod("CheckBursts", &CheckBursts)
                                       .StaticMethod("CheckOtherModules", &CheckOtherModules)
                                       .StaticMethod("CheckMainModule", &CheckMainModule)
                                       .StaticMethod("CheckStartDelay", &CheckStartDelay)
                                       .StaticMethod("CheckPlayback", &CheckPlayback)
                                       .StaticMethod("CheckStrayModules", &CheckStrayModules)
                                       .StaticMethod("AskForModules", &AskForModules)
                                       .StaticMethod("AskForSizes", &AskForSizes)
                                       .StaticMethod("AskForProceduralSimulation", &AskForProceduralSimulation)
                                       .StaticMethod("AskForCollisions", &AskForCollisions)
                                       .StaticMethod("AskForTriggers", &AskForTriggers)
                                       .StaticMethod("ExchangeMesh", &ExchangeMesh)
                                       .StaticMethod("PushByJobs", &PushByJobs);

} // namespace

/*
 * Registers the native functions behind the particle system's script names, in three groups:
 * playback, time and seed, and the look and emission of particles. Getters that read the running
 * state wait for the job first, through AfterJob or AwaitJob, while those for the seed settings
 * read at once. Setters call PrepareChange before they write, and the emission functions call
 * SyncJobs with kWaitForRendering before they add particles. The static object at the end holds
 * the lambda that runs the three Bind functions.
 */
#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Runtime/Graphics/Mesh.h"

namespace
{
// Adjacent string literals join at compile time, so CALL "Play" is one literal: the class name,
// "::" and "Play". This works as long as PARTICLE_SYSTEM is a literal too.
#define CALL PARTICLE_SYSTEM "::"

// --- Playback ---

/// The system as it is once its job has ended.
ParticleSystem& AfterJob(ParticleSystem& system)
{
    system.SyncJobs();
    return system;
}

bool IsPlaying(ParticleSystem& self)
{
    // The left side of && runs first, so the job has ended before IsFinished looks at the system.
    // A finished system counts as not playing even while its playState still says kPlaying.
    return AfterJob(self).GetState().playState == ParticleSystemPlayState::kPlaying && !self.IsFinished();
}

bool IsPaused(ParticleSystem& self)
{
    return AfterJob(self).GetState().playState == ParticleSystemPlayState::kPaused;
}

int32_t GetParticleCount(ParticleSystem& self)
{
    return int32_t(AfterJob(self).GetParticles().GetCount());
}

void Simulate(ParticleSystem& self, float time, bool withChildren, bool restarts, bool hasFixedSteps)
{
    // A call with restarts set and hasFixedSteps clear gives kSimulateFromScript |
    // kSimulateRestart.
    const uint32_t flags = ParticleSystem::kSimulateFromScript | (restarts ? +ParticleSystem::kSimulateRestart : 0) |
                           (hasFixedSteps ? +ParticleSystem::kSimulateFixedSteps : 0);
    self.SimulateHierarchy(withChildren, flags, time);
}

void Stop(ParticleSystem& self, bool withChildren, int32_t behavior)
{
    // Behaviour 0 sets the second argument; any other number, negative ones included, clears it.
    self.StopHierarchy(withChildren, behavior == 0);
}

void BindPlayback()
{
    BindInternalCall<&IsPlaying>(CALL "get_isPlaying");
    BindInternalCall(CALL "get_isEmitting", [](ParticleSystem& self) { return AfterJob(self).IsEmitting(); });
    // This is not the opposite of isPlaying: a paused system that has not finished answers false
    // to both.
    BindInternalCall(CALL "get_isStopped", [](ParticleSystem& self) { return AfterJob(self).IsFinished(); });
    BindInternalCall<&IsPaused>(CALL "get_isPaused");
    BindInternalCall<&GetParticleCount>(CALL "get_particleCount");
    BindInternalCall<&Simulate>(CALL "Simulate");
    BindInternalCall<&ParticleSystem::PlayHierarchy>(CALL "Play");
    BindInternalCall<&ParticleSystem::PauseHierarchy>(CALL "Pause");
    BindInternalCall<&Stop>(CALL "Stop");
    BindInternalCall<&ParticleSystem::ClearHierarchy>(CALL "Clear");
    BindInternalCall<&ParticleSystem::IsAliveHierarchy>(CALL "IsAlive");
}

// --- Time and seed ---

float GetTime(ParticleSystem& self)
{
    return AfterJob(self).GetState().time;
}

void SetTime(ParticleSystem& self, float time)
{
    self.PrepareChange();
    self.SetTime(time);
}

uint32_t GetRandomSeed(ParticleSystem& self)
{
    return self.GetMainSettings().randomSeed;
}

void SetRandomSeed(ParticleSystem& self, uint32_t seed)
{
    ParticleSystemMainSettings& settings = self.GetMainSettings();
    // An equal seed is no reason to return while the automatic seed is on. Setting 5 over an
    // automatic 5 must still go on, to turn autoRandomSeed off and so keep the 5.
    if (settings.randomSeed == seed && !settings.autoRandomSeed)
        return;
    self.PrepareChange();
    settings.randomSeed = seed;
    settings.autoRandomSeed = false;
}

bool GetUseAutoRandomSeed(ParticleSystem& self)
{
    return self.GetMainSettings().autoRandomSeed;
}

void SetUseAutoRandomSeed(ParticleSystem& self, bool isAutomatic)
{
    if (self.GetMainSettings().autoRandomSeed == isAutomatic)
        return;
    self.PrepareChange();
    self.GetMainSettings().autoRandomSeed = isAutomatic;
}

bool IsProceduralSimulationSupported(ParticleSystem& self)
{
    self.AwaitJob();
    // A system that was modified at runtime answers false, even where its settings support
    // procedural simulation.
    return self.GetState().proceduralSupported && !self.GetState().modifiedAtRuntime;
}

void BindTimeAndSeed()
{
    BindProperty<&GetTime, &SetTime>(PARTICLE_SYSTEM, "time");
    BindInternalCall(CALL "get_totalTime", [](ParticleSystem& self) { return AfterJob(self).GetTotalTime(); });
    BindProperty<&GetRandomSeed, &SetRandomSeed>(PARTICLE_SYSTEM, "randomSeed");
    BindProperty<&GetUseAutoRandomSeed, &SetUseAutoRandomSeed>(PARTICLE_SYSTEM, "useAutoRandomSeed");
    BindInternalCall<&IsProceduralSimulationSupported>(CALL "get_proceduralSimulationSupported");
}

// --- What a particle looks like at present ---

Vector3f GetCurrentSize(ParticleSystem& system, const ParticleRecord& particle)
{
    const ParticleSystemModules& modules = system.GetModules();
    // Each enabled module works on the result of the one before, so size has to come before
    // sizeBySpeed.
    Vector3f size = particle.startSize;
    if (modules.size.enabled)
        size = modules.size.EvaluateSize(particle, size);
    if (modules.sizeBySpeed.enabled)
        size = modules.sizeBySpeed.EvaluateSize(particle, size);
    system.AwaitJob();
    // Without size3D, x counts for all three axes: (2, 3, 4) becomes (2, 2, 2). The flag belongs
    // to the particle buffer, hence the wait just before it is read.
    return system.GetParticles().size3D ? size : Vector3f::kOne * size.x;
}

ColorRGBA32 GetCurrentColor(ParticleSystem& system, const ParticleRecord& particle)
{
    const ParticleSystemModules& modules = system.GetModules();
    ColorRGBA32 color = particle.color;
    if (modules.color.enabled)
        color = modules.color.EvaluateColor(particle, color);
    if (modules.colorBySpeed.enabled)
        color = modules.colorBySpeed.EvaluateColor(particle, color);
    return color;
}

/// The index of a particle's mesh among those of the renderer.
int32_t GetMeshIndex(ParticleSystem& system, const ParticleRecord& particle)
{
    const ParticleSystemRenderer* const renderer = system.FindRenderer();
    // A system without a renderer still gets an index, from a choice with a count of 4. The result
    // depends on the particle's own seed and mesh index, so asking again for the same particle
    // gives the same mesh while the renderer's choice stays as it is.
    const ParticleMeshChoice choice =
        renderer ? renderer->GetMeshChoice(renderer->GetMeshCount()) : ParticleMeshChoice{.count = 4};
    return choice(particle.randomSeed, particle.meshIndex);
}

void EmitCount(ParticleSystem& self, int32_t count)
{
    self.SyncJobs(ParticleSystem::kWaitForRendering);
    self.Emit(count);
}

void EmitWithParameters(ParticleSystem& self, const ParticleEmissionParameters& parameters, int32_t count)
{
    self.SyncJobs(ParticleSystem::kWaitForRendering);
    self.EmitWithParameters(parameters, count);
}

void EmitOld(ParticleSystem& self, ParticleRecord& particle)
{
    self.SyncJobs(ParticleSystem::kWaitForRendering);
    self.EmitParticle(particle);
}

void TriggerSubEmitterForParticle(ParticleSystem& self, int32_t subEmitter, const ParticleRecord& particle)
{
    self.SyncJobs(ParticleSystem::kWaitForRendering);
    // The braces make a span of one over the caller's particle, without a copy, so it is valid for
    // the length of this call.
    self.TriggerSubEmitter(subEmitter, {&particle, 1});
}

void TriggerSubEmitter(ParticleSystem& self, int32_t subEmitter, ScriptingObjectPtr list)
{
    self.SyncJobs(ParticleSystem::kWaitForRendering);
    // A null list becomes an empty span. The ListResults is a temporary that lives until the whole
    // statement ends, so its elements outlast the call; a span kept in a variable beforehand would
    // point to elements whose owner is gone.
    self.TriggerSubEmitter(subEmitter, list ? ListResults<ParticleRecord, "particles">{list}.GetElements()
                                            : std::span<const ParticleRecord>());
}

void BindParticles()
{
    BindInternalCall(CALL "GetParticleCurrentSize", [](ParticleSystem& self, const ParticleRecord& particle)
                     { return GetCurrentSize(self, particle).x; });
    BindInternalCall<&GetCurrentSize>(CALL "GetParticleCurrentSize3D_Injected");
    BindInternalCall<&GetCurrentColor>(CALL "GetParticleCurrentColor_Injected");
    BindInternalCall<&GetMeshIndex>(CALL "GetParticleMeshIndex");

    BindInternalCall<&EmitCount>(CALL "Emit_Internal");
    BindInternalCall<&EmitWithParameters>(CALL "Emit_Injected");
    BindInternalCall<&EmitOld>(CALL "EmitOld_Internal");
    BindInternalCall<&TriggerSubEmitterForParticle>(CALL "TriggerSubEmitterForParticle_Injected");
    BindInternalCall<&TriggerSubEmitter>(CALL "TriggerSubEmitter");
}
} // namespace

// A further Bind function has to be called from this lambda, or its script names stay unbound.
static const ParticleInternalCalls s_Calls(
    []
    {
        BindPlayback();
        BindTimeAndSeed();
        BindParticles();
    });

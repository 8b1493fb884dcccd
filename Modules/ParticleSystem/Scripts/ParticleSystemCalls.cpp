#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Graphics/Mesh.h"

namespace
{
#define CALL PARTICLE_SYSTEM "::"

/// Of the system as it is once its job has ended.
template <class Function>
auto AfterJob(ParticleSystem& system, Function function)
{
    system.SyncJobs(false);
    return function(system);
}

void BindPlayback()
{
    BindInternalCall(CALL "get_isPlaying",
                     [](ParticleSystem& self)
                     {
                         return AfterJob(self,
                                         [](ParticleSystem& system) {
                                             return system.GetState().playState == ParticleSystemPlayState::kPlaying &&
                                                    !system.IsFinished();
                                         });
                     });
    BindInternalCall(CALL "get_isEmitting", [](ParticleSystem& self)
                     { return AfterJob(self, [](ParticleSystem& system) { return system.IsEmitting(); }); });
    BindInternalCall(CALL "get_isStopped", [](ParticleSystem& self)
                     { return AfterJob(self, [](ParticleSystem& system) { return system.IsFinished(); }); });
    BindInternalCall(CALL "get_isPaused",
                     [](ParticleSystem& self)
                     {
                         return AfterJob(self, [](ParticleSystem& system)
                                         { return system.GetState().playState == ParticleSystemPlayState::kPaused; });
                     });
    BindInternalCall(
        CALL "get_particleCount", [](ParticleSystem& self)
        { return AfterJob(self, [](ParticleSystem& system) { return int32_t(system.GetParticles().GetCount()); }); });
    BindInternalCall(CALL "Simulate",
                     [](ParticleSystem& self, float time, bool withChildren, bool restarts, bool hasFixedSteps)
                     {
                         const uint32_t flags = ParticleSystem::kSimulateFromScript |
                                                (restarts ? +ParticleSystem::kSimulateRestart : 0) |
                                                (hasFixedSteps ? +ParticleSystem::kSimulateFixedSteps : 0);
                         self.SimulateHierarchy(withChildren, flags, time);
                     });
    BindInternalCall<&ParticleSystem::PlayHierarchy>(CALL "Play");
    BindInternalCall<&ParticleSystem::PauseHierarchy>(CALL "Pause");
    BindInternalCall(CALL "Stop", [](ParticleSystem& self, bool withChildren, int32_t behavior)
                     { self.StopHierarchy(withChildren, behavior == 0); });
    BindInternalCall<&ParticleSystem::ClearHierarchy>(CALL "Clear");
    BindInternalCall<&ParticleSystem::IsAliveHierarchy>(CALL "IsAlive");
}

void BindTimeAndSeed()
{
    BindProperty<[](ParticleSystem& self)
                 { return AfterJob(self, [](ParticleSystem& system) { return system.GetState().time; }); },
                 [](ParticleSystem& self, float time)
                 {
                     self.PrepareChange();
                     self.SetTime(time);
                 }>(PARTICLE_SYSTEM, "time");
    BindInternalCall(CALL "get_totalTime", [](ParticleSystem& self)
                     { return AfterJob(self, [](ParticleSystem& system) { return system.GetTotalTime(); }); });
    BindProperty<[](ParticleSystem& self) { return self.GetMainSettings().randomSeed; },
                 [](ParticleSystem& self, uint32_t seed)
                 {
                     ParticleSystemMainSettings& settings = self.GetMainSettings();
                     if (settings.randomSeed == seed && !settings.autoRandomSeed)
                         return;
                     self.PrepareChange();
                     settings.randomSeed = seed;
                     settings.autoRandomSeed = false;
                 }>(PARTICLE_SYSTEM, "randomSeed");
    BindProperty<[](ParticleSystem& self) { return self.GetMainSettings().autoRandomSeed; },
                 [](ParticleSystem& self, bool isAutomatic)
                 {
                     if (self.GetMainSettings().autoRandomSeed == isAutomatic)
                         return;
                     self.PrepareChange();
                     self.GetMainSettings().autoRandomSeed = isAutomatic;
                 }>(PARTICLE_SYSTEM, "useAutoRandomSeed");
    BindInternalCall(CALL "get_proceduralSimulationSupported",
                     [](ParticleSystem& self)
                     {
                         self.AwaitJob();
                         return self.GetState().proceduralSupported && !self.GetState().modifiedAtRuntime;
                     });
}

// --- What a particle looks like at present ---

Vector3f GetCurrentSize(ParticleSystem& system, const ParticleRecord& particle)
{
    const ParticleSystemModules& modules = system.GetModules();
    Vector3f size = particle.startSize;
    if (modules.size.enabled)
        size = modules.size.EvaluateSize(particle, size);
    if (modules.sizeBySpeed.enabled)
        size = modules.sizeBySpeed.EvaluateSize(particle, size);
    system.AwaitJob();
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

/// Of the renderer's meshes.
int32_t GetMeshIndex(ParticleSystem& system, const ParticleRecord& particle)
{
    const ParticleSystemRenderer* const renderer = system.FindRenderer();
    const ParticleMeshChoice choice =
        renderer ? renderer->GetMeshChoice(renderer->GetMeshCount()) : ParticleMeshChoice{.count = 4};
    return choice(particle.randomSeed, particle.meshIndex);
}

void BindParticles()
{
    BindInternalCall(CALL "GetParticleCurrentSize",
                     [](ParticleSystem& self, ParticleRecord& particle) { return GetCurrentSize(self, particle).x; });
    BindInternalCall(CALL "GetParticleCurrentSize3D_Injected",
                     [](ParticleSystem& self, ParticleRecord& particle) { return GetCurrentSize(self, particle); });
    BindInternalCall(CALL "GetParticleCurrentColor_Injected",
                     [](ParticleSystem& self, ParticleRecord& particle) { return GetCurrentColor(self, particle); });
    BindInternalCall(CALL "GetParticleMeshIndex",
                     [](ParticleSystem& self, ParticleRecord& particle) { return GetMeshIndex(self, particle); });

    BindInternalCall(CALL "Emit_Internal",
                     [](ParticleSystem& self, int32_t count)
                     {
                         self.SyncJobs(true);
                         self.Emit(count);
                     });
    BindInternalCall(CALL "Emit_Injected",
                     [](ParticleSystem& self, const ParticleEmissionParameters& parameters, int32_t count)
                     {
                         self.SyncJobs(true);
                         self.EmitWithParameters(parameters, count);
                     });
    BindInternalCall(CALL "EmitOld_Internal",
                     [](ParticleSystem& self, ParticleRecord& particle)
                     {
                         self.SyncJobs(true);
                         self.EmitParticle(particle);
                     });
    BindInternalCall(CALL "TriggerSubEmitterForParticle_Injected",
                     [](ParticleSystem& self, int32_t subEmitter, const ParticleRecord& particle)
                     {
                         self.SyncJobs(true);
                         self.TriggerSubEmitter(subEmitter, {&particle, 1});
                     });
    BindInternalCall(CALL "TriggerSubEmitter",
                     [](ParticleSystem& self, int32_t subEmitter, ScriptingObjectPtr list)
                     {
                         self.SyncJobs(true);
                         self.TriggerSubEmitter(subEmitter,
                                                list ? ListResults<ParticleRecord, "particles">{list}.GetElements()
                                                     : std::span<const ParticleRecord>());
                     });
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        BindPlayback();
        BindTimeAndSeed();
        BindParticles();
    });

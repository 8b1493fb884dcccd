/*
 * Connects particle systems to the runtime: one module record carries the binding of the script
 * calls, the start and the cleanup. Between start and cleanup, the runtime reaches the particle
 * system manager through the interface set here.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Modules/ParticleSystemInterface.h"

namespace
{
class ParticleSystemModuleInterface final : public ParticleSystemInterface
{
    void PrepareRenderers() override
    {
        ParticleSystemManager::Get().SyncAll();
        ParticleSystemManager::Get().FollowOthers();
    }
};

void InitializeParticleSystemModule()
{
    // Static, because the runtime gets its address and uses it after this function has returned.
    static ParticleSystemModuleInterface module;
    SetParticleSystemInterface(&module);
}

void CleanupParticleSystemModule()
{
    SetParticleSystemInterface(nullptr);
}
} // namespace

void RegisterModule_ParticleSystem()
{
    static Module module{.registerInternalCalls = &ParticleInternalCalls::BindAll,
                         .initialize = &InitializeParticleSystemModule,
                         .cleanup = &CleanupParticleSystemModule};
    ModuleCallbacks::Get().AddModule(module);
}

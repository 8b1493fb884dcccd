#include "Modules/ClusterNetwork/ClusterRenderer.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/BuildSettings.h"

#include <optional>

static std::optional<ClusterRendererModule> s_Renderer;

static void Start()
{
    const BuildSettings* const settings = GetBuildSettingsPtr();
    if (!settings || !settings->hasClusterRendering)
        return;
    SetPlayerLoopStep(PlayerLoopSystem::Initialization_SynchronizeState, [] { s_Renderer->Synchronize(); });
    s_Renderer.emplace();
    SetClusterRendererInterface(&*s_Renderer);
}

static void LeaveCluster()
{
    if (s_Renderer)
        s_Renderer->Shutdown();
}

static void Initialize()
{
    GlobalCallbacks::Get().engineGraphicsInitialized.Register(&Start);
    GlobalCallbacks::Get().quitConfirmed.Register(&LeaveCluster);
}

static void Cleanup()
{
    GlobalCallbacks::Get().engineGraphicsInitialized.Unregister(&Start);
    GlobalCallbacks::Get().quitConfirmed.Unregister(&LeaveCluster);
    SetPlayerLoopStep(PlayerLoopSystem::Initialization_SynchronizeState, nullptr);
    SetClusterRendererInterface(nullptr);
    s_Renderer.reset();
}

void RegisterModule_ClusterNetwork()
{
    static Module module{.registerInternalCalls = &BindClusterNetwork, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}

#include "Modules/ClusterInput/ClusterInputModule.h"

#include "Modules/ClusterInput/ClusterInputManager.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/ClusterRendererInterface.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/BuildSettings.h"

static std::unique_ptr<ClusterInputRemoteTable> s_Remotes;

ClusterInputRemoteTable* GetClusterInputRemoteTable()
{
    return s_Remotes.get();
}

/// Updates the inputs of a master. The other nodes of the cluster get theirs from it.
static void UpdateClusterInputs()
{
    const ClusterRendererInterface* const cluster = GetClusterRendererInterface();
    if (cluster && !cluster->IsMasterOfCluster())
        return;
    s_Remotes->UpdateDevices();
    if (ClusterInputManager* const manager = GetClusterInputManagerPtr())
        manager->Update();
}

static void Start()
{
    const BuildSettings* const settings = GetBuildSettingsPtr();
    if (!settings || !settings->hasClusterRendering)
        return;
    s_Remotes = std::make_unique<ClusterInputRemoteTable>();
    SetPlayerLoopStep(PlayerLoopSystem::Initialization_SynchronizeInputs, &UpdateClusterInputs);
}

static void Initialize()
{
    GlobalCallbacks::Get().engineGraphicsInitialized.Register(&Start);
}

static void Cleanup()
{
    GlobalCallbacks::Get().engineGraphicsInitialized.Unregister(&Start);
    SetPlayerLoopStep(PlayerLoopSystem::Initialization_SynchronizeInputs, nullptr);
    s_Remotes.reset();
}

void RegisterModule_ClusterInput()
{
    static Module module{.registerInternalCalls = &BindClusterInput, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}

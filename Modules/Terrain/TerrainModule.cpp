#include "Modules/Terrain/Manager/TerrainManager.h"
#include "Modules/Terrain/TerrainCalls.h"
#include "Modules/Terrain/Wind/SpeedTreeWindManager.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/TimeManager.h"

static void Initialize()
{
    SetTerrainModuleInterface(&TerrainManager::Get());
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_WindUpdate,
                      [] { SpeedTreeWindManager::Get().Update(GetTimeManager().GetCurTime()); });
}

static void Cleanup()
{
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_WindUpdate, nullptr);
    SetTerrainModuleInterface(nullptr);
}

void RegisterModule_Terrain()
{
    static Module module{.registerInternalCalls = &BindTerrainCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}

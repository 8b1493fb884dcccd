#include "Modules/Terrain/TerrainCalls.h"
#include "Modules/Terrain/TerrainManager.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void RegisterModule_Terrain()
{
    static Module module{.registerInternalCalls = &BindTerrainCalls,
                         .initialize = [] { SetTerrainModuleInterface(&TerrainManager::Get()); },
                         .cleanup = [] { SetTerrainModuleInterface(nullptr); }};
    ModuleCallbacks::Get().AddModule(module);
}

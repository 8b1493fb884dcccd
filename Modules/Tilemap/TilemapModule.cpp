#include "Modules/Tilemap/TilemapCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void RegisterModule_Tilemap()
{
    static constexpr ComponentRequirement kRequirements[] = {{"Tilemap", "Transform"}};
    static Module module{.registerInternalCalls = &BindTilemapCalls, .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}

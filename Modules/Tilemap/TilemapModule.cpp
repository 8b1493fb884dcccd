/*
 * Adds the tilemap module to the engine, with its function that binds script calls and its table
 * of the components that need another one beside them.
 */
#include "Modules/Tilemap/TilemapCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void RegisterModule_Tilemap()
{
    static constexpr ComponentRequirement kRequirements[] = {{"Tilemap", "Transform"},
                                                             {"TilemapRenderer", "Tilemap"},
                                                             {"TilemapRenderer", "Transform"},
                                                             {"TilemapCollider2D", "Tilemap"},
                                                             {"TilemapCollider2D", "Transform"}};
    // Static, like the table, so that both outlast this call.
    static Module module{.registerInternalCalls = &BindTilemapCalls, .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}

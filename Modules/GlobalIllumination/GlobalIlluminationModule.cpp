/*
 * Ties the life of the one EnlightenRuntimeManager to the module: Initialize creates it before it
 * hands it to the engine and the player loop, and Cleanup takes these ways to it back before it
 * deletes it.
 */
#include "Modules/GlobalIllumination/Debug/GIDebugCalls.h"
#include "Modules/GlobalIllumination/EnlightenRuntimeManager.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

static EnlightenRuntimeManager* s_Manager;

EnlightenRuntimeManager* GetEnlightenRuntimeManager()
{
    return s_Manager;
}

static void Initialize()
{
    s_Manager = NewWithLabel<EnlightenRuntimeManager>(kMemGI);
    SetGlobalIlluminationInterface(s_Manager);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_EnlightenRuntimeUpdate, [] { s_Manager->Update(); });
}

static void Cleanup()
{
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_EnlightenRuntimeUpdate, nullptr);
    SetGlobalIlluminationInterface(nullptr);
    // The pointer is null by the time the destructor runs, so GetEnlightenRuntimeManager returns
    // null from then on.
    DeleteWithLabel(std::exchange(s_Manager, nullptr), kMemGI);
}

void RegisterModule_GlobalIllumination()
{
    static Module module{.registerInternalCalls = &BindGIDebugCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}

/*
 * Registers a module whose callback runs the six binding functions in turn, so that registration
 * names just one entry point.
 */
#include "Modules/AI/AICalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void BindCalls()
{
    BindNavMeshAgentCalls();
    BindNavMeshBuilderCalls();
    BindNavMeshCalls();
    BindNavMeshDataCalls();
    BindNavMeshObstacleCalls();
    BindNavMeshQueryCalls();
}

void RegisterModule_AI()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}

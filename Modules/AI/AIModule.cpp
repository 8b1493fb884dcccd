#include "Modules/AI/AICalls.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void BindCalls()
{
    BindNavMeshDataCalls();
    BindNavMeshQueryCalls();
}

void RegisterModule_AI()
{
    static Module module{.registerInternalCalls = &BindCalls, .cleanup = [] { GetNavMeshManager().DestroyWorld(); }};
    ModuleCallbacks::Get().AddModule(module);
}

#include "Modules/FontEngine/FontEngine.h"
#include "Modules/FontEngine/FontEngineCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void BindCalls()
{
    BindFaceCalls();
    BindAtlasCalls();
    BindOpenTypeCalls();
}

/// Gives the shared texture back in case nobody has drawn into it.
static void Cleanup()
{
    FontEngine::SetSharedTexture(nullptr);
}

void RegisterModule_FontEngine()
{
    static Module module{.registerInternalCalls = &BindCalls, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}

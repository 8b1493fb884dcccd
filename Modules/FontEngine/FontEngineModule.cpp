#include "Modules/FontEngine/FontEngine.h"
#include "Modules/FontEngine/FontEngineCalls.h"
#include "Modules/FontEngine/FontEngineScriptingClasses.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void FontEngineScriptingClasses::Find()
{
    FontReference = FindScriptingClassOrError("QuarnEngine.TextCoreFontEngineModule.dll",
                                              "QuarnEngine.TextCore.LowLevel", "FontReference");
}

static void BindCalls()
{
    BindFaceCalls();
    BindAtlasCalls();
}

/// In case nobody has drawn into it.
static void Cleanup()
{
    FontEngine::SetSharedTexture(nullptr);
}

void RegisterModule_FontEngine()
{
    static Module module{.registerInternalCalls = &BindCalls, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}

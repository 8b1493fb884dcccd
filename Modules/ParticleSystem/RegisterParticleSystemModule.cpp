#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void RegisterModule_ParticleSystem()
{
    static Module module;
    ModuleCallbacks::Get().AddModule(module);
}

#include "Modules/VirtualTexturing/VirtualTexturingCalls.h"
#include "Modules/VirtualTexturing/VirtualTexturingManager.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void RegisterModule_VirtualTexturing()
{
    static Module module{.registerInternalCalls =
                             []
                         {
                             BindVirtualTexturing();
                             BindProceduralStacks();
                         },
                         .initialize = &CreateVirtualTexturingManager,
                         .cleanup = &DestroyVirtualTexturingManager};
    ModuleCallbacks::Get().AddModule(module);
}

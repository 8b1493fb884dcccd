#include "Modules/UIToolkit/Shapes/MeshBuilder.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void RegisterModule_UIToolkit()
{
    static Module module{.registerInternalCalls = &BindMeshBuilderCalls, .cleanup = &MeshBuilder::Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}

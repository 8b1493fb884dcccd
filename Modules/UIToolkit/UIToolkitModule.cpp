#include "Modules/UIToolkit/Shapes/MeshBuilder.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void BindCalls()
{
    BindMeshBuilderCalls();
    BindUIPainter2DCalls();
}

void RegisterModule_UIToolkit()
{
    static Module module{.registerInternalCalls = &BindCalls, .cleanup = &MeshBuilder::Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}

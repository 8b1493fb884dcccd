/*
 * Hooks the UI toolkit into the engine as a module. The registration hands over three functions,
 * which bind the calls that scripts make, start the toolkit's part in the frame, and stop it again
 * before the mesh builder is cleaned up.
 */
#include "Modules/UIToolkit/Shapes/MeshBuilder.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Modules/UIToolkit/UIToolkitFrame.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void BindCalls()
{
    BindMeshBuilderCalls();
    BindUIPainter2DCalls();
    BindMeshJobCalls();
    BindRendererCalls();
    BindRuntimeCalls();
    BindImmediatePainterCalls();
    BindTextCalls();
    BindYogaCalls();
}

static void Initialize()
{
    InstallYogaAllocator();
    StartUIToolkitFrame();
}

static void Cleanup()
{
    StopUIToolkitFrame();
    MeshBuilder::Cleanup();
}

void RegisterModule_UIToolkit()
{
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}

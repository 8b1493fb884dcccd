/*
 * Adds the UI module to the module callbacks, with the function that registers its script calls
 * and the components that cannot do without a RectTransform.
 */
#include "Modules/UI/CanvasCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static constexpr ComponentRequirement kRequirements[] = {{"Canvas", "RectTransform"},
                                                         {"CanvasRenderer", "RectTransform"}};

static void BindCalls()
{
    RegisterCanvasCalls();
    RegisterCanvasRendererCalls();
}

void RegisterModule_UI()
{
    static Module module{.registerInternalCalls = &BindCalls, .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}

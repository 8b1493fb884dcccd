/*
 * Gives scripts the controller's bias and preloading calls, and adds the module to the engine's
 * callbacks. BindCalls is only handed over here as a function pointer.
 */
#include "Modules/Streaming/StreamingController.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

// A macro, since only literals are joined by the compiler: CONTROLLER "::IsPreloading" becomes one
// string.
#define CONTROLLER "QuarnEngine.StreamingController"

static void BindCalls()
{
    using C = StreamingController;
    BindProperty<&C::GetStreamingMipmapBias, &C::SetStreamingMipmapBias>(CONTROLLER, "streamingMipmapBias");
    BindInternalCall<&C::SetPreloading>(CONTROLLER "::SetPreloading");
    BindInternalCall<&C::CancelPreloading>(CONTROLLER "::CancelPreloading");
    BindInternalCall<&C::IsPreloading>(CONTROLLER "::IsPreloading");
}

void RegisterModule_Streaming()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}

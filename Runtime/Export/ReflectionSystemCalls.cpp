#include "Runtime/Camera/Rendering/RuntimeReflectionSystemHook.h"
#include "Runtime/Export/InternalCalls.h"

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&RuntimeReflectionSystemHook::MarkDirty>(
            "QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemSettings::"
            "ScriptingDirtyReflectionSystemInstance");
        // Provisional: there are no reflection probes to bring up to date.
        BindInternalCall("QuarnEngine.Experimental.Rendering.BuiltinRuntimeReflectionSystem::BuiltinUpdate",
                         [] { return false; });
    });

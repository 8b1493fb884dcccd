/*
 * Lets scripts call two engine functions by name: one has the reflection system looked up again
 * before its next tick, the other updates the reflection probes and returns the result.
 */
#include "Runtime/Camera/Rendering/RuntimeReflectionSystemHook.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&RuntimeReflectionSystemHook::MarkDirty>(
            "QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemSettings::"
            "ScriptingDirtyReflectionSystemInstance");
        BindInternalCall("QuarnEngine.Experimental.Rendering.BuiltinRuntimeReflectionSystem::BuiltinUpdate",
                         [] { return GetReflectionProbes().Update(); });
    });

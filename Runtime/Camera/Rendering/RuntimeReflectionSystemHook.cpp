/*
 * Keeps a handle to the script object that updates reflection probes and forwards each tick to it.
 * When the first scene starts, the built-in system is made and installed through a script
 * property. A dirty flag decides when the object is fetched again, so that other ticks reuse the
 * handle. The handle is dropped when the scripting runtime stops.
 */
#include "Runtime/Camera/Rendering/RuntimeReflectionSystemHook.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <utility>

namespace
{
ScriptingGCHandle s_Instance; // what scripts have wrapped the system into
bool s_IsDirty = true;

void CreateBuiltinSystem()
{
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    ScriptingInvocation create(classes.BuiltinRuntimeReflectionSystem_Internal_BuiltinRuntimeReflectionSystem_New);
    ScriptingInvocation install(
        classes
            .ScriptableRuntimeReflectionSystemSettings_set_Internal_ScriptableRuntimeReflectionSystemSettings_system);
    if (!create.method || !install.method)
        return;
    install.AddObject(create.Invoke());
    install.Invoke();
}

void RefreshInstance()
{
    ScriptingInvocation get(
        GetCoreScriptingClasses()
            .ScriptableRuntimeReflectionSystemSettings_get_Internal_ScriptableRuntimeReflectionSystemSettings_instance);
    const ScriptingObjectPtr instance = get.method ? get.Invoke() : nullptr;
    // The old handle goes even if there is no new instance, so that a system that was taken away
    // is no longer ticked.
    s_Instance.ReleaseAndClear();
    if (instance)
        s_Instance.AcquireStrong(instance);
}

void ForgetInstance()
{
    s_Instance.ReleaseAndClear();
    // The next runtime has other objects, so the first tick in it must look the instance up again.
    s_IsDirty = true;
}

const InitializeCleanupRecord s_Record(
    [](void*)
    {
        GlobalCallbacks::Get().firstSceneStarting.Register(&CreateBuiltinSystem);
        GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&ForgetInstance);
    },
    [](void*)
    {
        GlobalCallbacks::Get().firstSceneStarting.Unregister(&CreateBuiltinSystem);
        GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&ForgetInstance);
    });
} // namespace

void RuntimeReflectionSystemHook::MarkDirty()
{
    s_IsDirty = true;
}

bool RuntimeReflectionSystemHook::TickRealtimeProbes()
{
    // The flag is cleared before the lookup, which runs script code: a MarkDirty() from there
    // still counts for the next tick. A lookup that finds nothing isn't repeated until the flag is
    // set again.
    if (std::exchange(s_IsDirty, false))
        RefreshInstance();
    if (!s_Instance.HasHandle())
        return false;
    bool hasUpdated = false;
    ScriptingInvocation tick(
        s_Instance.Resolve(),
        GetCoreScriptingClasses()
            .ScriptableRuntimeReflectionSystemWrapper_Internal_ScriptableRuntimeReflectionSystemWrapper_TickRealtimeProbes);
    if (!tick.method) // the scripts have gone
        return false;
    tick.AddOutArgument(&hasUpdated);
    tick.Invoke();
    return hasUpdated;
}

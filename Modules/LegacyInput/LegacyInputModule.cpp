/*
 * Makes legacy input a module of the engine: it supplies the binding of the input calls and puts
 * SendMouseEvents into the player loop, from which cleanup takes it out again. Whenever that step
 * runs, it calls one static script method, provided that the game is playing and the build
 * settings say that mouse events are used.
 */
#include "Modules/LegacyInput/InputCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

namespace
{
ProfilerMarker s_MouseEvents("Monobehaviour.OnMouse_", kProfilerScripts);

struct MouseScriptingClasses
{
    void Find()
    {
        sendMouseEvents = FindScriptingMethodOrError("QuarnEngine.InputLegacyModule.dll", "QuarnEngine",
                                                     "SendMouseEvents", "DoSendMouseEvents");
    }

    ScriptingMethodPtr sendMouseEvents;
};

/// Scripts find out themselves what lies under the mouse, and call each other's OnMouseDown and the like.
void SendMouseEvents()
{
    if (!IsPlayingThisFrame() || !GetBuildSettings().usesOnMouseEvents)
        return;
    ScriptingInvocation invocation(ScriptingClassTable<MouseScriptingClasses>::Get().sendMouseEvents);
    // Without the method the step quietly does nothing.
    if (!invocation.method)
        return;
    // The sample starts behind the checks, so steps that send nothing don't show up under this
    // marker.
    ProfilerMarker::AutoSample sample(s_MouseEvents);
    invocation.AddInt(1);
    invocation.Invoke();
}
} // namespace

void RegisterModule_LegacyInput()
{
    // Static, because its callbacks are needed after this function has returned.
    static Module module{.registerInternalCalls = &RegisterInputCalls,
                         .initialize = []
                         { SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_SendMouseEvents, &SendMouseEvents); },
                         .cleanup = [] { SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_SendMouseEvents, nullptr); }};
    ModuleCallbacks::Get().AddModule(module);
}

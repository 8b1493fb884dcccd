#include "Modules/LegacyInput/InputCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

namespace
{
ProfilerMarker s_MouseEvents("Monobehaviour.OnMouse_", kProfilerScripts);
ScriptingMethodPtr s_DoSendMouseEvents = nullptr; // null in a game whose scripts do without them

/// Scripts find out themselves what lies under the mouse, and call each other's OnMouseDown and the like.
void SendMouseEvents()
{
    if (!s_DoSendMouseEvents || !IsPlayingThisFrame() || !GetBuildSettings().usesOnMouseEvents)
        return;
    ProfilerMarker::AutoSample sample(s_MouseEvents);
    ScriptingInvocation invocation(s_DoSendMouseEvents);
    invocation.AddInt(1);
    invocation.Invoke();
}
} // namespace

void RegisterModule_LegacyInput()
{
    static Module module{
        .registerInternalCalls =
            []
        {
            RegisterInputCalls();
            RegisterScriptingClassCacheCallbacks(
                []
                {
                    s_DoSendMouseEvents = FindScriptingMethodInClass("QuarnEngine.InputLegacyModule.dll", "QuarnEngine",
                                                                     "SendMouseEvents", "DoSendMouseEvents");
                },
                [] { s_DoSendMouseEvents = nullptr; });
        },
        .initialize = [] { SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_SendMouseEvents, &SendMouseEvents); },
        .cleanup = [] { SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_SendMouseEvents, nullptr); }};
    ModuleCallbacks::Get().AddModule(module);
}

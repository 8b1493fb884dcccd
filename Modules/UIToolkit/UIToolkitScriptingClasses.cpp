/*
 * Looks up by name the static script methods that the UI toolkit calls and stores them in the
 * table that GetUIToolkitScriptingClasses hands out. All come from one assembly but from three
 * classes, so each group below names its own. Find has to run before a method is taken from the
 * table.
 */
#include "Modules/UIToolkit/UIToolkitScriptingClasses.h"

#include "Runtime/Mono/Scripting.h"

void UIToolkitScriptingClasses::Find()
{
    static constexpr char kAssembly[] = "QuarnEngine.UIElementsModule.dll";
    // The names are matched as text, so a misspelt one shows only when the game runs, not when
    // this is built. kAssembly is static, so the lambda needs no capture.
    const auto findInRuntime = [](const char* method) {
        return FindScriptingMethodOrError(kAssembly, "QuarnEngine.UIElements", "UIElementsRuntimeUtilityNative",
                                          method);
    };
    Runtime_UpdateRuntimePanels = findInRuntime("UpdateRuntimePanels");
    Runtime_RepaintOverlayPanels = findInRuntime("RepaintOverlayPanels");
    Runtime_RepaintOffscreenPanels = findInRuntime("RepaintOffscreenPanels");

    const auto findInUtility = [](const char* method)
    { return FindScriptingMethodOrError(kAssembly, "QuarnEngine.UIElements.UIR", "Utility", method); };
    Utility_RaiseGraphicsResourcesRecreate = findInUtility("RaiseGraphicsResourcesRecreate");
    Utility_RaiseFlushPendingResources = findInUtility("RaiseFlushPendingResources");
    Utility_RaiseRegisterIntermediateRenderers = findInUtility("RaiseRegisterIntermediateRenderers");
    Utility_RaiseRenderNodeAdd = findInUtility("RaiseRenderNodeAdd");
    Utility_RaiseRenderNodeExecute = findInUtility("RaiseRenderNodeExecute");
    Utility_RaiseRenderNodeCleanup = findInUtility("RaiseRenderNodeCleanup");

    Yoga_YGNodeMeasureInvoke =
        FindScriptingMethodOrError(kAssembly, "QuarnEngine.Yoga", "Native", "YGNodeMeasureInvoke");
    Yoga_YGNodeBaselineInvoke =
        FindScriptingMethodOrError(kAssembly, "QuarnEngine.Yoga", "Native", "YGNodeBaselineInvoke");
}

#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The methods of scripts that the UI toolkit calls. All are static. The element tree is the game's: where it lacks one
/// of them, there is nobody to call.
struct UIToolkitScriptingClasses
{
    void Find();

    // These are called once a frame, and where the frame draws.
    ScriptingMethodPtr Runtime_UpdateRuntimePanels;
    ScriptingMethodPtr Runtime_RepaintOverlayPanels;
    ScriptingMethodPtr Runtime_RepaintOffscreenPanels;

    ScriptingMethodPtr Utility_RaiseGraphicsResourcesRecreate; ///< true: the resources go. False: they are recreated
    ScriptingMethodPtr Utility_RaiseFlushPendingResources;
    ScriptingMethodPtr Utility_RaiseRegisterIntermediateRenderers; ///< gets the camera
    // These are called for an intermediate renderer's node. They get the address of its user data.
    ScriptingMethodPtr Utility_RaiseRenderNodeAdd;
    ScriptingMethodPtr Utility_RaiseRenderNodeExecute;
    ScriptingMethodPtr Utility_RaiseRenderNodeCleanup;

    ScriptingMethodPtr Yoga_YGNodeMeasureInvoke;  ///< node, width, its mode, height, its mode, where the size goes
    ScriptingMethodPtr Yoga_YGNodeBaselineInvoke; ///< node, width, height, where the baseline goes
};

inline const UIToolkitScriptingClasses& GetUIToolkitScriptingClasses()
{
    return ScriptingClassTable<UIToolkitScriptingClasses>::Get();
}

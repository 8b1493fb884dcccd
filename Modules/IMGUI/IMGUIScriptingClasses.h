#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The methods of scripts that the immediate-mode GUI calls. All are static. Comments tell their arguments.
struct IMGUIScriptingClasses
{
    void Find();

    ScriptingClassPtr GUIStyle;
    ScriptingFieldPtr GUIContent_Text, GUIContent_Image, GUIContent_Tooltip;

    ScriptingMethodPtr Event_Internal_MakeMasterEventCurrent; ///< display
    /// function, window ID, instance ID, skin, force rect, width, height, style
    ScriptingMethodPtr GUI_CallWindowDelegate;
    ScriptingMethodPtr GUITargetAttribute_GetGUITargetAttrValue; ///< type, method name
    ScriptingMethodPtr GUIUtility_BeginGUI;                      ///< skin mode, instance ID, layout type
    ScriptingMethodPtr GUIUtility_EndGUI;                        ///< layout type
    ScriptingMethodPtr GUIUtility_EndGUIFromException;           ///< exception. Returns true if it only ended the GUI.
    ScriptingMethodPtr GUIUtility_MarkGUIChanged;
    ScriptingMethodPtr GUIUtility_RemoveCapture;
    ScriptingMethodPtr GUIUtility_TakeCapture;
    ScriptingMethodPtr SendMouseEvents_SetMouseMoved; ///< null if the game has no old input classes
};

inline const IMGUIScriptingClasses& GetIMGUIScriptingClasses()
{
    return ScriptingClassTable<IMGUIScriptingClasses>::Get();
}

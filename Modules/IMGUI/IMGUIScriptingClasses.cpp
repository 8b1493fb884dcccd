/*
 * Looks up by name, in the managed assemblies, the classes, fields and methods that the native GUI
 * code uses, and keeps the handles in one table. Find fills it; GetIMGUIScriptingClasses then
 * hands it out read-only, so callers need not search by name themselves.
 */
#include "Modules/IMGUI/IMGUIScriptingClasses.h"

#include "Runtime/Mono/Scripting.h"

void IMGUIScriptingClasses::Find()
{
    static constexpr char kAssembly[] = "QuarnEngine.IMGUIModule.dll";
    static constexpr char kNamespace[] = "QuarnEngine";
    const auto find = [](const char* className, const char* method)
    { return FindScriptingMethodOrError(kAssembly, kNamespace, className, method); };

    GUIStyle = FindScriptingClassOrError(kAssembly, kNamespace, "GUIStyle");
    // Fields can only be sought in a class that was found. Without it the three field handles are
    // left untouched.
    if (const ScriptingClassPtr content = FindScriptingClass(kAssembly, kNamespace, "GUIContent"))
    {
        GUIContent_Text = scripting_class_get_field_from_name(content, "m_Text");
        GUIContent_Image = scripting_class_get_field_from_name(content, "m_Image");
        GUIContent_Tooltip = scripting_class_get_field_from_name(content, "m_Tooltip");
    }
    Event_Internal_MakeMasterEventCurrent = find("Event", "Internal_MakeMasterEventCurrent");
    GUI_CallWindowDelegate = find("GUI", "CallWindowDelegate");
    GUITargetAttribute_GetGUITargetAttrValue = find("GUITargetAttribute", "GetGUITargetAttrValue");
    GUIUtility_BeginGUI = find("GUIUtility", "BeginGUI");
    GUIUtility_EndGUI = find("GUIUtility", "EndGUI");
    GUIUtility_EndGUIFromException = find("GUIUtility", "EndGUIFromException");
    GUIUtility_MarkGUIChanged = find("GUIUtility", "MarkGUIChanged");
    GUIUtility_RemoveCapture = find("GUIUtility", "RemoveCapture");
    GUIUtility_TakeCapture = find("GUIUtility", "TakeCapture");
    // This method is in another assembly than the rest, so it cannot go through the find helper,
    // which is bound to kAssembly.
    SendMouseEvents_SetMouseMoved =
        FindScriptingMethodInClass("QuarnEngine.InputLegacyModule.dll", kNamespace, "SendMouseEvents", "SetMouseMoved");
}

/*
 * Copies a script's GUIContent object into engine types, reading its two strings and its image
 * reference straight from the object's memory at the offsets of the fields.
 */
#include "Modules/IMGUI/GUIContent.h"

#include "Modules/IMGUI/IMGUIScriptingClasses.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ScriptingWrappers.h"

static ScriptingObjectPtr GetReference(ScriptingObjectPtr object, ScriptingFieldPtr field)
{
    // A field that wasn't found reads as null, so that GetText gives an empty text for it.
    return field ? *reinterpret_cast<ScriptingObjectPtr*>(reinterpret_cast<char*>(object) +
                                                          scripting_field_get_offset(field))
                 : nullptr;
}

static UTF16String GetText(ScriptingObjectPtr object, ScriptingFieldPtr field)
{
    UTF16String text;
    // A null string leaves the text empty, too.
    if (const auto string = reinterpret_cast<ScriptingStringPtr>(GetReference(object, field)))
    {
        UTF16String borrowed;
        borrowed.Borrow(reinterpret_cast<const uint16_t*>(scripting_string_chars(string)),
                        scripting_string_length(string));
        text = borrowed;
    }
    return text;
}

GUIContent GUIContent::FromScript(ScriptingObjectPtr content)
{
    if (!content)
    {
        LogMessage("GUIContent is null. Use GUIContent.none.");
        return GUIContent();
    }
    const IMGUIScriptingClasses& classes = GetIMGUIScriptingClasses();
    // The order must be that of the members: text, tooltip, image.
    return {GetText(content, classes.GUIContent_Text), GetText(content, classes.GUIContent_Tooltip),
            GetInstanceIDFromScriptingWrapper(GetReference(content, classes.GUIContent_Image))};
}

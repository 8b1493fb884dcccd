#pragma once

#include "Runtime/Core/UTF16String.h"
#include "Runtime/Mono/ScriptingTypes.h"

/// The content of a control: a GUIContent of scripts, in the engine's own types.
struct GUIContent
{
    /// Reads an object of the script class GUIContent. Null gives an empty content, and a line in the log.
    static GUIContent FromScript(ScriptingObjectPtr content);

    UTF16String text;
    UTF16String tooltip;
    int32_t imageInstanceID = 0; ///< the instance ID of a texture, or 0 for none
};

#pragma once

#include "Runtime/Core/UTF16String.h"
#include "Runtime/Mono/ScriptingTypes.h"

/// The content of a control: a GUIContent of scripts, in the engine's own types.
struct GUIContent
{
    /// An object of the script class GUIContent. Null is logged, and empty.
    static GUIContent FromScript(ScriptingObjectPtr content);

    UTF16String text;
    UTF16String tooltip;
    int32_t imageInstanceID = 0; ///< of a texture; 0: none
};

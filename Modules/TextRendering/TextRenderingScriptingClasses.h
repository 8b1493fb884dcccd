#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The classes and methods of scripts that the text module uses.
struct TextRenderingScriptingClasses
{
    void Find();

    ScriptingClassPtr CharacterInfo;
    ScriptingClassPtr UICharInfo;
    ScriptingClassPtr UILineInfo;
    ScriptingClassPtr UIVertex;

    ScriptingMethodPtr Font_InvokeTextureRebuilt_Internal; ///< static; its argument is the font
};

inline const TextRenderingScriptingClasses& GetTextRenderingScriptingClasses()
{
    return ScriptingClassTable<TextRenderingScriptingClasses>::Get();
}

#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// What the font engine makes objects of.
struct FontEngineScriptingClasses
{
    void Find();

    ScriptingClassPtr FontReference;
};

inline const FontEngineScriptingClasses& GetFontEngineScriptingClasses()
{
    return ScriptingClassTable<FontEngineScriptingClasses>::Get();
}

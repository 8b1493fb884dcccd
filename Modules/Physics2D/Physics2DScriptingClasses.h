#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The classes of scripts that the 2D physics makes objects and arrays of.
struct Physics2DScriptingClasses
{
    void Find();

    ScriptingClassPtr collision2D;
    ScriptingClassPtr contactPoint2D;
    ScriptingClassPtr physicsShape2D;
    ScriptingClassPtr raycastHit2D;
};

inline const Physics2DScriptingClasses& GetPhysics2DScriptingClasses()
{
    return ScriptingClassTable<Physics2DScriptingClasses>::Get();
}

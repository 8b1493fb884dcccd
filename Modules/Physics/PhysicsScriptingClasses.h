#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// What the physics module calls in scripts, and makes for them.
struct PhysicsScriptingClasses
{
    void Find();

    ScriptingClassPtr controllerColliderHit;
    ScriptingClassPtr raycastHit;
    ScriptingMethodPtr onSceneContact;       ///< (int scene, IntPtr headers, int count)
    ScriptingMethodPtr onSceneContactModify; ///< (int scene, IntPtr pairs, int count, bool isCCD)
};

inline const PhysicsScriptingClasses& GetPhysicsScriptingClasses()
{
    return ScriptingClassTable<PhysicsScriptingClasses>::Get();
}

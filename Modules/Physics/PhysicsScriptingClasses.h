#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The classes and methods of scripts that the physics module uses.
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

#include "Modules/Physics2D/Physics2DScriptingClasses.h"

void Physics2DScriptingClasses::Find()
{
    constexpr const char* kAssembly = "QuarnEngine.Physics2DModule.dll";
    constexpr const char* kNamespace = "QuarnEngine";
    collision2D = FindScriptingClassOrError(kAssembly, kNamespace, "Collision2D");
    contactPoint2D = FindScriptingClassOrError(kAssembly, kNamespace, "ContactPoint2D");
    physicsShape2D = FindScriptingClass(kAssembly, kNamespace, "PhysicsShape2D");
    raycastHit2D = FindScriptingClass(kAssembly, kNamespace, "RaycastHit2D");
}

#include "Modules/Physics/PhysicsScriptingClasses.h"

void PhysicsScriptingClasses::Find()
{
    constexpr const char* kAssembly = "QuarnEngine.PhysicsModule.dll";
    constexpr const char* kNamespace = "QuarnEngine";
    controllerColliderHit = FindScriptingClassOrError(kAssembly, kNamespace, "ControllerColliderHit");
    raycastHit = FindScriptingClassOrError(kAssembly, kNamespace, "RaycastHit");
    onSceneContact = FindScriptingMethodOrError(kAssembly, kNamespace, "Physics", "OnSceneContact");
    onSceneContactModify = FindScriptingMethodOrError(kAssembly, kNamespace, "Physics", "OnSceneContactModify");
}

/*
 * Makes 3D physics, then 2D physics, take over the transforms; a module that is absent is skipped.
 */
#include "Modules/Animation/SyncPhysics.h"

#include "Runtime/Modules/PhysicsModuleInterface.h"

void SyncPhysics()
{
    if (PhysicsModuleInterface* physics = GetPhysicsModuleInterface())
        physics->SyncTransforms();
    if (Physics2DModuleInterface* physics = GetPhysics2DModuleInterface())
        physics->SyncTransforms();
}

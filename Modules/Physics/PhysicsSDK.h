#pragma once

namespace physx
{
class PxCooking;
class PxMaterial;
class PxPhysics;
struct PxCookingParams;
} // namespace physx

/// PhysX itself. Null before the physics module starts and after it ends: then no component has anything in PhysX.
physx::PxPhysics* GetPhysicsSDK();
/// Cooks height fields. Meshes are cooked by Cooking/CollisionMeshCooking.h.
physx::PxCooking* GetPhysicsCooking();
/// Makes a cooking object for the calling thread. PhysX counts them without a lock of its own, so that only
/// ReleasePhysicsCooking may release one.
physx::PxCooking* CreatePhysicsCooking(const physx::PxCookingParams& parameters);
void ReleasePhysicsCooking(physx::PxCooking* cooking);
/// The material of every shape without one of its own. It has the values of the project's default material.
physx::PxMaterial* GetDefaultPxMaterial();

/// Starts PhysX. Returns false, and logs an error, when it cannot start.
bool InitializePhysicsSDK();
void CleanupPhysicsSDK();

/// Holds what PhysX gives out as pointers that must be released.
template <class T>
void ReleaseAndForget(T*& object)
{
    if (object)
        object->release();
    object = nullptr;
}

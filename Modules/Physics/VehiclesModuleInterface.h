#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class Collider;
class Rigidbody;
namespace physx
{
class PxVehicleWheels;
struct PxWheelQueryResult;
} // namespace physx

/// The part of the vehicles module that bodies, colliders and the simulation step need. Scenes are named by their
/// handles, the vehicles of a scene by an index. Main thread only.
class VehiclesModuleInterface
{
public:
    /// Adds a vehicle. `results` has room for the answers about so many wheels, at every step, until the vehicle is
    /// removed.
    virtual uint32_t AddVehicle(uint32_t physicsScene, physx::PxVehicleWheels& vehicle, uint32_t resultCount,
                                physx::PxWheelQueryResult* results) = 0;
    virtual void RemoveVehicle(uint32_t physicsScene, physx::PxVehicleWheels& vehicle, uint32_t index) = 0;
    virtual bool HasVehicles(uint32_t physicsScene) const = 0;
    /// Called when the body has other shapes than before.
    virtual void MarkVehicleDirty(uint32_t physicsScene, uint32_t index) = 0;
    virtual void UpdateVehicles(uint32_t physicsScene, float step) = 0;
    /// Makes wheels forget that they stand on the collider. Called while that still has its shape.
    virtual void OnColliderRemoved(const Collider& collider) = 0;
    /// Called when the body's mass, or where it lies, has changed.
    virtual void UpdateSprungMasses(Rigidbody& body) = 0;
    virtual Collider* GetWheelCollider(const physx::PxVehicleWheels& vehicle, uint32_t wheel) const = 0;

    /// Called when the physics starts. A module that starts later does it by itself.
    virtual bool InitVehicleSDK() = 0;
    virtual void CloseVehicleSDK() = 0;

protected:
    ~VehiclesModuleInterface() = default;
};

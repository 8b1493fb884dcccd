#pragma once

#include "Runtime/Math/Vector3f.h"

#include <cstdint>

namespace physx
{
class PxRigidBody;
}

/// The ways in which scripts mean a force. Other numbers count as kForce.
enum ForceMode : int32_t
{
    kForce = 0,
    kImpulse = 1,
    kVelocityChange = 2, ///< whatever the mass
    kAcceleration = 5    ///< whatever the mass
};

/// The forces that were added to a body since a step. PhysX takes them up with the next one.
struct PendingForces
{
    /// The vector to which a torque of this mode is to be added.
    Vector3f& GetTorqueOf(ForceMode mode)
    {
        return mode == kImpulse          ? angularImpulse
               : mode == kVelocityChange ? angularVelocityChange
               : mode == kAcceleration   ? angularAcceleration
                                         : torque;
    }

    // These give the sum of all forces as one force that lasts for `duration` seconds.
    Vector3f GetForceFor(float duration) const { return force + impulse / duration; }
    Vector3f GetTorqueFor(float duration, const physx::PxRigidBody& body) const;

    uint32_t step = 0; ///< the scene's step; forces of earlier steps are used up
    Vector3f force = Vector3f::kZero;
    Vector3f impulse = Vector3f::kZero;
    Vector3f torque = Vector3f::kZero;
    Vector3f angularImpulse = Vector3f::kZero;
    Vector3f angularAcceleration = Vector3f::kZero;
    Vector3f angularVelocityChange = Vector3f::kZero;
    Vector3f lift = Vector3f::kZero; ///< the part of the force by which an animation bears the body
};

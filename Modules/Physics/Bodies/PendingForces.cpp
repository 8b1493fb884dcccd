#include "Modules/Physics/Bodies/PendingForces.h"

#include "Modules/Physics/PhysX.h"

Vector3f PendingForces::GetTorqueFor(float duration, const PxRigidBody& body) const
{
    // An angular acceleration is the same whatever the inertia: this is the torque that it takes.
    const PxQuat frame = body.getGlobalPose().q * body.getCMassLocalPose().q;
    const PxVec3 acceleration = ToPx(angularAcceleration + angularVelocityChange / duration);
    const PxVec3 whatever = frame.rotate(body.getMassSpaceInertiaTensor().multiply(frame.rotateInv(acceleration)));
    return torque + angularImpulse / duration + FromPx(whatever);
}

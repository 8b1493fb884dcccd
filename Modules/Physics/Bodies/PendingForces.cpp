#include "Modules/Physics/Bodies/PendingForces.h"

#include "Modules/Physics/PhysX.h"

Vector3f PendingForces::GetTorqueFor(float duration, const PxRigidBody& body) const
{
    // What counts whatever the inertia, as the torque that it would take.
    const PxQuat frame = body.getGlobalPose().q * body.getCMassLocalPose().q;
    const PxVec3 acceleration = ToPx(angularAcceleration + angularVelocityChange / duration);
    const PxVec3 whatever = frame.rotate(body.getMassSpaceInertiaTensor().multiply(frame.rotateInv(acceleration)));
    return torque + angularImpulse / duration + FromPx(whatever);
}

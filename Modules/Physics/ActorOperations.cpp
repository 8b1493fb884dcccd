#include "Modules/Physics/ActorOperations.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/Joints/Joint.h"
#include "Runtime/Math/IsFinite.h"

#include <algorithm>
#include <cmath>

dynamic_array<Collider*> GetColliders(const PxRigidActor* actor)
{
    dynamic_array<Collider*> colliders(kMemTempAlloc);
    const uint32_t count = actor ? actor->getNbShapes() : 0;
    colliders.reserve(count);
    for (uint32_t i = 0; i < count; ++i)
    {
        PxShape* shape;
        actor->getShapes(&shape, 1, i);
        if (Collider* collider = GetCollider(*shape))
            colliders.push_back(collider);
    }
    return colliders;
}

dynamic_array<PxArticulationBase*> GetArticulations(const PxScene& scene)
{
    dynamic_array<PxArticulationBase*> articulations(scene.getNbArticulations(), kMemTempAlloc);
    scene.getArticulations(articulations.data(), uint32_t(articulations.size()));
    return articulations;
}

void WakeActor(PxRigidActor* actor)
{
    if (!actor || !actor->getScene())
        return;
    if (auto* body = actor->is<PxRigidDynamic>())
    {
        if (!(body->getRigidBodyFlags() & PxRigidBodyFlag::eKINEMATIC))
            body->wakeUp();
    }
    else if (auto* link = actor->is<PxArticulationLink>())
        link->getArticulation().wakeUp();
}

void WakeJoinedBodies(const PxRigidActor& actor)
{
    dynamic_array<PxConstraint*> constraints(actor.getNbConstraints(), kMemTempAlloc);
    actor.getConstraints(constraints.data(), uint32_t(constraints.size()));
    for (const PxConstraint* constraint : constraints)
    {
        PxRigidActor* actors[2];
        constraint->getActors(actors[0], actors[1]);
        WakeActor(actors[0] == &actor ? actors[1] : actors[0]);
    }
}

void ReconnectJoints(const IntrusiveList<Joint>& joints)
{
    dynamic_array<Joint*> connected(kMemTempAlloc); // they leave the list for a moment
    for (Joint& joint : joints)
        connected.push_back(&joint);
    for (Joint* joint : connected)
        joint->Reconnect();
}

void ApplyCollisionDetectionModeToBody(PxRigidBody& actor, int32_t mode, bool isKinematic)
{
    const bool isSwept = mode == kDetectContinuous || mode == kDetectContinuousDynamic;
    const bool isSpeculative = mode == kDetectContinuousSpeculative || (isSwept && isKinematic);
    // One at a time: PhysX takes no actor with both.
    actor.setRigidBodyFlag(PxRigidBodyFlag::eENABLE_CCD, false);
    actor.setRigidBodyFlag(PxRigidBodyFlag::eENABLE_SPECULATIVE_CCD, isSpeculative);
    actor.setRigidBodyFlag(PxRigidBodyFlag::eENABLE_CCD, isSwept && !isSpeculative);
}

void ApplyCollisionDetectionModeToColliders(const PxRigidActor* actor, int32_t mode)
{
    for (Collider* collider : GetColliders(actor))
        collider->SetCollisionDetectionMode(mode);
}

void RefilterActorShapes(const PxRigidActor* actor)
{
    for (Collider* collider : GetColliders(actor))
        collider->LayerOverridesChanged();
}

void UpdateContactReports(const PxRigidActor* actor)
{
    for (Collider* collider : GetColliders(actor))
        collider->UpdateContactReports();
}

// --- Mass ---

static bool HasSolidShape(const PxRigidActor& actor)
{
    for (uint32_t i = 0; i < actor.getNbShapes(); ++i)
    {
        PxShape* shape;
        actor.getShapes(&shape, 1, i);
        if (!(shape->getFlags() & PxShapeFlag::eTRIGGER_SHAPE))
            return true;
    }
    return false;
}

void SetMassCenter(PxRigidBody& actor, const PxVec3& center)
{
    actor.setCMassLocalPose(PxTransform(center, actor.getCMassLocalPose().q));
}

void KeepPointVelocities(PxRigidBody& actor, const PxVec3& lastMassCenter)
{
    if (!actor.getScene() || actor.getRigidBodyFlags() & PxRigidBodyFlag::eKINEMATIC)
        return;
    const PxVec3 way = actor.getGlobalPose().q.rotate(actor.getCMassLocalPose().p - lastMassCenter);
    const PxVec3 change = actor.getAngularVelocity().cross(way);
    if (!change.isZero())
        actor.setLinearVelocity(actor.getLinearVelocity() + change, false);
}

void SetInertiaFrame(PxRigidBody& actor, const PxQuat& rotation)
{
    const bool isRotation = rotation.magnitudeSquared() > 1e-10F; // scripts leave it at 0
    actor.setCMassLocalPose(
        PxTransform(actor.getCMassLocalPose().p, isRotation ? rotation.getNormalized() : PxQuat(PxIdentity)));
}

/// The solver's numbers don't reach for shapes without end, nor for needles that are hundreds of kilometres long.
static bool IsUsable(const PxVec3& inertia)
{
    return inertia.isFinite() && inertia.maxElement() < 1e24F * inertia.minElement();
}

void ApplyAutomaticMass(PxRigidBody& actor, float mass, bool isCenterAutomatic, bool isTensorAutomatic)
{
    if (!isCenterAutomatic && !isTensorAutomatic)
        return;
    const PxTransform frame = actor.getCMassLocalPose();
    const PxVec3 tensor = actor.getMassSpaceInertiaTensor();
    const PxTransform pose = actor.getGlobalPose();
    const bool isSolid = HasSolidShape(actor);
    if (isSolid)
        PxRigidBodyExt::setMassAndUpdateInertia(actor, mass, isCenterAutomatic ? nullptr : &frame.p, false);
    if (!isSolid || !IsUsable(actor.getMassSpaceInertiaTensor()) || !actor.getCMassLocalPose().isFinite())
    {
        actor.setMass(mass);
        actor.setCMassLocalPose(isCenterAutomatic ? PxTransform(PxIdentity) : PxTransform(frame.p));
        actor.setMassSpaceInertiaTensor(PxVec3(1));
        if (auto* body = actor.is<PxRigidDynamic>(); body && !body->getGlobalPose().isFinite())
            body->setGlobalPose(pose, false); // an invalid centre of mass has spoilt the pose, too
    }
    if (!isTensorAutomatic)
    {
        SetInertiaFrame(actor, frame.q);
        actor.setMassSpaceInertiaTensor(tensor);
    }
}

void RepairMassCenter(Vector3f& center, bool& isAutomatic)
{
    if (IsFinite(center))
        return;
    center = Vector3f::kZero;
    isAutomatic = true;
}

void RepairInertia(Vector3f& tensor, Quaternionf& rotation, bool& isAutomatic)
{
    const bool isInertia = IsFinite(tensor) && std::min({tensor.x, tensor.y, tensor.z}) >= 0;
    if (isInertia && std::isfinite(Magnitude(rotation)))
        return;
    tensor = Vector3f::kOne;
    rotation = Quaternionf::kIdentity;
    isAutomatic = true;
}

PxForceMode::Enum ToPx(ForceMode mode)
{
    switch (mode)
    {
    case kImpulse:
        return PxForceMode::eIMPULSE;
    case kVelocityChange:
        return PxForceMode::eVELOCITY_CHANGE;
    case kAcceleration:
        return PxForceMode::eACCELERATION;
    default:
        return PxForceMode::eFORCE;
    }
}

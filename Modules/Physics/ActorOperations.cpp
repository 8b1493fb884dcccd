#include "Modules/Physics/ActorOperations.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/Collider.h"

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

#pragma once

#include "Modules/Physics/Bodies/PendingForces.h"
#include "Modules/Physics/PhysX.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"

class Collider;
class Joint;

// Rigid bodies and articulation bodies share these operations on their actors.

/// Lists the colliders whose shapes the actor has. Without an actor there are none.
dynamic_array<Collider*> GetColliders(const PxRigidActor* actor);

dynamic_array<PxArticulationBase*> GetArticulations(const PxScene& scene);

/// Wakes an actor. Null, kinematic actors and those in no scene stay as they are.
void WakeActor(PxRigidActor* actor);
/// Called when the actor is about to go. Wakes the bodies that hang from it, so that they fall.
void WakeJoinedBodies(const PxRigidActor& actor);

/// Connects the joints again, once the body is in its scene, perhaps with another actor.
void ReconnectJoints(const IntrusiveList<Joint>& joints);

/// Sets how the actor looks out for what it might tunnel through, by a CollisionDetectionMode. PhysX sweeps no
/// kinematic actors; these guess ahead instead. The colliders have to know the mode, too.
void ApplyCollisionDetectionModeToBody(PxRigidBody& actor, int32_t mode, bool isKinematic);
void ApplyCollisionDetectionModeToColliders(const PxRigidActor* actor, int32_t mode);

/// Decides again about the actor's contacts, after a change of what they depend on. Null does nothing.
void RefilterActorShapes(const PxRigidActor* actor);

/// Called when the body's game object answers other messages than before.
void UpdateContactReports(const PxRigidActor* actor);

/// Finds out from the solid shapes where the mass lies, as far as that is automatic. Without any, the mass lies in the
/// origin, as a ball.
void ApplyAutomaticMass(PxRigidBody& actor, float mass, bool isCenterAutomatic, bool isTensorAutomatic);
void SetMassCenter(PxRigidBody& actor, const PxVec3& center);
/// Changes the velocity after the mass centre has moved, so that all points go on as they did: a ship that loses a wing
/// while it turns flies away.
void KeepPointVelocities(PxRigidBody& actor, const PxVec3& lastMassCenter);
void SetInertiaFrame(PxRigidBody& actor, const PxQuat& rotation);

/// Repairs what a body's file says of where its mass lies. If that is NaN, the mass follows from the shapes.
void RepairMassCenter(Vector3f& center, bool& isAutomatic);
void RepairInertia(Vector3f& tensor, Quaternionf& rotation, bool& isAutomatic);

PxForceMode::Enum ToPx(ForceMode mode);

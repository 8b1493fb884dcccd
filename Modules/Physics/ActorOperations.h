#pragma once

#include "Modules/Physics/Bodies/PendingForces.h"
#include "Modules/Physics/PhysX.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"

class Collider;
class Joint;

// What rigid bodies and articulation bodies do alike with their actors.

/// The colliders whose shapes the actor has. Null has none.
dynamic_array<Collider*> GetColliders(const PxRigidActor* actor);

dynamic_array<PxArticulationBase*> GetArticulations(const PxScene& scene);

/// Null, kinematic actors and those in no scene stay as they are.
void WakeActor(PxRigidActor* actor);
/// The actor is about to go: what hangs from it falls.
void WakeJoinedBodies(const PxRigidActor& actor);

/// The body that they are connected to is about to be switched off.
void RememberPlaces(const IntrusiveList<Joint>& joints);
/// Connects the joints again, once the body is in its scene, perhaps with another actor.
void ReconnectJoints(const IntrusiveList<Joint>& joints);

/// How the actor looks out for what it might tunnel through: a CollisionDetectionMode. PhysX sweeps no kinematic
/// actors; these guess ahead instead. The colliders have to know it, too.
void ApplyCollisionDetectionModeToBody(PxRigidBody& actor, int32_t mode, bool isKinematic);
void ApplyCollisionDetectionModeToColliders(const PxRigidActor* actor, int32_t mode);

/// After a change of what decides about its pairs. Null does nothing.
void RefilterActorShapes(const PxRigidActor* actor);

/// The body's game object answers other messages than before.
void UpdateContactReports(const PxRigidActor* actor);

/// Finds out from the solid shapes where the mass lies, as far as that is automatic. Without any, the mass lies in the
/// origin, as a ball.
void ApplyAutomaticMass(PxRigidBody& actor, float mass, bool isCenterAutomatic, bool isTensorAutomatic);
void SetMassCenter(PxRigidBody& actor, const PxVec3& center);
/// The mass lies elsewhere now, but all points go on as they did: a ship that loses a wing while it turns flies away.
void KeepPointVelocities(PxRigidBody& actor, const PxVec3& lastMassCenter);
void SetInertiaFrame(PxRigidBody& actor, const PxQuat& rotation);

/// Repairs what a body's file says of where its mass lies. If that is no number, the mass follows from the shapes.
void RepairMassCenter(Vector3f& center, bool& isAutomatic);
void RepairInertia(Vector3f& tensor, Quaternionf& rotation, bool& isAutomatic);

PxForceMode::Enum ToPx(ForceMode mode);

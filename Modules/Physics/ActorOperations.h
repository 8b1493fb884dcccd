#pragma once

#include "Modules/Physics/PhysX.h"
#include "Runtime/Core/DynamicArray.h"

class Collider;

// What rigid bodies and articulation bodies do alike with their actors.

/// The colliders whose shapes the actor has. Null has none.
dynamic_array<Collider*> GetColliders(const PxRigidActor* actor);

/// How the actor looks out for what it might tunnel through: a CollisionDetectionMode. PhysX sweeps no kinematic
/// actors; these guess ahead instead. The colliders have to know it, too.
void ApplyCollisionDetectionModeToBody(PxRigidBody& actor, int32_t mode, bool isKinematic);
void ApplyCollisionDetectionModeToColliders(const PxRigidActor* actor, int32_t mode);

/// After a change of what decides about its pairs. Null does nothing.
void RefilterActorShapes(const PxRigidActor* actor);

/// The body's game object answers other messages than before.
void UpdateContactReports(const PxRigidActor* actor);

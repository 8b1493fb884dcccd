#pragma once

#include <cstdint>

class ArticulationBody;
class Collider;
class GameObject;
class Rigidbody;
class Transform;

// Keeps the physics up to date with transforms that others have moved. Main thread only.

/// Moves bodies and colliders to where their transforms are by now. Every step begins with it.
void SyncTransforms();
/// Does the same before each look at the physics, if the settings ask for it.
void SyncTransformsIfAutomatic();
/// Whether the next SyncTransforms takes its body or colliders along.
bool HasMovedSinceSync(const Transform& transform);
/// Makes the next SyncTransforms call PoseChanged for the game object's colliders, even if they haven't moved.
void RequestColliderSync(const GameObject& gameObject);
/// Called when the mesh or terrain that a collider was made of is gone. If a script has only unloaded it, the next
/// SyncTransforms loads it again for those who stand on it.
void ColliderLostAsset(const Collider& collider);

/// The systems of the TransformChangeDispatch that needn't hear of a transform that goes to where the physics has it.
uint64_t GetPhysicsSystemMask();

/// Sets whether transforms are watched: those of game objects with an active collider, and those of active bodies.
void SetColliderNotifications(const GameObject& gameObject, bool enabled);
void SetBodyNotifications(const Rigidbody& body, bool enabled);
void SetArticulationNotifications(const ArticulationBody& body, bool enabled); ///< their parents

void RegisterTransformSystems();
void UnregisterTransformSystems();

#pragma once

#include <cstdint>

class ArticulationBody;
class GameObject;
class Rigidbody;

// Keeps the physics up to date with transforms that others have moved. Main thread only.

/// Moves bodies and colliders to where their transforms are by now. Every step begins with it.
void SyncTransforms();
/// The same if the settings ask for it, before each look at the physics.
void SyncTransformsIfAutomatic();
/// The next time calls PoseChanged for its colliders, wherever they are.
void RequestColliderSync(const GameObject& gameObject);

/// Who moves a transform to where the physics has it leaves out these systems of the TransformChangeDispatch.
uint64_t GetPhysicsSystemMask();

/// Whether transforms are watched: of game objects with an active collider, and of active bodies.
void SetColliderNotifications(const GameObject& gameObject, bool enabled);
void SetBodyNotifications(const Rigidbody& body, bool enabled);
void SetArticulationNotifications(const ArticulationBody& body, bool enabled); ///< of their parents alone

void RegisterTransformSystems();
void UnregisterTransformSystems();

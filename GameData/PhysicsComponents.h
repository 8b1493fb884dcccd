#pragma once

#include "GameData/SerializedFile.h"

// The 3D physics as the engine stores it, with the values of new objects. For AddComponent(), except for what is said
// otherwise:
//
//     StoredObject floor = BoxCollider();
//     floor["m_Size"] = {20, 1, 20};
//     AddComponent(file, AddGameObject(file, "Floor"), std::move(floor));

namespace GameData
{

StoredObject Rigidbody();
StoredObject BoxCollider();
StoredObject SphereCollider();
StoredObject CapsuleCollider();
/// Large meshes should have 16 as their "m_MeshUsageFlags", or 8 for a convex collider: they are then prepared while
/// the scene loads, and not in the frame in which it appears.
StoredObject MeshCollider(ObjectRef mesh = {});
StoredObject TerrainCollider(ObjectRef data = {});
StoredObject CharacterController();
/// Belongs to a place below the Rigidbody of a car. Its springs are made for cars of some 1500 kg: light ones fly off.
StoredObject WheelCollider();

StoredObject HingeJoint();
StoredObject SpringJoint();
StoredObject FixedJoint();
StoredObject CharacterJoint();
StoredObject ConfigurableJoint();

StoredObject ConstantForce(); ///< for AddBehaviour(), like the next two
StoredObject ArticulationBody();
/// Falls, unless "m_Coefficients" has an entry for each vertex, with a "maxDistance" of 0 where it is held.
StoredObject Cloth();

StoredObject PhysicMaterial(std::string name); ///< an asset
StoredObject DefaultPhysicsManager();          ///< a global manager

} // namespace GameData

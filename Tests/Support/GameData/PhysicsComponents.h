#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

// The 3D physics as the engine stores it, with the values of new objects. For AddComponent(), save for what is said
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
StoredObject MeshCollider(ObjectRef mesh = {});
StoredObject TerrainCollider(ObjectRef data = {});
StoredObject CharacterController();
StoredObject WheelCollider();

StoredObject HingeJoint();
StoredObject SpringJoint();
StoredObject FixedJoint();
StoredObject CharacterJoint();
StoredObject ConfigurableJoint();

StoredObject ConstantForce(); ///< for AddBehaviour(), like the next two
StoredObject ArticulationBody();
StoredObject Cloth();

StoredObject PhysicMaterial(std::string name); ///< an asset
StoredObject DefaultPhysicsManager();          ///< a global manager

} // namespace GameData

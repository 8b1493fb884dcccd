#pragma once

#include "GameData/SerializedFile.h"

// The 2D physics as the engine stores it, with the values of new objects. For AddBehaviour(), except for what is said
// otherwise:
//
//     StoredObject floor = BoxCollider2D();
//     floor["m_Size"] = {20, 1};
//     AddBehaviour(file, AddGameObject(file, "Floor"), std::move(floor));

namespace GameData
{

StoredObject Rigidbody2D(); ///< for AddComponent()

StoredObject CircleCollider2D();
StoredObject BoxCollider2D();
StoredObject CapsuleCollider2D();
StoredObject EdgeCollider2D();
StoredObject PolygonCollider2D();
StoredObject CompositeCollider2D();
StoredObject CustomCollider2D();
StoredObject TilemapCollider2D();

StoredObject HingeJoint2D();
StoredObject SliderJoint2D();
StoredObject WheelJoint2D();
StoredObject DistanceJoint2D();
StoredObject SpringJoint2D();
StoredObject FixedJoint2D();
StoredObject FrictionJoint2D();
StoredObject RelativeJoint2D();
StoredObject TargetJoint2D();

StoredObject AreaEffector2D();
StoredObject PointEffector2D();
StoredObject BuoyancyEffector2D();
StoredObject PlatformEffector2D();
StoredObject SurfaceEffector2D();
StoredObject ConstantForce2D();

StoredObject PhysicsMaterial2D(std::string name); ///< an asset
StoredObject DefaultPhysics2DSettings();          ///< a global manager

} // namespace GameData

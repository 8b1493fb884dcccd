#include "Tests/Support/GameData/PhysicsComponents.h"

#include "Tests/Support/GameData/EngineValues.h"

namespace GameData
{

namespace
{
Field LayerBits(std::string name)
{
    return Struct(std::move(name), "BitField", {UInt("m_Bits", 0, 0x400001)}, 0x800000).Version(2);
}

StoredObject Collider(int32_t classID, std::string className, uint16_t version, const std::vector<Field>& fields)
{
    StoredObject collider = {.classID = classID,
                             .className = std::move(className),
                             .fields = {Reference("m_Material", "PhysicMaterial", {}), LayerBits("m_IncludeLayers"),
                                        LayerBits("m_ExcludeLayers"), Int("m_LayerOverridePriority", 0, 0x800000),
                                        Bool("m_IsTrigger", false), Bool("m_ProvidesContacts", false, 0x800000).Align(),
                                        Bool("m_Enabled", true, 0x101).Align()},
                             .version = version};
    collider.fields.insert(collider.fields.end(), fields.begin(), fields.end());
    return collider;
}
} // namespace

StoredObject Rigidbody()
{
    return {.classID = 54,
            .className = "Rigidbody",
            .fields = {Float("m_Mass", 1), Float("m_Drag", 0), Float("m_AngularDrag", 0.05f),
                       Vector3("m_CenterOfMass", {0, 0, 0}, 0x200000), Vector3("m_InertiaTensor", {1, 1, 1}, 0x200000),
                       Quaternion("m_InertiaRotation", {0, 0, 0, 1}), LayerBits("m_IncludeLayers"),
                       LayerBits("m_ExcludeLayers"), Bool("m_ImplicitCom", true, 0x800000),
                       Bool("m_ImplicitTensor", true, 0x800000), Bool("m_UseGravity", true),
                       Bool("m_IsKinematic", false), UInt8("m_Interpolate", 0).Align(),
                       Int("m_Constraints", 0, 0xC00001), Int("m_CollisionDetection", 0, 0x800000)},
            .version = 4};
}

StoredObject BoxCollider()
{
    return Collider(65, "BoxCollider", 3, {Vector3("m_Size", {1, 1, 1}), Vector3("m_Center", {0, 0, 0})});
}

StoredObject SphereCollider()
{
    return Collider(135, "SphereCollider", 3, {Float("m_Radius", 0.5f), Vector3("m_Center", {0, 0, 0})});
}

StoredObject CapsuleCollider()
{
    return Collider(136, "CapsuleCollider", 2,
                    {Float("m_Radius", 0.5f), Float("m_Height", 1), Int("m_Direction", 1, 0x800000),
                     Vector3("m_Center", {0, 0, 0})});
}

StoredObject MeshCollider(ObjectRef mesh)
{
    return Collider(
        64, "MeshCollider", 5,
        {Bool("m_Convex", false).Align(), Int("m_CookingOptions", 30).Align(), Reference("m_Mesh", "Mesh", mesh)});
}

StoredObject CharacterController()
{
    return Collider(143, "CharacterController", 3,
                    {Float("m_Height", 2), Float("m_Radius", 0.3f), Float("m_SlopeLimit", 45),
                     Float("m_StepOffset", 0.3f), Float("m_SkinWidth", 0.08f), Float("m_MinMoveDistance", 0.001f),
                     Vector3("m_Center", {0, 0, 0})});
}

StoredObject ConstantForce()
{
    return {.classID = 75,
            .className = "ConstantForce",
            .fields = {Vector3("m_Force", {0, 0, 0}), Vector3("m_RelativeForce", {0, 0, 0}),
                       Vector3("m_Torque", {0, 0, 0}), Vector3("m_RelativeTorque", {0, 0, 0})}};
}

StoredObject PhysicMaterial(std::string name)
{
    return {.classID = 134,
            .className = "PhysicMaterial",
            .fields = {String("m_Name", std::move(name), 0x80001), Float("dynamicFriction", 0.6f),
                       Float("staticFriction", 0.6f), Float("bounciness", 0), Int("frictionCombine", 0),
                       Int("bounceCombine", 0)}};
}

StoredObject DefaultPhysicsManager()
{
    const auto row = [](uint32_t layers) { return UInt("data", layers); };
    return {.classID = 55,
            .className = "PhysicsManager",
            .fields = {Vector3("m_Gravity", {0, -9.81f, 0}),
                       Reference("m_DefaultMaterial", "PhysicMaterial", {}),
                       Float("m_BounceThreshold", 2),
                       Float("m_DefaultMaxDepenetrationVelocity", 10),
                       Float("m_SleepThreshold", 0.005f),
                       Float("m_DefaultContactOffset", 0.01f),
                       Int("m_DefaultSolverIterations", 6),
                       Int("m_DefaultSolverVelocityIterations", 1),
                       Bool("m_QueriesHitBackfaces", false),
                       Bool("m_QueriesHitTriggers", true),
                       Bool("m_EnableAdaptiveForce", false).Align(),
                       Float("m_ClothInterCollisionDistance", 0.1f),
                       Float("m_ClothInterCollisionStiffness", 0.2f),
                       Int("m_ContactsGeneration", 1).Align(),
                       Vector("m_LayerCollisionMatrix", std::vector<uint32_t>(32, ~0U), row).Align(),
                       Int("m_SimulationMode", 0).Align(),
                       Bool("m_AutoSyncTransforms", false),
                       Bool("m_ReuseCollisionCallbacks", false),
                       Bool("m_InvokeCollisionCallbacks", true),
                       Bool("m_ClothInterCollisionSettingsToggle", false, 0x800000).Align(),
                       Vector3("m_ClothGravity", {0, -9.81f, 0}),
                       Int("m_ContactPairsMode", 0),
                       Int("m_BroadphaseType", 0),
                       Bounds("m_WorldBounds", {0, 0, 0}, {250, 250, 250}),
                       Int("m_WorldSubdivisions", 8),
                       Int("m_FrictionType", 0),
                       Bool("m_EnableEnhancedDeterminism", false),
                       Bool("m_EnableUnifiedHeightmaps", true),
                       Bool("m_ImprovedPatchFriction", false).Align(),
                       Int("m_SolverType", 0).Align(),
                       Float("m_DefaultMaxAngularSpeed", 50)},
            .version = 14,
            .pathID = 10};
}

} // namespace GameData

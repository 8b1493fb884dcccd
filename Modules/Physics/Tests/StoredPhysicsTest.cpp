#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "Modules/Cloth/Cloth.h"
#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/ConstantForce.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/CharacterController.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/PhysicMaterial.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/Cooking/CollisionMeshCooking.h"
#include "Modules/Physics/Joints/CharacterJoint.h"
#include "Modules/Physics/Joints/ConfigurableJoint.h"
#include "Modules/Physics/Joints/FixedJoint.h"
#include "Modules/Physics/Joints/HingeJoint.h"
#include "Modules/Physics/Joints/SpringJoint.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/Vehicles/WheelCollider.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using GameData::StoredObject;

struct StoredPhysicsTest : testing::Test, PhysicsSystem
{
    template <class T>
    static void ExpectStoredAs(const StoredObject& stored)
    {
        T& object = *MakeObject<T>();
        object.Reset();
        ::ExpectStoredAs(object, stored);
    }
};

TEST_F(StoredPhysicsTest, EverythingIsStored)
{
    ExpectStoredAs<PhysicsManager>(GameData::DefaultPhysicsManager());
    ExpectStoredAs<PhysicMaterial>(GameData::PhysicMaterial(""));
    ExpectStoredAs<Rigidbody>(GameData::AsComponent(GameData::Rigidbody()));
    ExpectStoredAs<ConstantForce>(GameData::AsBehaviour(GameData::ConstantForce()));
    ExpectStoredAs<ArticulationBody>(GameData::AsBehaviour(GameData::ArticulationBody()));
    ExpectStoredAs<Cloth>(GameData::AsBehaviour(GameData::Cloth()));
    ExpectStoredAs<BoxCollider>(GameData::AsComponent(GameData::BoxCollider()));
    ExpectStoredAs<SphereCollider>(GameData::AsComponent(GameData::SphereCollider()));
    ExpectStoredAs<CapsuleCollider>(GameData::AsComponent(GameData::CapsuleCollider()));
    ExpectStoredAs<MeshCollider>(GameData::AsComponent(GameData::MeshCollider()));
    ExpectStoredAs<CharacterController>(GameData::AsComponent(GameData::CharacterController()));
    ExpectStoredAs<WheelCollider>(GameData::AsComponent(GameData::WheelCollider()));
    ExpectStoredAs<HingeJoint>(GameData::AsComponent(GameData::HingeJoint()));
    ExpectStoredAs<SpringJoint>(GameData::AsComponent(GameData::SpringJoint()));
    ExpectStoredAs<FixedJoint>(GameData::AsComponent(GameData::FixedJoint()));
    ExpectStoredAs<CharacterJoint>(GameData::AsComponent(GameData::CharacterJoint()));
    ExpectStoredAs<ConfigurableJoint>(GameData::AsComponent(GameData::ConfigurableJoint()));
}

TEST_F(StoredPhysicsTest, OldProjectsKeepTheirSettings)
{
    const auto read = [](uint16_t version, auto change)
    {
        StoredObject stored = GameData::DefaultPhysicsManager();
        stored.version = version;
        change(stored);
        PhysicsManager& manager = *MakeObject<PhysicsManager>();
        manager.Reset();
        ReadStoredWithTypeTree(manager, stored);
        return manager.GetSettings();
    };
    const auto rename = [](StoredObject& stored, const char* name, GameData::Field field)
    {
        field.aligned = stored[name].aligned;
        stored[name] = std::move(field);
    };

    PhysicsSettings settings = read(13,
                                    [&](StoredObject& stored)
                                    {
                                        rename(stored, "m_SimulationMode", GameData::Bool("m_AutoSimulation", false));
                                        stored["m_BounceThreshold"] = 3;
                                        stored["m_BounceThreshold"].name = "m_BounceTreshold";
                                    });
    EXPECT_EQ(settings.simulationMode, kSimulateByScript);
    EXPECT_EQ(settings.bounceThreshold, 3);
    EXPECT_EQ(settings.defaultMaxAngularSpeed, 50);

    settings = read(12, [&](StoredObject& stored)
                    { rename(stored, "m_DefaultMaxAngularSpeed", GameData::Float("m_DefaultMaxAngluarSpeed", 9)); });
    EXPECT_EQ(settings.defaultMaxAngularSpeed, 9);
    EXPECT_EQ(settings.simulationMode, kSimulateInFixedUpdate);
    EXPECT_EQ(read(10, [](StoredObject&) {}).defaultMaxAngularSpeed, 7);

    settings = read(3,
                    [&](StoredObject& stored)
                    {
                        rename(stored, "m_ContactsGeneration", GameData::Bool("m_EnablePCM", false));
                        stored["m_AutoSyncTransforms"].name = "nothing";
                    });
    EXPECT_EQ(settings.contactsGeneration, 0);
    EXPECT_TRUE(settings.autoSyncTransforms);
}

TEST_F(StoredPhysicsTest, OldComponentsKeepTheirSettings)
{
    StoredObject stored = GameData::AsComponent(GameData::Rigidbody());
    stored.version = 1;
    stored["m_Constraints"] = GameData::Bool("m_FreezeRotation", true);
    Rigidbody& body = *MakeObject<Rigidbody>();
    ReadStoredWithTypeTree(body, stored);
    EXPECT_EQ(body.GetConstraints(), kFreezeRotation);

    stored = GameData::AsBehaviour(GameData::ArticulationBody());
    stored.version = 1;
    stored["m_MatchAnchors"] = GameData::Bool("m_ComputeParentAnchor", false).Align();
    ArticulationBody& link = *MakeObject<ArticulationBody>();
    ReadStoredWithTypeTree(link, stored);
    EXPECT_FALSE(link.GetMatchAnchors());

    stored = GameData::AsComponent(GameData::CharacterController());
    stored.version = 1;
    stored["m_SlopeLimit"] = 90;
    CharacterController& controller = *MakeObject<CharacterController>();
    ReadStoredWithTypeTree(controller, stored);
    EXPECT_EQ(controller.GetSlopeLimit(), 45);

    stored = GameData::AsComponent(GameData::MeshCollider());
    stored.version = 3;
    stored["m_CookingOptions"] = 0;
    MeshCollider& mesh = *MakeObject<MeshCollider>();
    ReadStoredWithTypeTree(mesh, stored);
    EXPECT_EQ(mesh.GetCookingOptions(), kUseFastMidphase);

    stored = GameData::PhysicMaterial("Rubber");
    stored["bounciness"] = 1;
    stored["bounciness"].name = "bouncyness";
    PhysicMaterial& material = *MakeObject<PhysicMaterial>();
    ReadStoredWithTypeTree(material, stored);
    EXPECT_EQ(material.GetBounciness(), 1);
}

TEST_F(StoredPhysicsTest, OldJointsKeepTheirSettings)
{
    const auto makeOldLimit = [](GameData::Field& limit, float degrees, float spring)
    {
        limit = GameData::Struct(limit.name, "SoftJointLimit",
                                 {GameData::Float("limit", degrees), GameData::Float("bounciness", 0.5F),
                                  GameData::Float("spring", spring), GameData::Float("damper", 1)});
    };
    StoredObject stored = GameData::AsComponent(GameData::CharacterJoint());
    stored.version = 1;
    makeOldLimit(stored["m_LowTwistLimit"], -5, 10);
    makeOldLimit(stored["m_HighTwistLimit"], 5, 30);
    makeOldLimit(stored["m_Swing1Limit"], 7, 20);
    makeOldLimit(stored["m_Swing2Limit"], 8, 2);
    CharacterJoint& limb = *MakeObject<CharacterJoint>();
    ReadStoredWithTypeTree(limb, stored);
    EXPECT_EQ(limb.GetLowTwistLimit(), (SoftJointLimit{-5, 0.5F, 0}));
    EXPECT_EQ(limb.GetTwistLimitSpring(), (SoftJointLimitSpring{30, 1}));
    EXPECT_EQ(limb.GetSwingLimitSpring(), (SoftJointLimitSpring{20, 1}));

    stored = GameData::AsComponent(GameData::ConfigurableJoint());
    stored.version = 1;
    for (const char* name :
         {"m_LinearLimit", "m_LowAngularXLimit", "m_HighAngularXLimit", "m_AngularYLimit", "m_AngularZLimit"})
        makeOldLimit(stored[name], 4, 3);
    stored["m_XDrive"].version = 1;
    stored["m_XDrive"]["maximumForce"] = 9;
    ConfigurableJoint& joint = *MakeObject<ConfigurableJoint>();
    ReadStoredWithTypeTree(joint, stored);
    EXPECT_EQ(joint.GetSettings().linearLimit, (SoftJointLimit{4, 0.5F, 0}));
    EXPECT_EQ(joint.GetSettings().angularYZLimitSpring, (SoftJointLimitSpring{3, 1}));
    EXPECT_EQ(joint.GetSettings().xDrive.maximumForce, kLargestFloat);

    stored = GameData::AsComponent(GameData::HingeJoint());
    stored["m_Limits"] = GameData::Struct("m_Limits", "JointLimits",
                                          {GameData::Float("min", -1), GameData::Float("max", 1),
                                           GameData::Float("minBounce", 0.1F), GameData::Float("maxBounce", 0.3F)});
    HingeJoint& hinge = *MakeObject<HingeJoint>();
    ReadStoredWithTypeTree(hinge, stored);
    EXPECT_EQ(hinge.GetLimits().bounciness, 0.3F);
}

/// Whatever a file says, the world goes on.
TEST_F(StoredPhysicsTest, SettingsOutOfRangeAreRepaired)
{
    StoredObject stored = GameData::DefaultPhysicsManager();
    stored["m_WorldSubdivisions"] = 65536;
    stored["m_BroadphaseType"] = 1;
    stored["m_LayerCollisionMatrix"] = std::vector<uint32_t>{1};
    stored["m_DefaultSolverIterations"] = 1000;
    stored["m_DefaultContactOffset"] = 1e20F;
    stored["m_FrictionType"] = 77;
    stored["m_Gravity"]["y"] = std::numeric_limits<float>::quiet_NaN();
    PhysicsManager& manager = *MakeObject<PhysicsManager>();
    manager.Reset();
    ReadStored(manager, stored);
    manager.CheckConsistency();
    manager.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(manager.GetSettings().worldSubdivisions, 16);
    EXPECT_EQ(manager.GetSettings().defaultSolverIterations, 255);
    EXPECT_EQ(manager.GetSettings().defaultContactOffset, 0.01F);
    EXPECT_EQ(manager.GetSettings().frictionType, 0);
    EXPECT_EQ(manager.GetSettings().gravity, Vector3f(0, -9.81F, 0));
    EXPECT_EQ(manager.GetLayerCollisionMask(0), 1u);
    EXPECT_EQ(manager.GetLayerCollisionMask(31), 0xFFFFFFFF);
    Step();
}

template <class T>
static void ExpectRepairedMass(StoredObject stored)
{
    for (const char* const name : {"m_CenterOfMass", "m_InertiaTensor"})
        stored[name]["x"] = std::numeric_limits<float>::quiet_NaN();
    for (const char* const name : {"m_ImplicitCom", "m_ImplicitTensor"})
        stored[name] = false;
    T& body = *MakeObject<T>();
    ReadStored(body, stored);
    body.CheckConsistency();
    EXPECT_TRUE(body.GetAutomaticCenterOfMass() && body.GetAutomaticInertiaTensor());
}

/// With such a number, the next step ended the game.
TEST_F(StoredPhysicsTest, BodiesWithoutAPlaceForTheirMassFindItThemselves)
{
    ExpectRepairedMass<Rigidbody>(GameData::AsComponent(GameData::Rigidbody()));
    ExpectRepairedMass<ArticulationBody>(GameData::AsBehaviour(GameData::ArticulationBody()));
}

template <class T>
static void DamageNumber(T& component, const char* field, const char* part = nullptr, float damaged = 1e30F)
{
    component.GetGameObject().SetActive(false);
    StoredObject stored = TakeStored(component);
    (part ? stored[field][part] : stored[field]) = damaged;
    ReadStored(component, stored);
    component.CheckConsistency();
    component.AwakeFromLoad(kAwakeDefault);
    component.GetGameObject().SetActive(true);
}

TEST_F(StoredPhysicsTest, ImmenseNumbersTakeNobodyOutOfTheWorld)
{
    const auto makeDoor = [](const char* name, float x) -> Rigidbody&
    {
        auto& door = Add<Rigidbody>(MakeGameObject(name, {x, 2, 0}));
        Add<HingeJoint>(door.GetGameObject()).SetAnchor({1, 0, 0});
        door.SetAutomaticInertiaTensor(false);
        return door;
    };
    Rigidbody &door = makeDoor("Door", 0), &gate = makeDoor("Gate", 3), &hatch = makeDoor("Hatch", 6);
    DamageNumber(door, "m_Mass");
    DamageNumber(gate, "m_InertiaRotation", "x");
    DamageNumber(hatch, "m_InertiaTensor", "x", -1e30F);
    auto& base = Add<ArticulationBody>(MakeGameObject("Base", {9, 2, 0}));
    auto& arm = Add<ArticulationBody>(MakeGameObject("Arm", {10, 2, 0}));
    arm.GetTransform().SetParent(&base.GetTransform());
    base.SetImmovable(true);
    arm.SetJointType(kRevoluteArticulation);
    DamageNumber(arm, "m_AnchorRotation", "y");
    Step(10);
    for (const Component* const component : std::initializer_list<Component*>{&door, &gate, &hatch, &base, &arm})
        EXPECT_TRUE(IsFinite(component->GetTransform().GetPosition())) << component->GetGameObject().GetName();
}

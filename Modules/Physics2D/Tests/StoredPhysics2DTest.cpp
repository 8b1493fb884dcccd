#include "GameData/Physics2DComponents.h"
#include "GameData/SceneComponents.h"
#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CapsuleCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Colliders/CustomCollider2D.h"
#include "Modules/Physics2D/Colliders/EdgeCollider2D.h"
#include "Modules/Physics2D/Colliders/PolygonCollider2D.h"
#include "Modules/Physics2D/Effectors/AreaEffector2D.h"
#include "Modules/Physics2D/Effectors/BuoyancyEffector2D.h"
#include "Modules/Physics2D/Effectors/ConstantForce2D.h"
#include "Modules/Physics2D/Effectors/PlatformEffector2D.h"
#include "Modules/Physics2D/Effectors/SurfaceEffector2D.h"
#include "Modules/Physics2D/Joints/DistanceJoint2D.h"
#include "Modules/Physics2D/Joints/FixedJoint2D.h"
#include "Modules/Physics2D/Joints/HingeJoint2D.h"
#include "Modules/Physics2D/Joints/RelativeJoint2D.h"
#include "Modules/Physics2D/Joints/SliderJoint2D.h"
#include "Modules/Physics2D/Joints/TargetJoint2D.h"
#include "Modules/Physics2D/Joints/WheelJoint2D.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/PhysicsMaterial2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Tilemap/Collider/TilemapCollider2D.h"
#include "Tests/Support/Physics2DSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using GameData::AsBehaviour;
using GameData::AsComponent;
using GameData::StoredObject;

struct StoredPhysics2DTest : testing::Test, Physics2DSystem
{
    template <class T>
    static void ExpectStoredAs(const StoredObject& stored)
    {
        T& object = *MakeObject<T>();
        object.Reset();
        ::ExpectStoredAs(object, stored);
    }
};

TEST_F(StoredPhysics2DTest, EverythingIsStored)
{
    ExpectStoredAs<Physics2DSettings>(GameData::DefaultPhysics2DSettings());
    ExpectStoredAs<PhysicsMaterial2D>(GameData::PhysicsMaterial2D(""));
    ExpectStoredAs<Rigidbody2D>(AsComponent(GameData::Rigidbody2D()));
    ExpectStoredAs<CircleCollider2D>(AsBehaviour(GameData::CircleCollider2D()));
    ExpectStoredAs<BoxCollider2D>(AsBehaviour(GameData::BoxCollider2D()));
    ExpectStoredAs<CapsuleCollider2D>(AsBehaviour(GameData::CapsuleCollider2D()));
    ExpectStoredAs<EdgeCollider2D>(AsBehaviour(GameData::EdgeCollider2D()));
    ExpectStoredAs<PolygonCollider2D>(AsBehaviour(GameData::PolygonCollider2D()));
    ExpectStoredAs<CompositeCollider2D>(AsBehaviour(GameData::CompositeCollider2D()));
    ExpectStoredAs<CustomCollider2D>(AsBehaviour(GameData::CustomCollider2D()));
    ExpectStoredAs<TilemapCollider2D>(AsBehaviour(GameData::TilemapCollider2D()));

    ExpectStoredAs<HingeJoint2D>(AsBehaviour(GameData::HingeJoint2D()));
    ExpectStoredAs<SliderJoint2D>(AsBehaviour(GameData::SliderJoint2D()));
    ExpectStoredAs<WheelJoint2D>(AsBehaviour(GameData::WheelJoint2D()));
    ExpectStoredAs<DistanceJoint2D>(AsBehaviour(GameData::DistanceJoint2D()));
    ExpectStoredAs<SpringJoint2D>(AsBehaviour(GameData::SpringJoint2D()));
    ExpectStoredAs<FixedJoint2D>(AsBehaviour(GameData::FixedJoint2D()));
    ExpectStoredAs<FrictionJoint2D>(AsBehaviour(GameData::FrictionJoint2D()));
    ExpectStoredAs<RelativeJoint2D>(AsBehaviour(GameData::RelativeJoint2D()));
    ExpectStoredAs<TargetJoint2D>(AsBehaviour(GameData::TargetJoint2D()));

    ExpectStoredAs<AreaEffector2D>(AsBehaviour(GameData::AreaEffector2D()));
    ExpectStoredAs<PointEffector2D>(AsBehaviour(GameData::PointEffector2D()));
    ExpectStoredAs<BuoyancyEffector2D>(AsBehaviour(GameData::BuoyancyEffector2D()));
    ExpectStoredAs<PlatformEffector2D>(AsBehaviour(GameData::PlatformEffector2D()));
    ExpectStoredAs<SurfaceEffector2D>(AsBehaviour(GameData::SurfaceEffector2D()));
    ExpectStoredAs<ConstantForce2D>(AsBehaviour(GameData::ConstantForce2D()));
}

TEST_F(StoredPhysics2DTest, OldProjectsKeepTheirSettings)
{
    StoredObject stored = GameData::DefaultPhysics2DSettings();
    stored.version = 3;
    stored["m_SimulationMode"] = GameData::Bool("m_AutoSimulation", false).Align();
    stored["m_AutoSyncTransforms"].name = "nothing";
    stored["m_QueriesHitTriggers"] = false;
    stored["m_QueriesHitTriggers"].name = "m_RaycastsHitTriggers";
    stored["m_LayerCollisionMatrix"] = std::vector<uint32_t>{1, 2};
    Physics2DSettings& settings = *MakeObject<Physics2DSettings>();
    settings.Reset();
    ReadStoredWithTypeTree(settings, stored);
    settings.CheckConsistency();
    EXPECT_EQ(settings.GetSimulationMode(), kSimulate2DByScript);
    EXPECT_TRUE(settings.GetAutoSyncTransforms());
    EXPECT_FALSE(settings.GetQueriesHitTriggers());
    EXPECT_EQ(settings.GetLayerCollisionMask(1), 2u);
    EXPECT_EQ(settings.GetLayerCollisionMask(31), UINT32_MAX);
}

/// Whatever a file says, the world goes on.
TEST_F(StoredPhysics2DTest, SettingsOutOfRangeAreRepaired)
{
    StoredObject stored = GameData::DefaultPhysics2DSettings();
    stored["m_VelocityIterations"] = stored["m_PositionIterations"] = std::numeric_limits<int32_t>::max();
    stored["m_Gravity"]["y"] = std::numeric_limits<float>::quiet_NaN();
    ReadStored(*GetPhysics2DSettings(), stored);
    GetPhysics2DSettings()->AwakeFromLoad(kAwakeFromFile);
    auto& ball = Add<Rigidbody2D>(MakeGameObject("Ball", Vector3f::kZero));
    Step();
    EXPECT_LT(ball.GetVelocity().y, 0);
}

TEST_F(StoredPhysics2DTest, OldComponentsKeepTheirSettings)
{
    StoredObject stored = AsComponent(GameData::Rigidbody2D());
    stored.version = 1;
    stored["m_BodyType"] = GameData::Bool("m_IsKinematic", true).Align();
    stored["m_Constraints"] = GameData::Bool("m_FixedAngle", true).Align();
    Rigidbody2D& body = *MakeObject<Rigidbody2D>();
    ReadStoredWithTypeTree(body, stored);
    EXPECT_EQ(body.GetBodyType(), kKinematicRigidbody);
    EXPECT_EQ(body.GetConstraints(), kFreezeRotation2D);

    stored = AsBehaviour(GameData::CircleCollider2D());
    stored.version = 1;
    stored["m_Offset"].name = "nothing";
    stored.fields.push_back(GameData::Vector2("m_Center", {3, 4}, 0x200000));
    CircleCollider2D& circle = *MakeObject<CircleCollider2D>();
    ReadStoredWithTypeTree(circle, stored);
    EXPECT_EQ(circle.GetOffset(), Vector2f(3, 4));

    stored = AsBehaviour(GameData::HingeJoint2D());
    stored["m_EnableCollision"] = true;
    stored["m_EnableCollision"].name = "m_CollideConnected";
    HingeJoint2D& hinge = *MakeObject<HingeJoint2D>();
    ReadStoredWithTypeTree(hinge, stored);
    EXPECT_TRUE(hinge.GetEnableCollision());
}

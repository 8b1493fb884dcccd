#include "GameData/PhysicsComponents.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

struct PhysicsScenesTest : testing::Test, PhysicsSystem
{
    static float GetHeight(const GameObject& gameObject) { return gameObject.GetTransform()->GetPosition().y; }
};

TEST_F(PhysicsScenesTest, ScenesMayHaveTheirOwnPhysics)
{
    RuntimeScene& room = *GetSceneManager().CreateScene(0);
    RuntimeScene& dream = *GetSceneManager().CreateScene(kLocalPhysics3D);
    const uint32_t local = dream.GetPhysicsScene();
    EXPECT_NE(local, GetDefaultPhysicsScene());
    EXPECT_TRUE(IsPhysicsSceneEmpty(local));

    GameObject& sleeper = MakeGameObject("Sleeper", Vector3f::kZero);
    PlayerSceneManager::MoveRootToScene(*sleeper.GetTransform(), room);
    Add<Rigidbody>(sleeper);
    Add<BoxCollider>(sleeper);
    GameObject& bed = MakeGameObject("Bed", {0, -10, 0}); // stays
    Add<BoxCollider>(bed);
    PlayerSceneManager::MoveRootToScene(*sleeper.GetTransform(), dream);
    EXPECT_FALSE(IsPhysicsSceneEmpty(local));

    Step(10);
    EXPECT_EQ(GetHeight(sleeper), 0);
    for (int i = 0; i < 100; ++i)
        SimulatePhysics(local, 0.02F);
    EXPECT_LT(GetHeight(sleeper), -15); // through the bed

    CapturedLog log;
    GetSceneManager().UnloadScene(&dream);
    EXPECT_EQ(GetPhysicsSceneRecord(local), nullptr);
    SimulatePhysics(local, 0.02F);
    EXPECT_NE(log.GetText().find("invalid scene handle"), std::string::npos);
}

/// They come from a file when the default scene is there already.
TEST_F(PhysicsScenesTest, ProjectSettingsReachTheFirstScene)
{
    GameData::StoredObject stored = GameData::DefaultPhysicsManager();
    stored["m_FrictionType"] = 1;
    stored["m_EnableEnhancedDeterminism"] = true;
    stored["m_Gravity"]["y"] = -1;
    ReadStored(GetPhysicsManager(), stored);
    GetPhysicsManager().AwakeFromLoad(kAwakeFromFile);
    const PxScene& scene = *GetPhysicsSceneRecord(GetDefaultPhysicsScene())->GetPxScene();
    EXPECT_EQ(scene.getFrictionType(), PxFrictionType::eONE_DIRECTIONAL);
    EXPECT_TRUE(scene.getFlags() & PxSceneFlag::eENABLE_ENHANCED_DETERMINISM);
    EXPECT_EQ(scene.getGravity().y, -1);
}

TEST_F(PhysicsScenesTest, TimePassesAsTheProjectSays)
{
    auto& body = Add<Rigidbody>(MakeGameObject("Stone", Vector3f::kZero));
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    GetTimeManager().Update(0);
    GetTimeManager().Update(0);
    const auto falls = [&](PlayerLoopSystem system)
    {
        body.SetPosition(Vector3f::kZero);
        g_PlayerLoopStepTable[size_t(system)]();
        return body.GetPosition().y < 0;
    };
    for (const SimulationMode mode : {kSimulateInFixedUpdate, kSimulateInUpdate, kSimulateByScript})
    {
        GetPhysicsManager().SetSimulationMode(mode);
        EXPECT_EQ(falls(PlayerLoopSystem::FixedUpdate_PhysicsFixedUpdate), mode == kSimulateInFixedUpdate);
        EXPECT_EQ(falls(PlayerLoopSystem::PreLateUpdate_PhysicsLateUpdate), mode == kSimulateInUpdate);
    }
}

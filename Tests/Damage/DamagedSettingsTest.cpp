#include "GameData/SceneComponents.h"
#include "GameData/Texture.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Damage/DamagedNumbers.h"
#include "Tests/Damage/RunningGame.h"
#include "Tests/Damage/SceneKinds.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DamagedData.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace GameData;

// A project's settings, read again while its game runs.

namespace
{
constexpr int kUsualCases = 3;

/// Has something for each of them.
SerializedFile MakeScene()
{
    SerializedFile scene;
    StoredObject camera = Camera();
    camera["m_TargetTexture"] = scene.Add(RenderTexture("view", 32, 32));
    AddBehaviour(scene, AddGameObject(scene, "eye", {.position = {0, 0, -3}}), std::move(camera));
    AddBehaviour(scene, AddGameObject(scene, "sun"), Light());
    constexpr std::string_view kKinds[] = {"Bodies", "Vehicles", "Robots", "Bodies2D", "Clothes", "Paths"};
    for (const SceneKind& kind : GetSceneKinds())
        if (std::ranges::count(kKinds, kind.name))
            kind.fill(scene, AddGameObject(scene, kind.name));
    std::ranges::sort(scene.objects, {}, &StoredObject::pathID); // as they lie in the file
    return scene;
}

struct DamagedSettingsTest : testing::TestWithParam<ManagerSlot>
{
    static void SetUpTestSuite()
    {
        DataFolder data;
        data.bootConfig = {{"force-gfx-direct", ""}, {"job-worker-count", "1"}};
        AddWhatScenesNeed(data);
        data.AddScene("Assets/Home.quarn");
        s_Game = new RunningGame(data, {{"level0", MakeScene().Bytes()}});
        GetTimeManager().SetCaptureDeltaTime(0.05F);
        RunningGame::RunFrames(2);
    }
    static void TearDownTestSuite() { delete s_Game; }

    void Load(const std::string& bytes)
    {
        dynamic_array<uint8_t> data;
        data.assign(bytes.begin(), bytes.end());
        ReadObjectFromVector(manager, data, 0);
        Awake();
    }
    void Awake()
    {
        manager.CheckConsistency();
        manager.AwakeFromLoad(kAwakeFromFile);
    }
    void TryOut()
    {
        const uint32_t newScene = CreatePhysicsScene();
        RunningGame::RunFrames(1);
        ReleasePhysicsScene(newScene);
        Load(sound);
        log.TakeText();
    }

    static inline RunningGame* s_Game;
    CapturedLog log;
    Object& manager = *GetManagerFromContext(GetParam());
    const std::string sound = WriteStored(manager);
};
} // namespace

TEST_P(DamagedSettingsTest, NumbersEndNothing)
{
    StoredObject stored = TakeStored(manager);
    ReadDamagedNumbers(
        {&stored, 1},
        [&]
        {
            Load(StoredBytes(stored));
            TryOut();
        },
        kUsualCases);
}
TEST_P(DamagedSettingsTest, OtherLayoutsEndNothing)
{
    StoredObject stored = TakeStored(manager);
    ReadOtherLayouts(
        {&stored, 1},
        [&]
        {
            ReadStoredWithTypeTree(manager, stored);
            Awake();
            TryOut();
        },
        kUsualCases);
}
TEST_P(DamagedSettingsTest, EndNothing)
{
    ReadDamaged(
        {sound},
        [&](std::span<const uint8_t> bytes)
        {
            Load({bytes.begin(), bytes.end()});
            TryOut();
        },
        kUsualCases);
}
INSTANTIATE_TEST_SUITE_P(, DamagedSettingsTest,
                         testing::Values(kInputManager, kTagManager, kAudioManager, kGraphicsSettings, kTimeManager,
                                         kPhysicsManager, kQualitySettings, kNavMeshProjectSettings, kPhysics2DSettings,
                                         kVFXManager),
                         [](const auto& info) { return std::string(GetManagerClassName(info.param)); });

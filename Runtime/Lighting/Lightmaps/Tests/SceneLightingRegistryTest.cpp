/*
 * Writes four small scenes to a folder, then loads, merges and unloads them to see that lightmap
 * indices, the lightmap mode and light probes stay right. Names carry the expected result:
 * WriteScene gives an object and its lightmap the same name, and CheckLightmaps compares the two
 * through the renderer's current index. Probes are told apart by their x, which equals the scene's
 * number. The constructor writes all files and registers the build settings before the startup
 * scene is made, and Load waits for each operation to finish.
 */
#include "GameData/Lighting.h"
#include "GameData/Managers.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/Texture.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Player/Loading/LoadSceneOperation.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace
{
constexpr int kSceneCount = 4;

struct SceneLightingRegistryTest : testing::Test, GameObjectSystem
{
    SceneLightingRegistryTest()
    {
        BuildSettings* settings = MakeObject<BuildSettings>();
        folder.Write("globalgamemanagers.assets", GameData::BytesWithPreloadData({}));
        for (int i = 0; i < kSceneCount; ++i)
        {
            // The position in this list is the index that Load takes, and WriteScene uses the same
            // number for the level file.
            settings->scenes.push_back(core::Format("Assets/%c.quarn", 'A' + i));
            WriteScene(i);
        }
        settings->AwakeFromLoad(kAwakeFromFile);
        SetManagerPtrInContext(kBuildSettings, settings);
        GetSceneManager().CreateStartupScene();
    }
    // Runs before the base class is torn down, so the preload manager goes while the object system
    // still exists.
    ~SceneLightingRegistryTest() override { DestroyPreloadManager(); }

    /// Scene B has one lightmap, C two, and so on, each with an object of the same name.
    void WriteScene(int number)
    {
        GameData::SerializedFile scene, assets;
        GameData::StoredObject lighting = GameData::LightmapSettings();
        const int32_t assetFile = scene.AddExternal("sharedassets" + std::to_string(number) + ".assets");
        assets.Reserve(); // the preload data come first
        for (int i = 0; i < number; ++i)
        {
            // Scene 2 gets "C0" and "C1"; scene 0 gets no lightmaps.
            const std::string name = std::string(1, char('A' + number)) + std::to_string(i);
            const GameData::ObjectRef texture =
                assets.Add(GameData::Texture2D({.name = name, .width = 1, .height = 1, .pixels = "1234"}));
            lighting["m_Lightmaps"].Append()["m_Lightmap"] = GameData::ObjectRef{assetFile, texture.pathID};
            GameData::StoredObject renderer = GameData::MeshRenderer();
            // The index counts within this scene alone. Once other scenes are loaded too, it has
            // to be shifted to the lightmap's place in the common list.
            renderer["m_LightmapIndex"] = i;
            AddComponent(scene, AddGameObject(scene, name), std::move(renderer));
        }
        // One more object with a one-letter name and no lightmap, whose index must stay -1
        // whatever is loaded.
        AddComponent(scene, AddGameObject(scene, std::string(1, char('A' + number))), GameData::MeshRenderer());
        GameData::StoredObject probes = GameData::LightProbes({{float(number), 0, 0}});
        probes["m_Data"]["m_ProbeSets"].Append()["m_Size"] = 1;
        // Gives each scene's probe set a hash of its own.
        probes["m_Data"]["m_ProbeSets"][0]["m_Hash"]["bytes[0]"] = number + 1;
        lighting["m_LightProbes"] = GameData::ObjectRef{assetFile, assets.Add(std::move(probes)).pathID};
        scene.Add(std::move(lighting));
        folder.Write("level" + std::to_string(number), scene.Bytes());
        folder.Write("sharedassets" + std::to_string(number) + ".assets", GameData::BytesWithPreloadData(assets));
    }

    static void Load(int scene, LoadSceneMode mode)
    {
        LoadSceneOperation* operation = GetSceneManager().LoadSceneAsyncByNameOrIndex("", scene, {.loadMode = mode});
        ASSERT_TRUE(operation);
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
        // The operation is kept until the wait is over, since the caller holds a reference to it.
        operation->Release();
    }

    /// Something of the scene outlives it. Its name is a letter longer from then on.
    static void KeepFirst(RuntimeScene& scene)
    {
        Transform* const root = scene.GetRoots().GetFirst();
        const std::string name = root ? root->GetGameObject().GetName() : "";
        // Two letters mean an object with a lightmap that has not been kept yet. An empty scene,
        // the object without a lightmap and "C0!" from an earlier call are all passed over.
        if (name.size() != 2)
            return;
        root->GetGameObject().SetName((name + "!").c_str());
        GetSceneManager().DontDestroyOnLoad(root->GetGameObject());
    }

    /// Every object finds its own lightmap. Those that have outlived their scene have none.
    static void CheckLightmaps()
    {
        const dynamic_array<LightmapData>& lightmaps = GetLightmapSettings().GetLightmaps();
        const dynamic_array<MeshRenderer*> renderers = FindAllObjects<MeshRenderer>();
        size_t lightmapped = 0;
        for (const MeshRenderer* renderer : renderers)
        {
            std::string name = renderer->GetGameObject().GetName();
            const int32_t index = renderer->GetLightmapIndex(kStaticLightmap);
            // A kept object whose scene is gone. While its scene is still loaded it has an index,
            // and is checked below like the others.
            if (name.size() == 3 && index == -1)
                continue;
            // Cuts off the mark of kept objects: "C0!" becomes "C0", the name of its lightmap.
            name.resize(std::min<size_t>(name.size(), 2));
            if (name.size() == 1)
            {
                EXPECT_EQ(index, -1);
                continue;
            }
            ++lightmapped;
            // As size_t, an index of -1 is huge and fails here, before it is used on the list.
            ASSERT_LT(size_t(index), lightmaps.size()) << name;
            EXPECT_EQ(lightmaps[index].m_Lightmap->GetName(), name);
        }
        // Each lightmap was written for one renderer, so equal counts show that no lightmap of an
        // unloaded scene is left behind.
        EXPECT_EQ(lightmapped, lightmaps.size());
        EXPECT_EQ(GetLightmapSettingsData()->lightmaps.size(), lightmaps.size());
    }

    CapturedLog log;
};
} // namespace

TEST_F(SceneLightingRegistryTest, ObjectsKeepTheirLightmapsAsScenesComeAndGo)
{
    // A fixed seed, so that a failing step can be reached again.
    std::mt19937 random(1);
    PlayerSceneManager& scenes = GetSceneManager();
    Load(2, kLoadSceneSingle);
    CheckLightmaps();
    for (int step = 0; step < 60; ++step)
    {
        SCOPED_TRACE(step);
        RuntimeScene* const any = scenes.GetSceneAt(random() % scenes.GetSceneCount());
        switch (random() % 7)
        {
        case 0:
            // A single load closes the other scenes, so it waits until more than six have piled
            // up.
            if (scenes.GetSceneCount() > 6)
                Load(int(random() % kSceneCount), kLoadSceneSingle);
            break;
        case 1:
            scenes.SetActiveScene(any);
            break;
        case 2:
            // The last scene is left loaded.
            if (scenes.GetSceneCount() > 1)
                scenes.UnloadScene(any, true);
            break;
        case 3:
            scenes.MergeScenes(*any, *scenes.GetActiveScene());
            break;
        case 4:
            KeepFirst(*any);
            break;
        // Cases 5 and 6 both end here, which makes loading the likeliest step.
        default:
            Load(int(random() % kSceneCount), kLoadSceneAdditive);
        }
        CheckLightmaps();
    }
}

TEST_F(SceneLightingRegistryTest, LightmapsKeepTheirModeInScenesThatHaveNone)
{
    PlayerSceneManager& scenes = GetSceneManager();
    Load(2, kLoadSceneSingle);
    LightmapSettings& first = GetLightmapSettings();
    first.SetLightmapsMode(kLightmapsNonDirectional);
    Load(0, kLoadSceneAdditive);
    scenes.SetActiveScene(scenes.GetSceneAt(1));
    // Makes sure that the active settings really are those of scene A, so that the mode checked
    // below has been carried over and not just left in the first object.
    EXPECT_NE(&GetLightmapSettings(), &first);
    CheckLightmaps();
    EXPECT_EQ(GetLightmapSettings().GetLightmapsMode(), kLightmapsNonDirectional);
}

TEST_F(SceneLightingRegistryTest, LightProbesComeAndGoWithTheirScenes)
{
    const auto getProbes = []
    {
        // Brings the joined probe data up to date before their positions are read.
        TetrahedralizeCurrentLightProbes(false);
        std::string places;
        // One digit for each probe, in order: scenes 1, 2 and 3 give "123".
        for (const Vector3f& position : GetCurrentLightProbes().GetSharedData().data.m_Positions)
            places += std::to_string(int(position.x));
        return places;
    };
    PlayerSceneManager& scenes = GetSceneManager();
    Load(1, kLoadSceneSingle);
    EXPECT_EQ(getProbes(), "1");
    Load(2, kLoadSceneAdditive);
    Load(3, kLoadSceneAdditive);
    EXPECT_EQ(getProbes(), "123");
    // Scene C goes into D and leaves the list, so D is now at position 1. Unloading it has to take
    // the probes of both away, which leaves "1".
    scenes.MergeScenes(*scenes.GetSceneAt(1), *scenes.GetSceneAt(2));
    EXPECT_EQ(getProbes(), "123");
    scenes.UnloadScene(scenes.GetSceneAt(1), true);
    EXPECT_EQ(getProbes(), "1");
    Load(3, kLoadSceneSingle);
    EXPECT_EQ(getProbes(), "3");
}

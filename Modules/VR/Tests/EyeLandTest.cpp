/*
 * Builds hilly ground with two layers, trees and grass on a mock headset and checks that the
 * window shows the same picture for each of three stereo paths. The fixture's constructor makes
 * the scene once. The test then changes the player setting and restarts the device manager for
 * each path, so that the same objects are seen again. The picture of the first path, multi-pass,
 * is the measure for the others.
 */
#include "Modules/Terrain/Tests/TerrainScene.h"
#include "Modules/VR/Tests/VRSystem.h"
#include "Modules/VR/VRDeviceSDKTable.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/GameData/Mesh.h"
#include "Tests/Support/SceneObjects.h"

#include <cmath>

// Both eyes see the same land, whether they are drawn one after the other or at once.

namespace
{
struct EyeLandTest : testing::Test, VRSystem
{
    EyeLandTest() : VRSystem({"MockHMD"}, 256, 128)
    {
        SetTerrainModuleInterface(&TerrainManager::Get());
        for (const char* shader : {"TerrainBase", "TerrainBaseGen", "TerrainNormalmap", "TreeSoftOcclusionRendertex",
                                   "BillboardTree", "CameraFacingBillboardTree", "BlitTexArraySlice"})
            AddEngineShader(shader);
        AddShader(GameData::TerrainAddPassShader(ReadEngineShader("TerrainStandard")));
        GetRenderSettings().SetAmbientSkyColor({0.3F, 0.3F, 0.4F, 1});
        Light& sun = TerrainScene::Add<Light>({0, 100, 0}, {0.7F, 0.8F, 0});
        sun.SetType(kLightDirectional);
        Camera& camera = TerrainScene::Add<Camera>({32, 18, -6}, {0.4F, 0, 0});
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor({0.3F, 0.5F, 1, 1});
        // The rig holds the place and the tilt, as the camera beneath it follows the head.
        Transform& rig = *MakeGameObject("Rig", {32, 18, -6}).GetTransform();
        camera.GetGameObject().GetTransform()->SetParent(&rig);
        rig.SetRotation(EulerToQuaternion({0.4F, 0, 0}));

        Terrain& terrain = TerrainScene::Add<Terrain>({0, 0, 0}, Vector3f::kZero);
        terrain.SetMaterialTemplate(Material::CreateMaterial(AddEngineShader("TerrainStandard"), 0));
        TerrainData& data = TerrainScene::MakeGround(
            65, {64, 20, 64},
            [](float x, float z) { return 0.3F + 0.1F * std::sin(x * 0.2F) + 0.1F * std::cos(z * 0.23F); });
        const PPtr<TerrainLayer> layers[] = {TerrainScene::MakeLayer({0.3F, 0.7F, 0.2F, 1}, 8),
                                             TerrainScene::MakeLayer({0.6F, 0.6F, 0.6F, 1}, 8)};
        data.GetSplatDatabase().SetTerrainLayers(layers);
        // The prefab itself stands far below the ground, out of view; only its copies in the tree
        // database are seen.
        GameObject& tree =
            AddMeshObject(MakeMesh(GameData::CubeMesh()),
                          *Material::CreateMaterial(AddEngineShader("TreeSoftOcclusion"), 0), {0, -1000, 0}, {2, 5, 2})
                .GetGameObject();
        dynamic_array<TreePrototype> trees;
        trees.push_back({.prefab = &tree});
        data.GetTreeDatabase().SetPrototypes(trees);
        // Makes a grid of 4 by 3: tree 7 has column 3 and row 1, which gives x 0.85 and z 0.4.
        for (int i = 0; i < 12; ++i)
            data.GetTreeDatabase().AddTree({.position = {float(i % 4) * 0.25F + 0.1F, 0, float(i / 4) * 0.3F + 0.1F},
                                            .widthScale = 1,
                                            .heightScale = 1,
                                            .color = {255, 200, 100, 255},
                                            .lightmapColor = {255, 255, 255, 255}});
        DetailDatabase& details = data.GetDetailDatabase();
        const char* const shaders[] = {"TerrainGrassBillboard", "TerrainDetail", "TerrainGrass"};
        // The render mode is the index here, so the order of the names counts.
        for (int mode = 0; mode < 3; ++mode)
            details.m_DefaultShaders[mode] = &AddEngineShader(shaders[mode]);
        details.SetDetailScatterMode(kDetailScatterInstanceCount);
        details.SetDetailResolution(4, 8);
        dynamic_array<DetailPrototype> kinds;
        for (const DetailRenderMode mode : {kDetailGrass, kDetailGrassBillboard})
        {
            DetailPrototype& grass = kinds.emplace_back();
            grass.prototypeTexture = static_cast<TerrainLayer*>(layers[0])->m_DiffuseTexture;
            grass.renderMode = mode;
        }
        details.SetDetailPrototypes(kinds);
        // Each kind fills 16 * 16 = 256 cells, kind 0 from x 0 to 15 and kind 1 from 16 to 31, so
        // they don't overlap.
        for (const int32_t kind : {0, 1})
            details.SetLayers({kind * 16, 0, 16, 16}, kind, std::vector<int32_t>(256, 1).data());
        terrain.SetTerrainData(&data);
        // The last row of trees, at 0.7 * 64 = 44.8, is 50.8 beyond the camera's z of -6 and
        // becomes billboards. The first, at 6.4, stays near enough for meshes.
        terrain.GetSettings().treeBillboardDistance = 35;
    }
    ~EyeLandTest() override
    {
        // Objects go first, while the terrain interface is still set.
        DestroyGameObjects();
        SetTerrainModuleInterface(nullptr);
    }
};
} // namespace

TEST_F(EyeLandTest, LooksTheSameHoweverItIsDrawn)
{
    Picture first;
    for (const StereoRenderingPath path : {kStereoMultiPass, kStereoSinglePass, kStereoSinglePassInstanced})
    {
        // Set before the restart, so that the device starts with this path.
        GetPlayerSettings().m_StereoRenderingPath = path;
        VRDeviceManager::Cleanup();
        VRDeviceManager::Initialize();
        StartPlayer();
        PlayFrame();
        PlayFrame();
        const Picture seen = window.GetPicture();
        if (path == kStereoMultiPass)
            first = seen;
        // The first round compares the picture with itself; only the later two can fail.
        EXPECT_TRUE(seen.LooksLike(first)) << path << " " << seen.CountDifferences(first);
    }
    log.TakeText();
}

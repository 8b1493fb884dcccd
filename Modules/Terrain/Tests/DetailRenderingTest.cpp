#include "Modules/Terrain/Tests/TerrainScene.h"

#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>

namespace
{
struct DetailRenderingTest : testing::Test, TerrainScene
{
    DetailRenderingTest() : TerrainScene(320, 200)
    {
        const char* const shaders[] = {"TerrainGrassBillboard", "TerrainDetail", "TerrainGrass"};
        for (int mode = 0; mode < 3; ++mode)
            details.m_DefaultShaders[mode] = &AddEngineShader(shaders[mode]);
        const PPtr<TerrainLayer> earth = MakeLayer({0.5F, 0.4F, 0.3F, 1}, 8);
        data.GetSplatDatabase().SetTerrainLayers({&earth, 1});
        details.SetDetailScatterMode(kDetailScatterInstanceCount);
        details.SetDetailResolution(8, 8);
        Look({32, 9, 12}, {0.35F, 0, 0});
    }

    /// Three blades, which grow narrower.
    static Texture2D* MakeBlades()
    {
        auto* texture = Texture2D::Create();
        texture->InitTextureFromGraphicsFormat(32, 32, kFormatRGBA8_UNorm);
        std::vector<ColorRGBAf> pixels;
        for (int y = 0; y < 32; ++y)
            for (int x = 0; x < 32; ++x)
            {
                const float away = std::fabs(float(x % 11) - 5);
                pixels.emplace_back(1, 1, 1, away < 4 - float(y) / 8 ? 1 : 0);
            }
        texture->SetPixels({0, 0, 32, 32}, pixels.size(), pixels.data(), 0);
        texture->Apply();
        return texture;
    }
    static DetailPrototype MakeGrass(DetailRenderMode mode)
    {
        DetailPrototype grass;
        grass.prototypeTexture = MakeBlades();
        grass.renderMode = mode;
        return grass;
    }
    /// Everywhere to the left, or everywhere to the right.
    void Plant(int32_t prototype, int32_t count, bool isLeft)
    {
        const std::vector<int32_t> amounts(32 * 64, count);
        details.SetLayers({isLeft ? 0 : 32, 0, 32, 64}, prototype, amounts.data());
    }

    void ShowCones();

    TerrainData& data = MakeGround(65, {64, 10, 64}, [](float x, float z) { return 0.2F + 0.2F * std::sin(x * 0.2F); });
    DetailDatabase& details = data.GetDetailDatabase();
};

TEST_F(DetailRenderingTest, GrassOfBothKinds)
{
    dynamic_array<DetailPrototype> kinds;
    kinds.push_back(MakeGrass(kDetailGrass));
    kinds.push_back(MakeGrass(kDetailGrassBillboard));
    details.SetDetailPrototypes(kinds);
    Plant(0, 3, true);
    Plant(1, 3, false);
    AddTerrain(data);
    RenderFrame();
    EXPECT_TRUE(window.Shows("Grass"));
    ExpectEffectsToKnowAll();
    details.SetDetailResolution(4, 8); // and so all of it is gone
    RenderFrame();
    EXPECT_TRUE(window.Shows("NoGrass"));
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(DetailRenderingTest, GrassSwaysAlikeForNewCameras)
{
    details.SetDetailPrototypes(dynamic_array<DetailPrototype>(1, MakeGrass(kDetailGrass)));
    Plant(0, 3, true);
    Terrain& terrain = AddTerrain(data);
    GetTimeManager().SetCaptureDeltaTime(1);
    for (int i = 0; i < 20; ++i)
        GetTimeManager().Update(0);
    RenderFrame();
    GetTimeManager().Update(0);
    RenderFrame();
    const Picture before = window.GetPicture();
    terrain.Flush();
    RenderFrame();
    EXPECT_EQ(window.GetPicture().CountDifferences(before), 0U);
}

TEST_F(DetailRenderingTest, GrassIsAsGreenInLinearColors)
{
    GetPlayerSettings().m_ActiveColorSpace = kLinearColorSpace;
    details.m_DefaultShaders[kDetailGrass] = &AddEngineShader("TerrainGrass"); // which has linear colours now
    DetailPrototype grass = MakeGrass(kDetailGrass);
    grass.healthyColor = grass.dryColor = {0.5F, 0.5F, 0.5F, 1};
    const dynamic_array<DetailPrototype> kinds(1, grass);
    details.SetDetailPrototypes(kinds);
    Plant(0, 16, false);
    Plant(0, 16, true);
    sun.SetIntensity(0);
    GetRenderSettings().SetAmbientSkyColor({1, 1, 1, 1});
    AddTerrain(data);
    RenderFrame();
    int brightest = 0;
    for (int x = 0; x < 320; ++x)
        brightest = std::max(brightest, int(window.GetPixel(x, 40)[0]));
    EXPECT_NEAR(brightest, 55, 2);
}

/// Cones, once as one mesh, and once as instances with a material of their own.
void DetailRenderingTest::ShowCones()
{
    auto* const cone = CreateEngineObject<Mesh>();
    const Vector3f corners[] = {{0, 1, 0}, {0.4F, 0, 0}, {0, 0, -0.4F}, {-0.4F, 0, 0}, {0, 0, 0.4F}};
    const uint16_t triangles[] = {0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 1};
    const float uvs[10] = {};
    cone->SetVertices(corners, 5);
    cone->SetNormals(corners, 5);
    cone->SetUv(0, uvs, 2, 5);
    cone->SetIndices(triangles, 12, 0, kPrimitiveTriangles);
    GameData::StoredObject stored = TakeStored(*cone);
    stored["m_IsReadable"] = false; // by scripts: the build has it keep its vertices
    stored["m_KeepVertices"] = true;
    ReadStored(*cone, stored);
    cone->AwakeFromLoad(kAwakeFromFile);
    const auto makePrefab = [&](Shader& shader)
    {
        GameObject& prefab = Add<MeshRenderer>({0, -100, 0}, Vector3f::kZero).GetGameObject();
        prefab.GetComponent<MeshRenderer>()->SetMaterial(Material::CreateMaterial(shader, 0)->GetInstanceID(), 0);
        AddComponentByName(prefab, "MeshFilter");
        prefab.GetComponent<MeshFilter>()->SetSharedMesh(cone);
        return &prefab;
    };
    dynamic_array<DetailPrototype> kinds;
    for (const bool isInstanced : {false, true})
    {
        DetailPrototype& kind = kinds.emplace_back();
        kind.usePrototypeMesh = 1;
        kind.renderMode = kDetailVertexLit;
        kind.useInstancing = isInstanced;
        kind.prototype = makePrefab(isInstanced ? AddShaderFile("Modules/Terrain/Tests/Cone.shader")
                                                : AddEngineShader("UnlitColor"));
    }
    details.SetDetailPrototypes(kinds);
    Plant(0, 1, true);
    Plant(1, 1, false);
    Terrain& terrain = AddTerrain(data);
    for (int frame = 0; frame < 4; ++frame) // from the third on with buffers that are kept
    {
        RenderFrame();
        EXPECT_TRUE(window.Shows("Cones"));
    }

    // Elsewhere it looks the same from there.
    terrain.GetTransform().SetPosition({100, 5, 0});
    Look({132, 14, 12}, {0.35F, 0, 0});
    RenderFrame();
    EXPECT_TRUE(window.Shows("Cones"));
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(DetailRenderingTest, MeshesAndInstances)
{
    ShowCones();
}

struct DetailBuffersTest : OffscreenCompute, DetailRenderingTest
{
};

TEST_F(DetailBuffersTest, MeshesAndInstances)
{
    ShowCones();
}

struct DetailsOnMetalTest : OffscreenMetal, DetailRenderingTest
{
};

TEST_F(DetailsOnMetalTest, MeshesAndInstances)
{
    ShowCones();
}
} // namespace

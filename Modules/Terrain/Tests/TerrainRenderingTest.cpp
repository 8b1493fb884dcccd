#include "Modules/Terrain/Tests/TerrainScene.h"

#include "GameData/Texture.h"
#include "Modules/Terrain/Passes/TerrainPassMaterials.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Lighting/Projectors/Projector.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>
#include <cmath>

namespace
{
struct TerrainPictures : TerrainScene
{
    TerrainPictures() : TerrainScene(320, 200) {}

    /// Hills that go on across borders.
    static TerrainData& MakeHills(float firstX)
    {
        TerrainData& data =
            MakeGround(129, {128, 30, 128},
                       [firstX](float x, float z)
                       { return 0.5F + 0.25F * std::sin((x + firstX) * 0.11F) + 0.2F * std::cos(z * 0.13F); });
        const PPtr<TerrainLayer> grass = MakeLayer({0.4F, 0.6F, 0.2F, 1}, 8);
        data.GetSplatDatabase().SetTerrainLayers({&grass, 1});
        return data;
    }

    /// Stripes of five layers, which take two passes.
    Terrain& AddStripes()
    {
        TerrainData& data = MakeHills(0);
        Terrain& terrain = AddTerrain(data);
        dynamic_array<PPtr<TerrainLayer>> layers;
        for (const ColorRGBAf color :
             {ColorRGBAf(0.3F, 0.7F, 0.2F, 1), ColorRGBAf(0.6F, 0.6F, 0.6F, 1), ColorRGBAf(0.9F, 0.8F, 0.5F, 1),
              ColorRGBAf(0.2F, 0.3F, 0.8F, 1), ColorRGBAf(0.9F, 0.2F, 0.1F, 1)})
            layers.push_back(MakeLayer(color, 8));
        SplatDatabase& splats = data.GetSplatDatabase();
        splats.SetTerrainLayers(layers);
        splats.SetAlphamapResolution(32);
        std::vector<float> weights;
        for (int z = 0; z < 32; ++z)
            for (int x = 0; x < 32; ++x)
                for (int layer = 0; layer < 5; ++layer)
                    weights.push_back(layer == x * 5 / 32 ? 1 : 0);
        splats.SetAlphamaps({0, 0, 32, 32}, weights.data());
        Look({64, 60, -20}, {0.7F, 0, 0});
        return terrain;
    }
    std::vector<ColorRGBA32> TakePixels()
    {
        RenderFrame();
        window.Activate();
        Texture2D& picture = *Texture2D::Create();
        picture.InitTextureFromGraphicsFormat(window.width, window.height, kFormatRGBA8_UNorm);
        picture.ReadPixels(0, 0, 0, window.width, window.height, 0, 0, false, false);
        std::vector<ColorRGBA32> pixels(size_t(window.width) * size_t(window.height));
        picture.GetPixels32(0, pixels.data(), pixels.size());
        DeleteObjectInternal(&picture);
        return pixels;
    }
    ColorRGBA32 TakeMiddlePixel() { return TakePixels()[size_t(window.width) * size_t(window.height + 1) / 2]; }
    /// The middle of ground that rises by so much a metre, or is even and has a normal map which says so. Its last
    /// layer covers it.
    ColorRGBA32 ShowSlope(const Vector2f& rise, bool isPainted, int layerCount)
    {
        TerrainData& data = MakeGround(
            33, {32, 20, 32},
            [&](float x, float z) { return isPainted ? 0.5F : 0.5F + (rise.x * (x - 16) + rise.y * (z - 16)) / 20; });
        dynamic_array<PPtr<TerrainLayer>> layers;
        for (int i = 0; i < layerCount; ++i)
            layers.push_back(MakeLayer({1, 1, 1, 1}, 1000));
        if (isPainted)
        {
            const Vector3f normal = Normalize(Vector3f(-rise.x / 2, -rise.y / 2, 1));
            const std::vector<ColorRGBAf> texels(64,
                                                 {normal.x / 2 + 0.5F, normal.y / 2 + 0.5F, normal.z / 2 + 0.5F, 1});
            auto* normals = Texture2D::Create();
            normals->InitTextureFromGraphicsFormat(8, 8, kFormatRGBA8_UNorm);
            normals->SetPixels({0, 0, 8, 8}, texels.size(), texels.data(), 0);
            normals->Apply();
            layers.back()->m_NormalMapTexture = normals;
            layers.back()->m_NormalScale = 2;
        }
        SplatDatabase& splats = data.GetSplatDatabase();
        splats.SetTerrainLayers(layers);
        splats.SetAlphamapResolution(16);
        std::vector<float> weights(size_t(16) * 16 * size_t(layerCount));
        for (size_t i = size_t(layerCount) - 1; i < weights.size(); i += size_t(layerCount))
            weights[i] = 1;
        splats.SetAlphamaps({0, 0, 16, 16}, weights.data());
        Terrain& terrain = AddTerrain(data);
        terrain.SetDrawInstanced(layerCount > 1);
        const ColorRGBA32 middle = TakeMiddlePixel();
        DestroyObjectImmediate(&terrain.GetGameObject());
        return middle;
    }
    void ExpectNormalMapsToLookLikeSlopes()
    {
        sun.SetIntensity(0.5F);
        Light& moon = Add<Light>({0, 100, 0}, {0.9F, -1.2F, 0}); // has a pass of its own
        moon.SetType(kLightDirectional);
        moon.SetIntensity(0.3F);
        Look({16, 30, 16}, {1.5707963F, 0, 0});
        for (const Vector2f rise : {Vector2f(0.5F, 0), Vector2f(0, -0.5F)})
            for (const int layerCount : {1, 5})
            {
                SCOPED_TRACE(testing::Message() << rise.x << ", " << layerCount);
                EXPECT_NEAR(ShowSlope(rise, true, layerCount).g, ShowSlope(rise, false, layerCount).g, 3);
            }
    }
    /// Counts the pixels where there is no ground.
    int CountGaps() { return int(std::ranges::count(TakePixels(), ColorRGBA32(255, 0, 255, 255))); }
};

struct TerrainRenderingTest : testing::Test, TerrainPictures
{
};

TEST_F(TerrainRenderingTest, GroundOfSeveralLayers)
{
    Terrain& terrain = AddStripes();
    camera.SetDepthTextureMode(kDepthTextureDepthNormals); // its shader knows instances, but not those of the ground
    for (const bool isInstanced : {false, true})
    {
        SCOPED_TRACE(isInstanced);
        terrain.SetDrawInstanced(isInstanced);
        terrain.GetSettings().splatMapDistance = 1000;
        RenderFrame();
        EXPECT_TRUE(window.Shows("Layers"));
        terrain.GetSettings().splatMapDistance = 0; // all of it is far away
        RenderFrame();
        EXPECT_TRUE(window.Shows("BaseMap"));
    }
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(TerrainRenderingTest, AnyMaterialShowsTheGround)
{
    Terrain& terrain = AddStripes();
    terrain.SetMaterialTemplate(Material::CreateMaterial(AddEngineShader("UnlitColor"), 0));
    const std::vector<ColorRGBA32> plain = TakePixels();
    terrain.SetDrawInstanced(true);
    EXPECT_TRUE(TakePixels() == plain) << "in the first frame already";
    terrain.SetMaterialTemplate(material);
    RenderFrame();
    EXPECT_TRUE(terrain.GetPassMaterials()->IsInstanced());
    EXPECT_TRUE(window.Shows("Layers"));
}

TEST_F(TerrainRenderingTest, BlobShadowsLieOnTheGround)
{
    constexpr char kBlobShader[] = R"(
#pragma shader Test/Blob
#pragma pass
#pragma state zWrite Off srcBlend DstColor destBlend Zero colMask RGB offsetFactor -1 offsetUnits -1
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
out vec4 color;
void main() { color = vec4(0.25); }
)";
    Terrain& terrain = AddStripes();
    Look({64, 60, 64}, {1.5707963F, 0, 0});
    auto& projector = Add<Projector>({64, 50, 64}, {1.5707963F, 0, 0});
    projector.SetMaterial(Material::CreateMaterial(AddShader(GameData::ReadShaderSource(kBlobShader)), 0));
    const ColorRGBA32 shadow = TakeMiddlePixel();
    terrain.SetDrawInstanced(true);
    TakePixels(); // finds out that the projector's shader doesn't know patches
    EXPECT_EQ(TakeMiddlePixel(), shadow);
    projector.SetEnabled(false);
    EXPECT_GT(TakeMiddlePixel().g, 2 * shadow.g);
}

TEST_F(TerrainRenderingTest, NormalMapsLookLikeSlopes)
{
    ExpectNormalMapsToLookLikeSlopes();
}

TEST_F(TerrainRenderingTest, LayersKeepToTheirRange)
{
    TerrainLayer* const layer = MakeLayer({0.6F, 0.6F, 0.6F, 1}, 1000);
    layer->m_DiffuseRemapMin = {0.2F, 0.2F, 0.2F, 0};
    layer->m_DiffuseRemapMax = {0.7F, 0.7F, 0.7F, 1};
    const PPtr<TerrainLayer> layers[] = {layer};
    TerrainData& data = MakeHills(0);
    data.GetSplatDatabase().SetTerrainLayers(layers);
    Terrain& terrain = AddTerrain(data);
    sun.SetEnabled(false);
    GetRenderSettings().SetAmbientSkyColor({1, 1, 1, 1});
    Look({64, 60, 64}, {1.5707963F, 0, 0});
    EXPECT_NEAR(TakeMiddlePixel().g, 127, 1);
    terrain.GetSettings().splatMapDistance = 0;
    EXPECT_NEAR(TakeMiddlePixel().g, 127, 1);
}

TEST_F(TerrainRenderingTest, TwoSunsAddUp)
{
    AddStripes();
    GetRenderSettings().SetAmbientSkyColor({0, 0, 0, 1});
    Light& moon = Add<Light>({0, 100, 0}, {0.9F, -1.2F, 0});
    moon.SetType(kLightDirectional);
    moon.SetIntensity(0.3F);
    sun.SetIntensity(0.5F);
    const std::vector<ColorRGBA32> both = TakePixels();
    sun.SetEnabled(false);
    const std::vector<ColorRGBA32> night = TakePixels();
    sun.SetEnabled(true);
    moon.SetEnabled(false);
    const std::vector<ColorRGBA32> day = TakePixels();
    int mostOff = 0;
    for (size_t i = 0; i < both.size(); ++i)
        if (both[i] != ColorRGBA32(255, 0, 255, 255))
            mostOff = std::max(mostOff, std::abs(both[i].g - day[i].g - night[i].g));
    EXPECT_LE(mostOff, 2);
}

TEST_F(TerrainRenderingTest, LightmapsLieOnTheGround)
{
    Terrain& terrain = AddStripes();
    sun.SetEnabled(false);
    GetRenderSettings().SetAmbientSkyColor({1, 1, 1, 1});
    const std::vector<ColorRGBA32> inWhiteLight = TakePixels();
    GetRenderSettings().SetAmbientSkyColor({0, 0, 0, 1});
    SetManagerPtrInContext(kLightmapSettings, MakeObject<LightmapSettings>());
    GetLightmapSettings().SetLightmaps({{.m_Lightmap = GetBuiltinWhiteTexture()}});
    const Texture2D& realtime = MakeTexture({.name = "light", .width = 1, .height = 1, .pixels = "\xFF\xFF\xFF\x33"});
    GetLightmapSettings().SetRealtimeLightmapTextures(
        {{.color = realtime.GetTextureID()}, {.color = GetBuiltinBlackTexture()->GetTextureID()}});
    constexpr std::pair<int32_t, int32_t> kLightmaps[] = {{0, -1}, {-1, 0}, {0, 1}}; // baked, and worked out now
    for (const auto& [bakedIndex, realtimeIndex] : kLightmaps)
        for (const bool isInstanced : {false, true})
        {
            SCOPED_TRACE(realtimeIndex);
            terrain.SetDrawInstanced(isInstanced);
            terrain.SetLightmapIndex(kStaticLightmap, -1);
            terrain.SetLightmapIndex(kDynamicLightmap, -1);
            EXPECT_FALSE(TakePixels() == inWhiteLight);
            terrain.SetLightmapIndex(kStaticLightmap, bakedIndex);
            terrain.SetLightmapIndex(kDynamicLightmap, realtimeIndex);
            const std::vector<ColorRGBA32> lit = TakePixels();
            int mostOff = 0;
            for (size_t i = 0; i < lit.size(); ++i)
                mostOff = std::max(mostOff, std::abs(lit[i].g - inWhiteLight[i].g));
            EXPECT_LE(mostOff, 1);
        }
}

TEST_F(TerrainRenderingTest, NeighborsMeetWithoutAGap)
{
    Terrain& left = AddTerrain(MakeHills(0));
    Terrain& right = AddTerrain(MakeHills(128), {128, 0, 0});
    left.SetNeighbors({.right = &right});
    right.SetNeighbors({.left = &left});
    for (const bool isInstanced : {false, true})
    {
        left.SetDrawInstanced(isInstanced);
        for (int i = 0; i < 20; ++i)
        {
            Look({60 + 7 * float(i), 40, 55 + float(i)}, {1.5F, float(i), 0});
            EXPECT_EQ(CountGaps(), 0) << i;
        }
        Look({128, 45, 20}, {0.8F, 0, 0});
        RenderFrame();
        EXPECT_TRUE(window.Shows("Border"));
    }

    const auto holes = std::make_unique<bool[]>(14 * 8);
    left.GetTerrainData()->GetHeightmap().SetHoles({114, 36, 14, 8}, holes.get(), false);
    RenderFrame();
    EXPECT_TRUE(window.Shows("Hole"));
    right.SetDrawInstanced(false);
    RenderFrame();
    EXPECT_TRUE(window.Shows("Hole"));
    left.SetDrawInstanced(true);
    ExpectEffectsToKnowAll();
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(TerrainRenderingTest, ChangesLookAsIfTheyHadAlwaysBeenThere)
{
    Terrain& left = AddTerrain(MakeHills(0));
    Terrain& right = AddTerrain(MakeHills(128), {128, 0, 0});
    left.SetNeighbors({.right = &right});
    right.SetNeighbors({.left = &left});
    Look({118, 45, 10}, {0.7F, 0, 0});
    Heightmap& ground = left.GetTerrainData()->GetHeightmap();
    const auto dig = [&](int32_t z)
    {
        const bool holes[100] = {};
        ground.SetHoles({110, z, 10, 10}, holes, false);
    };
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"heights at the border",
         [&]
         {
             const std::vector<float> heights(7 * 20, 0.2F);
             ground.SetHeights({122, 20, 7, 20}, heights.data(), false);
         }},
        {"moved up",
         [&] {
             right.GetTransform().SetPosition({128, 3, 0});
         }},
        {"a hole", [&] { dig(20); }},
        {"another hole", [&] { dig(35); }},
        {"a third one", [&] { dig(50); }},
        {"gone and back",
         [&]
         {
             left.SetEnabled(false);
             TakePixels();
             left.SetEnabled(true);
         }},
        {"heights while those beside it are hidden", [&]
         {
             const std::vector<float> heights(7 * 20, 0.3F);
             right.GetSettings().drawHeightmap = false;
             ground.SetHeights({122, 60, 7, 20}, heights.data(), false);
             TakePixels();
             right.GetSettings().drawHeightmap = true;
         }}};
    for (const bool isInstanced : {false, true})
    {
        left.SetDrawInstanced(isInstanced);
        for (const auto& [name, change] : changes)
        {
            TakePixels();
            change();
            const std::vector<ColorRGBA32> changed = TakePixels();
            for (const bool isEnabled : {false, true})
                for (Terrain* terrain : {&left, &right})
                    terrain->SetEnabled(isEnabled);
            EXPECT_TRUE(changed == TakePixels()) << name;
        }
    }
}

TEST_F(TerrainRenderingTest, HillsThrowShadows)
{
    GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(300);
    sun.SetShadows(kShadowHard);
    sun.GetTransform().SetRotation(EulerToQuaternion({0.25F, 0.8F, 0}));
    Terrain& terrain = AddTerrain(MakeHills(0));
    Look({64, 70, -10}, {0.7F, 0, 0});
    for (const bool isInstanced : {false, true})
    {
        SCOPED_TRACE(isInstanced);
        terrain.SetDrawInstanced(isInstanced);
        RenderFrame();
        EXPECT_TRUE(window.Shows("Shadows"));
    }
    EXPECT_EQ(log.TakeText(), "");
}

struct TerrainOnMetalTest : testing::Test, OffscreenMetal, TerrainPictures
{
};

TEST_F(TerrainOnMetalTest, LooksTheSame)
{
    Terrain& terrain = AddStripes();
    for (const bool isInstanced : {false, true})
    {
        SCOPED_TRACE(isInstanced);
        terrain.SetDrawInstanced(isInstanced);
        RenderFrame();
        EXPECT_TRUE(window.Shows("Layers"));
    }
    DestroyObjectImmediate(&terrain.GetGameObject());
    ExpectNormalMapsToLookLikeSlopes();
}
} // namespace

/*
 * Checks terrains and their data by their stored form, clones, painted layers and scripts run
 * against a small scene. The fixture brings the scene and MakeSlope a ground to work on; a test
 * then reads, paints or runs a script and compares what comes out. Messages gather in the scene's
 * log, where TakeText both returns and clears them, so a test that takes the text twice compares
 * the later part alone.
 */
#include "Modules/Terrain/Tests/TerrainScene.h"

#include "GameData/SceneComponents.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
struct TerrainTest : testing::Test, TerrainScene
{
    TerrainTest() : TerrainScene(32, 32) {}

    static TerrainData& MakeSlope()
    {
        return MakeGround(33, {32, 10, 32}, [](float x, float) { return x / 32; });
    }
};

TEST_F(TerrainTest, IsStoredAsFilesHaveIt)
{
    ExpectStoredAs(*MakeObject<Terrain>(), GameData::AsBehaviour(GameData::Terrain()));
    ExpectStoredAs(*MakeObject<TerrainLayer>(), GameData::TerrainLayer());
}

TEST_F(TerrainTest, OldFilesHaveTheirHeightsTheOtherWayRound)
{
    GameData::StoredObject old = GameData::TerrainData();
    GameData::Field& map = old["m_Heightmap"];
    map.version = 2;
    map["m_Resolution"].name = "m_Width";
    map["m_Width"] = 17;
    std::vector<int32_t> heights;
    // Here x is the outer loop, so the sample at x, z has index 17 * x + z and the value 100 * x +
    // z.
    for (int32_t x = 0; x < 17; ++x)
        for (int32_t z = 0; z < 17; ++z)
            heights.push_back(100 * x + z);
    map["m_Heights"] = heights;
    TerrainData& data = *MakeObject<TerrainData>();
    ReadStoredWithTypeTree(data, old);
    data.CheckConsistency();
    EXPECT_EQ(data.GetHeightmap().GetResolution(), 17);
    // Once read, z picks the row: index 5 * 17 + 3 is z 5 and x 3, thus 100 * 3 + 5 = 305. Without
    // the swap it would be 503.
    EXPECT_EQ(data.GetHeightmap().GetSamples()[5 * 17 + 3], 305);
    // The highest sample is 100 * 16 + 16 = 1616 and the lowest 0. The extent is half of that
    // span, hence the factor 2.
    EXPECT_NEAR(data.GetHeightmap().GetBounds().GetExtent().y * 2 * Heightmap::kMaxHeight, 1616, 0.1F);
}

TEST_F(TerrainTest, ClonesHavePaintOfTheirOwn)
{
    TerrainData& data = MakeSlope();
    const PPtr<TerrainLayer> layers[] = {MakeLayer({1, 0, 0, 1}, 1), MakeLayer({0, 1, 0, 1}, 1)};
    data.GetSplatDatabase().SetTerrainLayers(layers);
    auto& clone = *CloneObject(data);
    const float second[] = {0, 1};
    // Paints one texel of the clone; the original must keep its full weight on the first layer
    // there.
    clone.GetSplatDatabase().SetAlphamaps({3, 4, 1, 1}, second);
    for (TerrainData* each : {&data, &clone})
    {
        float weights[2];
        each->GetSplatDatabase().GetAlphamaps({3, 4, 1, 1}, weights);
        EXPECT_EQ(weights[0], each == &data ? 1 : 0);
        EXPECT_EQ(weights[1], each == &data ? 0 : 1);
    }
}

/// They had an alphamap for each four of these: gigabytes.
TEST_F(TerrainTest, LayersThatThereAreNotTakeNoPaint)
{
    std::vector<GameData::ObjectRef> layers(1000);
    layers[1] = {MakeLayer({1, 0, 0, 1}, 1)->GetInstanceID()};
    GameData::StoredObject stored = GameData::TerrainData();
    stored["m_SplatDatabase"]["m_TerrainLayers"] = layers;
    TerrainData& data = *MakeObject<TerrainData>();
    ReadStored(data, stored);
    data.AwakeFromLoad(kAwakeFromFile);
    // The last layer that exists has index 1, so two slots are left of the 1000.
    EXPECT_EQ(data.GetSplatDatabase().GetTerrainLayers().size(), 2);
}

TEST_F(TerrainTest, ScriptsUseThem)
{
    AddTerrain(MakeSlope(), {100, 20, 0}).GetGameObject().SetName("West");
    Add<Terrain>({132, 20, 0}, Vector3f::kZero).GetGameObject().SetName("East");
    RunScript("Game.Terrains", "CheckTerrains");
    EXPECT_EQ(log.TakeText(), "Lightmap index must be less than 65535\n"
                              "treeLODBiasMultiplier must be greater than 0. Clamp to 0.001.\n"
                              "Terrain has no valid TerrainData!\n");
}

TEST_F(TerrainTest, ScriptsChangeTheirData)
{
    AddTerrain(MakeSlope());
    RunScript("Game.Terrains", "CheckTerrainData");
    log.TakeText(); // of the tree, which has no mesh
    RunScript("Game.Terrains", "CheckDetails");
    EXPECT_EQ(log.TakeText(), "only implemented in editor\nonly implemented in editor\n");
}

TEST_F(TerrainTest, NeighboursFindEachOther)
{
    TerrainData& data = MakeSlope();
    // The ground is 32 wide: West ends at 132, where East begins, while Far begins 16 beyond
    // East's end at 164.
    for (const auto& [name, x] : {std::pair("West", 100.0F), {"East", 132.0F}, {"Far", 180.0F}})
    {
        Terrain& terrain = AddTerrain(data, {x, 0, 0});
        terrain.GetGameObject().SetName(name);
        terrain.SetAllowAutoConnect(true);
    }
    RenderFrame();
    RunScript("Game.Terrains", "CheckAutoConnect");
}
} // namespace

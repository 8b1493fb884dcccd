#include "Modules/Terrain/Details/DetailMesh.h"
#include "Modules/Terrain/Tests/TerrainScene.h"

#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Player/TimeManager.h"

#include <cmath>

namespace
{
struct DetailsTest : testing::Test, TerrainScene
{
    DetailsTest() : TerrainScene(32, 32)
    {
        DetailDatabase& details = data.GetDetailDatabase();
        details.m_PatchCount = 2;
        details.m_PatchSamples = 8;
        details.m_Patches.resize(4);
        details.m_DetailScatterMode = kDetailScatterInstanceCount;
        DetailPrototype& grass = details.m_DetailPrototypes.emplace_back();
        grass.minWidth = grass.maxWidth = grass.holeTestRadius = 1;
        grass.vertices = {{-0.5F, 0, 0}, {0.5F, 0, 0}, {0, 1, 0}};
        grass.triangles = {0, 1, 2};
        grass.normals.resize(3, Vector3f::kYAxis);
        grass.uvs.resize(3, Vector2f(0, 0));
        grass.colors.resize(3);
        for (const Vector3f& vertex : grass.vertices)
            grass.bounds.Encapsulate(vertex);
        DetailPatch& patch = details.m_Patches[1]; // to the right
        patch.layerIndices = {0};
        patch.coverage.resize(64, 3);
        const bool holes[16] = {};
        data.GetHeightmap().SetHoles({20, 4, 4, 4}, holes, false);
    }

    DetailInstances MakeInstances() const
    {
        DetailInstances instances;
        DetailMesh::InstanceGenerationJob(NewWithLabel<DetailInstanceJobData>(
            kMemTempJobAlloc, DetailPatchSource(data, 1, 0, 1), Vector3f::kZero, 0, &instances));
        return instances;
    }
    SharedObjectRef<SharedMeshData> MakeMesh() const
    {
        SharedObjectRef<SharedMeshData> mesh = Adopt(NewWithLabel<SharedMeshData>(kMemVertexData, kMemVertexData));
        mesh->AddRef();
        DetailMesh::MeshGenerationJob(NewWithLabel<DetailMeshJobData>(
            kMemTempJobAlloc, DetailPatchSource(data, 1, 0, 1), kDetailGrass, mesh.Get()));
        return mesh;
    }

    TerrainData& data = MakeGround(33, {32, 10, 32}, [](float x, float z) { return (x + z) / 64; });
};

TEST_F(DetailsTest, StandOnTheGroundAndNotOverHoles)
{
    const DetailInstances instances = MakeInstances();
    const size_t count = instances.matrices.size();
    ASSERT_EQ(instances.groups.size(), 1u);
    EXPECT_EQ(instances.groups[0].count, count);
    EXPECT_GT(count, 64 * 3 * 3 / 4);
    EXPECT_LT(count, 64 * 3);
    for (const Matrix4x4f& matrix : instances.matrices)
    {
        const Vector3f place = matrix.GetPosition();
        EXPECT_TRUE(place.x >= 16 && place.x <= 32 && place.z >= 0 && place.z <= 16);
        EXPECT_NEAR(place.y, (place.x + place.z) * 10 / 64, 1e-3F);
        EXPECT_GT(std::max(std::fabs(place.x - 22), std::fabs(place.z - 6)), 2.3F);
    }
    // Whoever asks again gets the same.
    const DetailInstances again = MakeInstances();
    ASSERT_EQ(again.matrices.size(), count);
    EXPECT_EQ(memcmp(again.matrices.data(), instances.matrices.data(), count * sizeof(Matrix4x4f)), 0);

    const auto mesh = MakeMesh();
    ASSERT_EQ(mesh->subMeshes.size(), 1u);
    EXPECT_NEAR(mesh->subMeshes[0].indexCount / 3, count, 10); // which the hole leaves
}

/// Games' shaders sway it by the alpha of its colour, and authors have set the wind for that.
TEST_F(DetailsTest, LowGrassSwaysAsFarAsItsColorsSay)
{
    DetailPrototype& grass = data.GetDetailDatabase().m_DetailPrototypes[0];
    std::fill(grass.colors.begin(), grass.colors.end(), ColorRGBA32(255, 255, 255));
    grass.minHeight = grass.maxHeight = 0.1F;
    EXPECT_EQ(MakeMesh()->vertices.GetChannelData<ColorRGBA32>(kChannelColor)[0].a, 255);
}

/// As by a script that divides by 0.
TEST_F(DetailsTest, GrassWavesOnAfterAnEndlessWind)
{
    DetailDatabase& details = data.GetDetailDatabase();
    GetTimeManager().SetCaptureDeltaTime(1);
    for (const float strength : {NAN, INFINITY, 1e30F, 1.0F})
    {
        details.m_WavingGrassStrength = strength;
        GetTimeManager().Update(0);
        details.UpdateWavingTime();
    }
    EXPECT_NEAR(details.GetWavingTime(), 0.05, 1e-6);
}

TEST_F(DetailsTest, TreesFollowTheGround)
{
    TreeDatabase& trees = data.GetTreeDatabase();
    trees.m_TreePrototypes.resize(2);
    const auto getTree = [](float x, float z, int32_t index) {
        return TreeInstance{.position = {x, 0.9F, z}, .widthScale = 1, .heightScale = 1, .index = index};
    };
    EXPECT_TRUE(trees.AddTree(getTree(0.25F, 0.25F, 1)));
    EXPECT_TRUE(trees.AddTree(getTree(0.75F, 0.5F, 0)));
    EXPECT_FALSE(trees.AddTree(getTree(21 / 32.0F, 5 / 32.0F, 0))); // a hole
    EXPECT_FALSE(trees.AddTree(getTree(0.5F, 0.5F, 2)));
    EXPECT_EQ(log.TakeText(), "Cannot add tree instance: invalid prototype index 2\n");
    EXPECT_NEAR(trees.m_TreeInstances[0].position.y, 0.25F, 1e-4F);

    const float flat[9] = {0.5F, 0.5F, 0.5F, 0.5F, 0.5F, 0.5F, 0.5F, 0.5F, 0.5F};
    data.GetHeightmap().SetHeights({7, 7, 3, 3}, flat, false);
    EXPECT_NEAR(trees.m_TreeInstances[0].position.y, 0.5F, 1e-4F);
    const bool hole = false;
    data.GetHeightmap().SetHoles({24, 16, 1, 1}, &hole, false);
    ASSERT_EQ(trees.m_TreeInstances.size(), 1u);
    EXPECT_STREQ(trees.SetTreeInstance(0, getTree(0.25F, 0.25F, 0)), "Cannot change the tree prototype.");
    EXPECT_EQ(trees.RemoveTrees({0.25F, 0.3F}, 0.1F, 0), 0);
    EXPECT_EQ(trees.RemoveTrees({0.25F, 0.3F}, 0.1F, -1), 1);
}

// A game may dig in every frame.
TEST_F(DetailsTest, OnlyWhatStandsOnChangedGroundIsMadeAnew)
{
    TerrainData& land = MakeGround(257, {256, 10, 256}, [](float, float) { return 0.5F; });
    DetailDatabase& details = land.GetDetailDatabase();
    details.SetDetailResolution(8, 8);
    land.GetTreeDatabase().SetPrototypes(dynamic_array<TreePrototype>(1));
    land.GetTreeDatabase().AddTree({.position = {0.9F, 0, 0.9F}, .widthScale = 1, .heightScale = 1});
    Terrain& terrain = AddTerrain(land);
    const auto getTrees = [&]
    {
        terrain.PrepareRendererSets();
        return terrain.GetOrCreateRendererSet(camera.GetInstanceID())->trees;
    };
    const auto countPatches = [&](uint32_t version)
    { return std::ranges::count(details.m_Patches, version, &DetailPatch::groundVersion); };
    const SharedObjectRef<TreeRenderer> trees = getTrees();
    const uint32_t before = details.m_Patches[0].groundVersion;

    const float low[4] = {};
    land.GetHeightmap().SetHeights({100, 4, 2, 2}, low, false);
    EXPECT_EQ(countPatches(before + 1), 2);
    const bool hole = false;
    land.GetHeightmap().SetHoles({100, 4, 1, 1}, &hole, false);
    EXPECT_EQ(countPatches(before + 2), 2);
    EXPECT_EQ(countPatches(before), 62);
    EXPECT_EQ(getTrees().Get(), trees.Get());

    land.GetHeightmap().SetHeights({230, 230, 2, 2}, low, false); // under the tree
    EXPECT_NE(getTrees().Get(), trees.Get());
    land.GetHeightmap().SetSize({256, 20, 256});
    EXPECT_EQ(countPatches(before), 0);
}
} // namespace

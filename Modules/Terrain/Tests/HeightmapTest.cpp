#include "Modules/Terrain/Tests/TerrainScene.h"

#include "Runtime/Graphics/RenderTexture.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <random>

namespace
{
struct HeightmapTest : testing::Test, TerrainScene
{
    HeightmapTest() : TerrainScene(32, 32) {}

    float Draw() { return std::uniform_real_distribution<float>(0, 1)(random); }
    RectInt DrawRect(int32_t size)
    {
        const int32_t x = int32_t(Draw() * float(size)), y = int32_t(Draw() * float(size));
        return {x, y, 1 + int32_t(Draw() * float(size - x - 1)), 1 + int32_t(Draw() * float(size - y - 1))};
    }

    std::mt19937 random{11};
};

TEST_F(HeightmapTest, PatchesFollowChanges)
{
    CreateEngineObject<TerrainData>()->GetHeightmap().SyncHeightmap(); // there is nothing yet

    constexpr int32_t kResolution = 65;
    TerrainData& data = MakeGround(kResolution, {64, 10, 64}, [this](float, float) { return Draw(); });
    Heightmap& ground = data.GetHeightmap();
    for (int round = 0; round < 30; ++round)
    {
        const RectInt rect = DrawRect(kResolution);
        std::vector<float> heights(size_t(rect.width) * size_t(rect.height));
        for (float& height : heights)
            height = Draw();
        const bool delays = round % 3 == 0;
        ground.SetHeights(rect, heights.data(), delays);
        if (delays)
            ground.SyncHeightmap();
        const auto holes = std::make_unique<bool[]>(64 * 64);
        for (int i = 0; i < 64 * 64; ++i)
            holes[size_t(i)] = round % 2 || Draw() < 0.9F;
        const RectInt cells = DrawRect(64);
        ground.SetHoles(cells, holes.get(), delays);
        if (delays)
            ground.SyncHoles();
    }

    const PatchTree tree = ground.GetPatches();
    const auto getSample = [&](int32_t x, int32_t z)
    { return float(ground.GetSamples()[size_t(z * kResolution + x)]); };
    for (int32_t i = 0; i < tree.GetCount(); ++i)
    {
        const PatchPlace patch = tree.GetPlace(i);
        const int32_t step = 1 << patch.level, size = 16 * step, firstX = patch.x * size, firstZ = patch.y * size;
        float lowest = 40000, highest = 0, error = 0;
        int solidCells = 0;
        for (int32_t z = 0; z <= size; ++z)
            for (int32_t x = 0; x <= size; ++x)
            {
                const float sample = getSample(firstX + x, firstZ + z);
                lowest = std::min(lowest, sample);
                highest = std::max(highest, sample);
                const int32_t x0 = std::min(x / step, 15) * step, z0 = std::min(z / step, 15) * step;
                const float u = float(x - x0) / float(step), v = float(z - z0) / float(step);
                const auto getCorner = [&](int32_t right, int32_t up)
                { return getSample(firstX + x0 + right * step, firstZ + z0 + up * step); };
                const float drawn = (getCorner(0, 0) * (1 - u) + getCorner(1, 0) * u) * (1 - v) +
                                    (getCorner(0, 1) * (1 - u) + getCorner(1, 1) * u) * v;
                error = std::max(error, std::fabs(sample - drawn));
                solidCells += x < size && z < size && !ground.IsHole(firstX + x, firstZ + z);
            }
        EXPECT_NEAR(ground.GetPatchError(patch), error / Heightmap::kMaxHeight, 1e-5F);
        const AABB bounds = ground.GetPatchBounds(patch);
        EXPECT_NEAR(bounds.GetCenter().y - bounds.GetExtent().y, lowest * 10 / Heightmap::kMaxHeight, 1e-4F);
        EXPECT_NEAR(bounds.GetCenter().y + bounds.GetExtent().y, highest * 10 / Heightmap::kMaxHeight, 1e-4F);
        EXPECT_EQ(ground.GetHolesLODValue(patch), solidCells == 0             ? Heightmap::kAllHoles
                                                  : solidCells == size * size ? Heightmap::kNoHoles
                                                                              : Heightmap::kSomeHoles);
    }
}

/// A slope goes to the device and back, and so does what is painted on the textures.
void CheckTextures(RenderingSystem& system)
{
    constexpr int32_t kResolution = 33;
    TerrainData& data =
        TerrainScene::MakeGround(kResolution, {32, 1, 32}, [](float x, float z) { return (x + 2 * z) / 96; });
    Heightmap& ground = data.GetHeightmap();
    const std::vector<int16_t> heights(ground.GetSamples().begin(), ground.GetSamples().end());
    const auto expectHeights = [&]
    { EXPECT_EQ(std::vector<int16_t>(ground.GetSamples().begin(), ground.GetSamples().end()), heights); };
    ASSERT_TRUE(ground.GetHeightmapTexture());
    ground.DirtyHeightmapRegion({0, 0, kResolution, kResolution}, Heightmap::kSyncHeightsAndLOD);
    expectHeights();

    // Another terrain's, at another place
    TerrainData& copy = TerrainScene::MakeGround(kResolution, {32, 1, 32}, [](float, float) { return 0; });
    Heightmap& copied = copy.GetHeightmap();
    RenderTexture::SetActive(ground.GetHeightmapTexture());
    copied.CopyActiveRenderTextureToHeightmap({0, 0, 20, 10}, 5, 7, Heightmap::kSyncNothing);
    EXPECT_EQ(copied.GetHeight(10, 10), 0);
    const float high = 1;
    copied.SetHeights({0, 0, 1, 1}, &high, false); // the painted ones stay
    system.window.Activate();
    for (const auto& [x, z] : {std::pair(5, 7), {24, 16}, {10, 10}})
        EXPECT_NEAR(copied.GetHeight(x, z), ground.GetHeight(x - 5, z - 7), 1e-4F) << x << " " << z;
    EXPECT_EQ(copied.GetHeight(25, 10), 0);
    EXPECT_EQ(copied.GetHeight(10, 17), 0);
    EXPECT_NEAR(copied.GetHeight(0, 0), 1, 1e-4F);

    // Holes: a corner, then the copy of it
    const bool solid[4] = {};
    ground.SetHoles({3, 1, 2, 2}, solid, false);
    ASSERT_TRUE(ground.GetHolesTexture());
    ground.DirtyHolesRegion({0, 0, 32, 32}, false);
    RenderTexture::SetActive(ground.GetHolesTexture());
    copied.CopyActiveRenderTextureToHoles({0, 0, 8, 8}, 20, 10, true);
    copied.SyncHoles();
    system.window.Activate();
    for (int32_t z = 0; z < 32; ++z)
        for (int32_t x = 0; x < 32; ++x)
        {
            EXPECT_EQ(ground.IsHole(x, z), (x == 3 || x == 4) && (z == 1 || z == 2)) << x << " " << z;
            EXPECT_EQ(copied.IsHole(x, z), (x == 23 || x == 24) && (z == 11 || z == 12)) << x << " " << z;
        }
    EXPECT_EQ(system.log.TakeText(), "");
}

TEST_F(HeightmapTest, HolesStayWhereTheyAreAsTheGroundGrows)
{
    Heightmap& ground = MakeGround(33, {32, 1, 32}, [](float, float) { return 0; }).GetHeightmap();
    const bool solid = false;
    ground.SetHoles({4, 20, 1, 1}, &solid, false);
    for (const int32_t resolution : {65, 33})
    {
        SCOPED_TRACE(resolution);
        ground.SetResolution(resolution);
        int32_t count = 0;
        for (int32_t i = 0; i < (resolution - 1) * (resolution - 1); ++i)
            count += ground.IsHole(i % (resolution - 1), i / (resolution - 1));
        EXPECT_TRUE(ground.HasHoles() && ground.IsHole(4, 20));
        EXPECT_EQ(count, 1);
    }
}

TEST_F(HeightmapTest, GroundWithoutSizeHasNothingToSync)
{
    Heightmap& ground = CreateEngineObject<TerrainData>()->GetHeightmap();
    ground.SyncHeightmap();
    ground.SyncHoles();
    EXPECT_TRUE(ground.GetSamples().empty());
}

TEST_F(HeightmapTest, TexturesAreWhatIsInMemory)
{
    CheckTextures(*this);
}

struct HeightmapOnMetalTest : testing::Test, OffscreenMetal, TerrainScene
{
    HeightmapOnMetalTest() : TerrainScene(32, 32) {}
};
TEST_F(HeightmapOnMetalTest, TexturesAreWhatIsInMemory)
{
    CheckTextures(*this);
}
} // namespace

#include "Modules/Terrain/Patches/PatchBatchLists.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Tests/Support/GameObjectSystem.h"

#include <cmath>
#include <gtest/gtest.h>
#include <map>
#include <random>

namespace
{
struct PatchesTest : testing::Test, GameObjectSystem
{
    ~PatchesTest() override { DestroyAllObjects(); }

    TerrainData& MakeGround(int32_t resolution, float roughness)
    {
        auto& data = *CreateEngineObject<TerrainData>();
        data.GetHeightmap().SetResolution(resolution);
        data.GetHeightmap().SetSize({float(resolution - 1), 50, float(resolution - 1)});
        std::vector<float> heights;
        const float peakX = Draw(0, 1) * float(resolution), peakZ = Draw(0, 1) * float(resolution);
        for (int32_t i = 0; i < resolution * resolution; ++i)
        {
            const float distance = std::hypot(float(i % resolution) - peakX, float(i / resolution) - peakZ);
            heights.push_back(roughness * Draw(0, 1) / (1 + distance * distance * 0.01F));
        }
        data.GetHeightmap().SetHeights({0, 0, resolution, resolution}, heights.data(), false);
        return data;
    }
    float Draw(float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); }

    std::mt19937 random{7};
};

/// The triangles of terrains that lie side by side along x, by the samples at their corners.
struct Surface
{
    using Corner = std::pair<int32_t, int32_t>;

    void Add(const TerrainRenderer& renderer, int32_t firstX)
    {
        for (const QuadTreeNode& patch : renderer.GetPatches())
        {
            if (patch.state != QuadTreeNode::kDrawn)
                continue;
            const std::span<const uint16_t> indices = GetPatchIndices(patch.edges);
            for (size_t i = 0; i < indices.size(); i += 3)
            {
                Corner corners[3];
                for (int k = 0; k < 3; ++k)
                {
                    const int32_t column = indices[i + k] % 17, row = indices[i + k] / 17;
                    corners[k] = {firstX + ((patch.place.x * 16 + column) << patch.place.level),
                                  (patch.place.y * 16 + row) << patch.place.level};
                }
                for (int k = 0; k < 3; ++k)
                    ++edges[{corners[k], corners[(k + 1) % 3]}];
                twiceTheArea += int64_t(corners[1].first - corners[0].first) * (corners[2].second - corners[0].second) -
                                int64_t(corners[2].first - corners[0].first) * (corners[1].second - corners[0].second);
            }
        }
    }
    /// Every edge has a triangle on both sides, which go the other way round it; but for those along the border.
    int CountCracks(int32_t width, int32_t depth) const
    {
        int count = 0;
        for (const auto& [edge, uses] : edges)
        {
            const auto& [from, to] = edge;
            const bool isBorder = (from.first == to.first && (from.first == 0 || from.first == width)) ||
                                  (from.second == to.second && (from.second == 0 || from.second == depth));
            const auto other = edges.find({to, from});
            count += uses != 1 || (other != edges.end() ? other->second : 0) != (isBorder ? 0 : 1);
        }
        return count;
    }

    std::map<std::pair<Corner, Corner>, int> edges;
    int64_t twiceTheArea = 0;
};

TEST_F(PatchesTest, HaveNoCracks)
{
    size_t fewest = SIZE_MAX, most = 0;
    for (int round = 0; round < 12; ++round)
    {
        const int32_t resolution = round % 4 ? 129 : 257, width = resolution - 1;
        auto* left = NewWithLabel<TerrainRenderer>(kMemTerrain, MakeGround(resolution, 1).GetInstanceID(), nullptr,
                                                   Vector3f::kZero);
        auto* right = NewWithLabel<TerrainRenderer>(kMemTerrain, MakeGround(resolution, 0.1F).GetInstanceID(), nullptr,
                                                    Vector3f(float(width), 0, 0));
        left->SetNeighbors({.right = right});
        right->SetNeighbors({.left = left});
        // Patches remember what the last camera has made of them.
        for (int look = 0; look < 3; ++look)
        {
            LODParameters view;
            view.isOrthographic = round % 5 == 0;
            view.cameraPixelHeight = 500;
            view.cameraPosition = {Draw(0, 2) * float(width), Draw(0, 100), Draw(0, 1) * float(width)};
            const float pixelError = std::pow(2.0F, Draw(0, 7));
            for (TerrainRenderer* renderer : {left, right})
                renderer->SelectPatches(view, 0, pixelError, 50);
            for (TerrainRenderer* renderer : {left, right})
                renderer->EnforceLevelRestriction();
            IntermediateRenderers renderers;
            PatchBatchLists batches;
            batches.isEnabled = true;
            for (TerrainRenderer* renderer : {left, right})
                renderer->RenderPatches({.renderers = renderers}, batches);

            Surface surface;
            surface.Add(*left, 0);
            surface.Add(*right, width);
            EXPECT_EQ(std::abs(surface.twiceTheArea), int64_t(4) * width * width) << round;
            EXPECT_EQ(surface.CountCracks(2 * width, width), 0) << round;
            fewest = std::min(fewest, surface.edges.size());
            most = std::max(most, surface.edges.size());
        }
        left->Release();
        right->Release();
    }
    EXPECT_GT(most, 20 * fewest);
}

/// Scripts bring them down step by step, and go one too far.
TEST_F(PatchesTest, DistancesAndErrorsEndAtZero)
{
    auto* ground =
        NewWithLabel<TerrainRenderer>(kMemTerrain, MakeGround(129, 1).GetInstanceID(), nullptr, Vector3f::kZero);
    LODParameters view;
    view.cameraPixelHeight = 500;
    view.cameraPosition = {60, 20, 60};
    const auto select = [&](float pixelError, float nearDistance)
    {
        ground->SelectPatches(view, 0, pixelError, nearDistance);
        std::vector<std::pair<int, bool>> patches;
        for (const QuadTreeNode& patch : ground->GetPatches())
            patches.emplace_back(patch.state, patch.isNear);
        return patches;
    };
    const auto atZero = select(0, 0);
    EXPECT_EQ(select(-50, 0), atZero);
    EXPECT_EQ(select(0, -50), atZero);
    ground->Release();
}
} // namespace

/*
 * Welds a grid of quads whose neighbours repeat each other's corners, then checks positions,
 * indices and remap, and the answers when nothing is left to merge.
 */
#include "Runtime/Graphics/VertexWelding.h"

#include <gtest/gtest.h>

#include <vector>

TEST(VertexWelding, MergesWhatLiesInTheSamePlace)
{
    // A grid of quads, each with corners of its own.
    constexpr uint32_t kSize = 20;
    dynamic_array<Vector3f> positions;
    dynamic_array<uint32_t> indices, remap;
    for (uint32_t quad = 0; quad < kSize * kSize; ++quad)
        for (uint32_t corner = 0; corner < 4; ++corner)
        {
            indices.push_back(uint32_t(positions.size()));
            positions.push_back({float(quad % kSize + corner % 2), 0.5F, float(quad / kSize + corner / 2)});
        }
    const std::vector<Vector3f> before(positions.begin(), positions.end());

    EXPECT_TRUE(WeldVerticesPositionsOnly(positions, indices, remap));
    // 1600 corners come down to 21 * 21 = 441 places.
    ASSERT_EQ(positions.size(), (kSize + 1) * (kSize + 1));
    for (size_t i = 0; i < before.size(); ++i)
    {
        EXPECT_EQ(positions[indices[i]], before[i]);
        // The indices started as 0, 1, 2 and so on, so after welding they equal the remap.
        EXPECT_EQ(remap[i], indices[i]);
    }
    // The first quad supplies entries 0 to 3. Corner 4 repeats corner 1, so corner 5 is the fifth
    // new place.
    EXPECT_EQ(positions[4], before[5]); // in the order of their first appearance

    EXPECT_FALSE(WeldVerticesPositionsOnly(positions, indices, remap));
    positions.clear();
    EXPECT_FALSE(WeldVerticesPositionsOnly(positions, indices, remap));
    EXPECT_TRUE(remap.empty());
}

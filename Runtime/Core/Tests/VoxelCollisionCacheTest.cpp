#include "Runtime/Core/VoxelCollisionCache.h"

#include <gtest/gtest.h>

TEST(VoxelCollisionCache, KeepsOneCollisionForACellAndAxis)
{
    VoxelCollisionCache cache;
    const Vector3f forward(0.2F, 0.1F, 1), right(1, 0, 0), left(-1, 0, 0);
    const auto value = [&](const Vector3f& position, const Vector3f& direction)
    {
        const VoxelCollisionCache::Collision* collision = cache.TryGet(position, direction, 1);
        return collision ? static_cast<int>(collision->values[0]) : -1;
    };
    EXPECT_EQ(value(Vector3f::kZero, forward), -1);
    cache.Add(Vector3f(0.1F, 0.1F, 0.1F), forward, 1, {Vector3f::kZero, Vector3f::kYAxis, {1, 0}});
    cache.Add(Vector3f(0.9F, 3.9F, 0.9F), forward, 1, {Vector3f::kZero, Vector3f::kYAxis, {2, 0}});
    cache.Add(Vector3f::kZero, left, 1, {Vector3f::kZero, Vector3f::kYAxis, {3, 0}});
    EXPECT_EQ(cache.GetCount(), 2u);
    EXPECT_EQ(value(Vector3f(0.5F, 2, 0.5F), Vector3f::kZAxis), 2);
    EXPECT_EQ(value(Vector3f(0.5F, 4, 0.5F), forward), -1);
    EXPECT_EQ(value(Vector3f(-0.1F, 0, 0), forward), -1);
    EXPECT_EQ(value(Vector3f::kZero, right), -1);
    EXPECT_EQ(value(Vector3f::kZero, Vector3f::kZero), 3);
}

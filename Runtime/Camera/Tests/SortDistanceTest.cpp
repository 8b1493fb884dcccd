/*
 * Compares the sort distances of two opposite ground points under a downward orthographic camera,
 * at fifty heights from 10 to 14.9.
 */
#include "Runtime/Camera/SortDistance.h"
#include "Runtime/Math/QuaternionMath.h"

#include <gtest/gtest.h>

/// Else sprites and tiles that lie there flicker.
TEST(SortDistanceTest, WhatLiesOnTheGroundIsEquallyFarFromACameraAbove)
{
    // A quarter turn about X, in radians.
    const Quaternionf down = EulerToQuaternion({1.5707964F, 0, 0});
    for (int i = 0; i < 50; ++i)
    {
        const Vector3f eye = {3, 10 + 0.1F * float(i), 7};
        Matrix4x4f worldToCamera;
        worldToCamera.SetTRInverse(eye, down);
        const auto getDistance = [&](const Vector3f& place)
        { return GetSortDistance(kSortOrthographic, place, 0, worldToCamera, eye, Vector3f::kZAxis); };
        // The comparison is exact, so even a last-bit rounding difference fails.
        EXPECT_EQ(getDistance({-20, 0, -20}), getDistance({20, 0, 20}));
    }
}

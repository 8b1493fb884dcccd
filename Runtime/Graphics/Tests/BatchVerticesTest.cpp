#include "Runtime/Graphics/BatchVertices.h"

#include "Runtime/Math/Matrix4x4f.h"

#include <cstring>
#include <gtest/gtest.h>
#include <vector>

namespace
{
constexpr uint32_t kHasBoth = kBatchHasNormal | kBatchHasTangent;

/// One vertex at (1, 2, 3) with a normal along x, a tangent along y and two texture coordinates.
std::vector<float> Transform(uint32_t flags, uint32_t restSize, const Vector3f& scale = Vector3f::kOne)
{
    constexpr float kVertex[] = {1, 2, 3, 1, 0, 0, 0, 1, 0, 1};
    constexpr float kRest[] = {0.25F, 0.5F};
    constexpr ColorRGBA32 kColor(0, 0, 0x80, 0x3F); // the bytes of 1.0
    Matrix4x4f matrix;
    matrix.SetScale(scale);
    std::vector<float> out(GetBatchVertexSize(flags, restSize) / 4 + 1, 99);
    const BatchVertexSource source = {kVertex, sizeof(kVertex), restSize ? kRest : nullptr, sizeof(kRest), restSize};
    TransformBatchVertices(out.data(), matrix, 1, source, flags, kColor);
    EXPECT_EQ(out.back(), 99);
    out.pop_back();
    return out;
}

TEST(BatchVertices, MoveMirrorAndGetWhatTheyLack)
{
    using Floats = std::vector<float>;
    EXPECT_EQ(Transform(0, 8), (Floats{1, 2, 3, 0.25F, 0.5F}));
    EXPECT_EQ(Transform(kBatchFlipsX, 0), (Floats{-1, 2, 3}));
    EXPECT_EQ(Transform(kBatchMakesColor | kBatchMakesTexCoord, 0), (Floats{1, 2, 3, 1, 0, 0}));

    // What is there counts, not what could be made.
    EXPECT_EQ(Transform(kBatchHasNormal | kBatchMakesNormal, 0, {2, 1, 1}), (Floats{2, 2, 3, 2, 0, 0}));
    EXPECT_EQ(Transform(kBatchHasNormal | kBatchScalesUnevenly, 0, {2, 1, 1}), (Floats{2, 2, 3, 0.5F, 0, 0}));
    EXPECT_EQ(Transform(kBatchHasTangent | kBatchSkipsNormal, 0), (Floats{1, 2, 3, 0, 1, 0, 1}));
    EXPECT_EQ(Transform(kHasBoth | kBatchFlipsX | kBatchFlipsY, 0), (Floats{-1, -2, 3, 1, 0, 0, 0, -1, 0, 1}));
    EXPECT_EQ(Transform(kHasBoth | kBatchFlipsX | kBatchFlipsY | kBatchMatrixMirrors, 0).back(), -1);

    constexpr uint32_t kMakesBoth = kBatchMakesNormal | kBatchMakesTangent;
    EXPECT_EQ(Transform(kMakesBoth, 0), (Floats{1, 2, 3, 0, 0, 1, 1, 0, 0, 1}));
    EXPECT_EQ(Transform(kMakesBoth | kBatchFacesBackward, 0), (Floats{1, 2, 3, 0, 0, -1, 1, 0, 0, -1}));
    EXPECT_EQ(Transform(kMakesBoth | kBatchFacesBackward | kBatchFlipsX, 0), (Floats{-1, 2, 3, 0, 0, -1, -1, 0, 0, 1}));
}

/// As floors of single sprites, 64 pixels wide, at 100 pixels a unit, upright or on the ground.
TEST(BatchVertices, NeighboursHaveTheSameCorners)
{
    constexpr int kMost = 10000;
    constexpr float kHalf = 0.32F;
    for (const float gridLinesPerUnit : {0.0F, 800.0F})
        for (int axis = 0; axis < 3; ++axis)
        {
            Vector3f corners[2] = {Vector3f::kZero, Vector3f::kZero};
            corners[0][axis] = -kHalf;
            corners[1][axis] = kHalf;
            int gapCount = 0;
            float end = 0;
            for (int i = -kMost; i < kMost; ++i)
            {
                Vector3f place = Vector3f::kZero;
                place[axis] = float(0.64 * i);
                Matrix4x4f matrix;
                matrix.SetTranslate(place);
                Vector3f out[2];
                TransformBatchVertices(
                    out, matrix, 2,
                    {.positions = corners, .positionStride = sizeof(corners[0]), .gridLinesPerUnit = gridLinesPerUnit},
                    0, {});
                gapCount += i > -kMost && out[0][axis] != end;
                end = out[1][axis];
            }
            EXPECT_EQ(gapCount > 0, gridLinesPerUnit == 0) << axis;
        }
}
} // namespace

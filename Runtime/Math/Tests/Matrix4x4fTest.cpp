/*
 * Checks 4x4 matrices: building them from position, rotation and scale, inverting them, reading
 * back scale and projection planes, and transforming arrays of points; half floats are tested at
 * the end. Most tests build a matrix in two ways, or apply a matrix and its inverse, and compare
 * the results. Several deal with matrices that a plain inverse refuses because one axis has no
 * depth or all are tiny. Random input comes from fixed seeds, so each run sees the same numbers.
 */
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/QuaternionMath.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

namespace
{
const Vector3f kPosition(1, -2, 3);
const Quaternionf kRotation = Normalize(Quaternionf(0.1F, 0.5F, -0.3F, 0.8F));

Matrix4x4f MakeTRS(const Vector3f& scale)
{
    Matrix4x4f m;
    m.SetTRS(kPosition, kRotation, scale);
    return m;
}

// Compares all sixteen elements, to show that a failed inversion has overwritten its output with
// zeros.
bool IsZero(const Matrix4x4f& m)
{
    return m == Matrix4x4f(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
}

Matrix4x4f Random(std::mt19937& random)
{
    std::uniform_real_distribution<float> number(-2, 2);
    Matrix4x4f m;
    for (float& element : m.m_Data)
        element = number(random);
    return m;
}
} // namespace

TEST(Matrix4x4fTest, TransformsScaleThenRotateThenMove)
{
    const Vector3f scale(2, 3, 4), p(0.5F, 1, -1);
    const Vector3f expected = RotateVectorByQuat(kRotation, Scale(scale, p)) + kPosition;
    EXPECT_TRUE(CompareApproximately(MakeTRS(scale).MultiplyPoint3(p), expected));

    Matrix4x4f step, product;
    product.SetTranslate(kPosition);
    QuaternionToMatrix(kRotation, step);
    // Multiplying on the right makes the later factor act first on a point, so translation,
    // rotation, scale in this order scales first and moves last.
    product *= step;
    product.Scale(scale);
    EXPECT_TRUE(CompareApproximately(product, MakeTRS(scale), 1e-6F));

    step.SetTRInverse(kPosition, kRotation);
    EXPECT_TRUE((step * MakeTRS(Vector3f::kOne)).IsIdentity(1e-6F));
}

TEST(Matrix4x4fTest, Inverts)
{
    std::mt19937 random(7);
    for (int i = 0; i < 200; ++i)
    {
        const Matrix4x4f m = Random(random);
        // Dividing by a small determinant magnifies rounding errors beyond the tolerances below,
        // so such matrices are left out.
        if (std::abs(m.GetDeterminant()) < 0.1F)
            continue;
        Matrix4x4f inverse, inPlace = m;
        EXPECT_TRUE(Matrix4x4f::Invert(m, inverse));
        EXPECT_TRUE((inverse * m).IsIdentity(1e-3F));
        EXPECT_NEAR(inverse.GetDeterminant() * m.GetDeterminant(), 1, 1e-2F);
        // Input and output are the same matrix here; elements written too early would spoil those
        // still to be read.
        EXPECT_TRUE(Matrix4x4f::Invert(inPlace, inPlace));
        EXPECT_EQ(inPlace, inverse);
    }

    Matrix4x4f out = MakeTRS(Vector3f(2, -3, 0.5F));
    EXPECT_TRUE(Matrix4x4f::Invert3DAffine(out, out));
    EXPECT_TRUE((out * MakeTRS(Vector3f(2, -3, 0.5F))).IsIdentity(1e-5F));

    Matrix4x4f singular = Random(random);
    // Two equal rows make the determinant zero. The output still holds the inverse from above, so
    // zeros in it can only come from the failed call.
    singular.SetRow(2, singular.GetRow(1));
    EXPECT_FALSE(Matrix4x4f::Invert(singular, out));
    EXPECT_TRUE(IsZero(out));

    // Flat as it may be, the limit lies between these two.
    out.SetScale(Vector3f(1e-6F, 1e-6F, 1));
    EXPECT_TRUE(Matrix4x4f::Invert3DAffine(out, out));
    // The product of the scales was 1e-12 before, which is accepted; here it is 3e-13, which is
    // refused.
    out.SetScale(Vector3f(3e-7F, 1e-6F, 1));
    EXPECT_FALSE(Matrix4x4f::Invert3DAffine(out, out));
    EXPECT_TRUE(IsZero(out));
}

/// Or else lamps would leave heroes black whom a script scales by two numbers.
TEST(Matrix4x4fTest, FlatThingsHaveNormals)
{
    for (const float side : {2.0F, -2.0F})
    {
        Matrix4x4f flat;
        flat.SetTRS({3, 4, 5}, Quaternionf::kIdentity, {side, 1, 0});
        EXPECT_EQ(GetWorldToObject(flat).GetRow(2).GetXYZ(), Vector3f(0, 0, 1));
        // With side 2 the point (1, 2, 0) goes to (5, 6, 5) and must come back exactly. Its z is 0
        // because the flat axis loses any other depth.
        EXPECT_EQ(GetWorldToObject(flat).MultiplyPoint3(flat.MultiplyPoint3({1, 2, 0})), Vector3f(1, 2, 0));
    }
}

/// Cells under a microscope were black.
TEST(Matrix4x4fTest, TinyThingsHaveNormals)
{
    for (const float size : {1e-3F, 1e-5F, 1e-7F})
    {
        SCOPED_TRACE(size);
        Matrix4x4f solid, flat;
        solid.SetTRS(Vector3f::kZero, kRotation, {size, -2 * size, 3 * size});
        // The determinant is -6 times the cube of the size, so about -6e-21 at 1e-7, far below the
        // limit at which Invert3DAffine gives up.
        EXPECT_TRUE((GetWorldToObject(solid) * solid).IsIdentity(1e-5F));
        flat.SetTRS(Vector3f::kZero, Quaternionf::kIdentity, {-size, size, 0});
        EXPECT_EQ(GetWorldToObject(flat).GetRow(2).GetXYZ(), Vector3f(0, 0, 1));
    }
}

/// As imported models, whose first bone lies on its back.
TEST(Matrix4x4fTest, ThingsTurnedBelowFlatParentsHaveAnInverse)
{
    Matrix4x4f flat, deep, child;
    flat.SetScale({2, 3, 0});
    deep.SetScale({2, 3, 1});
    for (const float tilt : {-kPi / 2, 0.5F, 2.0F})
    {
        child.SetTRS({1, 2, 0}, EulerToQuaternion({tilt, 0.3F, 0}), Vector3f::kOne);
        Matrix4x4f expected;
        // The parent's zero scale wipes out the third row of the product, which leaves it
        // singular. The inverse to expect is the one below the same parent with a depth of 1.
        Matrix4x4f::Invert3DAffine(deep * child, expected);
        EXPECT_TRUE(CompareApproximately(GetWorldToObject(flat * child), expected, 1e-5F)) << tilt;
    }
}

/// Cards on a table, signs that lean back, also when mirrored.
TEST(Matrix4x4fTest, FlatThingsFaceWhereDeepOnesDo)
{
    for (const auto& [tilt, side] : {std::pair(-100, 1), {-90, 1}, {45, 1}, {90, 1}, {100, 1}, {-45, -1}, {45, -1}})
    {
        const Quaternionf rotation = EulerToQuaternion({kDegreesToRadians * float(tilt), 0, 0});
        Matrix4x4f flat, deep;
        flat.SetTRS(Vector3f::kZero, rotation, {float(side), 1, 0});
        deep.SetTRS(Vector3f::kZero, rotation, {float(side), 1, 1});
        // The two remaining columns do not settle the direction: scaling by (-1, 1, 0) gives the
        // same ones as half a turn about y with (1, 1, 0). For the mirrored cases here the depth
        // must come out as for a mirror, against the cross product of the columns.
        RestoreDepth(flat);
        EXPECT_TRUE(CompareApproximately(flat, deep, 1e-6F)) << tilt << " " << side;
    }
}

TEST(Matrix4x4fTest, TellsItsScale)
{
    EXPECT_TRUE(CompareApproximately(MakeTRS(Vector3f(-2, 3, 4)).GetLossyScale(), Vector3f(-2, 3, 4)));
    // A matrix shows that it mirrors, but not along which axis, so the minus given to y is
    // reported on x.
    EXPECT_TRUE(CompareApproximately(MakeTRS(Vector3f(2, -3, 4)).GetLossyScale(), Vector3f(-2, 3, 4)));

    const auto typeOf = [](float x, float y, float z)
    { return ComputeTransformType(MakeTRS(Vector3f(x, y, z)), 1e-5F); };
    EXPECT_EQ(typeOf(1, 1, 1), kNoScaleTransform);
    EXPECT_EQ(typeOf(2, 2, 2), kUniformScaleTransform);
    EXPECT_EQ(typeOf(1, 1, 1.5F), kNonUniformScaleTransform);
    EXPECT_EQ(typeOf(1, 0, 1), kNonUniformScaleTransform);

    Matrix4x4f m = Matrix4x4f::identity;
    m.Get(3, 3) = -1;
    EXPECT_TRUE(m.ValidTRS());
    m.Get(3, 2) = 1e-7F;
    EXPECT_FALSE(m.ValidTRS());
    m.Get(3, 2) = NAN;
    // Element (3, 3) is off by only 2, well within this huge tolerance, so NaN alone must make the
    // answer false.
    EXPECT_FALSE(m.IsIdentity(1e9F));
}

TEST(Matrix4x4fTest, DecomposesProjections)
{
    // Takes the planes in the order left, right, bottom, top, near, far. Dividing by the expected
    // value makes the tolerance relative, about 1 for a far plane at 1000 but 0.0003 for a near
    // one at 0.3; no expected value may be zero.
    const auto expectPlanes = [](const Matrix4x4f& m, std::initializer_list<float> expected)
    {
        const FrustumPlanes p = m.DecomposeProjection();
        const float planes[] = {p.left, p.right, p.bottom, p.top, p.zNear, p.zFar};
        for (int i = 0; i < 6; ++i)
            EXPECT_NEAR(planes[i] / expected.begin()[i], 1, 1e-3F) << i;
    };
    Matrix4x4f m;
    m.SetOrtho(-2, 2, -1, 1, 0.1F, 10);
    expectPlanes(m, {-2, 2, -1, 1, 0.1F, 10});
    m.AdjustDepthRange(1, 5);
    expectPlanes(m, {-2, 2, -1, 1, 1, 5});

    // Half of the 60 degree field of view is pi / 6, so the top edge of the near plane lies at 0.3
    // * 0.577 = 0.173, and the right edge at 1.5 times that.
    const float top = 0.3F * std::tan(M_PI / 6);
    m.SetPerspective(60, 1.5F, 0.3F, 1000);
    expectPlanes(m, {-top * 1.5F, top * 1.5F, -top, top, 0.3F, 1000});
    m.SetFrustum(-1, 2, -3, 4, 2, 9);
    expectPlanes(m, {-1, 2, -3, 4, 2, 9});
    m.AdjustDepthRange(2, 50);
    expectPlanes(m, {-1, 2, -3, 4, 2, 50});
    Vector3f corner;
    // The view looks along negative z, so the right upper corner of the near plane at 2 is (2, 4,
    // -2).
    EXPECT_TRUE(m.PerspectiveMultiplyPoint3(Vector3f(2, 4, -2), corner));
    EXPECT_TRUE(CompareApproximately(corner, Vector3f(1, 1, -1)));
}

TEST(Matrix4x4fTest, TransformsManyPointsAsOne)
{
    std::mt19937 random(3);
    const Matrix4x4f m = Random(random);
    std::vector<Vector3f> points(11), expected, out(11);
    for (Vector3f& p : points)
        p = Vector3f(random() % 100, random() % 100, random() % 100);
    for (const Vector3f& p : points)
        expected.push_back(m.MultiplyPoint3(p));
    TransformPoints3x4(m, points.data(), out.data(), 11);
    EXPECT_EQ(out, expected);

    // Moved on by one element, each point is read after the one before it was written.
    std::vector<Vector3f> shifted = points;
    for (int i = 0; i < 10; ++i)
        shifted[i + 1] = m.MultiplyVector3(shifted[i]);
    std::vector<Vector3f> overlapping = points;
    // Ten vectors are read from elements 0 to 9 and written to 1 to 10, which just fits the
    // eleven.
    TransformVectors(m, overlapping.data(), overlapping.data() + 1, 10);
    EXPECT_EQ(overlapping, shifted);

    // This overwrites the points, so it has to come last.
    TransformPoints3x4(m, points.data(), points.data(), 11);
    EXPECT_EQ(points, expected);
}

TEST(HalfFloatTest, ConvertsAndRounds)
{
    // Ties are rounded away from zero, not to even: 1 + 2^-11 lies halfway between 15360 and 15361
    // and gives 15361, and 2^-25, half the smallest step, gives 1. 65504 is the largest finite
    // half; 65520 is halfway to the next step and becomes infinity.
    const struct
    {
        float value;
        uint16_t half;
    } cases[] = {
        {1, 15360},        {-1, 15360 | 0x8000}, {65504, 31743},  {65520, 31744},        {1e30F, 31744},
        {0x1p-25F, 1},     {0x1p-26F, 0},        {-0.0F, 0x8000}, {1 + 0x1p-11F, 15361}, {1 + 0x1p-12F, 15360},
        {INFINITY, 31744},
    };
    for (const auto& [value, half] : cases)
        EXPECT_EQ(FloatToHalf(value), half) << value;
    EXPECT_TRUE(std::isnan(HalfToFloat(FloatToHalf(NAN))));

    EXPECT_EQ(HalfToFloat(1), 0x1p-24F);
    EXPECT_EQ(HalfToFloat(0x3C01), 1 + 0x1p-10F);
    // Each half from zero up to infinity has an exact float, so the way there and back must not
    // change a bit.
    for (uint32_t half = 0; half <= 0x7C00; ++half)
        ASSERT_EQ(FloatToHalf(HalfToFloat(half)), half);
}

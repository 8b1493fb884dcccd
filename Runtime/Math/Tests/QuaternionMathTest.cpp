/*
 * Checks quaternion conversions to and from Euler angles, rotations that turn one direction into
 * another, blending, and the rotation and pseudo-inverse taken from matrices. Scalar and SIMD
 * conversions get the same input, so their differing choices at gimbal lock are pinned side by
 * side. Rotations are compared either by what they do to a vector or by their quaternions
 * regardless of sign. Random input has fixed seeds.
 */
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/JacobiSVD3x3.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/QuaternionToEulerSIMD.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace
{
const float kQuarter = M_PI / 2;

Vector3f ToVector(Float4 v)
{
    return Vector3f(v[0], v[1], v[2]);
}

// A macro, so that a failure names the line of the test and further text can be streamed into it.
// A NaN in either vector fails too.
#define EXPECT_NEAR_VECTOR(a, b, epsilon) EXPECT_LE(Magnitude((a) - (b)), epsilon)

/// Quaternions of opposite signs are the same rotation.
void ExpectSameRotation(const Quaternionf& a, const Quaternionf& b, float epsilon = 1e-5F)
{
    EXPECT_LE(std::min(Magnitude(a - b), Magnitude(a + b)), epsilon)
        << a.x << " " << a.y << " " << a.z << " " << a.w << " instead of " << b.x << " " << b.y << " " << b.z << " "
        << b.w;
}

Quaternionf RandomRotation(std::mt19937& random)
{
    // Four normally distributed numbers favor no direction, so once normalized they spread evenly
    // over all rotations.
    std::normal_distribution<float> number;
    return Normalize(Quaternionf(number(random), number(random), number(random), number(random)));
}
} // namespace

TEST(QuaternionMathTest, EulerAnglesGoThereAndBack)
{
    std::mt19937 random(1);
    // Within these ranges each rotation has just one set of angles. A middle angle beyond pi / 2,
    // about 1.571, or an outer one beyond pi would come back as another set for the same rotation.
    std::uniform_real_distribution<float> anyAngle(-3, 3), middleAngle(-1.5F, 1.5F);
    for (int order = 0; order < 6; ++order)
    {
        const RotationOrder rotationOrder = RotationOrder(order);
        const RotationOrderAxes axes = kRotationOrderAxes[order];
        for (int i = 0; i < 100; ++i)
        {
            Vector3f euler(anyAngle(random), anyAngle(random), anyAngle(random));
            euler[axes.middle] = middleAngle(random);
            const Quaternionf q = EulerToQuaternion(euler, rotationOrder);
            EXPECT_NEAR_VECTOR(QuaternionToEuler(q, rotationOrder), euler, 2e-5F);
            EXPECT_NEAR_VECTOR(ToVector(QuaternionToEulerSIMD(q, order)), euler, 2e-5F);
            EXPECT_NEAR_VECTOR(ToVector(QuaternionToEulerSIMD(-q, order)), euler, 2e-5F);

            // The first axis turns first.
            Vector3f v(1, 2, 3);
            // Has to be computed before the loop, which turns v itself, one axis after the other.
            const Vector3f expected = RotateVectorByQuat(q, v);
            for (int axis : {axes.first, axes.middle, axes.last})
            {
                Matrix3x3f turn;
                Vector3f direction = Vector3f::kZero;
                direction[axis] = 1;
                turn.SetAxisAngle(direction, euler[axis]);
                v = turn.MultiplyVector3(v);
            }
            EXPECT_NEAR_VECTOR(v, expected, 1e-5F);
        }
    }
    // Six is one past the orders used above.
    EXPECT_EQ(ToVector(QuaternionToEulerSIMD(Quaternionf::kIdentity, 6)), Vector3f::kZero);
}

TEST(QuaternionMathTest, GimbalLockKeepsOneOfTheTwoAngles)
{
    // With the middle angle at a quarter turn, the outer two axes coincide and only the sum or
    // difference of their angles is left. In the first case y 0.4 and z 0.5 leave a difference of
    // 0.1, given either as y = -0.1 or as z = 0.1.
    const struct
    {
        RotationOrder order;
        Vector3f euler, lastKept, firstKept;
    } cases[] = {
        {kOrderZXY, {kQuarter, 0.4F, 0.5F}, {kQuarter, -0.1F, 0}, {kQuarter, 0, 0.1F}},
        {kOrderXYZ, {0.3F, kQuarter, 0.5F}, {0, kQuarter, 0.2F}, {-0.2F, kQuarter, 0}},
        {kOrderZYX, {0.3F, kQuarter, 0.5F}, {0.8F, kQuarter, 0}, {0, kQuarter, 0.8F}},
        {kOrderXYZ, {0, -kQuarter, kQuarter}, {0, -kQuarter, kQuarter}, {kQuarter, -kQuarter, 0}},
    };
    for (const auto& [order, euler, lastKept, firstKept] : cases)
    {
        const Quaternionf q = EulerToQuaternion(euler, order);
        // The scalar version puts the remaining angle on the last axis, the SIMD one on the first.
        EXPECT_NEAR_VECTOR(QuaternionToEuler(q, order), lastKept, 1e-3F) << order;
        EXPECT_NEAR_VECTOR(ToVector(QuaternionToEulerSIMD(q, order)), firstKept, 1e-3F) << order;
    }
    // Halves are exact in floats, so this quaternion lies right at the lock and allows a tighter
    // tolerance.
    EXPECT_NEAR_VECTOR(ToVector(QuaternionToEulerSIMD(Quaternionf(0.5F, 0.5F, -0.5F, 0.5F), kOrderXYZ)),
                       Vector3f(kQuarter, kQuarter, 0), 1e-6F);
}

TEST(QuaternionMathTest, TurnsDirections)
{
    std::mt19937 random(2);
    for (int i = 0; i < 100; ++i)
    {
        const Vector3f from = RotateVectorByQuat(RandomRotation(random), Vector3f::kXAxis);
        // Every tenth pair is exactly opposite. Its cross product vanishes, so it gives no axis
        // and one has to be chosen.
        const Vector3f to = i % 10 == 0 ? -from : RotateVectorByQuat(RandomRotation(random), Vector3f::kXAxis);
        // The factors 3 and 0.1 show that only the directions count, not the lengths.
        EXPECT_NEAR_VECTOR(RotateVectorByQuat(FromToQuaternion(from * 3, to * 0.1F), from), to, 1e-5F);

        Quaternionf look;
        ASSERT_TRUE(LookRotationToQuaternion(from * 5, Vector3f::kYAxis, look));
        EXPECT_NEAR_VECTOR(RotateVectorByQuat(look, Vector3f::kZAxis), from, 1e-5F);
        // The right axis stays level when up is y.
        EXPECT_NEAR(RotateVectorByQuat(look, Vector3f::kXAxis).y, 0, 1e-5F);
    }
    EXPECT_EQ(FromToQuaternion(Vector3f::kZero, Vector3f::kXAxis), Quaternionf::kIdentity);
    EXPECT_EQ(FromToQuaternion(Vector3f::kXAxis, Vector3f::kXAxis), Quaternionf::kIdentity);
    const Vector3f slightlyUp(1, 0.001F, 0); // as in a frame of a slow turn
    // Taking nearly parallel directions for equal would leave an error of 0.001 here, a thousand
    // times the tolerance.
    EXPECT_NEAR_VECTOR(RotateVectorByQuat(FromToQuaternion(Vector3f::kXAxis, slightlyUp), Vector3f::kXAxis), slightlyUp,
                       1e-6F);

    // Starting from zero shows that a refused call writes the identity itself.
    Matrix3x3f m = Matrix3x3f::zero;
    EXPECT_FALSE(LookRotationToMatrix(Vector3f::kYAxis, Vector3f::kYAxis, m));
    EXPECT_EQ(m, Matrix3x3f::identity);
    EXPECT_FALSE(LookRotationToMatrix(Vector3f::kZero, Vector3f::kYAxis, m));
    for (int i = 1; i <= 100; ++i)
    {
        const Vector3f forward(0.3F, 0.7F, 0.01F * float(i));
        m = Matrix3x3f::zero;
        // Rounding decides whether a tiny cross product remains, so either answer will do, but a
        // refusal must come with the identity.
        const bool isKnown = LookRotationToMatrix(forward, forward * 1000, m); // parallel except for rounding
        EXPECT_TRUE(isKnown || m == Matrix3x3f::identity) << i;
    }
}

TEST(QuaternionMathTest, BlendsTheShorterWayRound)
{
    for (float angle : {0.3F, 2.0F})
    {
        SCOPED_TRACE(angle);
        const Quaternionf from = EulerToQuaternion(Vector3f(0, 0.5F, 0));
        const Quaternionf to = EulerToQuaternion(Vector3f(0, 0.5F + angle, 0));
        // The negated quaternion is the same rotation but lies on the far side, so without a
        // change of sign the distance and the blend would go the long way round.
        EXPECT_NEAR(AngularDistance(from, -to), angle, 1e-3F);
        EXPECT_NEAR(AngularDistance(from, Slerp(from, -to, 0.25F)), angle * 0.25F, 2e-3F);
        ExpectSameRotation(Slerp(from, to, 1), to);
        EXPECT_EQ(AngularDistance(from, -from), 0);
    }
}

TEST(QuaternionMathTest, FindsTheRotationOfAnyMatrix)
{
    std::mt19937 random(4);
    for (int i = 0; i < 100; ++i)
    {
        const Quaternionf q = RandomRotation(random);
        Matrix4x4f m;
        for (const Vector3f& scale : {Vector3f::kOne, Vector3f(2, 2, 2), Vector3f(2, 0.5F, 1), Vector3f(0.001F, 3, 40)})
        {
            m.SetTRS(Vector3f(1, 2, 3), q, scale);
            // Positive scales along the matrix's own axes stretch it without turning it, so the
            // closest rotation is still q, even where the scales differ by a factor of 40000.
            ExpectSameRotation(m.GetRotation(), q);
            ExpectSameRotation(ClosestRotation3x3(m.m_Data), q, 1e-4F);
        }

        // Mirrored and sheared: still a rotation, and no other is closer.
        m.SetTRS(Vector3f::kZero, q, Vector3f(1, 2, -0.5F));
        // The mirrored axis has the smallest scale, 0.5, so giving it up costs least and q remains
        // the closest rotation.
        ExpectSameRotation(m.GetRotation(), q, 1e-4F);
        m.Get(0, 1) += 1;
        // Sums the squared differences. The first twelve elements include the 3x3 part; the others
        // among them are zero in both matrices, as m was set without a translation.
        const auto distance = [&](const Quaternionf& rotation)
        {
            Matrix4x4f r;
            QuaternionToMatrix(rotation, r);
            float sum = 0;
            for (int element = 0; element < 12; ++element)
                sum += (r.m_Data[element] - m.m_Data[element]) * (r.m_Data[element] - m.m_Data[element]);
            return sum;
        };
        const Quaternionf found = m.GetRotation();
        EXPECT_NEAR(Magnitude(found), 1, 1e-5F);
        // Small turns about each axis must not come closer, apart from rounding. This shows a
        // minimum among the neighbors without knowing the rotation beforehand.
        for (const Vector3f& nudge : {Vector3f(0.01F, 0, 0), Vector3f(0, 0.01F, 0), Vector3f(0, 0, -0.01F)})
            EXPECT_LE(distance(found), distance(EulerToQuaternion(nudge) * found) + 1e-5F);
    }
}

TEST(QuaternionMathTest, InvertsFlatMatricesAsFarAsTheyGo)
{
    // NaN would spread into any result computed from it, so the comparisons fail if the fourth row
    // is used.
    const auto diagonal = [](float x, float y, float z)
    {
        Matrix4x4f m;
        m.SetScale(Vector3f(x, y, z));
        m.SetRow(3, Vector4f(NAN, NAN, NAN, NAN)); // not looked at
        return m;
    };
    ExpectSameRotation(ClosestRotation3x3(diagonal(2, 3, -0.5F).m_Data), Quaternionf::kIdentity);
    ExpectSameRotation(ClosestRotation3x3(diagonal(1, 1, 0).m_Data), Quaternionf::kIdentity);
    // With one axis left, any turn about x fits equally well, and with none any rotation does. The
    // numbers pin the one that is returned, here 135 degrees about x.
    ExpectSameRotation(ClosestRotation3x3(diagonal(1, 0, 0).m_Data), Quaternionf(0.92388F, 0, 0, 0.38268F));
    ExpectSameRotation(ClosestRotation3x3(diagonal(0, 0, 0).m_Data),
                       Quaternionf(0.15922F, 0.38438F, 0.38438F, -0.82411F));

    const auto expectInverse = [](const Matrix4x4f& m, const Matrix3x3f& expected)
    {
        Matrix4x4f inverse;
        PseudoInverse3x3(inverse.m_Data, m.m_Data);
        // The tolerance grows with the result: an element of 500000 may be off by 5, while the
        // zero matrix has to match exactly.
        const float largest = *std::max_element(expected.m_Data, expected.m_Data + 9);
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 3; ++column)
                EXPECT_NEAR(inverse.Get(row, column), expected.Get(row, column), 1e-5F * largest);
    };
    expectInverse(diagonal(0, 0, 0), Matrix3x3f::zero);
    // Beside a largest scale of 1, one of 9e-7 counts as zero and stays zero in the inverse, while
    // 2e-6 is still inverted, to 500000.
    expectInverse(diagonal(1, 9e-7F, 1), Matrix3x3f(1, 0, 0, 0, 0, 0, 0, 0, 1));
    expectInverse(diagonal(1, 2e-6F, 1), Matrix3x3f(1, 0, 0, 0, 500000, 0, 0, 0, 1));

    // The determinant is -4.95, so nothing is cut off and the pseudo-inverse has to equal the
    // ordinary inverse.
    const Matrix3x3f regular(1, 2, 0.5F, -1, 1, 2, 0.3F, 0, -2);
    Matrix3x3f inverse = regular;
    inverse.Invert();
    expectInverse(Matrix4x4f(regular), inverse);
}

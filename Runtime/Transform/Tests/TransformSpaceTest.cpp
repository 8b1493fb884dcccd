#include "Runtime/Transform/Tests/TransformSystem.h"

#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace
{
struct TransformSpaceTest : testing::Test, TransformSystem
{
};

// The same in double precision, as it is written on paper.

using Vector = std::array<double, 3>;
using Matrix = std::array<std::array<double, 4>, 3>; // rows; the fourth column is the position

Vector Multiply(const Matrix& m, const Vector& v, double w = 1)
{
    Vector result;
    for (int i = 0; i < 3; ++i)
        result[i] = m[i][0] * v[0] + m[i][1] * v[1] + m[i][2] * v[2] + m[i][3] * w;
    return result;
}

Matrix Multiply(const Matrix& a, const Matrix& b)
{
    Matrix result;
    for (int column = 0; column < 4; ++column)
    {
        const Vector v = Multiply(a, {b[0][column], b[1][column], b[2][column]}, column == 3);
        for (int row = 0; row < 3; ++row)
            result[row][column] = v[row];
    }
    return result;
}

Matrix ToMatrix(const Vector& t, const std::array<double, 4>& q, const Vector& s)
{
    const auto [x, y, z, w] = q;
    return {{{(1 - 2 * (y * y + z * z)) * s[0], 2 * (x * y - w * z) * s[1], 2 * (x * z + w * y) * s[2], t[0]},
             {2 * (x * y + w * z) * s[0], (1 - 2 * (x * x + z * z)) * s[1], 2 * (y * z - w * x) * s[2], t[1]},
             {2 * (x * z - w * y) * s[0], 2 * (y * z + w * x) * s[1], (1 - 2 * (x * x + y * y)) * s[2], t[2]}}};
}

const Matrix kIdentity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};

Vector ToDouble(const Vector3f& v)
{
    return {v.x, v.y, v.z};
}

Matrix ToDouble(const Matrix4x4f& m)
{
    Matrix result;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 4; ++column)
            result[row][column] = m.Get(row, column);
    return result;
}

Matrix LocalMatrix(const Transform& transform)
{
    const Quaternionf q = transform.GetLocalRotation();
    return ToMatrix(ToDouble(transform.GetLocalPosition()), {q.x, q.y, q.z, q.w}, ToDouble(transform.GetLocalScale()));
}

/// A mirroring scale outside of a rotation turns it the other way about the axes that it keeps.
Quaternionf WorldRotation(const Transform& transform)
{
    Quaternionf q = transform.GetLocalRotation();
    for (const Transform* parent = transform.GetParent(); parent; parent = parent->GetParent())
    {
        const Vector3f scale = parent->GetLocalScale();
        const float x = std::copysign(1.0F, scale.x), y = std::copysign(1.0F, scale.y),
                    z = std::copysign(1.0F, scale.z);
        q = parent->GetLocalRotation() * Quaternionf(q.x * y * z, q.y * x * z, q.z * x * y, q.w);
    }
    return q;
}

void ExpectNear(const Vector& a, const Vector& b, const char* what)
{
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(a[i], b[i], 1e-4 * (1 + std::abs(a[0]) + std::abs(a[1]) + std::abs(a[2]))) << what << " " << i;
}

void ExpectNear(const Matrix& a, const Matrix& b, const char* what)
{
    for (int column = 0; column < 4; ++column)
        ExpectNear(Vector{a[0][column], a[1][column], a[2][column]}, Vector{b[0][column], b[1][column], b[2][column]},
                   what);
}

void ExpectSameRotation(const Quaternionf& a, const Quaternionf& b, const char* what)
{
    EXPECT_NEAR(std::abs(Dot(a, b)), 1, 1e-5) << what;
}
} // namespace

TEST_F(TransformSpaceTest, AgreesWithMatricesWhateverTheScale)
{
    std::mt19937 random(5);
    std::uniform_real_distribution<float> coordinate(-3, 3), size(0.5F, 2);
    const auto vector = [&] { return Vector3f(coordinate(random), coordinate(random), coordinate(random)); };
    const auto rotation = [&]
    { return Quaternionf(coordinate(random), coordinate(random), coordinate(random), coordinate(random)); };

    for (int i = 0; i < 200; ++i)
    {
        const bool hasZeros = i % 4 == 0;
        Transform* transform = nullptr;
        Matrix localToWorld = kIdentity;
        for (int depth = i % 40 == 39 ? 70 : i % 5 + 1; depth != 0; --depth)
        {
            transform = &Add("", transform);
            Vector3f scale(size(random), size(random), size(random));
            if (depth > 6)
                scale = Vector3f::kOne;
            for (int axis = 0; axis < 3; ++axis)
                if (random() % 3 == 0)
                    scale[axis] = hasZeros && random() % 2 ? -0.0F : -scale[axis];
            transform->SetLocalPositionAndRotation(vector(), rotation());
            transform->SetLocalScale(scale);
            localToWorld = Multiply(localToWorld, LocalMatrix(*transform));
        }

        const Vector3f point = vector();
        ExpectNear(localToWorld, ToDouble(transform->GetLocalToWorldMatrix()), "local to world");
        ExpectNear(Vector{localToWorld[0][3], localToWorld[1][3], localToWorld[2][3]},
                   ToDouble(transform->GetPosition()), "position");
        ExpectNear(Multiply(localToWorld, ToDouble(point)), ToDouble(transform->TransformPoint(point)), "point");
        ExpectNear(Multiply(localToWorld, ToDouble(point), 0), ToDouble(transform->TransformVector(point)), "vector");
        ExpectSameRotation(transform->GetRotation(), WorldRotation(*transform), "rotation");
        ExpectNear(ToDouble(point),
                   ToDouble(transform->InverseTransformDirection(transform->TransformDirection(point))),
                   "direction and back");
        if (hasZeros)
            continue;

        ExpectNear(Multiply(localToWorld, ToDouble(transform->GetWorldToLocalMatrix())), kIdentity, "world to local");
        ExpectNear(ToDouble(point), ToDouble(transform->InverseTransformPoint(transform->TransformPoint(point))),
                   "point and back");
        ExpectNear(ToDouble(point), ToDouble(transform->InverseTransformVector(transform->TransformVector(point))),
                   "vector and back");

        const Quaternionf wanted = Normalize(rotation());
        transform->SetPositionAndRotation(point, wanted);
        ExpectNear(ToDouble(point), ToDouble(transform->GetPosition()), "set position");
        ExpectSameRotation(transform->GetRotation(), wanted, "set rotation");
    }
}

TEST_F(TransformSpaceTest, KeepsTheWorldPoseUnderANewParent)
{
    Transform& parent = Add("parent");
    parent.SetLocalPositionAndRotation(Vector3f(1, 2, 3), Quaternionf(0, 0.6F, 0, 0.8F));
    parent.SetLocalScale(Vector3f(2, 2, 2));
    Transform& child = Add("child");
    child.SetLocalPositionAndRotation(Vector3f(4, 5, 6), Quaternionf(0.6F, 0, 0.8F, 0));
    child.SetLocalScale(Vector3f(1, 3, -1));

    ASSERT_TRUE(child.SetParent(&parent));
    ExpectNear(Vector{4, 5, 6}, ToDouble(child.GetPosition()), "position");
    ExpectSameRotation(child.GetRotation(), Quaternionf(0.6F, 0, 0.8F, 0), "rotation");
    ExpectNear(Vector{0.5, 1.5, -0.5}, ToDouble(child.GetLocalScale()), "scale");
    ASSERT_TRUE(child.SetParent(nullptr));
    ExpectNear(Vector{1, 3, -1}, ToDouble(child.GetLocalScale()), "scale as root");
    ASSERT_TRUE(child.SetParent(&parent, Transform::kKeepLocalPose));
    ExpectNear(Vector{2, 6, -2}, ToDouble(child.GetWorldScaleLossy()), "scale in the world");
}

TEST_F(TransformSpaceTest, HandlesScalesThatMirrorCrushOrShear)
{
    Transform& parent = Add("parent");
    Transform& child = Add("child", &parent);

    parent.SetLocalScale(Vector3f(-1, 1, 1));
    EXPECT_EQ(child.TransformDirection(Vector3f(1, 0, 0)), Vector3f(-1, 0, 0));
    EXPECT_EQ(child.GetTransformType(), kTransformTypeNegativeScale | kTransformTypeNonUniformScale);
    child.SetLocalScale(Vector3f(-1, 1, 1));
    EXPECT_EQ(child.GetTransformType(), kTransformTypeNonUniformScale);

    parent.SetLocalScale(Vector3f(2, 0, 1)); // one dimension is lost
    child.SetLocalScale(Vector3f::kOne);
    EXPECT_EQ(child.InverseTransformPoint(Vector3f(4, 5, 6)), Vector3f(2, 0, 6));

    parent.SetLocalScale(Vector3f(2, 1, 1));
    child.SetLocalEulerAngles(Vector3f(0, 0, 45));
    ExpectNear(Vector{1.5, 1.5, 1}, ToDouble(child.GetWorldScaleLossy()), "sheared");

    const struct
    {
        Vector3f scale;
        int type;
    } cases[] = {{{1, 1, 1.00005F}, 0}, {{2, 2, 2}, 1},    {{1, 2, 1}, 2},     {{-1, 1, 1}, 6},
                 {{-1, -1, 1}, 2},      {{-2, -2, -2}, 6}, {{-0.0F, 1, 1}, 6}, {{0, 0, 0}, 1}};
    for (const auto& [scale, type] : cases)
    {
        parent.SetLocalScale(scale);
        EXPECT_EQ(parent.GetTransformType(), type) << scale.x << " " << scale.y << " " << scale.z;
    }
}

TEST_F(TransformSpaceTest, Turns)
{
    Transform& transform = Add();
    transform.SetLocalEulerAngles(Vector3f(90, 0, 0), kOrderZXY);
    ExpectSameRotation(transform.GetLocalRotation(), Quaternionf(0.7071068F, 0, 0, 0.7071068F), "Euler");
    EXPECT_NEAR(transform.GetLocalEulerAngles().x, 90, 0.05);

    transform.SetLocalRotation(Quaternionf(0, 0, 0, 0));
    EXPECT_EQ(transform.GetLocalRotation(), Quaternionf::kIdentity);
    transform.RotateAroundLocal(Vector3f(0.001F, 0, 0), 1); // too short
    EXPECT_EQ(transform.GetLocalRotation(), Quaternionf::kIdentity);
    transform.RotateAround(Vector3f(0, 2, 0), 3.1415927F / 2);
    ExpectNear(Vector{1, 0, 0}, ToDouble(transform.TransformDirection(Vector3f::kZAxis)), "about y");

    transform.SetPosition(Vector3f(1, 1, 1));
    transform.LookAt(Vector3f(1, 1, 1), Vector3f::kYAxis); // nowhere
    ExpectNear(Vector{1, 0, 0}, ToDouble(transform.TransformDirection(Vector3f::kZAxis)), "as before");
    transform.LookAt(Vector3f(1, 5, 1), Vector3f::kYAxis); // along "up"
    ExpectNear(Vector{0, 1, 0}, ToDouble(transform.TransformDirection(Vector3f::kZAxis)), "up");
    transform.SetPositionWithLocalOffset(Vector3f(7, 7, 7), Vector3f(0, 0, 2));
    ExpectNear(Vector{7, 5, 7}, ToDouble(transform.GetPosition()), "held by a point");
}

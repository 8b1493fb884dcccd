/*
 * Converts rotations between Euler angles, matrices and quaternions, blends and compares them, and
 * builds them from directions. The Euler functions share the axis table, so one formula with a
 * sign serves six orders. The functions that build a quaternion from directions mostly make a
 * matrix first and pass it to MatrixToQuaternion.
 */
#include "Runtime/Math/QuaternionMath.h"

#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>
#include <cmath>

Quaternionf EulerToQuaternion(const Vector3f& euler, RotationOrder order)
{
    // The cast makes negative numbers large, so one comparison keeps them out of the table as
    // well.
    if (uint32_t(order) > kOrderZYX)
        return Quaternionf::kIdentity;
    const auto turn = [&](int axis)
    {
        const float half = euler[axis] * 0.5F;
        Quaternionf q(0.0F, 0.0F, 0.0F, std::cos(half));
        q[axis] = std::sin(half);
        return q;
    };
    const RotationOrderAxes& axes = kRotationOrderAxes[order];
    // A product applies its right factor first, so the first axis stands last.
    return turn(axes.last) * turn(axes.middle) * turn(axes.first);
}

Vector3f QuaternionToEuler(const Quaternionf& q, RotationOrder order)
{
    if (uint32_t(order) > kOrderZYX)
        return Vector3f::kZero;
    const RotationOrderAxes& axes = kRotationOrderAxes[order];
    const float a = q[axes.first], b = q[axes.middle], c = q[axes.last], w = q.w;
    const float e = axes.sign;

    // Half the sine of the middle angle. For a quarter turn about the middle axis, w and b are
    // both 0.7071, which gives 0.5 and an angle of pi / 2.
    const float halfSine = w * b - e * a * c;
    Vector3f euler;
    // Rounding can push the sine slightly past 1, where asin gives no number.
    euler[axes.middle] = std::asin(std::clamp(2.0F * halfSine, -1.0F, 1.0F));
    // Towards a quarter turn both arguments of each atan2 below shrink to 0, and the angles would
    // be noise.
    if (std::abs(halfSine) < 0.499999F)
    {
        euler[axes.first] = std::atan2(2.0F * (w * a + e * b * c), w * w - a * a - b * b + c * c);
        euler[axes.last] = std::atan2(2.0F * (w * c + e * a * b), w * w + a * a - b * b - c * c);
    }
    else
    {
        // The first and the last axis coincide.
        euler[axes.first] = 0.0F;
        // With the first angle at 0, c / w is the tangent of half the last angle, and this is the
        // double-angle form of it.
        euler[axes.last] = std::atan2(2.0F * c * w, w * w - c * c);
    }
    return euler;
}

// The diagonal gives the square of one component, and sums or differences of opposite elements
// give the others, divided by that component. The identity has a trace of 3, so root is 2, w is 1
// and the differences are 0.
Quaternionf MatrixToQuaternion(const Matrix3x3f& m)
{
    Quaternionf q;
    const float trace = m.Get(0, 0) + m.Get(1, 1) + m.Get(2, 2);
    if (trace > 0.0F)
    {
        const float root = std::sqrt(trace + 1.0F);
        const float f = 0.5F / root;
        q = Quaternionf((m.Get(2, 1) - m.Get(1, 2)) * f, (m.Get(0, 2) - m.Get(2, 0)) * f,
                        (m.Get(1, 0) - m.Get(0, 1)) * f, root * 0.5F);
    }
    else
    {
        // w is small: begin with the largest of the other three.
        int i = m.Get(1, 1) > m.Get(0, 0) ? 1 : 0;
        if (m.Get(2, 2) > m.Get(i, i))
            i = 2;
        const int j = (i + 1) % 3;
        const int k = (i + 2) % 3;
        // This is twice the component i. As that is the largest of the three and w is small, the
        // division by root stays well away from 0. Half a turn about x gives sqrt(1 + 1 + 1 + 1) =
        // 2, thus x = 1.
        const float root = std::sqrt(m.Get(i, i) - m.Get(j, j) - m.Get(k, k) + 1.0F);
        const float f = 0.5F / root;
        q[i] = root * 0.5F;
        q[j] = (m.Get(j, i) + m.Get(i, j)) * f;
        q[k] = (m.Get(k, i) + m.Get(i, k)) * f;
        q.w = (m.Get(k, j) - m.Get(j, k)) * f;
    }
    return Normalize(q);
}

Quaternionf MatrixToQuaternion(const Matrix4x4f& rotation)
{
    return MatrixToQuaternion(Matrix3x3f(rotation));
}

Quaternionf Slerp(const Quaternionf& from, const Quaternionf& to, float t)
{
    float cosine = Dot(from, to);
    // q and -q are the same rotation. Flipping one when the cosine is negative picks the shorter
    // arc.
    const Quaternionf target = cosine < 0.0F ? -to : to;
    cosine = std::abs(cosine);
    // For small angles the sine in the divisor below nears 0. A straight blend, brought back to
    // length 1, is close enough there.
    if (cosine >= 0.95F)
        return Normalize(from + (target - from) * t);
    const float angle = std::acos(cosine);
    return (from * std::sin(angle * (1.0F - t)) + target * std::sin(angle * t)) * (1.0F / std::sin(angle));
}

float AngularDistance(const Quaternionf& a, const Quaternionf& b)
{
    // The dot product is the cosine of half the angle, and its sign doesn't matter. A quarter turn
    // against the identity gives 0.7071, thus 2 * pi / 4. The limit of 1 keeps rounding errors out
    // of acos.
    return 2.0F * std::acos(std::min(std::abs(Dot(a, b)), 1.0F));
}

/// The cosine from which a rotation matrix takes two directions for one.
static constexpr double kSame = 1.0 - 1e-6F;

// After Möller and Hughes, "Efficiently building a matrix to rotate one vector to another".
Matrix3x3f FromToRotation(const Vector3f& from, const Vector3f& to)
{
    const float e = Dot(from, to);
    if (e > kSame)
        return Matrix3x3f::identity;
    if (e < -kSame)
    {
        // Half a turn about any axis that is normal to both.
        Vector3f a(0.0F, from.z, -from.y);
        // The first choice is the cross product with the x axis, which vanishes when `from` lies
        // along x. The y axis serves then.
        if (SqrMagnitude(a) < 1e-6F)
            a = Vector3f(-from.z, 0.0F, from.x);
        a = Normalize(a);
        // u, from and a are normal to each other. The matrix keeps u and negates the other two, so
        // it turns about u: for from = x, a is z, u is y and the diagonal is -1, 1, -1.
        const Vector3f u = Cross(a, from);
        Matrix3x3f m;
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 3; ++column)
                m.Get(row, column) = u[row] * u[column] - from[row] * from[column] - a[row] * a[column];
        return m;
    }
    const Vector3f v = Cross(from, to);
    // For directions of length 1 this equals 1 / (1 + e), which is why opposite directions are
    // handled above.
    const float h = (1.0F - e) / Dot(v, v);
    return Matrix3x3f(e + h * v.x * v.x, h * v.x * v.y - v.z, h * v.x * v.z + v.y, //
                      h * v.x * v.y + v.z, e + h * v.y * v.y, h * v.y * v.z - v.x, //
                      h * v.x * v.z - v.y, h * v.y * v.z + v.x, e + h * v.z * v.z);
}

Quaternionf FromToQuaternionNormalized(const Vector3f& from, const Vector3f& to)
{
    if (Dot(from, to) > kSame)
    {
        // Scripts add up small turns, frame by frame.
        const Vector3f axis = Cross(from, to);
        // FromToRotation would give the identity here and lose the turn. For a small angle the
        // cross product is about as long as the angle, so beside a w of 2 it stands for the half
        // angle: 0.001 becomes 0.0005 after normalising.
        return Normalize(Quaternionf(axis.x, axis.y, axis.z, 2));
    }
    return MatrixToQuaternion(FromToRotation(from, to));
}

Quaternionf FromToQuaternion(const Vector3f& from, const Vector3f& to)
{
    const float fromLength = Magnitude(from);
    const float toLength = Magnitude(to);
    if (fromLength < 0.00001F || toLength < 0.00001F)
        return Quaternionf::kIdentity;
    return FromToQuaternionNormalized(from / fromLength, to / toLength);
}

bool LookRotationToMatrix(const Vector3f& forward, const Vector3f& up, Matrix3x3f& out)
{
    // The lengths are tested only after the divisions. What a zero vector yields here is thrown
    // away then.
    const float length = Magnitude(forward);
    const Vector3f z = forward / length;
    const Vector3f x = Cross(up, z);
    const float xLength = Magnitude(x);
    const Vector3f right = x / xLength;
    // z and `right` have length 1, so y has it too only if they are normal to each other. The test
    // below relies on that.
    const Vector3f y = Cross(z, right);
    // Nearly parallel vectors leave `right` so inexact that it is not normal to z.
    if (length < 0.00001F || xLength < 0.00001F || std::abs(SqrMagnitude(y) - 1.0F) > 1e-6F)
    {
        out.SetIdentity();
        return false;
    }
    out.SetBasis(right, y, z);
    return true;
}

bool LookRotationToQuaternion(const Vector3f& forward, const Vector3f& up, Quaternionf& out)
{
    Matrix3x3f rotation;
    if (!LookRotationToMatrix(forward, up, rotation))
        return false;
    out = MatrixToQuaternion(rotation);
    return true;
}

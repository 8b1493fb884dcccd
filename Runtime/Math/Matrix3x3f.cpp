/*
 * Builds, combines and inverts 3x3 matrices that are stored column by column. Most operations go
 * through whole columns, and inversion is handed to the 4x4 matrix, so both sizes share one
 * elimination and one rule for singular input.
 */
#include "Runtime/Math/Matrix3x3f.h"

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"

#include <cmath>
#include <utility>

Matrix3x3f& Matrix3x3f::operator=(const Matrix4x4f& other)
{
    // Only the three axes are taken; the position and the last row are dropped.
    SetBasis(other.GetAxis(0), other.GetAxis(1), other.GetAxis(2));
    return *this;
}

void Matrix3x3f::SetColumn(int column, const Vector3f& v)
{
    m_Data[3 * column] = v.x;
    m_Data[3 * column + 1] = v.y;
    m_Data[3 * column + 2] = v.z;
}

void Matrix3x3f::SetBasis(const Vector3f& x, const Vector3f& y, const Vector3f& z)
{
    SetColumn(0, x);
    SetColumn(1, y);
    SetColumn(2, z);
}

void Matrix3x3f::SetAxisAngle(const Vector3f& axis, float angle)
{
    // Rodrigues' formula. For the axis (0, 0, 1) and a quarter turn c is 0 and s is 1, so the
    // first column becomes (0, 1, 0): x turns to y.
    const auto [x, y, z] = axis;
    const float c = std::cos(angle);
    const float s = std::sin(angle);
    const float t = 1.0F - c;
    *this = Matrix3x3f(t * x * x + c, t * x * y - s * z, t * x * z + s * y, //
                       t * x * y + s * z, t * y * y + c, t * y * z - s * x, //
                       t * x * z - s * y, t * y * z + s * x, t * z * z + c);
}

Matrix3x3f& Matrix3x3f::operator*=(const Matrix3x3f& other)
{
    // The columns are overwritten one by one while later ones still need the old values.
    const Matrix3x3f a = *this;
    const Matrix3x3f b = other; // may be this one
    for (int i = 0; i < 3; ++i)
        SetColumn(i, a.MultiplyVector3(b.GetColumn(i)));
    return *this;
}

void Matrix3x3f::Scale(const Vector3f& scale)
{
    SetBasis(GetColumn(0) * scale.x, GetColumn(1) * scale.y, GetColumn(2) * scale.z);
}

void Matrix3x3f::Transpose()
{
    std::swap(Get(0, 1), Get(1, 0));
    std::swap(Get(0, 2), Get(2, 0));
    std::swap(Get(1, 2), Get(2, 1));
}

float Matrix3x3f::GetDeterminant() const
{
    // The signed volume that the columns span: negative when the matrix mirrors.
    return Dot(Cross(GetColumn(0), GetColumn(1)), GetColumn(2));
}

void Matrix3x3f::Invert()
{
    // Padded to an affine matrix, whose inverse has the wanted 3x3 inverse as its upper left
    // block.
    Matrix4x4f inverse(*this);
    Matrix4x4f::Invert(inverse, inverse);
    *this = inverse;
}

void Matrix3x3f::InvertTranspose()
{
    Invert();
    Transpose();
}

void QuaternionToMatrix(const Quaternionf& q, Matrix3x3f& out)
{
    // The doubling is done once here. For (0, 0, 0.7071, 0.7071) both zz and wz are 1, so the
    // first row is (0, -1, 0).
    const float x = q.x * 2.0F;
    const float y = q.y * 2.0F;
    const float z = q.z * 2.0F;
    const float xx = q.x * x, yy = q.y * y, zz = q.z * z;
    const float xy = q.x * y, xz = q.x * z, yz = q.y * z;
    const float wx = q.w * x, wy = q.w * y, wz = q.w * z;
    out = Matrix3x3f(1.0F - (yy + zz), xy - wz, xz + wy, //
                     xy + wz, 1.0F - (xx + zz), yz - wx, //
                     xz - wy, yz + wx, 1.0F - (xx + yy));
}

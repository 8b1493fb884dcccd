#pragma once

#include "Runtime/Math/Vector3f.h"

class Matrix4x4f;
class Quaternionf;

/// Three columns: element (row, column) lies at row + 3 * column. Vectors stand on the right of a product.
class Matrix3x3f
{
public:
    Matrix3x3f() = default; // not initialised
    /// Takes the elements row by row, as a matrix is written on paper.
    constexpr Matrix3x3f(float m00, float m01, float m02, float m10, float m11, float m12, float m20, float m21,
                         float m22)
        : m_Data{m00, m10, m20, m01, m11, m21, m02, m12, m22}
    {
    }
    /// The upper left block.
    explicit Matrix3x3f(const Matrix4x4f& other) { *this = other; }
    Matrix3x3f& operator=(const Matrix4x4f& other);

    float& Get(int row, int column) { return m_Data[row + 3 * column]; }
    constexpr float Get(int row, int column) const { return m_Data[row + 3 * column]; }
    constexpr Vector3f GetColumn(int column) const
    {
        return Vector3f(m_Data[3 * column], m_Data[3 * column + 1], m_Data[3 * column + 2]);
    }
    void SetColumn(int column, const Vector3f& v);

    void SetIdentity() { *this = identity; }
    /// The columns become the axes.
    void SetBasis(const Vector3f& x, const Vector3f& y, const Vector3f& z);
    /// The axis has length 1; the angle is in radians.
    void SetAxisAngle(const Vector3f& axis, float angle);

    /// this = this * other
    Matrix3x3f& operator*=(const Matrix3x3f& other);
    /// Multiplies the columns.
    void Scale(const Vector3f& scale);
    void Transpose();

    float GetDeterminant() const;
    /// A matrix that has no inverse becomes zero.
    void Invert();
    void InvertTranspose();

    constexpr Vector3f MultiplyVector3(const Vector3f& v) const
    {
        return GetColumn(0) * v.x + GetColumn(1) * v.y + GetColumn(2) * v.z;
    }

    constexpr bool operator==(const Matrix3x3f& other) const = default;

    static const Matrix3x3f identity;
    static const Matrix3x3f zero;

    float m_Data[9];
};

inline constexpr Matrix3x3f Matrix3x3f::identity(1.0F, 0.0F, 0.0F, 0.0F, 1.0F, 0.0F, 0.0F, 0.0F, 1.0F);
inline constexpr Matrix3x3f Matrix3x3f::zero(0.0F, 0.0F, 0.0F, 0.0F, 0.0F, 0.0F, 0.0F, 0.0F, 0.0F);

/// Makes the rotation matrix of a quaternion of length 1.
void QuaternionToMatrix(const Quaternionf& q, Matrix3x3f& out);

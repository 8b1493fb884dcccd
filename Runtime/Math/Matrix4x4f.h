#pragma once

#include "Runtime/Math/Float4.h"
#include "Runtime/Math/FrustumPlanes.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Math/Vector4f.h"

#include <cstddef>

class Matrix3x3f;
class Quaternionf;

/// Four columns: element (row, column) lies at row + 4 * column. Vectors stand on the right of a product, so that `a *
/// b` applies b first:
///
///     Matrix4x4f localToWorld;
///     localToWorld.SetTRS(position, rotation, scale);
///     Vector3f world = localToWorld.MultiplyPoint3(local);
///
/// An affine matrix has the last row (0, 0, 0, 1): columns 0 to 2 are the axes, column 3 is the position.
class Matrix4x4f
{
public:
    static const char* GetTypeString() { return "Matrix4x4f"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    Matrix4x4f() = default; // not initialised
    /// Takes the elements row by row, as a matrix is written on paper.
    constexpr Matrix4x4f(float m00, float m01, float m02, float m03, float m10, float m11, float m12, float m13,
                         float m20, float m21, float m22, float m23, float m30, float m31, float m32, float m33)
        : m_Data{m00, m10, m20, m30, m01, m11, m21, m31, m02, m12, m22, m32, m03, m13, m23, m33}
    {
    }
    /// Takes sixteen floats, column by column.
    explicit Matrix4x4f(const float* data) { __builtin_memcpy(m_Data, data, sizeof(m_Data)); }
    explicit Matrix4x4f(const Matrix3x3f& other) { *this = other; }
    Matrix4x4f& operator=(const Matrix3x3f& other);

    float& Get(int row, int column) { return m_Data[row + 4 * column]; }
    constexpr float Get(int row, int column) const { return m_Data[row + 4 * column]; }
    float* GetPtr() { return m_Data; }
    const float* GetPtr() const { return m_Data; }

    constexpr Vector4f GetColumn(int column) const
    {
        const float* c = m_Data + 4 * column;
        return Vector4f(c[0], c[1], c[2], c[3]);
    }
    constexpr Vector4f GetRow(int row) const { return Vector4f(Get(row, 0), Get(row, 1), Get(row, 2), Get(row, 3)); }
    void SetColumn(int column, const Vector4f& v);
    void SetRow(int row, const Vector4f& v);

    constexpr Vector3f GetAxis(int axis) const { return GetColumn(axis).GetXYZ(); }
    constexpr Vector3f GetPosition() const { return GetColumn(3).GetXYZ(); }
    void SetPosition(const Vector3f& position) { SetColumn(3, Vector4f(position, Get(3, 3))); }

    // Each of these sets all sixteen elements.
    void SetIdentity() { *this = identity; }
    void SetBasis(const Vector3f& x, const Vector3f& y, const Vector3f& z);
    /// The vectors become the rows: the inverse of SetBasis for axes that are normal to each other and of length 1.
    void SetBasisTransposed(const Vector3f& x, const Vector3f& y, const Vector3f& z);
    void SetPositionAndBasis(const Vector3f& position, const Vector3f& x, const Vector3f& y, const Vector3f& z);
    void SetScale(const Vector3f& scale);
    void SetTranslate(const Vector3f& translation);
    void SetTR(const Vector3f& position, const Quaternionf& rotation);
    void SetTRS(const Vector3f& position, const Quaternionf& rotation, const Vector3f& scale);
    void SetTRInverse(const Vector3f& position, const Quaternionf& rotation);

    // Projections look along -z, and map near ... far to -1 ... 1.
    /// The angle is vertical, in degrees.
    void SetPerspective(float fieldOfView, float aspect, float zNear, float zFar);
    void SetPerspectiveCotan(float cotangent, float zNear, float zFar);
    void SetOrtho(float left, float right, float bottom, float top, float zNear, float zFar);
    void SetFrustum(float left, float right, float bottom, float top, float zNear, float zFar);
    /// Gives a projection another depth range.
    void AdjustDepthRange(float zNear, float zFar);
    FrustumPlanes DecomposeProjection() const;

    /// this = this * other
    Matrix4x4f& operator*=(const Matrix4x4f& other);
    /// this = this * the scale or the translation
    void Scale(const Vector3f& scale);
    void Translate(const Vector3f& translation);
    void Transpose();

    // Both write zeros and return false when there is no inverse. Source and destination may be the same.
    static bool Invert(const Matrix4x4f& source, Matrix4x4f& destination);
    /// Quicker, but only for affine matrices.
    static bool Invert3DAffine(const Matrix4x4f& source, Matrix4x4f& destination);

    bool IsIdentity(float epsilon) const;
    float GetDeterminant() const;
    /// Whether the matrix is affine, or mirrored in w.
    bool ValidTRS() const;
    /// The lengths of the axes. When the matrix mirrors, x is negative, whichever axis it was.
    Vector3f GetLossyScale() const;
    /// The rotation, whatever the scale or the shear.
    Quaternionf GetRotation() const;

    /// Only for affine matrices.
    constexpr Vector3f MultiplyPoint3(const Vector3f& p) const { return MultiplyVector3(p) + GetPosition(); }
    /// Leaves out the translation.
    constexpr Vector3f MultiplyVector3(const Vector3f& v) const
    {
        return GetAxis(0) * v.x + GetAxis(1) * v.y + GetAxis(2) * v.z;
    }
    constexpr Vector4f MultiplyVector4(const Vector4f& v) const
    {
        return GetColumn(0) * v.x + GetColumn(1) * v.y + GetColumn(2) * v.z + GetColumn(3) * v.w;
    }
    /// Divides by w. Returns false, and zero, for points in the plane of the eye.
    bool PerspectiveMultiplyPoint3(const Vector3f& p, Vector3f& out) const;

    constexpr bool operator==(const Matrix4x4f& other) const = default;

    static const Matrix4x4f identity;

    float m_Data[16];
};

inline constexpr Matrix4x4f Matrix4x4f::identity(1.0F, 0.0F, 0.0F, 0.0F, 0.0F, 1.0F, 0.0F, 0.0F, 0.0F, 0.0F, 1.0F, 0.0F,
                                                 0.0F, 0.0F, 0.0F, 1.0F);

inline Matrix4x4f operator*(const Matrix4x4f& a, const Matrix4x4f& b)
{
    const Float4 a0 = LoadFloat4(a.m_Data), a1 = LoadFloat4(a.m_Data + 4), a2 = LoadFloat4(a.m_Data + 8),
                 a3 = LoadFloat4(a.m_Data + 12);
    Matrix4x4f product;
    for (int i = 0; i < 16; i += 4)
        StoreFloat4(product.m_Data + i,
                    a0 * b.m_Data[i] + a1 * b.m_Data[i + 1] + a2 * b.m_Data[i + 2] + a3 * b.m_Data[i + 3]);
    return product;
}

inline Matrix4x4f& Matrix4x4f::operator*=(const Matrix4x4f& other)
{
    return *this = *this * other;
}

/// Multiplies affine matrices. `out` may be one of them.
void MultiplyMatrices3x4(const Matrix4x4f& a, const Matrix4x4f& b, Matrix4x4f& out);

/// Whether no element differs by more.
bool CompareApproximately(const Matrix4x4f& a, const Matrix4x4f& b, float epsilon);

/// Makes the rotation matrix of a quaternion of length 1.
void QuaternionToMatrix(const Quaternionf& q, Matrix4x4f& out);

enum TransformType
{
    kNoScaleTransform,
    kUniformScaleTransform,
    kNonUniformScaleTransform
};
TransformType ComputeTransformType(const Matrix4x4f& matrix, float epsilon);

// These transform many points or directions at once. Input and output may be the same array.
void TransformPoints3x4(const Matrix4x4f& matrix, const Vector3f* in, Vector3f* out, int count);
void TransformVectors(const Matrix4x4f& matrix, const Vector3f* in, Vector3f* out, int count);
/// The elements lie `inStride` and `outStride` bytes apart.
void TransformPoints3x4Strided(const Matrix4x4f& matrix, const Vector3f* in, size_t inStride, Vector3f* out,
                               size_t outStride, int count);
void TransformVectorsStrided(const Matrix4x4f& matrix, const Vector3f* in, size_t inStride, Vector3f* out,
                             size_t outStride, int count);

/// The elements are stored row by row.
template <class TransferFunction>
void Matrix4x4f::Transfer(TransferFunction& transfer)
{
    static constexpr const char* kNames[16] = {"e00", "e01", "e02", "e03", "e10", "e11", "e12", "e13",
                                               "e20", "e21", "e22", "e23", "e30", "e31", "e32", "e33"};
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column)
            transfer.Transfer(Get(row, column), kNames[4 * row + column]);
}

/*
 * Builds, multiplies, inverts and takes apart 4x4 matrices for transforms and projections, and
 * applies them to arrays of points. The setters build on each other: rotation first, then
 * position, then scale. An exact test of the last row tells affine matrices from perspective ones,
 * and the projection code picks its formulas by it. The heavier work runs on four floats at a
 * time, a column or row per register. Functions that may write over their own input load what they
 * still need before they store.
 */
#include "Runtime/Math/Matrix4x4f.h"

#include "Runtime/Math/Angles.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/JacobiSVD3x3.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/QuaternionMath.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace
{
Float4 Column(const Matrix4x4f& m, int column)
{
    return LoadFloat4(m.m_Data + 4 * column);
}

bool IsWithin(float difference, float epsilon)
{
    return std::abs(difference) <= epsilon; // not for NaN
}

// The comparison is exact because the setters write these very values: SetOrtho ends in (0, 0, 0,
// 1), the perspective setters in (0, 0, -1, 0).
bool IsAffine(const Matrix4x4f& m)
{
    return m.Get(3, 0) == 0.0F && m.Get(3, 1) == 0.0F && m.Get(3, 2) == 0.0F && m.Get(3, 3) == 1.0F;
}
} // namespace

Matrix4x4f& Matrix4x4f::operator=(const Matrix3x3f& other)
{
    SetBasis(other.GetColumn(0), other.GetColumn(1), other.GetColumn(2));
    return *this;
}

void Matrix4x4f::SetColumn(int column, const Vector4f& v)
{
    // Counts on Vector4f being its four floats in order and nothing else.
    __builtin_memcpy(m_Data + 4 * column, &v, sizeof(v));
}

void Matrix4x4f::SetRow(int row, const Vector4f& v)
{
    for (int column = 0; column < 4; ++column)
        Get(row, column) = v[column];
}

void Matrix4x4f::SetBasis(const Vector3f& x, const Vector3f& y, const Vector3f& z)
{
    SetPositionAndBasis(Vector3f::kZero, x, y, z);
}

void Matrix4x4f::SetBasisTransposed(const Vector3f& x, const Vector3f& y, const Vector3f& z)
{
    SetBasis(x, y, z);
    Transpose();
}

void Matrix4x4f::SetPositionAndBasis(const Vector3f& position, const Vector3f& x, const Vector3f& y, const Vector3f& z)
{
    SetColumn(0, Vector4f(x, 0.0F));
    SetColumn(1, Vector4f(y, 0.0F));
    SetColumn(2, Vector4f(z, 0.0F));
    SetColumn(3, Vector4f(position, 1.0F));
}

void Matrix4x4f::SetScale(const Vector3f& scale)
{
    SetIdentity();
    Get(0, 0) = scale.x;
    Get(1, 1) = scale.y;
    Get(2, 2) = scale.z;
}

void Matrix4x4f::SetTranslate(const Vector3f& translation)
{
    // Has to come first: SetPosition keeps element (3, 3), which must already be 1.
    SetIdentity();
    SetPosition(translation);
}

void Matrix4x4f::SetTR(const Vector3f& position, const Quaternionf& rotation)
{
    QuaternionToMatrix(rotation, *this);
    // Only after the rotation, whose assignment resets the whole matrix and would wipe out the
    // position.
    SetPosition(position);
}

void Matrix4x4f::SetTRS(const Vector3f& position, const Quaternionf& rotation, const Vector3f& scale)
{
    SetTR(position, rotation);
    // Scales the axes alone, so the scale acts on local points before the rotation and leaves the
    // position as it is. With position (5, 0, 0), no rotation and scale 2, the point (1, 0, 0)
    // lands at x = 7.
    Scale(scale);
}

void Matrix4x4f::SetTRInverse(const Vector3f& position, const Quaternionf& rotation)
{
    QuaternionToMatrix(Conjugate(rotation), *this);
    // Undoing "rotate, then move" means to move back and then rotate back, so the offset itself
    // must be turned by the inverse rotation. MultiplyVector3 reads that rotation from the columns
    // just set.
    SetPosition(-MultiplyVector3(position));
}

void Matrix4x4f::SetPerspective(float fieldOfView, float aspect, float zNear, float zFar)
{
    // Half the angle, in radians: 90 degrees give pi / 4 and thus a cotangent of 1.
    const float angle = fieldOfView * 0.5F / 360.0F * 2.0F * kPi;
    SetPerspectiveCotan(std::cos(angle) / std::sin(angle), zNear, zFar);
    // SetPerspectiveCotan writes the same factor for x and y; a wide picture then has to squeeze
    // x.
    Get(0, 0) /= aspect;
}

void Matrix4x4f::SetPerspectiveCotan(float cotangent, float zNear, float zFar)
{
    // Negative when the far plane lies beyond the near one. With near 1 and far 3 the third row
    // ends in -2 and -3: z = -1 gives -1 / 1 = -1, and z = -3 gives 3 / 3 = 1.
    const float depth = zNear - zFar;
    *this = Matrix4x4f(cotangent, 0.0F, 0.0F, 0.0F,                                     //
                       0.0F, cotangent, 0.0F, 0.0F,                                     //
                       0.0F, 0.0F, (zNear + zFar) / depth, 2.0F * zNear * zFar / depth, //
                       0.0F, 0.0F, -1.0F, 0.0F);
}

void Matrix4x4f::SetOrtho(float left, float right, float bottom, float top, float zNear, float zFar)
{
    // Each axis is scaled by 2 over its extent and then shifted by its centre. From 0 to 10, x
    // gets 0.2 and -1, so 0 maps to -1 and 10 to 1. Bounds that are equal divide by zero.
    const float width = right - left;
    const float height = top - bottom;
    const float depth = zFar - zNear;
    *this = Matrix4x4f(2.0F / width, 0.0F, 0.0F, -(left + right) / width,   //
                       0.0F, 2.0F / height, 0.0F, -(bottom + top) / height, //
                       0.0F, 0.0F, -2.0F / depth, -(zNear + zFar) / depth,  //
                       0.0F, 0.0F, 0.0F, 1.0F);
}

void Matrix4x4f::SetFrustum(float left, float right, float bottom, float top, float zNear, float zFar)
{
    // The shift for an off-centre view stands in the third column, since the later division by w =
    // -z turns it into a constant. With left -1, right 3 and near 1, the point x = 3, z = -1 gives
    // 1.5 - 0.5 = 1.
    const float width = right - left;
    const float height = top - bottom;
    const float depth = zFar - zNear;
    *this = Matrix4x4f(2.0F * zNear / width, 0.0F, (left + right) / width, 0.0F,          //
                       0.0F, 2.0F * zNear / height, (bottom + top) / height, 0.0F,        //
                       0.0F, 0.0F, -(zNear + zFar) / depth, -2.0F * zFar * zNear / depth, //
                       0.0F, 0.0F, -1.0F, 0.0F);
}

void Matrix4x4f::AdjustDepthRange(float zNear, float zFar)
{
    const float depth = zFar - zNear;
    // Only the two depth elements change, with the formulas of SetOrtho here and those of
    // SetFrustum below. Field of view, aspect and offsets stay.
    if (IsAffine(*this))
    {
        Get(2, 2) = -2.0F / depth;
        Get(2, 3) = -(zNear + zFar) / depth;
    }
    else
    {
        Get(2, 2) = -(zNear + zFar) / depth;
        Get(2, 3) = -2.0F * zFar * zNear / depth;
    }
}

FrustumPlanes Matrix4x4f::DecomposeProjection() const
{
    const float m00 = Get(0, 0), m11 = Get(1, 1), m22 = Get(2, 2), m23 = Get(2, 3);
    FrustumPlanes planes;
    if (IsAffine(*this))
    {
        const float m03 = Get(0, 3), m13 = Get(1, 3);
        // Solves the rows of SetOrtho for the bounds that map to -1 and 1. Near 1 and far 3 gave
        // -1 and -2, so this yields (-2 + 1) / -1 = 1 and (-2 - 1) / -1 = 3.
        planes.zNear = (m23 + 1.0F) / m22;
        planes.zFar = (m23 - 1.0F) / m22;
        planes.right = (1.0F - m03) / m00;
        planes.left = (-1.0F - m03) / m00;
        planes.top = (1.0F - m13) / m11;
        planes.bottom = (-1.0F - m13) / m11;
    }
    else
    {
        const float m02 = Get(0, 2), m12 = Get(1, 2);
        // The inverse of the depth row in SetFrustum: -2 and -3 give -3 / -3 = 1 and -3 / -1 = 3.
        // The near distance comes first because the four sides are measured on the near plane and
        // scale with it.
        planes.zNear = m23 / (m22 - 1.0F);
        planes.zFar = m23 / (m22 + 1.0F);
        planes.right = (m02 + 1.0F) * planes.zNear / m00;
        planes.left = (m02 - 1.0F) * planes.zNear / m00;
        planes.top = (m12 + 1.0F) * planes.zNear / m11;
        planes.bottom = (m12 - 1.0F) * planes.zNear / m11;
    }
    return planes;
}

void MultiplyMatrices3x4(const Matrix4x4f& a, const Matrix4x4f& b, Matrix4x4f& out)
{
    // All of a is loaded before the first store, and each column of b is read before the same
    // column of the output is written. That is what lets the output be either of them.
    const Float4 a0 = Column(a, 0), a1 = Column(a, 1), a2 = Column(a, 2), a3 = Column(a, 3);
    for (int i = 0; i < 4; ++i)
    {
        const Float4 column = Column(b, i);
        Float4 product = a0 * column[0] + a1 * column[1] + a2 * column[2];
        // The last row of b is taken as (0, 0, 0, 1), so the position of a counts only for the
        // fourth column.
        if (i == 3)
            product += a3;
        // Written outright, so the product has an exact affine last row whatever the fourth lanes
        // held.
        product[3] = i == 3 ? 1.0F : 0.0F;
        StoreFloat4(out.m_Data + 4 * i, product);
    }
}

void Matrix4x4f::Scale(const Vector3f& scale)
{
    // Whole columns are scaled, the last row included, so this holds for projections as well.
    for (int i = 0; i < 3; ++i)
        StoreFloat4(m_Data + 4 * i, Column(*this, i) * scale[i]);
}

void Matrix4x4f::Translate(const Vector3f& translation)
{
    // The offset is measured along the matrix's own axes, not those of the outer space: a matrix
    // that scales x by 2 moves by 2 for a translation of 1.
    StoreFloat4(m_Data + 12, Column(*this, 3) + (Column(*this, 0) * translation.x + Column(*this, 1) * translation.y +
                                                 Column(*this, 2) * translation.z));
}

void Matrix4x4f::Transpose()
{
    // Only pairs above the diagonal are visited; going over all of them would swap each pair back.
    for (int row = 0; row < 4; ++row)
        for (int column = row + 1; column < 4; ++column)
            std::swap(Get(row, column), Get(column, row));
}

// Gauss-Jordan elimination, exchanging rows for the largest pivot. Each row holds the matrix on the left and what
// becomes the inverse on the right.
bool Matrix4x4f::Invert(const Matrix4x4f& source, Matrix4x4f& destination)
{
    struct Row
    {
        Float4 left, right;
    };
    Row rows[4];
    for (int i = 0; i < 4; ++i)
    {
        // The source is copied in full before the destination is touched, so they may be the same
        // matrix.
        rows[i].left = Float4{source.Get(i, 0), source.Get(i, 1), source.Get(i, 2), source.Get(i, 3)};
        rows[i].right = Float4{};
        rows[i].right[i] = 1.0F;
    }

    for (int pivot = 0; pivot < 4; ++pivot)
    {
        // Carries the largest entry of the column up to the pivot row by swapping neighbours.
        // Large pivots keep the multipliers small, and with them the rounding errors.
        for (int i = 3; i > pivot; --i)
            if (std::abs(rows[i].left[pivot]) > std::abs(rows[i - 1].left[pivot]))
                std::swap(rows[i], rows[i - 1]);
        const Row& upper = rows[pivot];
        // The largest entry is zero, so the whole rest of the column is, and there is no inverse.
        // The test is exact: a nearly singular matrix goes on.
        if (upper.left[pivot] == 0.0F)
        {
            destination = Matrix4x4f(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
            return false;
        }
        for (int i = pivot + 1; i < 4; ++i)
        {
            const float multiplier = rows[i].left[pivot] / upper.left[pivot];
            rows[i].left -= multiplier * upper.left;
            // Zeros stay out of it: the multiplier may be infinite.
            rows[i].right = upper.right != 0.0F ? rows[i].right - multiplier * upper.right : rows[i].right;
        }
    }

    // Back substitution from the bottom: a row is final once divided by its pivot, and is then
    // taken out of the rows above. The left sides aren't updated, as nothing reads the cleared
    // entries again.
    for (int pivot = 3; pivot >= 0; --pivot)
    {
        rows[pivot].right /= rows[pivot].left[pivot];
        for (int i = 0; i < pivot; ++i)
            rows[i].right -= rows[pivot].right * rows[i].left[pivot];
    }
    for (int i = 0; i < 4; ++i)
        for (int column = 0; column < 4; ++column)
            destination.Get(i, column) = rows[i].right[column];
    return true;
}

/// The cross product of the first three lanes.
static Float4 Cross(Float4 a, Float4 b)
{
    // The fourth lane keeps its place in every swizzle, so it comes out as a product minus itself,
    // which is 0 for finite input.
    return Swizzle<1, 2, 0, 3>(a) * Swizzle<2, 0, 1, 3>(b) - Swizzle<2, 0, 1, 3>(a) * Swizzle<1, 2, 0, 3>(b);
}

bool Matrix4x4f::Invert3DAffine(const Matrix4x4f& source, Matrix4x4f& destination)
{
    const Float4 x = LoadFloat4(source.m_Data), y = LoadFloat4(source.m_Data + 4), z = LoadFloat4(source.m_Data + 8);
    const Vector3f position = source.GetPosition();
    // The determinant is x times the cross product of y and z, and that cross product also serves
    // as the first row of the inverse before the division.
    const Float4 yz = Cross(y, z), parts = x * yz;
    const float determinant = parts[0] + parts[1] + parts[2];
    // Squaring covers both signs: determinants smaller than about 3.2e-13 count as singular. A
    // uniform scale of 0.0001 has 1e-12 and passes; 0.00001 has 1e-15 and doesn't.
    if (determinant * determinant < 1e-25F)
    {
        destination = Matrix4x4f(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
        return false;
    }
    // The rows of the inverse, which then are turned into columns.
    const Float4 row0 = yz / determinant, row1 = Cross(z, x) / determinant, row2 = Cross(x, y) / determinant, zero = {};
    // Gathers the x and y lanes: the first result holds x of rows 0 and 1, then y of both; the
    // second holds x of row 2, zero, y of row 2, zero. Their halves join into the columns, and the
    // zeros form the last row.
    const Float4 xy01 = Shuffle<0, 4, 1, 5>(row0, row1), xy2 = Shuffle<0, 4, 1, 5>(row2, zero);
    const Float4 column0 = Shuffle<0, 1, 4, 5>(xy01, xy2), column1 = Shuffle<2, 3, 6, 7>(xy01, xy2);
    const Float4 column2 = Shuffle<0, 1, 4, 5>(Shuffle<2, 6, 2, 6>(row0, row1), Shuffle<2, 4, 2, 4>(row2, zero));
    // The old position taken through the inverse axes and negated, so that it maps back to the
    // origin. Its fourth lane is still zero here and must become 1.
    Float4 column3 = -(column0 * position.x + column1 * position.y + column2 * position.z);
    column3[3] = 1;
    StoreFloat4(destination.m_Data, column0);
    StoreFloat4(destination.m_Data + 4, column1);
    StoreFloat4(destination.m_Data + 8, column2);
    StoreFloat4(destination.m_Data + 12, column3);
    return true;
}

bool Matrix4x4f::IsIdentity(float epsilon) const
{
    return CompareApproximately(*this, identity, epsilon);
}

bool CompareApproximately(const Matrix4x4f& a, const Matrix4x4f& b, float epsilon)
{
    // A NaN on either side makes the matrices differ, and so do equal infinities, whose difference
    // is NaN.
    for (int i = 0; i < 16; ++i)
        if (!IsWithin(a.m_Data[i] - b.m_Data[i], epsilon))
            return false;
    return true;
}

float Matrix4x4f::GetDeterminant() const
{
    // The minors of two rows each, then Laplace's expansion.
    const auto minor = [this](int row, int c0, int c1)
    { return double(Get(row, c0)) * Get(row + 1, c1) - double(Get(row, c1)) * Get(row + 1, c0); };
    return float(minor(0, 0, 1) * minor(2, 2, 3) - minor(0, 0, 2) * minor(2, 1, 3) + minor(0, 0, 3) * minor(2, 1, 2) +
                 minor(0, 1, 2) * minor(2, 0, 3) - minor(0, 1, 3) * minor(2, 0, 2) + minor(0, 2, 3) * minor(2, 0, 1));
}

bool Matrix4x4f::ValidTRS() const
{
    return Get(3, 0) == 0.0F && Get(3, 1) == 0.0F && Get(3, 2) == 0.0F && std::abs(Get(3, 3)) == 1.0F;
}

Vector3f Matrix4x4f::GetLossyScale() const
{
    const Vector3f x = GetAxis(0), y = GetAxis(1), z = GetAxis(2);
    // The sign of the volume tells that an odd number of axes is flipped, but not which. A scale
    // of (1, -2, 1) therefore comes back as (-1, 2, 1).
    const bool mirrors = Dot(Cross(x, y), z) < 0.0F;
    return Vector3f(mirrors ? -Magnitude(x) : Magnitude(x), Magnitude(y), Magnitude(z));
}

Quaternionf Matrix4x4f::GetRotation() const
{
    Matrix3x3f rotation(*this);
    // Keeps flattened matrices, which may have an axis of length zero, away from the normalising
    // below.
    if (std::abs(rotation.GetDeterminant()) > 1e-6F)
    {
        // Nearly always a rotation and a scale along its axes.
        rotation.SetBasis(Normalize(GetAxis(0)), Normalize(GetAxis(1)), Normalize(GetAxis(2)));
        // Axes of length 1 span a volume of 1 only if they are at right angles and not mirrored.
        // Shear gives less and a mirror gives -1; both go on to the general way below, which
        // starts again from the original elements.
        if (IsWithin(rotation.GetDeterminant() - 1.0F, 1e-6F))
            return MatrixToQuaternion(rotation);
    }
    QuaternionToMatrix(ClosestRotation3x3(m_Data), rotation);
    return MatrixToQuaternion(rotation);
}

bool Matrix4x4f::PerspectiveMultiplyPoint3(const Vector3f& p, Vector3f& out) const
{
    const Vector4f projected = MultiplyVector4(Vector4f(p, 1.0F));
    // The size of w counts, not its sign, so points behind the eye are divided as well.
    const bool isInFrontOrBehind = std::abs(projected.w) > 1e-7F;
    out = isInFrontOrBehind ? projected.GetXYZ() / projected.w : Vector3f::kZero;
    return isInFrontOrBehind;
}

void QuaternionToMatrix(const Quaternionf& q, Matrix4x4f& out)
{
    Matrix3x3f rotation;
    QuaternionToMatrix(q, rotation);
    // The assignment also clears the position and sets the last row to that of an affine matrix.
    out = rotation;
}

TransformType ComputeTransformType(const Matrix4x4f& matrix, float epsilon)
{
    // Only lengths are compared, so a mirrored matrix with axes of length 1 counts as having no
    // scale.
    const auto [least, most] = std::minmax(
        {SqrMagnitude(matrix.GetAxis(0)), SqrMagnitude(matrix.GetAxis(1)), SqrMagnitude(matrix.GetAxis(2))});
    // These are squared lengths, so for a small epsilon the scale itself may be off by only about
    // half of it.
    if (least >= 1.0F - epsilon && most <= 1.0F + epsilon)
        return kNoScaleTransform;
    // The zero test avoids a division by zero, and makes even three axes of length zero count as
    // non-uniform.
    const bool isUniform = least != 0.0F && std::sqrt(most) / std::sqrt(least) < 1.0F + epsilon;
    return isUniform ? kUniformScaleTransform : kNonUniformScaleTransform;
}

namespace
{
// `translation` is the fourth column, or zero.
void TransformStrided(const Matrix4x4f& matrix, const Vector3f& translation, const Vector3f* in, size_t inStride,
                      Vector3f* out, size_t outStride, int count)
{
    const Matrix4x4f m = matrix; // may lie in the output
    for (int i = 0; i < count; ++i)
    {
        *out = m.MultiplyVector3(*in) + translation;
        in = reinterpret_cast<const Vector3f*>(reinterpret_cast<const char*>(in) + inStride);
        // Strides are in bytes, hence the step through char pointers. They let the vectors lie
        // inside larger records.
        out = reinterpret_cast<Vector3f*>(reinterpret_cast<char*>(out) + outStride);
    }
}

void Transform(const Matrix4x4f& matrix, const Vector3f& translation, const Vector3f* in, Vector3f* out, int count)
{
    // The unsigned difference wraps when the output lies before the input, and its negation then
    // gives the distance the other way. With eight vectors, 96 bytes, an output one vector ahead
    // or behind is 12 bytes off and so overlaps. A distance of 0 is allowed, because each block of
    // four is loaded in full before it is stored. A negative count is treated as no bytes.
    const auto distance = reinterpret_cast<uintptr_t>(out) - reinterpret_cast<uintptr_t>(in);
    const size_t size = sizeof(Vector3f) * std::max(count, 0);
    const bool overlaps = distance != 0 && (distance < size || -distance < size);
    const Matrix4x4f m = matrix;
    const Vector3f moved = translation;
    // Four at a time: x, y and z of the four stand in a register each. Every shuffle takes two lanes of either side, as
    // the processor does in one step.
    for (; count >= 4 && !overlaps; count -= 4, in += 4, out += 4)
    {
        const float* from = &in->x;
        const Float4 a = LoadFloat4(from);     // x0 y0 z0 x1
        const Float4 b = LoadFloat4(from + 4); // y1 z1 x2 y2
        const Float4 c = LoadFloat4(from + 8); // z2 x3 y3 z3
        // The inner shuffle doubles the lanes it picks, x2 x2 x3 x3, so that the outer one can
        // take two from each side and give x0 x1 x2 x3. The same is done for y and z.
        const Float4 x = Shuffle<0, 3, 4, 6>(a, Shuffle<2, 2, 5, 5>(b, c));
        const Float4 y = Shuffle<0, 2, 4, 6>(Shuffle<1, 1, 4, 4>(a, b), Shuffle<3, 3, 6, 6>(b, c));
        const Float4 z = Shuffle<0, 2, 4, 7>(Shuffle<2, 2, 5, 5>(a, b), c);
        // One output coordinate for all four vectors at once: a matrix row times x, y and z, plus
        // the translation.
        const auto row = [&](int i) { return x * m.Get(i, 0) + y * m.Get(i, 1) + z * m.Get(i, 2) + moved[i]; };
        const Float4 X = row(0), Y = row(1), Z = row(2);
        const Float4 first = Shuffle<0, 4, 1, 5>(X, Y);  // X0 Y0 X1 Y1
        const Float4 second = Shuffle<2, 6, 3, 7>(X, Y); // X2 Y2 X3 Y3
        float* to = &out->x;
        // Packs the results back into the layout of the input: X0 Y0 Z0 X1, then Y1 Z1 X2 Y2, then
        // Z2 X3 Y3 Z3.
        StoreFloat4(to, Shuffle<0, 1, 4, 6>(first, Shuffle<0, 0, 6, 6>(Z, first)));
        StoreFloat4(to + 4, Shuffle<0, 2, 4, 5>(Shuffle<3, 3, 5, 5>(first, Z), second));
        StoreFloat4(to + 8, Shuffle<0, 2, 4, 6>(Shuffle<2, 2, 6, 6>(Z, second), Shuffle<3, 3, 7, 7>(second, Z)));
    }
    // Takes what the blocks left: with ten vectors the last two, and with overlapping arrays all
    // of them. The pointers and the count have already moved on.
    TransformStrided(m, translation, in, sizeof(Vector3f), out, sizeof(Vector3f), count);
}
} // namespace

void TransformPoints3x4(const Matrix4x4f& matrix, const Vector3f* in, Vector3f* out, int count)
{
    // The position is returned by value, so it holds even if the matrix lies in the output.
    Transform(matrix, matrix.GetPosition(), in, out, count);
}

void TransformVectors(const Matrix4x4f& matrix, const Vector3f* in, Vector3f* out, int count)
{
    // Directions have no place, so the position is replaced by zero and only the axes act.
    Transform(matrix, Vector3f::kZero, in, out, count);
}

void TransformPoints3x4Strided(const Matrix4x4f& matrix, const Vector3f* in, size_t inStride, Vector3f* out,
                               size_t outStride, int count)
{
    TransformStrided(matrix, matrix.GetPosition(), in, inStride, out, outStride, count);
}

void TransformVectorsStrided(const Matrix4x4f& matrix, const Vector3f* in, size_t inStride, Vector3f* out,
                             size_t outStride, int count)
{
    TransformStrided(matrix, Vector3f::kZero, in, inStride, out, outStride, count);
}

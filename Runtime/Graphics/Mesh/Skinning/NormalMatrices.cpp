#include "Runtime/Graphics/Mesh/Skinning/NormalMatrices.h"

#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Matrix3x3f.h"

#include <algorithm>
#include <cmath>

static bool IsUneven(const Matrix4x4f& bone)
{
    constexpr float kTolerance = 1e-3F;
    const float* m = bone.m_Data;
    Float4 lengths{}, leanings{}; // of the axes, squared; and how far each leans towards the next
    for (int i = 0; i < 3; ++i)
    {
        const Float4 row = {m[i], m[i + 4], m[i + 8], m[i]};
        lengths += row * row;
        leanings += row * Swizzle<1, 2, 0, 1>(row);
    }
    const Float4 length = Swizzle<0, 0, 0, 0>(lengths), most = length * kTolerance;
    return GetSetLanes((Abs(lengths - length) > most) | (Abs(leanings) > most)) != 0;
}

bool NeedNormalMatrices(std::span<const Matrix4x4f> bones)
{
    return std::any_of(bones.begin(), bones.end(), &IsUneven);
}

static float GetSize(const Matrix3x3f& matrix)
{
    float squares = 0;
    for (const float element : matrix.m_Data)
        squares += element * element;
    return std::sqrt(squares);
}

/// Returns the matrix for normals, scaled to the size of the bone's own matrix. Otherwise, small bones would count more
/// than their weights say.
static Matrix4x4f GetNormalMatrix(const Matrix4x4f& bone)
{
    Matrix3x3f matrix(GetWorldToObject(bone));
    matrix.Transpose();
    const float size = GetSize(matrix);
    const float scale = size > 0 ? GetSize(Matrix3x3f(bone)) / size : 0;
    matrix.Scale({scale, scale, scale});
    return Matrix4x4f(matrix);
}

void GetNormalMatrices(std::span<const Matrix4x4f> bones, Matrix4x4f* normalMatrices)
{
    std::transform(bones.begin(), bones.end(), normalMatrices, &GetNormalMatrix);
}

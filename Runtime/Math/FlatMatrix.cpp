#include "Runtime/Math/FlatMatrix.h"

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"

#include <cmath>

bool RestoreDepth(Matrix4x4f& objectToWorld)
{
    if (objectToWorld.GetAxis(2) != Vector3f::kZero)
        return false;
    constexpr float kTurnedRound = -0.5F; // below it, a scale has mirrored the object; one that lies on a table is at 0
    const Vector3f right = objectToWorld.GetAxis(0), up = objectToWorld.GetAxis(1);
    const float size = Magnitude(right) * Magnitude(up);
    const Vector3f depth = size > 0 ? NormalizeSafe(Cross(right, up) / size) : Vector3f::kZero;
    objectToWorld.SetPositionAndBasis(objectToWorld.GetPosition(), right, up, depth.z < kTurnedRound ? -depth : depth);
    return depth != Vector3f::kZero;
}

/// The direction in which what is flat has no extent. Zero for all else.
static Vector3f FindMissingDepth(const Matrix4x4f& objectToWorld)
{
    constexpr float kRounding = 1e-6F; // of objects that have been turned
    const Vector3f x = objectToWorld.GetAxis(0), y = objectToWorld.GetAxis(1), z = objectToWorld.GetAxis(2);
    const float size = Magnitude(x) + Magnitude(y) + Magnitude(z);
    Vector3f across = Cross(x, y);
    for (const Vector3f& other : {Cross(y, z), Cross(z, x)})
        if (SqrMagnitude(other) > SqrMagnitude(across))
            across = other;
    const float area = Magnitude(across);
    const float volume = std::abs(Dot(x, Cross(y, z)));
    return area > kRounding * size * size && volume <= kRounding * size * area ? across / area : Vector3f::kZero;
}

static void AddDepth(Matrix4x4f& objectToWorld, const Vector3f& inWorld, const Vector3f& inObject)
{
    for (int column = 0; column < 3; ++column)
        for (int row = 0; row < 3; ++row)
            objectToWorld.Get(row, column) += inWorld[row] * inObject[column];
}

/// Also restores objects that are turned below a flat parent. Nothing tells whether the parent is mirrored.
static bool RestoreDepthOfTurned(Matrix4x4f& objectToWorld)
{
    const Vector3f depth = FindMissingDepth(objectToWorld);
    if (depth == Vector3f::kZero)
        return false;
    const Vector3f x = objectToWorld.GetAxis(0), y = objectToWorld.GetAxis(1), z = objectToWorld.GetAxis(2);
    AddDepth(objectToWorld, depth,
             Normalize(Vector3f(Dot(depth, Cross(y, z)), Dot(depth, Cross(z, x)), Dot(depth, Cross(x, y)))));
    return true;
}

/// Also inverts what is so small that its volume is taken for nothing, such as cells under a microscope.
static Matrix4x4f InvertAnySize(const Matrix4x4f& matrix)
{
    const Vector3f x = matrix.GetAxis(0), y = matrix.GetAxis(1), z = matrix.GetAxis(2);
    const Vector3f size(Magnitude(x), Magnitude(y), Magnitude(z));
    Matrix4x4f inverse, grown = matrix;
    if (size.x > 0 && size.y > 0 && size.z > 0)
        grown.SetPositionAndBasis(matrix.GetPosition(), x / size.x, y / size.y, z / size.z);
    if (!Matrix4x4f::Invert3DAffine(grown, inverse))
        return inverse;
    Matrix4x4f shrink;
    shrink.SetScale(Vector3f(1 / size.x, 1 / size.y, 1 / size.z));
    return shrink * inverse;
}

Matrix4x4f GetWorldToObject(const Matrix4x4f& objectToWorld)
{
    Matrix4x4f inverse;
    if (Matrix4x4f::Invert3DAffine(objectToWorld, inverse))
        return inverse;
    Matrix4x4f deep = objectToWorld;
    if (!RestoreDepth(deep))
        RestoreDepthOfTurned(deep);
    return InvertAnySize(deep);
}

Vector3f RestoreDepthBelowParents(Matrix4x4f& objectToWorld, const Quaternionf& rotation)
{
    const Vector3f depth = FindMissingDepth(objectToWorld);
    const Vector3f own = RotateVectorByQuat(Conjugate(rotation), depth);
    if (depth != Vector3f::kZero)
        AddDepth(objectToWorld, depth, own);
    return Scale(own, own);
}

#include "Runtime/Math/FlatMatrix.h"

#include "Runtime/Math/Matrix4x4f.h"

bool RestoreDepth(Matrix4x4f& objectToWorld)
{
    if (objectToWorld.GetAxis(2) != Vector3f::kZero)
        return false;
    constexpr float kTurnedRound = -0.5F; // by a mirroring scale; what only lies on a table isn't
    const Vector3f right = objectToWorld.GetAxis(0), up = objectToWorld.GetAxis(1);
    const Vector3f depth = NormalizeSafe(Cross(right, up));
    objectToWorld.SetPositionAndBasis(objectToWorld.GetPosition(), right, up, depth.z < kTurnedRound ? -depth : depth);
    return depth != Vector3f::kZero;
}

Matrix4x4f GetWorldToObject(const Matrix4x4f& objectToWorld)
{
    Matrix4x4f inverse;
    if (Matrix4x4f::Invert3DAffine(objectToWorld, inverse))
        return inverse;
    if (Matrix4x4f deep = objectToWorld; RestoreDepth(deep))
        Matrix4x4f::Invert3DAffine(deep, inverse);
    return inverse;
}

#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/Sphere.h"

/// The corners of what a camera sees: the near side from its lower left corner counterclockwise, then the far side in
/// the same order.
struct FrustumCorners
{
    Vector3f points[8];
};

/// From a picture into the space that was projected. False for what lies endlessly far away; planets don't.
bool UnprojectPoint(const Matrix4x4f& clipToSpace, const Vector3f& point, Vector3f& out);

FrustumCorners ExtractFrustumCorners(const Matrix4x4f& clipToWorld);
/// A slice, from and to a part of the way between the near and the far side.
FrustumCorners InterpolateFrustumSlice(const FrustumCorners& corners, float nearPart, float farPart);

/// Around a slice, and tight where the frustum is symmetrical. Its size doesn't change as the camera turns.
Sphere CalculateFrustumSliceSphere(const FrustumCorners& corners);
/// Through four points.
Sphere CalculateCircumsphere(const Vector3f (&points)[4]);
/// Around any eight points, nearly as small as it can be: the more iterations, the nearer.
Sphere CalculateCornersSphere(const FrustumCorners& corners, int iterations);

/// What of the frustum lies in the box, and all from there to the side of the box that the direction comes from: the
/// corners of what may throw a shadow on it. Empty when the box is out of view.
dynamic_array<Vector3f> CalculateShadowCasterPoints(const FrustumCorners& corners, const Vector3f& direction,
                                                    const MinMaxAABB& box);

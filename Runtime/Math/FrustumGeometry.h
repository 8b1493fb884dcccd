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

/// Leads from a place in the picture back into the space that was projected. Returns false for what lies endlessly far
/// away; planets don't.
bool UnprojectPoint(const Matrix4x4f& clipToSpace, const Vector3f& point, Vector3f& out);

FrustumCorners ExtractFrustumCorners(const Matrix4x4f& clipToWorld);
/// A slice, from and to a part of the way between the near and the far side.
FrustumCorners InterpolateFrustumSlice(const FrustumCorners& corners, float nearPart, float farPart);

/// A sphere around a slice, which is tight where the frustum is symmetrical. Its size doesn't change as the camera
/// turns.
Sphere CalculateFrustumSliceSphere(const FrustumCorners& corners);
/// The sphere through four points.
Sphere CalculateCircumsphere(const Vector3f (&points)[4]);
/// A sphere around any eight points, nearly as small as it can be: the more iterations, the nearer.
Sphere CalculateCornersSphere(const FrustumCorners& corners, int iterations);

/// The corners of the space from which something may throw a shadow into the frustum, as far as it lies in the box: it
/// reaches to the side of the box that the direction comes from. Empty when the box is out of view.
dynamic_array<Vector3f> CalculateShadowCasterPoints(const FrustumCorners& corners, const Vector3f& direction,
                                                    const MinMaxAABB& box);

#pragma once

#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>
#include <span>

/// A flat side of a solid, by the numbers of its corners.
struct SolidFace
{
    uint8_t size; ///< 3 or 4
    uint8_t corners[4];
};

/// The faces of a box, by the points that AABB::GetVertices gives.
inline constexpr SolidFace kBoxFaces[] = {{4, {0, 1, 3, 2}}, {4, {4, 5, 7, 6}}, {4, {0, 1, 5, 4}},
                                          {4, {2, 3, 7, 6}}, {4, {0, 2, 6, 4}}, {4, {1, 3, 7, 5}}};
/// The faces of a pyramid, by its apex and then the four corners of its base.
inline constexpr SolidFace kPyramidFaces[] = {
    {4, {1, 2, 3, 4}}, {3, {0, 1, 2}}, {3, {0, 2, 3}}, {3, {0, 3, 4}}, {3, {0, 4, 1}}};

/// Calculates the box around the visible part of a convex solid in clip space, which ends at -1 and 1. Empty when
/// nothing is in view.
MinMaxAABB CalculateClipSpaceBounds(const Vector3f* corners, std::span<const SolidFace> faces,
                                    const Matrix4x4f& worldToClip);

/// Calculates the apex of a spot light's cone, and the corners of the square around its end, as kPyramidFaces wants
/// them. The matrix has no scale; the cotangent is that of half the angle.
void CalculateSpotLightPyramid(const Matrix4x4f& lightToWorld, float range, float cotangent, Vector3f (&points)[5]);

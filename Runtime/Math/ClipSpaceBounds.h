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

/// Of the points that AABB::GetVertices gives.
inline constexpr SolidFace kBoxFaces[] = {{4, {0, 1, 3, 2}}, {4, {4, 5, 7, 6}}, {4, {0, 1, 5, 4}},
                                          {4, {2, 3, 7, 6}}, {4, {0, 2, 6, 4}}, {4, {1, 3, 7, 5}}};
/// Of an apex and the four corners of a base.
inline constexpr SolidFace kPyramidFaces[] = {
    {4, {1, 2, 3, 4}}, {3, {0, 1, 2}}, {3, {0, 2, 3}}, {3, {0, 3, 4}}, {3, {0, 4, 1}}};

/// What a projection shows of a convex solid: the box around it in clip space, which ends at -1 and 1. Empty when
/// nothing is in view.
MinMaxAABB CalculateClipSpaceBounds(const Vector3f* corners, std::span<const SolidFace> faces,
                                    const Matrix4x4f& worldToClip);

/// The apex of a spot light's cone, and the corners of the square around its end, as kPyramidFaces wants them. The
/// matrix has no scale; the cotangent is that of half the angle.
void CalculateSpotLightPyramid(const Matrix4x4f& lightToWorld, float range, float cotangent, Vector3f (&points)[5]);

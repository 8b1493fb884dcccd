#pragma once

#include "Runtime/Math/Matrix4x4f.h"

#include <cmath>

enum TransparencySortMode : int32_t
{
    kSortDefault = 0, ///< by the camera's projection
    kSortPerspective = 1,
    kSortOrthographic = 2,
    kSortCustomAxis = 3
};

/// The distance by which transparent things are sorted, greater for what is nearer. `bias` lets a renderer count as
/// farther away than it is: see RenderNode::sortBias. `axis` only matters to kSortCustomAxis.
inline float GetSortDistance(TransparencySortMode mode, const Vector3f& center, float bias,
                             const Matrix4x4f& worldToCamera, const Vector3f& cameraPosition, const Vector3f& axis)
{
    switch (mode)
    {
    case kSortOrthographic:
    {
        // Without this, the rounding error of a quarter turn would let things on the same ground change places while
        // the camera moves.
        constexpr float kSmallestPart = 1e-6F;
        const Vector4f depthRow = worldToCamera.GetRow(2);
        Vector3f direction = depthRow.GetXYZ();
        for (int i = 0; i < 3; ++i)
            direction[i] = std::abs(direction[i]) > kSmallestPart ? direction[i] : 0;
        return Dot(direction, center) + depthRow.w - bias;
    }
    case kSortCustomAxis:
        return -(Dot(center, axis) + bias);
    default:
    {
        const float square = SqrMagnitude(center - cameraPosition);
        if (bias == 0)
            return -square;
        const float distance = std::sqrt(square) + bias;
        return -(distance * std::abs(distance)); // a bias may make the distance negative
    }
    }
}

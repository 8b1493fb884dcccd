#pragma once

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Math/Vector4f.h"

#include <limits>

/// Selects the objects that throw shadows into a part of a light's shadow map. Scripts have the same struct.
struct ShadowSplitData
{
    static constexpr int32_t kMaximumPlanes = 10;

    int32_t cullingPlaneCount = 0;
    Plane cullingPlanes[kMaximumPlanes] = {};
    /// The place and the radius; below 0: there is none.
    Vector4f cullingSphere = Vector4f(0, 0, 0, -std::numeric_limits<float>::infinity());
    float cascadeBlendCullingFactor = 1;
    float cullingNearPlane = 0;
    Matrix4x4f cullingMatrix = Matrix4x4f::identity;
};
static_assert(sizeof(ShadowSplitData) == 252);

#pragma once

#include "Modules/Physics/PhysX.h"

#include <cmath>

/// Whether a body can be there. PhysX squares distances, and the squares must be finite, too.
inline bool IsPlace(const Vector3f& position)
{
    constexpr float kFurthest = 1e18F;
    return std::abs(position.x) < kFurthest && std::abs(position.y) < kFurthest && std::abs(position.z) < kFurthest;
}
inline bool IsPlace(const PxTransform& pose)
{
    return pose.isFinite() && IsPlace(FromPx(pose.p));
}

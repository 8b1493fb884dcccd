#pragma once

#include "Runtime/Math/Quaternionf.h"

#include <cmath>

// A single number that is infinite or undefined spreads: in PhysX from body to body, in boxes to all that they hold.
// Test numbers from scripts and files before you use them.

inline bool IsFinite(const Vector3f& v)
{
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}
inline bool IsFinite(const Quaternionf& q)
{
    return std::isfinite(q.x) && std::isfinite(q.y) && std::isfinite(q.z) && std::isfinite(q.w);
}

#pragma once

#include "Runtime/Math/Vector3f.h"

#include <cstdint>

/// The result of a question about the ground, for scripts. At first it says that nothing was found.
struct NavMeshHit
{
    Vector3f position = Vector3f::kInfinity;
    Vector3f normal = Vector3f::kZero;
    float distance = __builtin_inff();
    uint32_t mask = 0; ///< bit `a` for area `a`
    int32_t hit = 0;
};
static_assert(sizeof(NavMeshHit) == 36);

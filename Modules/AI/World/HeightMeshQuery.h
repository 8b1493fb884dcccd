#pragma once

#include "Runtime/Math/Vector3f.h"

#include <cstdint>

/// Knows the exact ground of the surfaces that have one.
// Provisional: none has.
class HeightMeshQuery
{
public:
    bool IsEmpty() const { return true; }

    /// Puts a position, which is in the world, onto the ground. False, and no change, where there is none.
    bool GetHeight(Vector3f& position, int32_t surfaceId) const { return false; }
};

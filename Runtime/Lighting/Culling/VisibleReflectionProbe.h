#pragma once

#include "Runtime/Math/AABB.h"

/// A reflection probe that a cull has looked at.
// Provisional: a copy of the probe's own record is missing, since there are no reflection probes yet.
struct VisibleReflectionProbe
{
    AABB bounds;
    uint64_t probeIndex; ///< in the manager
    bool isVisible;
};

#pragma once

#include <cstdint>

/// The light probes around a point, and how much each counts: see LightProbeContext.
struct LightProbeSample
{
    static constexpr int32_t kNone = -1;

    float weights[4] = {};      ///< of the tetrahedron's probes
    int32_t index : 31 = kNone; ///< of a tetrahedron, or else of a single probe
    uint32_t isTetrahedron : 1 = false;
};

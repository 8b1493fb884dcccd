#pragma once

#include <cstdint>

/// Which of the light probes are around a point: see LightProbeContext.
struct LightProbeSample
{
    static constexpr int32_t kNone = -1;

    float weights[4] = {}; ///< of the tetrahedron's probes
    int32_t index = kNone; ///< of a tetrahedron, or else of a single probe
    bool isTetrahedron = false;
};

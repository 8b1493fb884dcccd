#pragma once

#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeRecord.h"

struct CullResults;

/// A reflection probe that a cull has looked at, as it was then.
struct VisibleReflectionProbe : ReflectionProbeRecord
{
    uint64_t probeIndex; ///< among all probes
    bool isVisible;
};

/// Copies the probes of the scenes that the view sees into the cull. After `reflectionProbesFinishedFence` they know
/// whether they are visible.
void CullAllVisibleReflectionProbes(CullResults& cull);

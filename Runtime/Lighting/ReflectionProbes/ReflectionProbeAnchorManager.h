#pragma once

#include "Runtime/Math/AABB.h"

#include <cstdint>

class Transform;

/// What of a node counts when its reflection probes are chosen.
struct ReflectionProbeSamplingBounds
{
    AABB bounds;
    uint16_t probe = 0xFFFF; ///< the anchor's own, which is taken alone; 0xFFFF: it has none
    uint16_t importance = 0xFFFF;
};

/// Knows where the transforms are at which renderers are lit. Renderers name them by instance ID; main thread, but for
/// the sampling.
// Provisional: there are no reflection probes, so that anchors don't matter.
class ReflectionProbeAnchorManager
{
public:
    static void AddAnchor(int32_t transformID) {}
    static void RemoveAnchor(int32_t transformID) {}
    /// Before jobs ask.
    static void Update() {}

    /// Without an anchor these are the renderer's bounds.
    static ReflectionProbeSamplingBounds GetSamplingBounds(const Transform* anchor, const AABB& rendererBounds)
    {
        return {rendererBounds};
    }
};

#pragma once

#include "Runtime/Math/AABB.h"

#include <cstdint>

class ReflectionProbe;
class Transform;

/// The place and the size of a renderer by which its reflection probes are chosen.
struct ReflectionProbeSamplingBounds
{
    AABB bounds;
    ReflectionProbe* probe = nullptr; ///< the anchor's own, which is taken alone
};

/// Knows where the transforms are at which renderers are lit, so that culling need not walk up their hierarchies.
/// Renderers name them by instance ID, also before they are loaded:
///
///     ReflectionProbeAnchorManager::AddAnchor(transformID);             // and RemoveAnchor at the end
///     ReflectionProbeAnchorManager::Update();                           // before each cull
///     ReflectionProbeAnchorManager::GetAnchorPosition(*transform);      // any thread, until the next change
///
/// Everything else is for the main thread.
class ReflectionProbeAnchorManager
{
public:
    static void AddAnchor(int32_t transformID);
    static void RemoveAnchor(int32_t transformID);
    /// Takes over, in a job, what has moved.
    static void Update();

    static Vector3f GetAnchorPosition(const Transform& anchor);
    static bool IsAnchor(const Transform& transform);

    /// Without an anchor these are the renderer's bounds.
    static ReflectionProbeSamplingBounds GetSamplingBounds(const Transform* anchor, const AABB& rendererBounds);
    /// The same where the anchor is now, whatever Update has seen.
    static ReflectionProbeSamplingBounds GetSamplingBoundsFromTransform(const Transform* anchor,
                                                                        const AABB& rendererBounds);
};

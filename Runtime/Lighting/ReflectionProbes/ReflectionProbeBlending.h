#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Vector4f.h"

#include <algorithm>
#include <span>

struct RenderNode;
struct VisibleReflectionProbe;

/// A reflection probe as shaders know it.
struct ReflectionProbeSample
{
    bool operator==(const ReflectionProbeSample&) const = default;

    AABB bounds = AABB::kZero;
    TextureID texture = kNoTextureID;
    Vector4f decodeValues = Vector4f(0, 0, 0, 0);
    Vector3f position = Vector3f::kZero;
    float boxProjection = 0; ///< 1: what is reflected stands as far away as the box
    int32_t importance = 0;
    float blendDistance = 0;
};

/// The reflection on an object: one probe, or a blend of two.
struct ReflectionProbeBlendData
{
    bool operator==(const ReflectionProbeBlendData&) const = default;

    ReflectionProbeSample samples[2];
    float weight = 0; ///< of the first. The second has the rest
};

/// Chooses for a node among the probes that culling has found near it, which the candidates number. Where none reaches
/// it, `defaults` are the answer. With `fits`, boxes for box projection grow until they hold the node. Any thread.
ReflectionProbeBlendData BlendReflectionProbes(const ReflectionProbeBlendData& defaults,
                                               const dynamic_array<VisibleReflectionProbe>& probes,
                                               std::span<const uint32_t> candidates, const RenderNode& node, bool fits);

// The rules of the choice.

/// A probe that reaches a renderer.
struct ReflectionProbeCandidate
{
    /// Whether it comes before another one: more important, then the one in which more of the renderer lies, then the
    /// nearer one.
    bool IsBetterThan(const ReflectionProbeCandidate& other, const Vector3f& rendererCenter) const;

    uint32_t probe; ///< in the list that the caller chooses from
    AABB bounds;
    int32_t importance;
    float overlap; ///< see GetReflectionProbeOverlap
};

/// Where a candidate belongs in a list that has the best in front. Candidates that are about equally good have no
/// strict order, as std::sort would need it.
template <class Iterator>
Iterator FindPlaceForCandidate(Iterator begin, Iterator end, const ReflectionProbeCandidate& candidate,
                               const Vector3f& rendererCenter)
{
    return std::find_if(begin, end,
                        [&](const ReflectionProbeCandidate& other)
                        { return candidate.IsBetterThan(other, rendererCenter); });
}

/// The renderer's bounds without flat sides, since the rules divide by them.
AABB GetReflectionSamplingBox(const AABB& rendererBounds);
/// The part of the renderer that lies in the probe's box: always above 0 when they touch, and else below.
float GetReflectionProbeOverlap(const AABB& rendererBox, const AABB& probeBounds);
/// How much the best probe counts. `second` may be null. `usage` is a ReflectionProbeUsage.
float GetBestReflectionProbeWeight(uint32_t usage, const ReflectionProbeCandidate& best,
                                   const ReflectionProbeCandidate* second);

#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeBlending.h"

#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Lighting/Culling/VisibleReflectionProbe.h"

static constexpr float kSmallest = 1e-5F; // extent, and overlap

// --- The rules ---

AABB GetReflectionSamplingBox(const AABB& rendererBounds)
{
    return {rendererBounds.m_Center, Max(rendererBounds.m_Extent, Vector3f(kSmallest, kSmallest, kSmallest))};
}

float GetReflectionProbeOverlap(const AABB& rendererBox, const AABB& probeBounds)
{
    const Vector3f size =
        Min(rendererBox.GetMax(), probeBounds.GetMax()) - Max(rendererBox.GetMin(), probeBounds.GetMin());
    if (size.x < 0 || size.y < 0 || size.z < 0)
        return -1;
    float part = 1;
    for (int axis = 0; axis < 3; ++axis)
        if (rendererBox.m_Extent[axis] > kSmallest)
            part *= size[axis] / (2 * rendererBox.m_Extent[axis]);
    return std::clamp(part, kSmallest, 1.0F);
}

bool ReflectionProbeCandidate::IsBetterThan(const ReflectionProbeCandidate& other, const Vector3f& rendererCenter) const
{
    if (importance != other.importance)
        return importance > other.importance;
    const float difference = overlap - other.overlap;
    if (difference * difference > kSmallest)
        return difference > 0;
    return SqrMagnitude(bounds.m_Center - rendererCenter) < SqrMagnitude(other.bounds.m_Center - rendererCenter);
}

float GetBestReflectionProbeWeight(uint32_t usage, const ReflectionProbeCandidate& best,
                                   const ReflectionProbeCandidate* second)
{
    if (!second)
        return usage == kReflectionProbesBlendAndSkybox ? best.overlap : 1;
    if (best.importance > second->importance || best.bounds.IsInside(second->bounds))
        return best.overlap;
    if (second->bounds.IsInside(best.bounds))
        return 1 - second->overlap;
    return best.overlap / (best.overlap + second->overlap);
}

// --- A node ---

static ReflectionProbeSample MakeSample(const VisibleReflectionProbe& probe)
{
    constexpr float kShortestBlend = 0.001F;
    return {probe.bounds,
            probe.texture,
            probe.decodeValues,
            probe.localToWorld.GetPosition(),
            probe.hasBoxProjection ? 1.0F : 0.0F,
            probe.importance,
            std::max(probe.blendDistance, kShortestBlend)};
}

static void GrowToHold(AABB& bounds, const AABB& other)
{
    const Vector3f min = Min(bounds.GetMin(), other.GetMin()), max = Max(bounds.GetMax(), other.GetMax());
    bounds = {(min + max) * 0.5F, (max - min) * 0.5F};
}

ReflectionProbeBlendData BlendReflectionProbes(const ReflectionProbeBlendData& defaults,
                                               const dynamic_array<VisibleReflectionProbe>& probes,
                                               std::span<const uint32_t> candidates, const RenderNode& node, bool fits)
{
    const AABB box = GetReflectionSamplingBox(node.probeAnchorBounds);
    ReflectionProbeCandidate best[2];
    size_t count = 0;
    float weight = 1;
    if (node.anchorProbe != RenderNode::kNoProbe && !candidates.empty() &&
        probes[candidates[0]].probeIndex == node.anchorProbe)
        best[count++].probe = candidates[0];
    else
    {
        for (const uint32_t index : candidates)
        {
            const VisibleReflectionProbe& probe = probes[index];
            const ReflectionProbeCandidate candidate = {index, probe.bounds, probe.importance,
                                                        GetReflectionProbeOverlap(box, probe.bounds)};
            if (candidate.overlap < 0)
                continue;
            const auto place = FindPlaceForCandidate(best, best + count, candidate, box.m_Center);
            if (place == std::end(best))
                continue;
            count = std::min<size_t>(count + 1, 2);
            std::move_backward(place, best + count - 1, best + count);
            *place = candidate;
        }
        if (count > 0 && node.flags.reflectionProbeUsage != kReflectionProbesSimple)
            weight =
                GetBestReflectionProbeWeight(node.flags.reflectionProbeUsage, best[0], count > 1 ? &best[1] : nullptr);
    }
    if (count == 0)
        return defaults;

    ReflectionProbeBlendData data = {
        {MakeSample(probes[best[0].probe]), count > 1 ? MakeSample(probes[best[1].probe]) : defaults.samples[1]},
        weight};
    if (fits)
        for (ReflectionProbeSample& sample : data.samples)
            if (sample.boxProjection > 0)
                GrowToHold(sample.bounds, node.worldBounds);
    return data;
}

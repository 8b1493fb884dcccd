/*
 * Gathers the reflection probes whose scene mask fits the cull, then tests each against the
 * culling planes in jobs. CullAllVisibleReflectionProbes copies the records under their lock, so
 * that the jobs can read the copies without it. Each job step hands one copy to IsVisible and
 * writes the answer into it. The answers may be read once reflectionProbesFinishedFence is done.
 */
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Profiler/ProfilerMarker.h"

static ProfilerMarker s_CullAll("CullAllVisibleReflectionProbes", kProfilerRender);
static ProfilerMarker s_CullJob("FrustumCullReflectionProbesJob", kProfilerRender);

/// A probe's box stays along the axes even if a script has turned the probe. It counts as visible if the box is seen as
/// it is, or turned.
static bool IsVisible(const VisibleReflectionProbe& probe, const SceneCullingParameters& parameters)
{
    if (IntersectAABBPlaneBounds(probe.bounds, parameters.cullingPlanes, parameters.cullingPlaneCount))
        return true;
    const Matrix4x4f& matrix = probe.localToWorld;
    const Vector3f pivot = matrix.GetPosition();
    for (int i = 0; i < parameters.cullingPlaneCount; ++i)
    {
        // In the space in which the turned box isn't turned.
        const Plane& plane = parameters.cullingPlanes[i];
        // The plane is turned back about the probe's position, so that the test for boxes along
        // the axes can be used again. The pivot keeps its distance from the plane.
        const Vector3f normal(Dot(matrix.GetAxis(0), plane.normal), Dot(matrix.GetAxis(1), plane.normal),
                              Dot(matrix.GetAxis(2), plane.normal));
        if (!IntersectAABBPlane(probe.bounds, {normal, plane.GetDistance(pivot) - Dot(pivot, normal)}))
            return false;
    }
    return true;
}

void CullAllVisibleReflectionProbes(CullResults& cull)
{
    const ProfilerMarker::AutoSample sample(s_CullAll);
    dynamic_array<VisibleReflectionProbe>& visible = cull.visibleReflectionProbes;
    {
        ReflectionProbes& probes = GetReflectionProbes();
        const Mutex::AutoLock lock(probes.mutex);
        // The entry keeps i, its place in the records, which differs from its place in the visible
        // list once a probe has been left out.
        for (size_t i = 0; i < probes.records.size(); ++i)
            if (probes.records[i].sceneCullingMask & cull.parameters.sceneCullingMask)
                visible.push_back({probes.records[i], i, false});
    }
    if (visible.empty())
        return;
    for (size_t i = 0; i < visible.size(); ++i)
        cull.reflectionProbeIndexMap.push_back(int32_t(i));
    // The jobs index the list, so it mustn't grow or shrink until the fence is done.
    ScheduleJobForEach(
        cull.reflectionProbesFinishedFence,
        [](void* userData, uint32_t index)
        {
            const ProfilerMarker::AutoSample sample(s_CullJob);
            CullResults& cull = *static_cast<CullResults*>(userData);
            VisibleReflectionProbe& probe = cull.visibleReflectionProbes[index];
            probe.isVisible = IsVisible(probe, cull.parameters);
        },
        &cull, uint32_t(visible.size()), nullptr, 16);
}

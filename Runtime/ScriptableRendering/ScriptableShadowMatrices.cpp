/*
 * Tells a script, from the results of culling, where a light's shadow casters are and with which
 * matrices and culling planes to draw them for a spot light, a face of a point light or a cascade
 * of a directional light. The getters first reset their output, then look the light up through
 * FindShadowedLight, which waits for the job that gathers its casters, so caster bounds are
 * complete when they are read. A result of false means there is nothing to draw.
 */
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Graphics/CubeFaces.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Lighting/Shadows/ShadowMap.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/ScriptableRendering/ScriptableCulling.h"

#include <algorithm>

// Null stands for an index out of range as well as for a light without shadows, and neither is
// logged here; callers that want an error write their own.
const ShadowedLight* ScriptableCullResults::FindShadowedLight(int32_t light) const
{
    if (light < 0 || light >= m_Tables.visibleLightCount)
        return nullptr;
    const int32_t index = m_Cull.activeLights.lights[light].shadowIndex;
    if (index == ActiveLight::kNoShadow)
        return nullptr;
    const ShadowedLight& shadowed = m_Cull.shadowedLights[index];
    // Callers read the caster bounds and lists right after this, so the job that fills them must
    // be done. The cast is needed because waiting takes a fence that can be changed, while the
    // results are const.
    SyncFence(const_cast<JobFence&>(shadowed.casterFence));
    return &shadowed;
}

const ShadowedLight* ScriptableCullResults::FindShadows(int32_t light, LightType type) const
{
    const ShadowedLight* const shadowed = FindShadowedLight(light);
    // The order matters: m_Lights is only indexed once the lookup has shown that the index is in
    // range.
    return shadowed && m_Lights[light].type == type ? shadowed : nullptr;
}

bool ScriptableCullResults::GetShadowCasterBounds(int32_t light, AABB& bounds) const
{
    bounds = AABB::kZero;
    // FindShadowedLight tests the range too, but its null can't be told from that of a light
    // without shadows, and only a bad index is an error.
    if (light < 0 || light >= m_Tables.visibleLightCount)
    {
        LogError("Out of range light index");
        return false;
    }
    const ShadowedLight* const shadowed = FindShadowedLight(light);
    if (!shadowed || shadowed->casterBounds.IsEmpty())
        return false;
    const MinMaxAABB& box = shadowed->casterBounds;
    // Turns corners into centre and half size: from -2 to 6 along an axis gives centre 2 and
    // extent 4.
    bounds = AABB((box.m_Min + box.m_Max) * 0.5F, (box.m_Max - box.m_Min) * 0.5F);
    return true;
}

// View and projection must be set before this call. Callers pass a split that is part of the same
// matrices, which works because only view and projection are read from them.
static void SetCullingPlanes(const ScriptableCullResults::ShadowMatrices& matrices, ShadowSplitData& split)
{
    Plane planes[6];
    split.cullingMatrix = matrices.projection * matrices.view;
    ExtractProjectionPlanes(split.cullingMatrix, planes);
    std::copy(std::begin(planes), std::end(planes), split.cullingPlanes);
    split.cullingPlaneCount = 6;
}

bool ScriptableCullResults::GetSpotShadowMatrices(int32_t lightIndex, ShadowMatrices& out) const
{
    out = ShadowMatrices();
    if (!FindShadows(lightIndex, kLightSpot))
        return false;
    const LightState& light = *m_Cull.activeLights.lights[lightIndex].lightData;
    const ShadowProjection projection = GetSpotShadowProjection(light);
    out.view = projection.view;
    out.projection = projection.projection;
    out.split.cullingNearPlane = GetShadowNearPlane(light);
    SetCullingPlanes(out, out.split);
    return true;
}

bool ScriptableCullResults::GetPointShadowMatrices(int32_t lightIndex, int32_t face, float fieldOfViewBias,
                                                   ShadowMatrices& out) const
{
    out = ShadowMatrices();
    // The face is tested first, so a bad one returns without waiting for the casters.
    if (face < 0 || face >= kCubeFaceCount || !FindShadows(lightIndex, kLightPoint))
        return false;
    const LightState& light = *m_Cull.activeLights.lights[lightIndex].lightData;
    // 90 degrees cover just one face of a cube. A bias of 2 gives 92, so that neighbouring maps
    // overlap a little at their edges.
    const ShadowProjection projection = GetPointShadowProjection(light, face, 90 + fieldOfViewBias);
    out.view = projection.view;
    out.projection = projection.projection;
    out.split.cullingNearPlane = GetShadowNearPlane(light);
    SetCullingPlanes(out, out.split);
    return true;
}

bool ScriptableCullResults::GetDirectionalShadowMatrices(int32_t lightIndex, const Cascade& cascade,
                                                         ShadowMatrices& out) const
{
    out = ShadowMatrices();
    const int32_t count = cascade.count;
    const ShadowedLight* const shadowed = FindShadows(lightIndex, kLightDirectional);
    // A count of 0 fails as well, since no index is below it. So count - 1 can't be negative
    // further down.
    if (!shadowed || count > kMaximumCascades || cascade.index < 0 || cascade.index >= count || cascade.resolution < 1)
        return false;
    const ShadowCullData& view = *m_Cull.shadowCullData;
    const LightState& light = *m_Cull.activeLights.lights[lightIndex].lightData;

    // Each part has a map of its own, or a tile that is as large.
    CascadeLayout layout(view, count, cascade.resolution, cascade.resolution);
    layout.columns = 1;
    layout.tileWidth = layout.tileHeight = cascade.resolution;
    const float ends[] = {cascade.ends.x, cascade.ends.y, cascade.ends.z};
    // Only the inner borders are copied, from the second fraction on: four cascades take all three
    // ends, a single cascade takes none.
    std::copy_n(ends, count - 1, layout.fractions + 1);
    ShadowSplit split;
    ShadowProjection projection;
    if (!shadowed->casterBounds.IsEmpty())
        FitCascade(view, light.localToWorld, shadowed->casterBounds, layout, cascade.index,
                   {.isStable = true,
                    .nearPlaneOffset = cascade.nearPlaneOffset,
                    .hasConservativeSphere = m_HasConservativeSphere,
                    .sphereIterations = m_SphereIterations},
                   split, projection);
    // Without casters, or with a cascade that is switched off, the script still gets a projection
    // that can be inverted, though the result is false.
    if (shadowed->casterBounds.IsEmpty() || !split.isEnabled)
    {
        constexpr float kNear = 0.1F, kFar = 10;
        out.projection.SetOrtho(-1, 1, -1, 1, kNear, kFar);
        out.split.cullingNearPlane = kNear;
        return false;
    }
    out.view = projection.view;
    out.projection = projection.projection;
    SetCullingPlanes(out, out.split);
    constexpr int kNearPlane = 4; // what stands nearer to the light throws its shadow all the same
    // Moves the last plane into the near plane's slot and lowers the count from 6 to 5. The order
    // of the planes has no meaning for culling, so nothing else has to move.
    out.split.cullingPlanes[kNearPlane] = out.split.cullingPlanes[--out.split.cullingPlaneCount];
    out.split.cullingSphere = Vector4f(split.sphere.center, split.sphere.radius);
    out.split.cullingNearPlane = split.zNear;
    return true;
}

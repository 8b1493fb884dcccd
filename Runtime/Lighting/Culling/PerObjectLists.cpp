#include "Runtime/Lighting/Culling/PerObjectLists.h"

#include "Runtime/Camera/CameraState.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Lighting/Culling/LightCulling.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

static ProfilerMarker s_CullPerObjectLights("CullPerObjectLights", kProfilerRender);
static ProfilerMarker s_CullPerObjectReflectionProbes("CullPerObjectReflectionProbes", kProfilerRender);

// --- Lists that several jobs write ---

namespace
{
template <class Entry>
struct PerObjectCulling
{
    PerObjectCulling(SharedRendererScene& inScene, PerObjectList<Entry>& inOutput) : scene(inScene), output(inOutput) {}

    SharedRendererScene& scene; // it waits for the fences when it goes
    PerObjectList<Entry>& output;
    JobBlock blocks[kMaximumJobBlocks];
    dynamic_array<Entry> entries[kMaximumJobBlocks]; // until all are done, offsets count from the block's first entry
};
} // namespace

/// `culling` goes when the lists are done.
template <class Culling>
static void Schedule(Culling* culling, JobForEachFunction function, size_t candidateCount, size_t pairsPerJob)
{
    const size_t nodeCount = culling->scene.renderNodes.GetRendererNodeCount();
    const size_t jobCount = DivideUp(nodeCount * candidateCount, pairsPerJob);
    const size_t blockCount = SplitIntoJobBlocks(culling->blocks, nodeCount, std::max<size_t>(nodeCount / jobCount, 1));
    culling->output.offsets.resize_uninitialized(nodeCount + 1);
    ScheduleJobForEach(culling->output.fence, function, culling, uint32_t(blockCount),
                       [](void* userData)
                       {
                           Culling& culling = *static_cast<Culling*>(userData);
                           auto& [entries, offsets, fence] = culling.output;
                           for (uint64_t i = 0; i < culling.blocks[0].blockCount; ++i)
                           {
                               const JobBlock& block = culling.blocks[i];
                               for (uint64_t node = block.first; node < block.first + block.count; ++node)
                                   offsets[node] += uint32_t(entries.size());
                               entries.insert(entries.end(), culling.entries[i].begin(), culling.entries[i].end());
                           }
                           offsets.back() = uint32_t(entries.size());
                           DeleteWithLabel(&culling, kMemTempJobAlloc);
                       });
}

// --- Lights ---

bool IsLightExcludedFromObject(const ActiveLight& light, uint32_t layer, bool isLightmapped)
{
    return (isLightmapped && light.runtimeRole != kLightRoleRealtime) || !(light.cullingMask >> (layer & 31) & 1);
}

namespace
{
struct LightPlanes
{
    Plane planes[6];
};

struct PerObjectLightCulling : PerObjectCulling<PerObjectLight>
{
    explicit PerObjectLightCulling(SharedRendererScene& inScene) : PerObjectCulling(inScene, inScene.lightsOfNodes) {}

    uint32_t renderingPath;
    Vector3f origin; // to which the planes are relative
    dynamic_array<LightPlanes> spotPlanes{kMemTempJobAlloc};
};
} // namespace

static bool IsLightmapped(const RenderNode& node)
{
    return node.HasLightmap(kStaticLightmap);
}

bool CanStoreShadowMasks()
{
    constexpr uint32_t kTargetsWithoutMasks = 4;
    return GetGraphicsCaps().m_MaxRenderTargets > kTargetsWithoutMasks;
}

bool NeedsForwardLight(const RenderNode& node, const LightProbeContext& probes, const ActiveLights& lights)
{
    const bool isLightmapped = IsLightmapped(node);
    if (!isLightmapped && EvaluateLightProbeMode(probes, node) < kLightProbesBaked)
        return false;
    const bool isSubtractive = lights.hasMainLight && lights.lights[0].runtimeRole == kLightRoleBakedIndirect;
    return isSubtractive || (isLightmapped && lights.HasShadowMaskLight() && !CanStoreShadowMasks());
}

/// With deferred shading, all lights light all objects, except those that can't be drawn that way.
static bool NeedsLightsInDeferredShading(const RenderNode& node, const SharedRendererScene& scene)
{
    if (NeedsForwardLight(node, scene.lightProbes, scene.activeLights))
        return true;
    return std::any_of(node.materials, node.materials + node.materialCount,
                       [&](const RenderNodeMaterial& material)
                       {
                           const Shader* shader = material.data ? material.data->shader : nullptr;
                           if (!shader || !shader->GetRuntimeShader())
                               return false;
                           const int32_t queue = material.renderQueue >= 0
                                                     ? material.renderQueue
                                                     : shader->GetRuntimeShader()->GetRenderQueue();
                           return queue > kRenderQueueLastOpaque ||
                                  shader->GetRuntimeShader()->GetSubShaderForPath(kPathGroupDeferred) == -1;
                       });
}

static float GetScore(const ActiveLight& light, const Vector3f& place)
{
    constexpr float kRenderModeBias[] = {0, 1000, -1000};
    const SharedLightData& data = *light.lightData;
    float score = light.importance;
    if (light.type != kLightDirectional)
        score /= 25 * SqrMagnitude(place - data.GetPosition()) / (data.GetRange() * data.GetRange()) + 1;
    else if (data.m_Shadows.m_Type != kShadowNone)
        score *= kPreferenceOfShadows;
    return score + kRenderModeBias[std::clamp(light.renderMode, 0, 2)];
}

static bool IsInLightRange(const RenderNode& node, const ActiveLight& light)
{
    const Sphere range = {light.position, light.range};
    return IntersectAABBSphere(node.worldBounds, range) &&
           IntersectSphereTransformedBox(node.localBounds, node.worldMatrix, node.transformType, range);
}

static void CullPerObjectLights(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_CullPerObjectLights);
    PerObjectLightCulling& culling = *static_cast<PerObjectLightCulling*>(userData);
    const ActiveLights& active = culling.scene.activeLights;
    const uint32_t visibleCount =
        uint32_t(active.directionalLightCount + active.spotLightCount + active.pointLightCount + active.areaLightCount);
    dynamic_array<PerObjectLight>& entries = culling.entries[index];
    const JobBlock& block = culling.blocks[index];
    entries.reserve(block.count * 5);
    for (uint32_t i = uint32_t(block.first); i < block.first + block.count; ++i)
    {
        const RenderNode& node = culling.scene.renderNodes.GetNode(i);
        const size_t first = entries.size();
        uint32_t& offset = culling.output.offsets[i];
        offset = uint32_t(first);
        if (culling.renderingPath == kRenderPathDeferred && !NeedsLightsInDeferredShading(node, culling.scene))
            continue;
        const bool isLightmapped = IsLightmapped(node);
        const AABB relativeBounds(node.worldBounds.m_Center - culling.origin, node.worldBounds.m_Extent);
        const LightPlanes* spotPlanes = culling.spotPlanes.data();
        for (uint32_t k = 0; k < active.lights.size(); ++k)
        {
            const ActiveLight& light = active.lights[k];
            const LightPlanes* frustum = light.type == kLightSpot ? spotPlanes++ : nullptr;
            if (IsLightExcludedFromObject(light, node.layer, isLightmapped))
                continue;
            if (frustum ? !IntersectAABBAABB(node.worldBounds, light.bounds) ||
                              !IntersectAABBPlaneBounds(relativeBounds, frustum->planes, 6)
                        : light.type != kLightDirectional && !IsInLightRange(node, light))
                continue;
            entries.push_back({k, GetScore(light, node.worldBounds.m_Center)});
            if (k >= visibleCount)
                offset |= PerObjectList<PerObjectLight>::kFlag;
        }
        if (entries.size() > first + 1) // it would allocate memory for one, too
            std::stable_sort(entries.begin() + first, entries.end(),
                             [](const PerObjectLight& a, const PerObjectLight& b) { return a.score > b.score; });
    }
}

void ScheduleCullPerObjectLights(SharedRendererScene& scene, uint32_t renderingPath, const Vector3f& position)
{
    const dynamic_array<ActiveLight>& lights = scene.activeLights.lights;
    if (scene.renderNodes.GetRendererNodeCount() == 0 || lights.empty())
        return;
    auto* culling = NewWithLabel<PerObjectLightCulling>(kMemTempJobAlloc, scene);
    culling->renderingPath = renderingPath;
    culling->origin = GetGraphicsSettings().m_CameraRelativeLightCulling ? position : Vector3f::kZero;
    for (const ActiveLight& light : lights)
        if (light.type == kLightSpot)
            CalculateSpotLightPlanes(*light.lightData, culling->origin, culling->spotPlanes.emplace_back().planes);
    Schedule(culling, &CullPerObjectLights, lights.size(), 500);
}

// --- Reflection probes ---

static void CullPerObjectReflectionProbes(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_CullPerObjectReflectionProbes);
    auto& culling = *static_cast<PerObjectCulling<uint32_t>*>(userData);
    const dynamic_array<VisibleReflectionProbe>& probes = culling.scene.reflectionProbes;
    dynamic_array<uint32_t>& entries = culling.entries[index];
    const JobBlock& block = culling.blocks[index];
    entries.reserve(block.count * 2);
    for (uint32_t i = uint32_t(block.first); i < block.first + block.count; ++i)
    {
        const RenderNode& node = culling.scene.renderNodes.GetNode(i);
        culling.output.offsets[i] = uint32_t(entries.size());
        if (node.flags.reflectionProbeUsage == kReflectionProbesOff)
            continue;
        const auto found = node.anchorProbe == RenderNode::kNoProbe
                               ? probes.end()
                               : std::find_if(probes.begin(), probes.end(),
                                              [&](const auto& probe) { return probe.probeIndex == node.anchorProbe; });
        if (found != probes.end())
        {
            entries.push_back(uint32_t(found - probes.begin()));
            continue;
        }
        for (uint32_t k = 0; k < probes.size(); ++k)
            if (IntersectAABBAABBInclusive(probes[k].bounds, node.probeAnchorBounds))
                entries.push_back(k);
    }
}

void ScheduleCullPerObjectReflectionProbes(SharedRendererScene& scene)
{
    if (scene.renderNodes.GetRendererNodeCount() == 0 || scene.reflectionProbes.empty())
        return;
    auto* culling = NewWithLabel<PerObjectCulling<uint32_t>>(kMemTempJobAlloc, scene, scene.reflectionProbesOfNodes);
    Schedule(culling, &CullPerObjectReflectionProbes, scene.reflectionProbes.size(), 2000);
}

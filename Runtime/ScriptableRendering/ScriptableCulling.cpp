#include "Runtime/ScriptableRendering/ScriptableCulling.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <algorithm>

/// The view from the one place that sees everything that both eyes see.
static bool GetStereoCullingParameters(Camera& camera, VRDeviceInterface& device, ScriptableCullingParameters& out)
{
    Matrix4x4f view, projection;
    float separation = 0;
    device.BeginCamera(camera, true);
    device.GetStereoCullingMatrices(camera, view, projection, separation);
    CameraMatrixState saved;
    camera.SaveMatrixState(saved);
    camera.SetWorldToCameraMatrix(view);
    camera.SetProjectionMatrix(projection);
    const bool isFilled = GetScriptableCullingParameters(camera, out);
    camera.RestoreMatrixState(saved);
    out.stereoViewMatrix = view;
    out.stereoProjectionMatrix = projection;
    out.stereoSeparation = separation;
    out.options |= kScriptableCullStereo;
    return isFilled;
}

bool GetScriptableCullingParameters(Camera& camera, ScriptableCullingParameters& out, bool isStereoAware)
{
    if (VRDeviceInterface* const device = isStereoAware && camera.GetStereoEnabled() ? GetVRDeviceInterface() : nullptr)
        return GetStereoCullingParameters(camera, *device, out);
    if (camera.m_OcclusionCulling)
        out.options |= kScriptableCullOccluded;
    if (!camera.IsValidToRender())
        return false;

    SceneCullingParameters view;
    camera.CalculateCullingParameters(view);
    const uint32_t options = out.options & kScriptableCullOccluded;
    out = ScriptableCullingParameters();
    out.lodParameters = view.lodParameters;
    std::copy_n(view.cullingPlanes, view.cullingPlaneCount, out.cullingPlanes);
    out.cullingPlaneCount = view.cullingPlaneCount;
    out.cullingMask = out.cameraCullingMask = view.cullingMask;
    out.sceneCullingMask = view.sceneCullingMask;
    std::copy(std::begin(view.layerCullDistances), std::end(view.layerCullDistances), out.layerCullDistances);
    out.layerCullMode = view.layerCullMode;
    out.cullingMatrix = view.cullingMatrix;
    out.origin = view.position;
    out.cameraID = camera.GetInstanceID();
    out.viewID = uint64_t(uint32_t(out.cameraID));
    out.shadowDistance = camera.m_FarClip;
    out.options = options | kScriptableCullLights | kScriptableCullReflectionProbes | kScriptableCullShadowCasters;
    return true;
}

// --- Culling ---

std::unique_ptr<ScriptableCullResults> ScriptableCullResults::Cull(const ScriptableCullingParameters& parameters)
{
    if (parameters.cullingPlaneCount < 1 || parameters.cullingPlaneCount > SceneCullingParameters::kMaximumPlanes)
    {
        LogError("Culling parameters has no valid culling planes");
        return nullptr;
    }
    Camera* const camera = PPtr<Camera>(parameters.cameraID);
    if (!camera)
    {
        LogError("A valid camera must be specified to provide for per-camera intermediate renderers & LOD fade");
        return nullptr;
    }

    std::unique_ptr<ScriptableCullResults> results(new ScriptableCullResults);
    results->m_CameraID = parameters.cameraID;
    SceneCullingParameters& view = results->m_Cull.parameters;
    view.lodParameters = parameters.lodParameters;
    std::copy_n(parameters.cullingPlanes, parameters.cullingPlaneCount, view.cullingPlanes);
    view.cullingPlaneCount = parameters.cullingPlaneCount;
    view.cullingMask = parameters.cullingMask;
    view.sceneCullingMask = parameters.sceneCullingMask;
    view.cameraInstanceID = parameters.cameraID;
    std::copy(std::begin(parameters.layerCullDistances), std::end(parameters.layerCullDistances),
              view.layerCullDistances);
    view.layerCullMode = parameters.layerCullMode;
    view.cullingMatrix = parameters.cullingMatrix;
    view.position = parameters.origin;
    const auto has = [&](uint32_t option) { return (parameters.options & option) != 0; };
    view.needsLighting = has(kScriptableCullLights);
    view.needsReflectionProbes = has(kScriptableCullReflectionProbes);
    view.isStereo = has(kScriptableCullStereo);
    view.cullsPerObject = !has(kScriptableCullNotPerObject);
    view.areShadowsEnabled = view.computesShadowCasterBounds = has(kScriptableCullShadowCasters);
    view.renderingPath = kRenderPathForward; // every object needs its lights
    view.maximumVisibleLights = parameters.maximumVisibleLights;
    view.shadowNearPlaneOffset = parameters.shadowNearPlaneOffset;
    results->m_HasConservativeSphere = parameters.usesConservativeSphere;
    results->m_SphereIterations = parameters.sphereIterations;
    view.occlusionJobCount = uint32_t(std::max(parameters.occlusionJobCount, 1));
    view.occlusionData = has(kScriptableCullOccluded) ? GetRendererScene().GetOcclusionData() : nullptr;
    view.portalStates = GetRendererScene().GetPortalStates();
    if (!camera->CullView(results->m_Cull, parameters.shadowDistance))
        return nullptr;
    results->m_Cull.SyncSceneReaders();
    InvokeRendererTypeWillRender(results->m_Cull.visibleRenderersByType,
                                 CullingViewInfo::FromCamera(*camera, camera->GetWorldToCameraMatrix()));
    UpdateAllRenderers();
    results->m_Lock.emplace(GetRendererScene(), parameters.cameraID);

    results->m_Scene = &results->m_Cull.GetOrCreateSharedRendererScene();
    results->FillTables(parameters.reflectionProbeSorting);
    results->m_Cull.SyncSceneReaders(); // scripts go on
    return results;
}

ScriptableCullResults::~ScriptableCullResults()
{
    m_Cull.SyncAllJobs();
    m_Lock.reset();
    if (Object::IDToPointer(m_CameraID))
        CameraDataMap::ResizeIntermediateRenderers(m_CameraID, 0);
    else // the script has destroyed it
        CameraDataMap::EraseCamera(m_CameraID);
}

void ScriptableCullResults::FillTables(int32_t probeSorting)
{
    for (const ActiveLight& light : m_Cull.activeLights.lights)
    {
        const SharedLightData& data = *light.lightData;
        m_Lights.push_back({data.m_Type, data.finalColor, light.screenRects[0], data.localToWorld, data.GetRange(),
                            data.m_SpotAngle, data.ownerID,
                            uint32_t(light.intersectsNearPlane) | uint32_t(light.intersectsFarPlane) << 1});
    }
    const ActiveLights& lights = m_Cull.activeLights;
    const size_t visibleLightCount =
        lights.directionalLightCount + lights.spotLightCount + lights.pointLightCount + lights.areaLightCount;

    enum Sorting
    {
        kUnsorted,
        kByImportance,
        kBySize,
        kByImportanceThenSize
    };
    dynamic_array<const VisibleReflectionProbe*> probes(kMemTempAlloc);
    for (const VisibleReflectionProbe& probe : m_Cull.visibleReflectionProbes)
        if (probe.isVisible)
            probes.push_back(&probe);
    if (probeSorting != kUnsorted)
        std::ranges::stable_sort(probes, {},
                                 [&](const VisibleReflectionProbe* probe)
                                 {
                                     const bool hasImportance = probeSorting & kByImportance;
                                     const bool hasSize = probeSorting != kByImportance;
                                     return std::pair(hasImportance ? probe->importance : 0,
                                                      hasSize ? -SqrMagnitude(probe->bounds.GetExtent()) : 0.0F);
                                 });
    for (const VisibleReflectionProbe* probe : probes)
        m_Probes.push_back({probe->bounds, probe->localToWorld, probe->decodeValues, probe->boxOffset,
                            probe->blendDistance, probe->importance, probe->hasBoxProjection, probe->probeInstanceID,
                            probe->textureInstanceID});

    m_Tables = {m_Lights.data(),
                m_Lights.data() + visibleLightCount,
                m_Probes.data(),
                int32_t(visibleLightCount),
                int32_t(m_Lights.size() - visibleLightCount),
                int32_t(m_Probes.size())};
}

// --- The lists of objects ---

static uint32_t& GetIndex(PerObjectLight& entry)
{
    return entry.light;
}
static uint32_t& GetIndex(uint32_t& entry)
{
    return entry;
}

template <class Entry>
static void RenumberEntries(PerObjectList<Entry>& lists, const dynamic_array<int32_t>& map)
{
    SyncFence(lists.fence);
    constexpr uint32_t kFlag = PerObjectList<Entry>::kFlag;
    uint32_t kept = 0, next = 0;
    for (uint32_t& offset : lists.offsets) // each offset is where the lists before it end
    {
        for (const uint32_t end = offset & ~kFlag; next < end; ++next)
        {
            Entry entry = lists.entries[next];
            uint32_t& index = GetIndex(entry);
            if (index >= map.size() || map[index] < 0)
                continue;
            index = uint32_t(map[index]);
            lists.entries[kept++] = entry;
        }
        offset = kept | (offset & kFlag);
    }
    lists.entries.resize(kept);
}

void ScriptableCullResults::SetLightIndexMap(const int32_t* map)
{
    std::copy_n(map, m_Cull.lightIndexMap.size(), m_Cull.lightIndexMap.data());
    RenumberEntries(m_Scene->lightsOfNodes, m_Cull.lightIndexMap);
}

void ScriptableCullResults::SetProbeIndexMap(const int32_t* map)
{
    std::copy_n(map, m_Cull.reflectionProbeIndexMap.size(), m_Cull.reflectionProbeIndexMap.data());
    RenumberEntries(m_Scene->reflectionProbesOfNodes, m_Cull.reflectionProbeIndexMap);
}

int32_t ScriptableCullResults::GetLightIndexCount() const
{
    SyncFence(m_Scene->lightsOfNodes.fence);
    return int32_t(m_Scene->lightsOfNodes.entries.size());
}

int32_t ScriptableCullResults::GetProbeIndexCount() const
{
    SyncFence(m_Scene->reflectionProbesOfNodes.fence);
    return int32_t(m_Scene->reflectionProbesOfNodes.entries.size());
}

void ScriptableCullResults::FillIndices(GraphicsBuffer* buffer) const
{
    const int32_t lightCount = GetLightIndexCount(), probeCount = GetProbeIndexCount();
    const size_t size = sizeof(uint32_t) * size_t(lightCount + probeCount);
    const size_t room = buffer ? size_t(buffer->GetCount()) * buffer->GetStride() : 0;
    if (!buffer || room < size)
    {
        LogError("FillLightAndReflectionProbeIndices GraphicsBuffer size must be big enough to hold the full light and "
                 "reflection probe index count. Size was: %zu bytes, size required: %zu bytes (light count: %d, probe "
                 "count: %d)",
                 room, size, lightCount, probeCount);
        return;
    }
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    for (const PerObjectLight& entry : m_Scene->lightsOfNodes.entries)
        indices.push_back(entry.light);
    for (const uint32_t probe : m_Scene->reflectionProbesOfNodes.entries)
        indices.push_back(probe);
    if (size > 0)
        buffer->SetData(indices.data(), size, 0);
}

#include "Runtime/Camera/Culling/CullResults.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/RenderNodes/RenderNodeExtraction.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererCulling.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Lighting/Culling/PerObjectLists.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Lighting/LightProbeProxyVolumeManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Modules/VFXModuleInterface.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

void SceneCullingParameters::Set(const LODParameters& lod, uint32_t mask, uint64_t sceneMask, const Plane* planes,
                                 int planeCount)
{
    lodParameters = lod;
    cullingMask = mask;
    sceneCullingMask = sceneMask;
    std::copy_n(planes, planeCount, cullingPlanes);
    cullingPlaneCount = planeCount;
    layerCullMode = 0;
}

// --- CullResults ---

static ProfilerMarker s_DestroyCullResults("DestroyCullResults", kProfilerRender);
static ProfilerMarker s_CreateSharedRendererScene("CullResults.CreateSharedRendererScene", kProfilerRender);

CullResults::CullResults() = default;

CullResults::~CullResults()
{
    const ProfilerMarker::AutoSample sample(s_DestroyCullResults);
    SyncAllJobs();
    if (m_SharedRendererScene)
        m_SharedRendererScene->Release();
    if (OcclusionCullingInterface* occlusion = GetOcclusionCullingInterface())
    {
        if (visibleLists.occlusionVisibility)
            occlusion->DestroyVisibility(visibleLists.occlusionVisibility);
        for (const ShadowedLight& light : shadowedLights)
            if (light.shadowCuller)
                occlusion->DestroyShadowCuller(light.shadowCuller);
    }
    for (const ShadowedLight& light : shadowedLights)
        ReleaseBatchRendererCullingOutputs(light.batchRendererGroups);
    ReleaseBatchRendererCullingOutputs(visibleLists.batchRendererGroups);
    for (CustomCullingOutput* output : customCullingOutputs)
        delete output;
    if (TerrainModuleInterface* terrains = GetTerrainModuleInterface(); terrains && terrainCulling)
        terrains->DestroyCulling(terrainCulling);
    if (VFXModuleInterface* effects = GetVFXModuleInterface())
        effects->ForgetCull(*this);
    DeleteWithLabel(shadowCullData, kMemTempJobAlloc);
}

void CullResults::AllocateVisibleLists()
{
    visibleLists.lists.clear();
    for (const SceneNodeList& list : parameters.sceneNodeLists)
        visibleLists.lists.emplace_back().Allocate(uint32_t(list.count));
}

SharedRendererScene& CullResults::GetOrCreateSharedRendererScene()
{
    if (!m_SharedRendererScene)
    {
        const ProfilerMarker::AutoSample sample(s_CreateSharedRendererScene);
        m_SharedRendererScene = NewWithLabel<SharedRendererScene>(kMemRenderer, kMemRenderer);
        ExtractRenderNodesFromCullResults(*this, kExtractProjectors | kExtractWithLightProbes,
                                          m_SharedRendererScene->renderNodes);
        SharedRendererScene& scene = *m_SharedRendererScene;
        scene.sortingGroups = GetSortingGroupManager().GetRecords();
        scene.lightProbes.Init();
        scene.probeVolumes = GetLightProbeProxyVolumeList().GetContext();
        scene.lightmaps = GetLightmapSettingsData();
        SyncFence(lightsFinishedFence);
        scene.activeLights = activeLights;
        SyncFence(reflectionProbesFinishedFence);
        scene.reflectionProbes = visibleReflectionProbes;
        scene.defaultReflection = GetReflectionProbes().defaultReflection;
        if (parameters.cullsPerObject)
        {
            // Replacement shaders are never drawn deferred.
            const uint32_t path = replacementShader ? uint32_t(kRenderPathForward) : parameters.renderingPath;
            ScheduleCullPerObjectLights(scene, path, parameters.position);
            ScheduleCullPerObjectReflectionProbes(scene);
        }
    }
    return *m_SharedRendererScene;
}

void CullResults::SyncAllJobs()
{
    SyncFence(occlusionQueryFence);
    SyncFence(sceneObjectCullingFence);
    SyncSceneReaders();
    SyncFence(reflectionProbesFinishedFence);
}

void CullResults::SyncSceneReaders()
{
    SyncFence(prepareSceneNodesFence);
    SyncFence(shadowCullingFence);
    SyncFence(localLightCullingFence);
    SyncFence(lightsFinishedFence); // only then are the casters of all lights being looked for
    for (ShadowedLight& light : shadowedLights)
        SyncFence(light.casterFence);
}

// --- CullingViewInfo ---

/// Makes an upright view of a mirrored one, such as for water, from the same place.
static Matrix4x4f Unmirror(Matrix4x4f view)
{
    const int row = view.Get(1, 1) < 0 ? 1 : 0; // upside down, or left for right
    if (view.GetDeterminant() > 0)              // below 0 otherwise, since views look along -z
        view.SetRow(row, -view.GetRow(row));
    return view;
}

static bool IsParallel(const Matrix4x4f& worldToClip)
{
    return worldToClip.GetRow(3).GetXYZ() == Vector3f::kZero;
}

CullingViewInfo CullingViewInfo::FromDeviceMatrices(const Matrix4x4f& view, const Matrix4x4f& projection)
{
    CullingViewInfo info;
    info.viewMatrix = Unmirror(view);
    info.worldToCameraMatrix = view;
    info.worldToClipMatrix = projection * view;
    info.isSeenInParallel = IsParallel(info.worldToClipMatrix);
    info.nearPlane = projection.Get(2, 3) / (projection.Get(2, 2) - 1);
    info.farPlane = projection.Get(2, 3) / (projection.Get(2, 2) + 1);
    return info;
}

CullingViewInfo CullingViewInfo::FromCamera(Camera& camera, const Matrix4x4f& view)
{
    CullingViewInfo info;
    info.cameraType = camera.m_CameraType;
    info.viewMatrix = Unmirror(view);
    info.worldToCameraMatrix = camera.GetWorldToCameraMatrix();
    info.worldToClipMatrix = camera.GetWorldToClipMatrix();
    info.rotation = camera.GetTransform().GetRotation();
    info.velocity = camera.GetVelocityWithoutCuts();
    info.nearPlane = camera.m_NearClip;
    info.farPlane = camera.m_FarClip;
    info.isOrthographic = camera.m_Orthographic;
    info.isSeenInParallel = IsParallel(info.worldToClipMatrix);
    return info;
}

CullingViewInfo CullingViewInfo::FromShadowCullData(const ShadowCullData& data, const Matrix4x4f& view)
{
    CullingViewInfo info;
    info.cameraType = data.cameraType;
    info.viewMatrix = view;
    Matrix4x4f::Invert(data.cameraToWorld, info.worldToCameraMatrix);
    info.worldToClipMatrix = data.worldToClip;
    info.rotation = EulerToQuaternion(data.cameraEulerAngles);
    info.velocity = data.cameraVelocity;
    info.nearPlane = data.nearPlane;
    info.farPlane = data.farPlane;
    info.isOrthographic = data.isOrthographic;
    info.isShadowPass = true;
    return info;
}

void InvokeRendererTypeWillRender(const dynamic_array<BaseRenderer*>* renderers, const CullingViewInfo& view)
{
    for (uint32_t type = 0; type < kRendererTypeCount; ++type)
        if (!renderers[type].empty())
            GetRendererTypeRecord(RendererType(type)).willRender(renderers[type].data(), renderers[type].size(), view);
}

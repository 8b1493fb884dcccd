#include "Runtime/Camera/Culling/CullResults.h"

#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/RenderNodes/RenderNodeExtraction.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"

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

CullResults::CullResults() = default;

CullResults::~CullResults()
{
    SyncAllJobs();
    if (m_SharedRendererScene)
        m_SharedRendererScene->Release();
    for (CustomCullingOutput* output : customCullingOutputs)
        delete output;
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
        m_SharedRendererScene = NewWithLabel<SharedRendererScene>(kMemRenderer, kMemRenderer);
        ExtractRenderNodesFromCullResults(*this, kExtractProjectors | kExtractCustomWithLightProbes,
                                          m_SharedRendererScene->renderNodes);
    }
    return *m_SharedRendererScene;
}

void CullResults::SyncAllJobs()
{
    for (JobFence* fence :
         {&sceneObjectCullingFence, &occlusionQueryFence, &prepareSceneNodesFence, &shadowCullingFence,
          &lightsFinishedFence, &localLightCullingFence, &reflectionProbeCullingFence, &reflectionProbesFinishedFence})
        SyncFence(*fence);
    for (ShadowedLight& light : shadowedLights)
        SyncFence(light.casterFence);
}

CullingViewInfo CullingViewInfo::FromDeviceMatrices(const Matrix4x4f& view, const Matrix4x4f& projection)
{
    CullingViewInfo info;
    info.viewMatrix = info.worldToCameraMatrix = view;
    info.worldToClipMatrix = projection * view;
    info.rotation = Quaternionf(0, 0, 0, 1);
    info.nearPlane = projection.Get(2, 3) / (projection.Get(2, 2) - 1);
    info.farPlane = projection.Get(2, 3) / (projection.Get(2, 2) + 1);
    return info;
}

// Provisional: everything is in sight.
void SceneCulling(CullResults& cull)
{
    for (size_t i = 0; i < cull.visibleLists.lists.size(); ++i)
    {
        IndexList& visible = cull.visibleLists.lists[i];
        while (visible.size < visible.capacity)
        {
            visible.indices[visible.size] = visible.size;
            ++visible.size;
        }
    }
}

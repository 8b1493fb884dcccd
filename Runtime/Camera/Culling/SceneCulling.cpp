/*
 * Carries one view's cull through on the calling thread, while jobs do the searching. It starts
 * the batch renderer groups, the culling of the node lists and, if asked for, lights and
 * reflection probes. Then it waits just long enough to hand the visible lists to callbacks and
 * terrain, and to send messages to the renderers that want them. The cull must come with its
 * visible lists allocated, because the jobs write into them.
 */
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/SceneObjectCulling.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererCulling.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Lighting/Culling/LightCulling.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <utility>

static ProfilerMarker s_SceneCulling("SceneCulling", kProfilerRender);
static ProfilerMarker s_CullSendEvents("CullSendEvents", kProfilerRender);

static void StartBatchRendererGroups(CullResults& cull)
{
    const SceneCullingParameters& parameters = cull.parameters;
    Plane frustum[6];
    ExtractProjectionPlanes(parameters.cullingMatrix, frustum);
    BatchCullingSplit split;
    split.planeCount = parameters.cullingPlaneCount;
    // Plane 4 is the near one. The view's position lies behind it, which gives a negative
    // distance: with a near plane 0.3 away, GetDistance returns -0.3, and this becomes 0.3.
    split.nearPlane = -frustum[4].GetDistance(parameters.position);
    split.cullingMatrix = parameters.cullingMatrix;

    BatchCullingView view;
    view.splits = {&split, 1};
    view.planes = {parameters.cullingPlanes, size_t(parameters.cullingPlaneCount)};
    view.lodParameters = &parameters.lodParameters;
    view.sceneCullingMask = parameters.sceneCullingMask;
    view.layerMask = parameters.cullingMask;
    // 0, the default, and anything negative count as 1.
    view.viewType = uint32_t(std::max(parameters.viewType, 1));
    view.projection =
        parameters.lodParameters.isOrthographic ? BatchCullingView::kOrthographic : BatchCullingView::kPerspective;
    view.viewID = uint32_t(parameters.cameraInstanceID);
    // Lets go of what an earlier cull into the same results has left.
    ReleaseBatchRendererCullingOutputs(std::exchange(cull.visibleLists.batchRendererGroups, nullptr));
    cull.visibleLists.batchRendererGroups = CullBatchRendererGroups(view);
}

/// Sends "OnWillRenderObject".
static void CullSendEvents(CullResults& cull)
{
    if (cull.willRenderObjectRenderers.empty())
        return;
    const ProfilerMarker::AutoSample sample(s_CullSendEvents);
    cull.SyncSceneReaders();
    const RenderingCallbackScope scope(GetRendererScene());
    for (BaseRenderer* renderer : cull.willRenderObjectRenderers)
        static_cast<Renderer*>(renderer)->SendMessage(kOnWillRenderObject, {});
}

void SceneCulling(CullResults& cull)
{
    const ProfilerMarker::AutoSample sample(s_SceneCulling);
    // No node moves while scripts run: jobs read them, and the visible lists name them by their index.
    RendererScene& scene = GetRendererScene();
    const RendererSceneLock lock(scene, cull.parameters.cameraInstanceID);

    StartBatchRendererGroups(cull);
    ScheduleSceneObjectCulling(cull);
    // Has to come second: its jobs wait for the fence that ScheduleSceneObjectCulling sets.
    PrepareSceneNodes(cull);
    if (cull.parameters.needsLighting)
        CullAllVisibleLights(cull);
    if (cull.parameters.needsReflectionProbes)
        CullAllVisibleReflectionProbes(cull);

    SyncFence(cull.sceneObjectCullingFence);
    GlobalCallbacks::Get().sceneCullingFinished.Invoke(cull);
    if (TerrainModuleInterface* terrains = GetTerrainModuleInterface(); terrains && cull.terrainCulling)
        terrains->Cull(*cull.terrainCulling, cull.shadowCullData, cull.visibleLists.lists[kTerrainNodes],
                       cull.customCullingOutputs);
    // These jobs fill the list of renderers that CullSendEvents walks.
    SyncFence(cull.prepareSceneNodesFence);
    CullSendEvents(cull);

    RendererUpdateManager& updates = GetRendererUpdateManager();
    if (updates.HasChanges()) // by the scripts
    {
        // CullSendEvents has waited only if somebody wanted the message, so jobs may still be
        // reading what UpdateAll changes.
        cull.SyncSceneReaders();
        updates.UpdateAll(scene);
    }
    cull.isCulled = true;
}

/*
 * Works out what a camera sees and leaves the answer in a CullResults. Cull tells scripts first,
 * then reads the camera's settings into the parameters, picks a replacement shader and passes on
 * to CullView, which updates renderers, gathers the scene's node lists and runs the culling
 * proper. CullView relies on parameters that are already filled in, so they must be prepared
 * before it is called. The flag m_IsCulling is up while CullView works and turns away a second
 * cull of the same camera.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/SceneObjectCulling.h"
#include "Runtime/Camera/CullingGroup.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Camera/Rendering/CameraCallbacks.h"
#include "Runtime/GameCode/ComponentInUse.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/LOD/LODGroupManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/ResizedTextures.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Runtime/Sprites/SpriteRendererGroup.h"

#include <algorithm>

static ProfilerMarker s_Culling("Culling", kProfilerRender);
static ProfilerMarker s_PrepareSceneCullingParameters("PrepareSceneCullingParameters", kProfilerRender);

/// Returns false when the camera is not to be culled any more.
bool Camera::FireOnPreCull(const CameraCullingRequest& request)
{
    RenderManager& manager = GetRenderManager();
    // A script may render another camera from its callback, so the current camera and its stack
    // state are noted here and put back below if the ID has changed.
    const int32_t currentCamera = manager.GetCurrentCameraID();
    CameraStackState* const currentState = manager.GetCurrentStackState();
    SendCameraCallback(*this, kOnPreCull);
    // The callback may have disabled the camera or deactivated its object, which ends an ordinary
    // cull; an explicit one goes on regardless.
    if (!(request.options & kCullExplicit) && !(GetEnabled() && GetGameObject().IsActive()))
        return false;
    if (manager.GetCurrentCameraID() != currentCamera)
        manager.SetCurrentCameraAndStackState(currentCamera, currentState);
    return true;
}

/// Whether the stack's target was made with several samples. G-buffers have one, and share its depth.
static bool IsTargetMultiSampled(const CameraStackState& state)
{
    const RenderTexture* const texture = state.targetBuffers.targetTexture;
    return !state.deferred && (state.msaa || (texture && texture->GetDescriptor().antiAliasing > 1));
}

void Camera::PrepareSceneCullingParameters(const CameraCullingRequest& request, CullResults& cull)
{
    const DeviceSample sample(*GetGfxDevice(), s_PrepareSceneCullingParameters);
    const QualitySetting& quality = GetQualitySettings().GetCurrent();
    SceneCullingParameters& parameters = cull.parameters;
    CalculateCullingParameters(parameters);
    parameters.occlusionData = request.options & kCullOccluded ? GetRendererScene().GetOcclusionData() : nullptr;
    parameters.portalStates = GetRendererScene().GetPortalStates();

    parameters.needsLighting = request.options & kCullShadows;
    parameters.needsReflectionProbes = request.options & kCullReflectionProbes;
    parameters.isStereo = request.options & kCullForBothEyes;
    parameters.areShadowsEnabled = quality.shadows != 0;
    parameters.renderingPath = uint32_t(CalculateRenderingPath());
    // The stack's target may have been made with, say, 4 samples before the camera became
    // deferred. Only the path in these parameters is lowered, and the render loop later takes its
    // path from there; the camera's own setting stays.
    const CameraStackState* const state = GetRenderManager().GetCurrentStackState();
    if (parameters.renderingPath == kRenderPathDeferred && state && IsTargetMultiSampled(*state))
        parameters.renderingPath = kRenderPathForward; // for this frame: a script has just chosen the other one
}

/// Everything that it may see. The nodes stay where they are until the renderers that it does see have nodes of their
/// own.
void Camera::PrepareSceneNodeLists(CullResults& cull)
{
    dynamic_array<SceneNodeList>& lists = cull.parameters.sceneNodeLists;
    lists.resize(kBaseNodeListCount);
    // Slots that nothing fills below, such as those of terrain or of the camera's own intermediate
    // renderers, must not keep nodes from an earlier use of the same results.
    std::fill(lists.begin(), lists.end(), SceneNodeList());
    RendererScene& scene = GetRendererScene();
    lists[kStaticNodes] = scene.GetStaticNodes();
    lists[kDynamicNodes] = scene.GetDynamicNodes();
    lists[kIntermediateNodes] = scene.GetIntermediateRenderers().GetNodes();
    if (const IntermediateRenderers* own = CameraDataMap::FindIntermediateRenderers(GetInstanceID()))
        lists[kCameraIntermediateNodes] = own->GetNodes();
    lists[kSpriteNodes] = SpriteRendererGroup::GetNodes();
    if (TerrainModuleInterface* terrains = GetTerrainModuleInterface(); terrains && cull.terrainCulling)
    {
        lists[kTerrainNodes] = terrains->GetTerrainNodes(*cull.terrainCulling);
        terrains->AddNodeLists(*cull.terrainCulling, lists);
    }
    // Comes after the terrains have had their chance to add lists, so that it sees the final set.
    cull.AllocateVisibleLists();

    LODGroupManager::GetCameraLODData(GetInstanceID(), cull.parameters.lodParameters, cull.lodData);
}

/// Logs an error if it is.
bool Camera::IsCullingAlready() const
{
    if (m_IsCulling)
        LogErrorObject(GetInstanceID(),
                       "Recursive culling with the same camera is not possible for camera with name '%s'.", GetName());
    return m_IsCulling;
}

void Camera::Cull(const CameraCullingRequest& request, CullResults& cull, bool sendsOnPreCull)
{
    if (IsCullingAlready() || !IsValidToRender())
        return;
    const ComponentInUse inUse(*this);
    // The callback runs before the parameters are read, so what a script changes on the camera
    // there counts for this cull. Giving up here leaves the results untouched.
    if (sendsOnPreCull && !FireOnPreCull(request))
        return;

    PrepareSceneCullingParameters(request, cull);
    if (request.replacementShader)
    {
        cull.replacementShader = request.replacementShader;
        cull.replacementTag = request.replacementTag;
    }
    else if (Shader* shader = GetReplacementShader())
    {
        cull.replacementShader = shader;
        cull.replacementTag = GetShaderTagID(m_ReplacementTag);
    }
    CullView(cull, GetQualitySettings().GetCurrent().shadowDistance);
}

bool Camera::CullView(CullResults& cull, float shadowDistance)
{
    // Tested again here because this method does not count on Cull having done it; the results are
    // left alone when it fails.
    if (IsCullingAlready())
        return false;
    const DeviceSample sample(*GetGfxDevice(), s_Culling);
    m_IsCulling = true;
    ForgetDestroyedTextures();
    UpdateTexelSizesInMaterials();
    // PrepareSceneNodeLists hands this object to the terrains to get their nodes, so it has to be
    // made before that call.
    if (TerrainModuleInterface* terrains = GetTerrainModuleInterface())
        cull.terrainCulling = terrains->CreateCulling(cull.parameters);
    ScheduleOcclusionVisibilityQuery(cull);
    CullingGroup::CullAllAndSendEvents(cull);
    // Renderers are brought up to date before PrepareSceneNodeLists takes the scene's nodes, and
    // after the culling group events, whose handlers may still have altered them.
    GetRendererUpdateManager().UpdateAll(GetRendererScene());
    ReflectionProbeAnchorManager::Update();
    PrepareSceneNodeLists(cull);

    if (cull.parameters.needsLighting)
    {
        const QualitySetting& quality = GetQualitySettings().GetCurrent();
        const LightingSettings* lighting = GetLightingSettings();
        cull.parameters.hasBakedShadows = lighting && lighting->GetUsingShadowmask() && quality.HasPlainShadowMasks();
        cull.shadowCullData = NewWithLabel<ShadowCullData>(kMemTempJobAlloc);
        // Shadows reach no further than the far plane: a far clip of 100 and a shadow distance of
        // 150 give 100.
        SetupShadowCullData(*this, cull.parameters, quality.shadowProjection != 0, std::min(m_FarClip, shadowDistance),
                            *cull.shadowCullData);
    }
    SceneCulling(cull);
    m_IsCulling = false;
    return true;
}

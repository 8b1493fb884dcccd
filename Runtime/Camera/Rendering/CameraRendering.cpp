/*
 * Draws what a cull has found. Render guards against bad or nested use and lets scripts have their
 * say; RenderCulled then updates renderers and depth textures, sets up the device, and has
 * DoRender run the render loop before flares, image effects and the last command buffers follow.
 * Scripts run at several points on the way, so the camera's validity and its target are looked at
 * again after them. The target in use is m_CurrentTargetTexture, which changes during a render and
 * is kept in step with the camera stack's state.
 */
#include "Runtime/Camera/Blits/ImageEffects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/EachEye.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Camera/Rendering/CameraCallbacks.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/ComponentInUse.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Flares/FlareLayer.h"
#include "Runtime/Lighting/Flares/FlareManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

static ProfilerMarker s_Drawing("Drawing", kProfilerRender);

// --- Command buffers ---

void Camera::ExecuteCommandBuffers(CameraEvent event, RenderNodeQueue& nodes)
{
    m_RenderEvents.ExecuteCommandBuffers(event, CommandBufferEvents::kAllPasses, nodes, GetInstanceID());
}

void Camera::ExecuteCommandBuffers(CameraEvent event)
{
    // Spares the making of a node queue when the camera has no command buffers for any event.
    if (m_RenderEvents.GetCommandBufferCount() == 0)
        return;
    RenderNodeQueue nodes(kMemRenderer);
    ExecuteCommandBuffers(event, nodes);
}

// --- A render ---

void Camera::Render(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags)
{
    if (!IsValidToRender() || !cull.isCulled)
        return;
    // A script called during the render may ask for the same camera again. The flag stops that
    // with a warning, since the target and temporary textures are in use.
    if (m_IsRendering)
    {
        LogWarningObject(GetInstanceID(),
                         "Attempting to render from camera '%s' that is currently being used to render. Create a copy "
                         "of the camera (Camera.CopyFrom) if you wish to do this.",
                         GetName());
        return;
    }
    const ComponentInUse inUse(*this);
    GfxDevice& device = *GetGfxDevice();
    if (!device.IsInsideFrame())
        device.BeginFrame();
    m_IsRendering = true;
    GlobalCallbacks::Get().cameraWillRender.Invoke(*this);
    shaderContext.remapsMaterialKeywords = cull.replacementShader != nullptr;
    // Comes before OnPreRender, in which scripts are free to change the scene that the cull's
    // readers look at.
    cull.SyncSceneReaders();
    if (!(flags & kRenderFlagNoScriptCallbacks))
        FireOnPreRender();
    // The callback may have made the camera unusable, so the test from the top is repeated.
    if (IsValidToRender())
        RenderCulled(cull, shaderContext, flags);
    else
        LogWarningObject(GetInstanceID(),
                         "After executing OnPreRender callback, Camera '%s' is no longer valid to use for rendering.",
                         GetName());
    m_IsRendering = false;
    shaderContext.remapsMaterialKeywords = false;
}

/// Scripts may have the camera draw elsewhere from now on.
void Camera::FireOnPreRender()
{
    const RenderingCallbackScope scope(GetRendererScene(), GetInstanceID());
    // The flag may already have been set by someone further out, in which case it is not this
    // method's to remove.
    const bool wasGuarded = HasHideFlag(kHideFlagIsResetting);
    const RenderTexture* target = m_CurrentTargetTexture;
    SetHideFlags(GetHideFlags() | kHideFlagIsResetting);
    SendCameraCallback(*this, kOnPreRender);
    // The new target also goes to the stack state, because RenderCulled sets
    // m_CurrentTargetTexture back to the camera's own texture and later reads the one to draw into
    // from that state.
    if (m_CurrentTargetTexture != target)
    {
        SetupViewport();
        if (CameraStackState* state = GetRenderManager().GetCurrentStackState())
            state->SetTargetTexture(m_CurrentTargetTexture);
    }
    if (!wasGuarded)
        SetHideFlags(GetHideFlags() & ~kHideFlagIsResetting);
}

void Camera::RenderCulled(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags)
{
    GfxDevice& device = *GetGfxDevice();
    CullingViewInfo view = CullingViewInfo::FromCamera(*this, GetWorldToCameraMatrix());
    // Replacement shaders and the depth-normals texture draw objects with shaders other than their
    // materials' own.
    view.hasOtherShaders = cull.replacementShader || m_DepthTextureMode & kDepthTextureDepthNormals;
    InvokeRendererTypeWillRender(cull.visibleRenderersByType, view);
    for (dynamic_array<BaseRenderer*>& renderers : cull.visibleRenderersByType)
        renderers.clear(); // a second eye shares their nodes, and scripts may have destroyed them before it is drawn
    UpdateAllRenderers();
    // The depth textures are made with the camera's own texture as the current target; the stack's
    // target takes over only afterwards.
    m_CurrentTargetTexture = m_TargetTexture;
    SharedRendererScene& scene = cull.GetOrCreateSharedRendererScene();
    UpdateDepthTextures(cull, shaderContext, flags);
    if (shaderContext.keywords.IsEnabled(kBuiltinKeywordStereoCubemapRenderOn))
        UpdateODSWorldTexture(cull, shaderContext, flags);

    if (CameraStackState* state = GetRenderManager().GetCurrentStackState())
        m_CurrentTargetTexture = state->GetTargetTexture();
    SetupRender(shaderContext, flags);
    m_RenderLoop.CreateContext(*this, scene);
    DoRender(cull, shaderContext, flags);
    // OnPostRender has run inside DoRender, so the camera may no longer be wanted.
    if (IsStillWanted(flags))
    {
        // DoRender has switched single-pass stereo off at its end, so it is switched on anew for
        // flares and image effects.
        EnableSinglePassStereo(shaderContext, flags);
        if (!cull.replacementShader)
            RenderFlaresAndHalos(flags);
        // SetupRender ended by setting the usage to 0, and image effects need temporary textures
        // that suit the eyes.
        SetTemporaryTextureStereoUsage();
        m_RenderLoop.RunImageEffects(false);
        DisableSinglePassStereo(shaderContext, flags);
    }
    // While an eye is being set up the target stays, for the stereo code puts the camera's own
    // back once it is done.
    if (!m_IsSettingUpStereoEye)
        m_CurrentTargetTexture = m_TargetTexture;
    m_IsRendering = false;
    if (IsStillWanted(flags))
        ExecuteCommandBuffers(kAfterEverything);
    // The results belong to the caller, who may free them after the return, so no job may still be
    // using them.
    cull.SyncAllJobs();
    ReleaseTemporaryRenderTextures();
    device.SetOddNegativeScale(false);
}

void Camera::DoRender(CullResults& cull, GlobalShaderProperties& shaderContext, uint32_t flags)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_Drawing);
    const CameraStackState* state = GetRenderManager().GetCurrentStackState();
    const bool isIntermediate = state && state->targetMode != kTargetExplicit && state->targetMode != kTargetBackBuffer;
    // The first camera of a stack that keeps the old colours needs them in the intermediate
    // texture, which does not hold them yet. Later cameras find there what the earlier ones drew.
    if (isIntermediate && state->currentCamera == state->firstCamera &&
        (m_ClearFlags == kCameraClearDepth || m_ClearFlags == kCameraClearNothing))
        CopyTargetIntoIntermediate(*this);

    EnableSinglePassStereo(shaderContext, flags);
    // The path comes from the cull rather than from the camera, since the cull may have replaced
    // deferred by forward.
    m_RenderLoop.Run(cull.parameters.renderingPath, cull);

    if (!(flags & kRenderFlagNoScriptCallbacks))
        SendCameraCallback(*this, kOnPostRender);
    GlobalIlluminationInterface* illumination = GetGlobalIlluminationInterface();
    if (IsStillWanted(flags) && illumination)
        illumination->OnCameraRender();
    DisableSinglePassStereo(shaderContext, flags);
    device.SetOddNegativeScale(false);
}

/// Scripts draw here, too.
void Camera::RenderFlaresAndHalos(uint32_t flags)
{
    // These buffers run even without a flare layer, as scripts may use the event for drawing of
    // their own.
    ExecuteCommandBuffers(kBeforeHaloAndLensFlares);
    const FlareLayer* flares = GetGameObject().GetComponent<FlareLayer>();
    if (flares && flares->GetEnabled() && !IsScriptableRenderPipelineActive())
    {
        constexpr uint32_t kBothEyesAtOnce =
            kRenderFlagStereoSideBySide | kRenderFlagStereoInstancing | kRenderFlagStereoMultiview;
        // Flares are placed with one view matrix at a time, so a pass for both eyes has to draw
        // them once for each eye.
        if (flags & kBothEyesAtOnce)
            DrawEachEye(*GetGfxDevice(), [&](StereoEye eye)
                        { GetFlareManager().RenderFlares(*flares, *this, GetStereoViewMatrix(eye)); });
        else
            GetFlareManager().RenderFlares(*flares, *this, GetWorldToCameraMatrix());
    }
    ExecuteCommandBuffers(kAfterHaloAndLensFlares);

    GetRenderManager().InvokeOnRenderObject();
}

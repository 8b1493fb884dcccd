/*
 * Renders one camera on demand. StandaloneRender() prepares renderers and canvases, makes sure of
 * a device frame, saves the state unless told otherwise, and hands over either to RenderAlone(),
 * which culls and draws with the engine's own pipeline, or to RenderWithScriptablePipeline(). Two
 * flags guard against re-entry: m_IsStandaloneRendering for the whole call, and m_IsRendering for
 * the work of the scriptable pipeline.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RenderNodes/KeptDraws.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Camera/Rendering/DeviceFrameScope.h"
#include "Runtime/Camera/Rendering/SavedCameraRenderState.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/ComponentInUse.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/UIRenderingInterface.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/ShaderTags.h"

#include <optional>

static ProfilerMarker s_CustomRender("Camera.CustomRender", kProfilerRender);

void Camera::StandaloneRender(uint32_t flags, Shader* replacementShader, core::string_ref replacementTag,
                              ScriptingObjectPtr requests)
{
    if (GetExecutionRestrictions() & kNoRendering)
    {
        LogError("Camera rendering during OnValidate is not allowed.");
        return;
    }
    // A callback below may call this again for the same camera; the inner call does nothing.
    if (m_IsStandaloneRendering)
        return;
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_CustomRender);
    const ComponentInUse inUse(*this);
    m_IsStandaloneRendering = true;
    const KeptForTurn kept(*this);
    UpdateAllRenderers();
    if (m_CameraType != kCameraPreview)
    {
        if (UIRenderingInterface* canvases = GetUIRenderingInterface())
            canvases->UpdateCanvasesForRendering(true);
        GlobalCallbacks::Get().cameraWillRenderStandalone.Invoke(*this);
    }
    if (const DeviceFrameScope frame(device); frame.IsDeviceReady())
    {
        // Declared after the frame and before the stack scope, so on the way out the stack scope
        // ends first, then the state is restored, and only then may the frame end.
        std::optional<SavedCameraRenderState> saved;
        if (!(flags & kRenderFlagDontRestore))
            saved.emplace(device);
        const StandaloneRenderScope stack(*this);
        if (m_ImplicitAspect)
            ResetAspect();
        UpdateVelocity();
        // The scriptable pipeline gets neither the flags nor the replacement shader.
        if (IsScriptableRenderPipelineActive())
            RenderWithScriptablePipeline(requests);
        else
            RenderAlone(flags | kRenderFlagExplicit, replacementShader, replacementTag);
        GetRenderManager().CheckRenderPipelineStateAfterRender();
    }
    m_IsStandaloneRendering = false;
}

void Camera::RenderAlone(uint32_t flags, Shader* replacementShader, core::string_ref replacementTag)
{
    CameraCullingRequest request;
    request.options =
        kCullExplicit | kCullShadows | kCullReflectionProbes | uint32_t(m_OcclusionCulling) * kCullOccluded;
    if (replacementShader)
    {
        request.replacementShader = replacementShader;
        request.replacementTag = GetShaderTagID(replacementTag);
        flags |= kRenderFlagNoScriptCallbacks;
    }
    {
        // The block ends the culling results before the camera's intermediate renderers are
        // removed.
        CullResults cull;
        Cull(request, cull, true);
        Render(cull, GetGlobalShaderProperties(), flags);
    }
    CameraDataMap::ResizeIntermediateRenderers(GetInstanceID(), 0);
}

void Camera::RenderWithScriptablePipeline(ScriptingObjectPtr requests)
{
    if (!IsValidToRender())
        return;
    if (m_IsRendering)
    {
        LogWarningObject(GetInstanceID(),
                         "Attempting to render from camera '%s' that is current being used for rendering. Create a "
                         "copy of the camera (Camera.CopyFrom) if you wish to do this.",
                         GetName());
        return;
    }
    m_IsRendering = true;
    GlobalCallbacks::Get().cameraWillRender.Invoke(*this);
    // Listeners may have changed the camera, so it is checked a second time, and the renderers are
    // updated again for what they changed there.
    if (IsValidToRender())
    {
        UpdateAllRenderers();
        ExecuteScriptableRenderLoop({this}, requests);
        // While an eye is being set up, the current target is left alone.
        if (!m_IsSettingUpStereoEye)
            m_CurrentTargetTexture = m_TargetTexture;
        // Cleared before the last command buffers, which thus run when the camera no longer counts
        // as rendering.
        m_IsRendering = false;
        ExecuteCommandBuffers(kAfterEverything);
    }
    else
        LogWarningObject(GetInstanceID(),
                         "After executing OnPreRender callback, camera '%s' is no longer valid to use for rendering.",
                         GetName());
    m_IsRendering = false;
}

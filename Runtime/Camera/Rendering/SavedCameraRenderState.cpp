/*
 * Reads the state of the device and the render manager in the constructor and puts it back in the
 * destructor, where later steps override what earlier ones have set. Camera and render target are
 * remembered by instance ID, as either may be destroyed during the render in between. Single-pass
 * stereo is paused last and resumed first, so that the rest is saved and restored in the mode of
 * the interrupted camera.
 */
#include "Runtime/Camera/Rendering/SavedCameraRenderState.h"

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

static const FastPropertyName s_DepthTexture("_CameraDepthTexture");
static const FastPropertyName s_DepthNormalsTexture("_CameraDepthNormalsTexture");

SavedCameraRenderState::SavedTexture::SavedTexture(FastPropertyName name) : m_Name(name)
{
    uint32_t count = 0;
    // Without such a texture the binding keeps its initial value, and Restore() writes that.
    if (const void* value = GetGlobalShaderProperties().sheet.Find(name, kShaderPropTexture, count))
        m_Binding = static_cast<const TexturePropertyValue*>(value)->binding;
}

void SavedCameraRenderState::SavedTexture::Restore() const
{
    GetGlobalShaderProperties().sheet.CopyTextureBinding(m_Name, m_Binding);
}

SavedCameraRenderState::SavedCameraRenderState(GfxDevice& device)
    : m_Device(device)
    , m_Viewport(device.GetViewport())
    , m_Scissor(device.GetScissorRect())
    , m_HasScissor(device.IsScissorEnabled())
    , m_IsSRGBWrite(device.GetSRGBWrite())
    , m_CameraID(GetRenderManager().GetCurrentCameraID())
    , m_StackState(GetRenderManager().GetCurrentStackState())
    , m_World(device.GetWorldMatrix())
    , m_View(device.GetViewMatrix())
    , m_Projection(device.GetProjectionMatrix())
    , m_DepthTexture(s_DepthTexture)
    , m_DepthNormalsTexture(s_DepthNormalsTexture)
    , m_EyeMatrices(device)
{
    const RenderTexture* active = RenderTexture::GetActive();
    m_ActiveTexture = Object::PointerToID(active);
    device.SaveBuiltinParams(&m_BuiltinParams);
    m_StereoPause.emplace(device, GetGlobalShaderProperties());
}

SavedCameraRenderState::~SavedCameraRenderState()
{
    m_StereoPause.reset();
    Camera* camera = PPtr<Camera>(m_CameraID);
    GetRenderManager().SetCurrentCameraAndStackState(camera ? m_CameraID : 0, m_StackState);
    // This sets up what the camera would choose by itself. The saved values come after it, as they
    // may differ from that.
    if (camera)
        camera->SetupRender(GetGlobalShaderProperties(), 0);
    RenderTexture* const target = PPtr<RenderTexture>(m_ActiveTexture);
    if (target && m_Device.GetSinglePassStereo() != kSinglePassStereoNone)
        SetActiveForAllEyes(*target);
    else
        RenderTexture::SetActive(target);

    m_Device.SetSRGBWrite(m_IsSRGBWrite);
    m_Device.SetViewport(m_Viewport);
    if (m_HasScissor)
        m_Device.SetScissorRect(m_Scissor);
    else
        m_Device.DisableScissor();
    m_Device.SetProjectionMatrix(m_Projection);
    m_Device.SetViewMatrix(m_View);
    m_Device.SetWorldMatrix(m_World);
    // The planes follow from the matrices, so these must be set first.
    UpdateDeviceFrustumPlanes(m_Device);
    m_DepthTexture.Restore();
    m_DepthNormalsTexture.Restore();
    // The saved flag may be false although other values have been in use since.
    m_BuiltinParams.changed = true;
    m_Device.RestoreBuiltinParams(&m_BuiltinParams);
}

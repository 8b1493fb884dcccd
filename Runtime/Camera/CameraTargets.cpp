#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Screens/DisplayList.h"

#include <algorithm>

RenderTexture* Camera::GetTargetTexture() const
{
    return m_TargetTexture;
}

void Camera::SetTargetTexture(RenderTexture* texture)
{
    const PPtr<RenderTexture> reference(texture);
    const RenderSurfaceHandle color = texture && texture->Create() ? texture->GetColorSurface() : nullptr;
    SetTargetBuffersImpl(texture, 1, &color, texture ? texture->GetDepthSurface() : nullptr, &reference);
    m_TargetBuffersSetByScript = false;
}

/// Returns -1 for what is no display's.
static int32_t FindDisplayOfBuffer(RenderSurfaceHandle color)
{
    for (int32_t display = 0; color && display < GetDisplayCount(); ++display)
    {
        RenderSurfaceHandle itsColor = nullptr, itsDepth = nullptr;
        GetDisplayRenderingBuffers(display, itsColor, itsDepth);
        if (itsColor == color)
            return display;
    }
    return -1;
}

void Camera::SetTargetBuffers(size_t count, const RenderSurfaceHandle* colors, RenderSurfaceHandle depth)
{
    if (count < 1 || count > kMaxSupportedRenderTargets)
    {
        LogErrorObject(GetInstanceID(), "Invalid color buffer count for SetTargetBuffers");
        return;
    }
    if (const int32_t display = FindDisplayOfBuffer(colors[0]); display != -1)
    {
        SetTargetTexture(nullptr);
        SetTargetDisplay(display);
        return;
    }
    // A surface that a script has kept for too long counts as the screen's.
    GfxDevice* device = GetGfxDevice();
    const auto resolve = [](RenderSurfaceHandle& surface, RenderSurfaceHandle backBuffer)
    {
        RenderTexture* texture = RenderSurfaceRegistry::Find(surface);
        if (!texture)
            surface = backBuffer;
        return PPtr<RenderTexture>(texture);
    };
    RenderSurfaceHandle surfaces[kMaxSupportedRenderTargets];
    PPtr<RenderTexture> textures[kMaxSupportedRenderTargets];
    for (size_t i = 0; i < count; ++i)
    {
        surfaces[i] = colors[i];
        textures[i] = resolve(surfaces[i], device->GetBackBufferColorSurface());
    }
    const bool isDepthFromTexture = !resolve(depth, device->GetBackBufferDepthSurface()).IsNull();

    const bool isFromTexture = !textures[0].IsNull();
    const auto hasSameSize = [&](const RenderSurfaceBase* surface)
    { return surface->width == surfaces[0]->width && surface->height == surfaces[0]->height; };
    if (std::any_of(textures, textures + count, [&](const auto& texture) { return texture.IsNull() == isFromTexture; }))
        LogErrorObject(GetInstanceID(), "You're trying to mix color buffers from RenderTexture and from screen.");
    else if (isDepthFromTexture != isFromTexture)
        LogErrorObject(GetInstanceID(), "You're trying to mix color and depth buffers from RenderTexture and from "
                                        "screen.");
    else if (!std::all_of(surfaces, surfaces + count, hasSameSize) || !hasSameSize(depth))
        LogErrorObject(GetInstanceID(), "Camera.SetTargetBuffers can only accept RenderBuffers with same size.");
    else
    {
        SetTargetBuffersImpl(nullptr, uint32_t(count), surfaces, depth, textures);
        m_TargetBuffersSetByScript = true;
    }
}

void Camera::SetTargetBuffersImpl(RenderTexture* texture, uint32_t count, const RenderSurfaceHandle* colors,
                                  RenderSurfaceHandle depth, const PPtr<RenderTexture>* textures)
{
    const PPtr<RenderTexture> target(texture);
    if (m_TargetTexture == target &&
        (texture || (m_TargetColorBufferCount == int32_t(count) && m_TargetDepthBuffer == depth &&
                     std::equal(colors, colors + count, m_TargetColorBuffers))))
        return;

    RenderManager& manager = GetRenderManager();
    const bool isRenderingNow = m_IsRendering && manager.GetCurrentCamera() == this;
    const bool wasTexture = GetTargetTexture() || !m_TargetColorBufferTextures[0].IsNull();

    m_TargetTexture = target;
    m_CurrentTargetTexture = texture;
    for (uint32_t i = 0; i < kMaxSupportedRenderTargets; ++i)
    {
        m_TargetColorBuffers[i] = i < count ? colors[i] : nullptr;
        m_TargetColorBufferTextures[i] = i < count ? textures[i] : PPtr<RenderTexture>();
    }
    m_TargetColorBufferCount = int32_t(count);
    m_TargetDepthBuffer = depth;
    RestoreFieldOfViewAfterXR();
    if (m_ImplicitAspect)
        ResetAspect();
    ReportChange();
    if (!IsAddedToManager())
        return;

    // A camera that renders into a texture goes on with the new one at once.
    const bool isTexture = texture || !m_TargetColorBufferTextures[0].IsNull();
    CameraStackState* state = manager.GetCurrentStackState();
    if (isRenderingNow && (wasTexture || m_IsStandaloneRendering) && isTexture && state)
        state->SetTargetTexture(texture);
    else
        ReenterManager();
}

/// Lets the surfaces be the screen's again.
void Camera::ForgetTargetBuffers()
{
    std::fill(std::begin(m_TargetColorBuffers), std::end(m_TargetColorBuffers), nullptr);
    std::fill(std::begin(m_TargetColorBufferTextures), std::end(m_TargetColorBufferTextures), PPtr<RenderTexture>());
    m_TargetColorBufferCount = 1;
    m_TargetDepthBuffer = nullptr;
    m_TargetBuffersSetByScript = false;
    if (m_ImplicitAspect)
        ResetAspect();
}

void Camera::FillTargetBuffers(CameraTargetBuffers& buffers) const
{
    buffers.viewport = m_NormalizedViewPortRect;
    buffers.targetTexture = GetTargetTexture();
    buffers.isStereo = GetStereoEnabled();
    buffers.hasEyesAtOnce = GetSinglePassStereoMode() != kSinglePassStereoNone;
    VRDeviceInterface* vrDevice = IsSinglePassStereoCullable() ? GetVRDeviceInterface() : nullptr;
    const RenderTexture* eyeTexture = vrDevice ? vrDevice->GetEyeTexture(kStereoEyeLeft) : nullptr;
    buffers.eyeTextureFormat = eyeTexture ? eyeTexture->GetColorFormat() : kFormatNone;
    std::copy(std::begin(m_TargetColorBuffers), std::end(m_TargetColorBuffers), buffers.colorSurfaces);
    buffers.nonBackBufferSurfaceCount =
        uint32_t(std::count_if(std::begin(m_TargetColorBuffers), std::end(m_TargetColorBuffers),
                               [](const RenderSurfaceBase* surface) { return surface && !surface->isBackBuffer; }));
    buffers.depthSurface = m_TargetDepthBuffer;
    buffers.targetDisplay = m_TargetDisplay;
}

RenderTexture* Camera::GetBuiltinRenderTexture(uint32_t type) const
{
    const CameraStackState* state = GetRenderManager().GetCurrentStackState();
    switch (type)
    {
    case kBuiltinRTCameraTarget:
        return m_CurrentTargetTexture;
    case kBuiltinRTDepth:
        return m_DepthTexture;
    case kBuiltinRTDepthNormals:
        return m_DepthNormalsTexture;
    case kBuiltinRTCurrentActive:
        return state ? RenderTexture::GetActive() : nullptr;
    default:
        return state ? state->FindBuiltinTemporaryRT(type) : nullptr;
    }
}

// --- Render textures that go ---

/// Cameras that are still being loaded belong to another thread. Those that are left may go while others hear of it.
template <class Function>
void Camera::ForEachAwakeCamera(Function function)
{
    dynamic_array<int32_t> cameraIDs(kMemTempAlloc);
    {
        ReadWriteSpinLock::AutoReadLock lock(s_AllCamerasLock);
        for (const Camera* camera : GetAllCamerasList())
            if (camera->m_IsAwake)
                cameraIDs.push_back(camera->GetInstanceID());
    }
    for (const int32_t cameraID : cameraIDs)
        if (Object* camera = Object::FindLoaded(cameraID))
            function(static_cast<Camera&>(*camera));
}

void Camera::OnRenderTextureReleased(const RenderTexture* texture)
{
    if (!texture)
        return;
    const int32_t textureID = texture->GetInstanceID();
    ForEachAwakeCamera(
        [textureID](Camera& camera)
        {
            if (camera.m_TargetTexture.GetInstanceID() != textureID)
                return;
            constexpr RenderSurfaceHandle kScreen = nullptr;
            const PPtr<RenderTexture> noTexture;
            camera.SetTargetBuffersImpl(nullptr, 1, &kScreen, nullptr, &noTexture);
            camera.m_TargetBuffersSetByScript = false;
            if (camera.GetEnabled())
                LogErrorObject(camera.GetInstanceID(), "Releasing render texture that is set as Camera.targetTexture!");
        });
}

void Camera::OnRenderSurfaceReleased(RenderSurfaceHandle surface, const RenderTexture* texture)
{
    ForEachAwakeCamera(
        [surface, texture](Camera& camera)
        {
            if (texture && camera.m_CurrentTargetTexture == texture)
                camera.m_CurrentTargetTexture = nullptr;
            const auto colors = camera.m_TargetColorBuffers;
            const bool isTarget = camera.m_TargetDepthBuffer == surface ||
                                  std::find(colors, colors + camera.m_TargetColorBufferCount, surface) !=
                                      colors + camera.m_TargetColorBufferCount;
            if (!camera.m_TargetTexture.IsNull())
            {
                // The texture will be made again when it is used.
                if (isTarget || (texture && camera.m_TargetTexture == PPtr<RenderTexture>(texture)))
                    camera.m_TargetColorBuffers[0] = camera.m_TargetDepthBuffer = nullptr;
            }
            else if (isTarget)
            {
                camera.ForgetTargetBuffers();
                if (camera.GetEnabled())
                    LogWarningObject(camera.GetInstanceID(),
                                     "Releasing a render texture which is being used as a camera target (via "
                                     "Camera.SetTargetBuffers) for camera with name '%s'.",
                                     camera.GetName());
            }
        });
}

// --- For the inspector of scripts ---

dynamic_array<core::string> Camera::GetCameraBufferWarnings()
{
    dynamic_array<core::string> warnings;
    if (m_AllowMSAA && GetQualitySettings().GetCurrent().antiAliasing == 0)
        warnings.push_back("MSAA is requested by the camera but not enabled in quality settings. This camera will "
                           "render without MSAA buffers. If you want MSAA enable it in the quality settings.");
    if (m_AllowMSAA && CalculateRenderingPath() == kRenderPathDeferred)
        warnings.push_back("Deferred and MultisampleAntiAliasing is not supported. This camera will render without "
                           "MSAA buffers. Disable Deferred if you want to use MSAA.");
    if (!IsIEEE754Format(GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatHDR)))
        warnings.push_back("HDR RenderTexture format is not supported on this platform. This camera will render "
                           "without HDR buffers.");
    const RenderTexture* target = GetTargetTexture();
    if (!target || !target->GetDescriptor().HasFlag(kRTFlagBindMS))
        return warnings;
    if (m_AllowMSAA && m_HDR && !IsIEEE754Format(target->GetColorFormat()))
        warnings.push_back("HDR is requested on a render texture with the 'bind multisampled' flag set, but the render "
                           "texture format is not an HDR format. The results will be undefined.");
    if (!m_AllowMSAA)
        warnings.push_back("The camera's render texture was created with the 'bind multisampled' flag, but MSAA is "
                           "disabled by either the camera or the quality settings. The results will be undefined.");
    return warnings;
}

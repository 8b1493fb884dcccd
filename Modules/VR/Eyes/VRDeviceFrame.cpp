/*
 * Carries a headset's frame from tracking to the window. UpdateDevice refreshes input, tracked
 * cameras and audio devices; BeginFrame then readies the window and picks the eye textures that
 * the cameras draw into. SubmitStack and SubmitFrame pass the finished pictures to the display,
 * and EndFrame advances m_SDK.frameIndex. That index goes out with the plug-in's events and
 * selects the texture set, so it has to stay the same from BeginFrame to EndFrame. The mirror and
 * the captures read the set that BeginFrame selected.
 */
#include "Modules/VR/Eyes/VREyeTextures.h"
#include "Modules/VR/Tracking/LegacyVRInputManager.h"
#include "Modules/VR/Tracking/VRHaptics.h"
#include "Modules/VR/VRDevice.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/StereoRenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <utility>

// The part of VRDevice that takes part in frames, from the update of what is tracked to the game's window.

static ProfilerMarker s_Blit("XR.Blit", kProfilerVr);
static ProfilerMarker s_MirrorToGameView("XR.MirrorToGameView", kProfilerVr);

// Says when the plug-in's render state is reset. With kResetsAtFrameStart the work spans two
// frames: EndFrame inserts a fence, and the next BeginFrame waits on it before it sends the reset
// event.
enum RenderStateMode : uint32_t
{
    kResetsAfterPresent = 1,
    kResetsAtFrameStart = 2
};

// --- Before the cameras ---

void VRDevice::NotifyFrameStart()
{
    if (m_Running)
        SendEvent(kVREventFixedUpdate);
}

void VRDevice::UpdateDevice()
{
    if (m_Running || m_SDK.updatesWhileInactive)
    {
        SendEvent(kVREventUpdate, m_SDK.frameIndex);
        if (m_InputManager)
        {
            m_InputManager->UpdateNodes();
            m_InputManager->UpdateActiveControllers();
            m_InputManager->GetHaptics().Update();
        }
    }
    if (!m_Running)
        return;
    UpdateTrackedCameras();
    // Audio is followed only if the plug-in has both functions. A null id from one of them leaves
    // that side out of the comparison below.
    if (!m_Record.GetAudioOutput || !m_Record.GetAudioInput)
        return;
    const GUID* const output = m_Record.GetAudioOutput();
    const GUID* const input = m_Record.GetAudioInput();
    if ((output && *output != m_AudioOutputId) || (input && *input != m_AudioInputId))
        ApplyAudioDevices();
}

void VRDevice::UpdateTrackedCameras()
{
    if (m_InputManager && m_SDK.tracksCameras)
        m_InputManager->UpdateTrackedCameras(m_UntrackedCameras);
}

void VRDevice::BeginFrame()
{
    if (!m_Running)
        return;
    EndGraphicsJobs(kGraphicsJobsSyncWaitForPresent);
    GfxDevice& device = *GetGfxDevice();
    const bool isMirrored = m_ShowDeviceView && m_SDK.gameViewRenderMode != kVRMirrorNone;
    // The exchange stands first so that a pending clear is used up even when nothing is mirrored.
    // A mirrored window is cleared once per request.
    if (std::exchange(m_ClearMirrorPending, false) || !isMirrored) // each frame, since the window has several buffers
        device.Clear(kGfxClearAll, ColorRGBAf(0, 0, 0, 1), 1, 0);
    if (m_SDK.renderStateMode == kResetsAtFrameStart)
    {
        // Zero means that no fence is waiting. Taking the value out ensures that a fence is waited
        // on once.
        if (const uint32_t fence = std::exchange(m_SavedRenderState, 0))
            device.WaitOnCPUFence(fence);
        SendEvent(kVREventRenderStateReset);
    }
    SendEvent(kVREventFrameStart, m_SDK.frameIndex);
    // A failed re-creation may leave some textures behind, so they are released rather than drawn
    // into.
    if (std::exchange(m_RecreateEyeTextures, false) && m_EyeTexturesAllocated)
    {
        DestroyEyeTextureObjects();
        if (!CreateEyeTextures())
            ReleaseEyeTextures();
    }
    if (m_EyeTextures)
    {
        // Comes after any re-creation, because VREyeTextures::CreateEyeTextures forgets the
        // current set. ClearFrame also needs the set chosen here.
        m_EyeTextures->SelectFrame(m_SDK.frameIndex);
        if (HasUncoveredEyes())
            m_EyeTextures->ClearFrame();
    }
    if (m_InputManager)
        m_InputManager->UpdateNodes();
    UpdateTrackedCameras();
    SendEvent(kVREventFrameStarted);
}

// --- After them ---

void VRDevice::ApplyCameraMSAA(Camera* camera)
{
    const CameraStackState* const stack = GetRenderManager().GetCurrentStackState();
    if (m_Running && camera && camera->GetStereoEnabled() && stack && stack->targetMode == kTargetEyeTexture)
        UpdateEyeTextureMSAASetting();
}

void VRDevice::SubmitStack(const StereoRenderTexture& pictures, bool needsResolve)
{
    if (!m_EyeTextures)
        return;
    RenderTexture* const left = pictures.GetTexture(0);
    RenderTexture* const right = pictures.GetTexture(1);
    if (needsResolve)
        m_EyeTextures->ResolveIntoEyeTextures(left, right);
    if (WantsDepthExposed())
        m_EyeTextures->CopyDepthIntoEyeTextures(left, right);
}

void VRDevice::SubmitFrame()
{
    if (!m_Running)
        return;
    GfxDevice& device = *GetGfxDevice();
    // True only if this method has to turn sRGB writing on, so that the end of the method puts
    // back exactly what it changed.
    const bool switchesSRGB = !device.GetSRGBWrite() && GetActiveColorSpace() == kLinearColorSpace;
    if (switchesSRGB)
        device.SetSRGBWrite(true);
    if (m_EyeTextures)
    {
        const DeviceSample sample(device, s_Blit);
        m_EyeTextures->CopyToDeviceTextures(WantsDepthExposed());
    }
    if (m_SDK.renderStateMode == kResetsAfterPresent)
        ResetRenderState();
    SendEvent(kVREventPresent, m_SDK.frameIndex);
    m_FirstEyeOfFrame = true;
    if (switchesSRGB)
        device.SetSRGBWrite(false);
}

void VRDevice::EndFrame()
{
    if (!m_Running)
        return;
    SendEvent(kVREventPostPresent, m_SDK.frameIndex);
    if (m_SDK.renderStateMode == kResetsAtFrameStart)
        m_SavedRenderState = GetGfxDevice()->InsertCPUFence();
    ++m_SDK.frameIndex;
}

// --- The game's window ---

void VRDevice::MirrorToGameView()
{
    // Without a camera stack there is no later camera to wait for, so the mirror is drawn at once.
    const CameraStackState* const stack = GetRenderManager().GetCurrentStackState();
    const bool isAfterLastCamera = !stack || stack->IsLastCamera();
    if (!isAfterLastCamera || !m_ShowDeviceView || m_SDK.gameViewRenderMode == kVRMirrorNone || !m_EyeTextures)
        return;
    const DeviceSample sample(*GetGfxDevice(), s_MirrorToGameView);
    // When this is set, the left eye goes into that texture whatever the chosen mode is. When
    // null, the window gets the chosen mode.
    auto* const target = reinterpret_cast<RenderTexture*>(m_NativeContext);
    MirrorEyeTextures(target ? uint32_t(kVRMirrorLeftEye) : m_SDK.gameViewRenderMode, target);
}

void VRDevice::MirrorEyeTextures(uint32_t mode, RenderTexture* target)
{
    VREyeTextures::Mirror mirror = {mode, m_SDK.mirrorFitMode, {}};
    const Rectf part = GetTextureViewport(false);
    for (uint32_t eye = 0; eye < 2; ++eye)
    {
        Rectf& rect = mirror.sourceRects[eye];
        rect = part;
        if (mode != kVRMirrorBothEyesWhole && m_SDK.usesMirrorRects)
        {
            // The plug-in's rectangle is relative to the part in use. With a part of (0, 0, 0.8,
            // 0.8) and (0.1, 0, 0.5, 1) seen, the result is (0.08, 0, 0.4, 0.8).
            const Rectf& seen = m_SDK.mirrorRects[eye];
            rect = Rectf(part.x + seen.x * part.width, part.y + seen.y * part.height, seen.width * part.width,
                         seen.height * part.height);
        }
        // Squeezes the rectangle into the eye's half of the shared texture. For the right eye, x =
        // 0.08 and width 0.4 become 0.54 and 0.2.
        if (AreEyesSideBySide())
            rect = Rectf((rect.x + float(eye)) * 0.5F, rect.y, rect.width * 0.5F, rect.height);
        // Mirrors the rectangle within the texture's height: y = 0 with height 0.8 becomes y =
        // 0.2.
        if (!GetGraphicsCaps().m_UVStartsAtBottom) // there, the eyes' textures begin with their highest row
            rect.y = 1 - rect.y - rect.height;
    }
    m_EyeTextures->MirrorToTarget(m_SDK, mirror, target);
}

// --- Captures ---

void VRDevice::SetCaptureParameters(int32_t width, int32_t height, int32_t stereoMode)
{
    if (!m_EyeTextures)
        return;
    // An earlier request is dropped here, since m_CaptureTexture is the one pointer to its
    // texture.
    ReleaseCaptureTexture();
    auto* const texture = CreateEngineObject<RenderTexture>(kHiddenAndNeverSaved);
    texture->SetRenderTextureDesc(m_EyeTextures->BuildSizedTextureDesc(width, height));
    m_CaptureTexture = texture;
    m_CaptureMode = stereoMode;
}

void VRDevice::ReleaseCaptureTexture()
{
    if (m_CaptureTexture)
        DeleteObjectInternal(m_CaptureTexture);
    m_CaptureTexture = nullptr;
}

// Serves one request: the texture is released at the end, so another capture needs
// SetCaptureParameters again. The result is null without a request or without eye textures.
std::unique_ptr<Image> VRDevice::Capture()
{
    RenderTexture* const texture = m_CaptureTexture;
    if (!texture || !m_EyeTextures)
        return nullptr;
    const int width = texture->GetDataWidth(), height = texture->GetDataHeight();
    // Remembered before mirroring and put back after ReadPixels, which reads from the active
    // texture.
    RenderTexture* const active = RenderTexture::GetActive();
    MirrorEyeTextures(uint32_t(m_CaptureMode), texture);

    auto* const pixels = CreateEngineObject<Texture2D>();
    pixels->InitTexture(width, height, kTextureFormatRGBA32);
    RenderTexture::SetActive(texture);
    pixels->ReadPixels(0, 0, 0, width, height, 0, 0, GetGfxDevice()->GetInvertProjectionMatrix(), false);
    RenderTexture::SetActive(active);
    auto image = std::make_unique<Image>(width, height, kFormatRGBA8_UNorm, kMemVR);
    pixels->ExtractImage(*image);
    DeleteObjectInternal(pixels);
    ReleaseCaptureTexture();
    return image;
}

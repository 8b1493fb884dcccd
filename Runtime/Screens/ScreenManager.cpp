/*
 * Keeps the size of the image, the full screen mode and the cursor's state, and collects changes
 * until they are applied. Setters write into m_Request; ApplyResolutionRequest fills its gaps with
 * the present values and hands it to SetResolutionImmediate, which a platform's class overrides.
 * After a change of size, SetSize comes first, then UpdateCameras and TellScreenSize, which read
 * what it stored. Locking the cursor waits for UpdateCursorLock, while freeing it happens at once.
 */
#include "Runtime/Screens/ScreenManager.h"

#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Graphics/LowerResBlitTexture.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <utility>

/// Returns how the player settings want full screen. If they prefer a window, it is one that fills the screen.
static int32_t GetPreferredFullscreenMode()
{
    // kWindowed is the highest mode, so 3 becomes 1, while 0 to 2 stay.
    const int32_t preferred = GetPlayerSettings().fullscreenMode;
    return preferred >= kWindowed ? kFullscreenWindow : preferred;
}

// --- Resolution ---

void ScreenManager::RequestResolution(int32_t width, int32_t height, int32_t fullscreenMode, RefreshRate refreshRate)
{
    m_Request = {width, height, fullscreenMode, refreshRate};
}

void ScreenManager::SetFullscreenMode(int32_t mode)
{
    // Compares with the wanted mode, not the present one. In a window, a request for mode 1
    // followed by one for 3 must end in 3, although 3 is still the present mode.
    if (mode != GetWantedFullscreenMode())
        m_Request.fullscreenMode = mode;
}

int32_t ScreenManager::GetWantedFullscreenMode() const
{
    return m_Request.fullscreenMode != kFullscreenNotRequested ? m_Request.fullscreenMode : m_FullscreenMode;
}

void ScreenManager::SetIsFullscreen(bool isFullscreen)
{
    // If some full screen mode is wanted already, it stays, even when the player settings prefer
    // another.
    if (IsFullscreenMode(GetWantedFullscreenMode()) != isFullscreen)
        m_Request.fullscreenMode = isFullscreen ? GetPreferredFullscreenMode() : kWindowed;
}

void ScreenManager::SetIsFullscreenImmediate(bool isFullscreen)
{
    // Goes past m_Request, so anything that waits there is still applied later.
    if (isFullscreen != IsFullscreen())
        SetResolutionImmediate(m_Width, m_Height, isFullscreen ? GetPreferredFullscreenMode() : kWindowed, {});
}

/// Settings that were not asked for stay as they are.
ScreenManager::ResolutionRequest ScreenManager::FillRequest() const
{
    // A denominator of 0 marks a rate that was not requested; it becomes {0, 1}, which means that
    // the rate does not matter.
    return {m_Request.width != kNotRequested ? m_Request.width : m_Width,
            m_Request.height != kNotRequested ? m_Request.height : m_Height, GetWantedFullscreenMode(),
            m_Request.refreshRate.denominator != 0 ? m_Request.refreshRate : RefreshRate()};
}

bool ScreenManager::ApplyResolutionRequest()
{
    // A request for an HDR mode alone also gets past this, and then remakes the surfaces at the
    // present size.
    if (m_Request == ResolutionRequest())
        return false;
    const ResolutionRequest request = FillRequest();
    // Cleared after FillRequest has read it, but before the change: what is requested during the
    // change is kept for the next time, and a change that fails is not tried again.
    m_Request = {};
    return SetResolutionImmediate(request.width, request.height, request.fullscreenMode, request.refreshRate);
}

void ScreenManager::ReapplyResolution()
{
    // Turns the present values into an explicit request, which is no longer empty and so gets
    // applied. Settings that already wait are kept.
    const ResolutionRequest request = FillRequest();
    RequestResolution(request.width, request.height, request.fullscreenMode, request.refreshRate);
}

void ScreenManager::SetSize(int32_t width, int32_t height, int32_t fullscreenMode)
{
    m_Width = width;
    m_Height = height;
    m_FullscreenMode = fullscreenMode;
}

void ScreenManager::UpdateCameras()
{
    constexpr int32_t kBytesPerPixel[] = {4, 4, 4};
    if (RenderManager* cameras = GetRenderManagerPtr())
        cameras->ResetCameraAspects();
    g_GfxDeviceStats.SetScreenParams(m_Width, m_Height, kBytesPerPixel);
}

void ScreenManager::TellScreenSize()
{
    GlobalCallbacks::Get().screenSizeChanged.Invoke(m_Width, m_Height, m_FullscreenMode != kExclusiveFullscreen);
}

LowerResBlitTexture& ScreenManager::GetLowerResBlitTexture()
{
    if (!m_LowerResBlitTexture)
        m_LowerResBlitTexture = LowerResBlitTexture::Create();
    return *m_LowerResBlitTexture;
}

int32_t ScreenManager::PrepareLowerResBlit()
{
    static const FastPropertyName s_MainTex("_MainTex");
    LowerResBlitTexture& texture = GetLowerResBlitTexture();
    // Done on each call, so that the texture follows the image's size.
    texture.SetSize(GetWidth(), GetHeight());
    // The shader is looked up only until there is a material. If it isn't found, the next call
    // tries again.
    if (Shader* shader = m_BlitMaterial ? nullptr : GetShaderNameRegistry().FindShader("Hidden/BlitCopy"))
        m_BlitMaterial = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
    if (!m_BlitMaterial)
        return -1;
    m_BlitMaterial->SetTexture(s_MainTex, &texture);
    return int32_t(m_BlitMaterial->SetPass(0));
}

void ScreenManager::ReleaseLowerResBlitTexture()
{
    // Only the device's part goes; the object and the pointer to it stay. There may be no device
    // any more.
    if (GfxDevice* device = GetUncheckedGfxDevice(); device && m_LowerResBlitTexture)
        device->DeleteTexture(m_LowerResBlitTexture->GetTextureID());
}

void ScreenManager::SetupBatchModeResolution()
{
    SetSize(640, 480, kWindowed);
    UpdateCameras();
    TellScreenSize();
}

// --- Cursor ---

void ScreenManager::SetCursorInsideWindow(bool isInside)
{
    m_IsCursorInsideWindow = isInside;
    // A locked cursor is hidden, but scripts still read what they have set.
    const bool show = m_ShowCursor;
    SetShowCursor(show && m_RequestedCursorLock != kCursorLocked);
    // SetShowCursor has overwritten the field with what is really shown. With true set by scripts
    // and a locked cursor, it gets false, and this brings back true.
    m_ShowCursor = show;
}

void ScreenManager::SetCursorLockState(int32_t state)
{
    m_RequestedCursorLock = IsBatchmode() ? kCursorFree : state;
    FreeCursorIfNeeded();
}

void ScreenManager::SetCursorLockSuspended(bool isSuspended, CursorLockSuspension reason)
{
    // Each reason is a bit, so they don't undo each other: paused and without focus is 5, and
    // regaining focus leaves 1, which still keeps the cursor free.
    m_CursorLockSuspensions = isSuspended ? m_CursorLockSuspensions | reason : m_CursorLockSuspensions & ~reason;
    FreeCursorIfNeeded();
}

void ScreenManager::FreeCursorIfNeeded()
{
    if (m_CursorLockSuspensions != 0 || m_RequestedCursorLock == kCursorFree)
        ChangeCursorLock(kCursorFree);
}

void ScreenManager::UpdateCursorLock()
{
    ChangeCursorLock(m_CursorLockSuspensions != 0 ? int32_t(kCursorFree) : m_RequestedCursorLock);
}

void ScreenManager::ChangeCursorLock(int32_t state)
{
    // Stores the new state and compares the old one, so the call in each frame does nothing unless
    // the state changes.
    if (std::exchange(m_AppliedCursorLock, state) == state)
        return;
    ApplyCursorLock(state);
    SetCursorInsideWindow(m_IsCursorInsideWindow);
}

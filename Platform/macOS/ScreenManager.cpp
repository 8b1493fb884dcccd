#include "Platform/macOS/ScreenManager.h"

#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <utility>

// --- Resolution ---

void ScreenManager::RequestResolution(int32_t width, int32_t height, int32_t fullscreenMode, RefreshRate refreshRate)
{
    m_Request = {width, height, fullscreenMode, refreshRate};
}

void ScreenManager::SetFullscreenMode(int32_t mode)
{
    if (mode != m_FullscreenMode)
        m_Request.fullscreenMode = mode;
}

void ScreenManager::SetIsFullscreen(bool isFullscreen)
{
    const int32_t mode =
        m_Request.fullscreenMode != kFullscreenNotRequested ? m_Request.fullscreenMode : m_FullscreenMode;
    if (IsFullscreenMode(mode) == isFullscreen)
        return;
    const int32_t preferred = GetPlayerSettings().fullscreenMode;
    m_Request.fullscreenMode = !isFullscreen ? kWindowed : preferred >= kWindowed ? kFullscreenWindow : preferred;
}

bool ScreenManager::ApplyPendingRequests()
{
    if (m_Request == ResolutionRequest())
        return false;
    const ResolutionRequest request = std::exchange(m_Request, {});
    return SetResolutionImmediate(request.width != kNotRequested ? request.width : m_Width,
                                  request.height != kNotRequested ? request.height : m_Height,
                                  request.fullscreenMode != kFullscreenNotRequested ? request.fullscreenMode
                                                                                    : m_FullscreenMode,
                                  request.refreshRate.denominator != 0 ? request.refreshRate : RefreshRate());
}

bool ScreenManager::SetResolutionImmediate(int32_t width, int32_t height, int32_t fullscreenMode, RefreshRate)
{
    m_Width = width;
    m_Height = height;
    m_FullscreenMode = fullscreenMode;
    constexpr int32_t kBytesPerPixel[] = {4, 4, 4};
    g_GfxDeviceStats.SetScreenParams(width, height, kBytesPerPixel);
    GlobalCallbacks::Get().screenSizeChanged.Invoke(width, height, fullscreenMode != kExclusiveFullscreen);
    return true;
}

void ScreenManager::SetupBatchModeResolution()
{
    ScreenManager::SetResolutionImmediate(640, 480, kWindowed, {});
}

// --- Cursor ---

void ScreenManager::SetCursorLockState(int32_t state)
{
    m_RequestedCursorLock = IsBatchmode() ? kCursorFree : state;
    FreeCursorIfNeeded();
}

void ScreenManager::SetCursorLockSuspended(bool isSuspended, CursorLockSuspension reason)
{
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
    if (std::exchange(m_AppliedCursorLock, state) != state)
        ApplyCursorLock(state);
}

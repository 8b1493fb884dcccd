#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <cstdint>

/// In frames a second, as a fraction: {0, 1} when it does not matter.
struct RefreshRate
{
    uint32_t numerator = 0;
    uint32_t denominator = 1;

    bool operator==(const RefreshRate&) const = default;
};

enum FullscreenMode : int32_t
{
    kFullscreenNotRequested = -1,
    kExclusiveFullscreen = 0,
    kFullscreenWindow = 1,
    kMaximizedWindow = 2,
    kWindowed = 3,
};
constexpr bool IsFullscreenMode(int32_t mode)
{
    return mode != kWindowed;
}

enum CursorLockState : int32_t
{
    kCursorFree = 0,
    kCursorLocked = 1, ///< invisible, in the middle of the window
};

/// Why the cursor is free although scripts have locked it.
enum CursorLockSuspension : uint32_t
{
    kPlayerIsPaused = 1, ///< or quits
    kApplicationHasNoFocus = 4,
    kWindowIsBeingDragged = 8,
};

/// Through it the engine learns and changes what the player shows: the size of the image, full screen or a window, the
/// cursor. What scripts ask for is noted, and applied between two frames:
///
///     GetScreenManager().RequestResolution(1280, 720, kWindowed, {});
///     ...
///     GetScreenManager().ApplyPendingRequests();
///
/// Main thread only. This one has no screen: it takes every size, and shows nothing.
// Provisional: windows are missing, and with them displays, their resolutions and a cursor to lock.
class ScreenManager
{
public:
    ScreenManager() = default;
    ScreenManager(const ScreenManager&) = delete;
    virtual ~ScreenManager() = default;

    int32_t GetWidth() const { return m_Width; } ///< in pixels
    int32_t GetHeight() const { return m_Height; }
    int32_t GetFullscreenMode() const { return m_FullscreenMode; }
    bool IsFullscreen() const { return IsFullscreenMode(m_FullscreenMode); }

    void RequestResolution(int32_t width, int32_t height, int32_t fullscreenMode, RefreshRate refreshRate);
    void SetFullscreenMode(int32_t mode);
    /// As the player settings like it best.
    void SetIsFullscreen(bool isFullscreen);
    /// False when nothing was asked for, or it cannot be had.
    bool ApplyPendingRequests();

    /// Windowed, 640 by 480. Everybody is told.
    void SetupBatchModeResolution();

    struct Size
    {
        int32_t width, height;
    };
    /// In pixels, by display; the first is the main one.
    virtual dynamic_array<Size> GetDisplaySizes() const { return {}; }
    /// The window's upper left corner goes that far from the display's. ApplyPendingRequests does it.
    virtual void MoveMainWindow(int32_t display, int32_t x, int32_t y) {}

    bool GetShowCursor() const { return m_ShowCursor; }
    virtual void SetShowCursor(bool show) { m_ShowCursor = show; }

    int32_t GetCursorLockState() const { return m_RequestedCursorLock; } ///< as scripts want it
    void SetCursorLockState(int32_t state);
    void SetCursorLockSuspended(bool isSuspended, CursorLockSuspension reason);
    /// Once a frame. A cursor that is to be locked waits for it; one that is to be free does not.
    void UpdateCursorLock();

protected:
    virtual bool SetResolutionImmediate(int32_t width, int32_t height, int32_t fullscreenMode, RefreshRate refreshRate);
    virtual void ApplyCursorLock(int32_t state) {}

private:
    static constexpr int32_t kNotRequested = -1;
    struct ResolutionRequest
    {
        int32_t width = kNotRequested;
        int32_t height = kNotRequested;
        int32_t fullscreenMode = kFullscreenNotRequested;
        RefreshRate refreshRate = {0, 0}; // not requested

        bool operator==(const ResolutionRequest&) const = default;
    };

    void FreeCursorIfNeeded();
    void ChangeCursorLock(int32_t state);

    ResolutionRequest m_Request;
    int32_t m_Width = 64;
    int32_t m_Height = 64;
    int32_t m_FullscreenMode = kWindowed;
    bool m_ShowCursor = true;
    int32_t m_RequestedCursorLock = kCursorFree;
    int32_t m_AppliedCursorLock = kCursorFree;
    uint32_t m_CursorLockSuspensions = 0; // bits of CursorLockSuspension
};

/// Null before the engine starts and after it has stopped.
inline ScreenManager* s_ScreenManager = nullptr;
inline ScreenManager* GetScreenManagerPtr()
{
    return s_ScreenManager;
}
inline ScreenManager& GetScreenManager()
{
    return *s_ScreenManager;
}
inline void SetScreenManager(ScreenManager* manager)
{
    s_ScreenManager = manager;
}

#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Screens/HDROutputSettings.h"

#include <cstdint>

class LowerResBlitTexture;
class Material;

/// Frames a second, as a fraction: {0, 1} when it is unknown or does not matter.
struct RefreshRate
{
    uint32_t numerator = 0;
    uint32_t denominator = 1;

    bool operator==(const RefreshRate&) const = default;
};

/// A size that a display can show, in pixels.
struct Resolution
{
    int32_t width = 0;
    int32_t height = 0;
    RefreshRate refreshRate;

    bool operator==(const Resolution&) const = default;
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

enum SleepTimeout : int32_t
{
    kNeverSleep = -1,
    kSystemSleepTimeout = -2,
};

/// Through it the engine learns and changes what the player shows: the size of the image, full screen or a window, the
/// cursor. What scripts ask for is noted, and applied between two frames:
///
///     GetScreenManager().RequestResolution(1280, 720, kWindowed, {});
///     ...
///     GetScreenManager().ApplyPendingRequests();
///
/// Main thread only. This class alone has no screen; the player's one is ScreenManagerOSXStandalone.
class ScreenManager
{
public:
    ScreenManager() = default;
    ScreenManager(const ScreenManager&) = delete;
    virtual ~ScreenManager() = default;

    // --- The image. Sizes are in pixels. ---

    int32_t GetWidth() const { return m_Width; }
    int32_t GetHeight() const { return m_Height; }
    int32_t GetFullscreenMode() const { return m_FullscreenMode; }
    int32_t GetWantedFullscreenMode() const; ///< the requested one, if any
    bool IsFullscreen() const { return IsFullscreenMode(m_FullscreenMode); }
    /// The part that no camera housing covers.
    Rectf GetSafeArea() const { return Rectf(0, 0, float(m_Width), float(m_Height)); }

    virtual void RequestResolution(int32_t width, int32_t height, int32_t fullscreenMode, RefreshRate refreshRate);
    void SetFullscreenMode(int32_t mode);
    /// Full screen is in the mode that the player settings prefer.
    void SetIsFullscreen(bool isFullscreen);
    /// Returns false when nothing was asked for, or it cannot be had.
    virtual bool ApplyPendingRequests() { return ApplyResolutionRequest(); }
    /// Changes it at once. The platform calls it between two frames.
    void SetIsFullscreenImmediate(bool isFullscreen);
    /// Remakes the surfaces that are drawn into.
    virtual void ReapplyResolution();

    /// An image that is smaller than the window gets there through this texture, which is made on first use.
    LowerResBlitTexture& GetLowerResBlitTexture();
    /// Makes ready what copies that image into the window, for GfxDevice::PresentFrameWithParam. Returns -1 when
    /// nothing can.
    int32_t PrepareLowerResBlit();

    HDROutputSettings& GetHDROutputSettings() { return m_HDROutputSettings; }
    /// The surfaces are made again for it.
    void RequestHDRMode(bool enable) { m_Request.hdrMode = enable; }

    /// Sets a window of 640 by 480. Everybody is told.
    void SetupBatchModeResolution();

    // --- The displays ---

    struct Size
    {
        int32_t width, height;
    };
    /// The sizes by display; the first is the main one.
    virtual dynamic_array<Size> GetDisplaySizes() const { return {}; }
    /// Moves the window so that its upper left corner is that far from the display's. ApplyPendingRequests does it.
    virtual void MoveMainWindow(int32_t display, int32_t x, int32_t y) {}

    /// The resolutions that the window's display offers, from the smallest on.
    virtual dynamic_array<Resolution> GetResolutions() const { return {}; }
    virtual Resolution GetDesktopResolution() const { return GetCurrentResolution(); }
    virtual Resolution GetCurrentResolution() const { return {m_Width, m_Height}; }
    virtual RefreshRate GetRefreshRate() const { return {}; }
    virtual float GetDPI() const { return 0; } ///< 0: unknown
    virtual bool HasWideGamut() const { return false; }

    virtual int32_t GetSleepTimeout() const { return kNeverSleep; }
    virtual void SetSleepTimeout(int32_t timeout) {} ///< all but kNeverSleep leave it to the system

    // --- The cursor ---

    bool GetShowCursor() const { return m_ShowCursor; }
    virtual void SetShowCursor(bool show) { m_ShowCursor = show; }
    bool GetCursorInsideWindow() const { return m_IsCursorInsideWindow; }
    virtual void SetCursorInsideWindow(bool isInside);

    int32_t GetCursorLockState() const { return m_RequestedCursorLock; } ///< as scripts want it
    void SetCursorLockState(int32_t state);
    void SetCursorLockSuspended(bool isSuspended, CursorLockSuspension reason);
    /// Called once a frame. A cursor that is to be locked waits for it; one that is to be free does not.
    void UpdateCursorLock();
    /// Returns true for the movements that locking the cursor has caused itself: the game must not hear of them.
    virtual bool ConsumeSuppressedMouseDelta(float x, float y) { return false; }

    // --- Orientation: kept for scripts, as these screens don't turn ---

    int32_t GetScreenOrientation() const { return m_ScreenOrientation; }
    void SetScreenOrientation(int32_t orientation) { m_ScreenOrientation = orientation; }
    void RequestOrientation(int32_t orientation) { m_RequestedOrientation = orientation; }
    bool IsOrientationEnabled(uint32_t mask) const { return m_EnabledOrientations & mask; }
    void SetOrientationEnabled(uint32_t mask, bool isEnabled)
    {
        m_EnabledOrientations = isEnabled ? m_EnabledOrientations | mask : m_EnabledOrientations & ~mask;
    }

protected:
    virtual bool SetResolutionImmediate(int32_t width, int32_t height, int32_t fullscreenMode, RefreshRate refreshRate)
    {
        return false;
    }
    virtual void ApplyCursorLock(int32_t state) {}

    bool ApplyResolutionRequest();
    void SetSize(int32_t width, int32_t height, int32_t fullscreenMode);
    void UpdateCameras();  ///< call it after SetSize
    void TellScreenSize(); ///< call it at the end

    /// Releases what the graphics device has of the texture, if there is one.
    void ReleaseLowerResBlitTexture();

private:
    static constexpr int32_t kNotRequested = -1;
    struct ResolutionRequest
    {
        int32_t width = kNotRequested;
        int32_t height = kNotRequested;
        int32_t fullscreenMode = kFullscreenNotRequested;
        RefreshRate refreshRate = {0, 0}; // not requested
        int32_t hdrMode = kNotRequested;

        bool operator==(const ResolutionRequest&) const = default;
    };

    ResolutionRequest FillRequest() const;
    void FreeCursorIfNeeded();
    void ChangeCursorLock(int32_t state);

    ResolutionRequest m_Request;
    int32_t m_Width = 64;
    int32_t m_Height = 64;
    int32_t m_FullscreenMode = kWindowed;
    bool m_ShowCursor = true;
    bool m_IsCursorInsideWindow = false;
    int32_t m_RequestedCursorLock = kCursorFree;
    int32_t m_AppliedCursorLock = kCursorFree;
    uint32_t m_CursorLockSuspensions = 0; // bits of CursorLockSuspension
    uint32_t m_EnabledOrientations = 0;
    int32_t m_ScreenOrientation = 1;
    int32_t m_RequestedOrientation = 0;
    HDROutputSettings m_HDROutputSettings;
    // These two go with all other objects.
    LowerResBlitTexture* m_LowerResBlitTexture = nullptr;
    Material* m_BlitMaterial = nullptr;
};

/// Makes the platform's screen manager. The engine's start calls it, and deletes the manager at the end.
ScreenManager* CreateScreenManager();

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

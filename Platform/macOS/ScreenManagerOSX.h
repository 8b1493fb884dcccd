#pragma once

#include "Runtime/Screens/DisplayServices.h"

#include <optional>

/// The screen manager's view of one display, and of the mouse. There need not be a window yet.
class ScreenManagerOSX : public ScreenManager
{
public:
    ScreenManagerOSX() : m_DisplayID(GetDisplayIDForScreenIndex(0)) {}

    /// The display on which the player is, or will be. 0 when the machine has none.
    uint32_t GetDisplayID() const { return m_DisplayID != 0 ? m_DisplayID : GetDisplayIDForScreenIndex(0); }

    dynamic_array<Size> GetDisplaySizes() const override;
    DisplayInfo GetMainWindowDisplayInfo() const; ///< empty without a display

    dynamic_array<Resolution> GetResolutions() const override;
    Resolution GetDesktopResolution() const override;
    RefreshRate GetRefreshRate() const override { return GetDisplayRefreshPeriod(GetDisplayID()); }
    float GetDPI() const override;

    int32_t GetSleepTimeout() const override { return m_SleepTimeout; }
    void SetSleepTimeout(int32_t timeout) override;

    bool ConsumeSuppressedMouseDelta(float x, float y) override;
    /// Moves a locked cursor to where it belongs, also when the window has changed. Call it once in each frame.
    void KeepLockedCursorInMiddle();

protected:
    void ApplyCursorLock(int32_t state) override;
    virtual Host::Point GetCursorLockPoint() const; ///< on the screens

    uint32_t m_DisplayID; // 0: the main one

private:
    int32_t m_SleepTimeout = kNeverSleep;
    int32_t m_SuppressedMouseDeltas = 0;
    std::optional<Host::Point> m_CursorLockPoint; // while it is locked
};

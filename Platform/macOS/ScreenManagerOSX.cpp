#include "Platform/macOS/ScreenManagerOSX.h"

#include "Platform/macOS/InputSystemProvider.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>
#include <tuple>

// --- The display ---

dynamic_array<ScreenManager::Size> ScreenManagerOSX::GetDisplaySizes() const
{
    dynamic_array<Size> sizes;
    for (const DisplayInfo& info : BuildDisplayInfoList())
        sizes.push_back({info.width, info.height});
    return sizes;
}

DisplayInfo ScreenManagerOSX::GetMainWindowDisplayInfo() const
{
    for (const DisplayInfo& info : BuildDisplayInfoList())
        if (info.handle == m_DisplayID)
            return info;
    return {};
}

Resolution ScreenManagerOSX::GetDesktopResolution() const
{
    Resolution resolution = GetDisplaySizeInPixels(GetDisplayID());
    if (const RefreshRate rate = GetRefreshRate(); rate != RefreshRate())
        resolution.refreshRate = rate;
    return resolution;
}

float ScreenManagerOSX::GetDPI() const
{
    constexpr float kMillimetresPerInch = 25.4F;
    const Host::Screen* screen = ScreenByDisplayID(GetDisplayID());
    if (!screen || screen->width == 0)
        return 0;
    return float(GetDesktopResolution().width / screen->width) * kMillimetresPerInch;
}

static bool IsSlower(const RefreshRate& a, const RefreshRate& b)
{
    return uint64_t(a.numerator) * b.denominator < uint64_t(b.numerator) * a.denominator;
}

static void AddResolution(dynamic_array<Resolution>& list, const Resolution& added)
{
    for (Resolution& resolution : list)
    {
        if (resolution.width != added.width || resolution.height != added.height)
            continue;
        if (IsSlower(resolution.refreshRate, added.refreshRate))
            resolution.refreshRate = added.refreshRate;
        return;
    }
    list.push_back(added);
}

dynamic_array<Resolution> ScreenManagerOSX::GetResolutions() const
{
    const uint32_t display = GetDisplayID();
    const Host::Screen* screen = ScreenByDisplayID(display);
    dynamic_array<Resolution> list;
    if (!screen || screen->modes.empty())
    {
        PrintfConsole("Display is invalid\n");
        return list;
    }

    // Without all pixels of a retina display, a larger image would only be made smaller again.
    const Resolution desktop = GetDesktopResolution();
    const Resolution points = {int32_t(screen->frame.width), int32_t(screen->frame.height)};
    const Resolution& largest = IsRetinaDisplay(display) && IsRetinaReady() ? desktop : points;
    const auto addIfShown = [&](const Resolution& resolution)
    {
        if (resolution.width <= largest.width && resolution.height <= largest.height)
            AddResolution(list, resolution);
    };
    for (const Host::ScreenMode& mode : screen->modes)
        addIfShown({mode.width, mode.height, GetRefreshRate()});
    addIfShown(desktop);
    AddResolution(list, points);

    const auto isSmaller = [](const Resolution& a, const Resolution& b)
    { return std::tie(a.width, a.height) < std::tie(b.width, b.height); };
    std::sort(list.begin(), list.end(), isSmaller);
    return list;
}

void ScreenManagerOSX::SetSleepTimeout(int32_t timeout)
{
    m_SleepTimeout = timeout == kNeverSleep ? kNeverSleep : kSystemSleepTimeout;
    Host::Desktop::Get().SetDisplaySleepAllowed(m_SleepTimeout != kNeverSleep);
}

// --- The mouse ---

Host::Point ScreenManagerOSX::GetCursorLockPoint() const
{
    const Host::Screen* screen = ScreenByDisplayID(GetDisplayID());
    const Host::Rect frame = screen ? screen->frame : Host::Rect();
    return {frame.x + frame.width / 2, frame.y + frame.height / 2};
}

void ScreenManagerOSX::ApplyCursorLock(int32_t state)
{
    Host::Desktop& desktop = Host::Desktop::Get();
    m_CursorLockPoint.reset();
    if (state == kCursorLocked)
    {
        constexpr int32_t kDeltasOfWarp = 2;
        const Host::Point middle = GetCursorLockPoint();
        m_CursorLockPoint = middle;
        desktop.WarpMouse(middle);
        if (GetPlayerSettings().UsesInputSystemPackage())
            NotifyInputSystemOfMouseWarp(float(middle.x), float(middle.y));
        m_SuppressedMouseDeltas = kDeltasOfWarp;
    }
    desktop.SetMouseCaptured(state == kCursorLocked);
}

void ScreenManagerOSX::KeepLockedCursorInMiddle()
{
    if (m_CursorLockPoint && *m_CursorLockPoint != GetCursorLockPoint())
        ApplyCursorLock(kCursorLocked);
}

bool ScreenManagerOSX::ConsumeSuppressedMouseDelta(float x, float y)
{
    if (m_SuppressedMouseDeltas <= 0)
        return false;
    if (x != 0 || y != 0)
        --m_SuppressedMouseDeltas;
    return true;
}

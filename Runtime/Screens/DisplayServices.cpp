/*
 * Answers questions about displays and windows from the desktop's list of screens, which is
 * searched by display ID at each call. The system counts in points with y going up; most results
 * here are in pixels, reached through the backing scale, and positions are turned to count from
 * the top. A display that is not found gives a default value instead of an error, so callers must
 * not take a result as proof that it exists. The end of the file builds the descriptions for
 * scripts.
 */
#include "Runtime/Screens/DisplayServices.h"

#include "Host/Application.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>

uint32_t GetDisplayIDForScreenIndex(uint32_t index)
{
    const std::vector<Host::Screen>& screens = Host::Desktop::Get().GetScreens();
    if (screens.empty())
        return 0;
    // An index beyond the list means the first screen. With no screens the ID is 0.
    return screens[index < screens.size() ? index : 0].id;
}

// The result points into the desktop's list, so use it before that list changes.
static const Host::Screen* FindScreen(uint32_t display)
{
    for (const Host::Screen& screen : Host::Desktop::Get().GetScreens())
        if (screen.id == display)
            return &screen;
    return nullptr;
}

const Host::Screen* ScreenByDisplayID(uint32_t display)
{
    const Host::Screen* screen = FindScreen(display);
    if (!screen)
        PrintfConsole("ScreenManagerOSXStandalone::ScreenByDisplayID failed\n");
    return screen;
}

Host::Rect GetDisplayBounds(uint32_t display)
{
    const Host::Screen* screen = FindScreen(display);
    if (!screen)
        return {};
    const double mainHeight = Host::Desktop::Get().GetScreens().front().frame.height;
    const Host::Rect& frame = screen->frame;
    // Turns y from the bottom of the first screen to its top. With a main height of 900, a screen
    // of height 1080 directly above has y = 900 and gets 900 - 900 - 1080 = -1080.
    return {frame.x, mainHeight - frame.y - frame.height, frame.width, frame.height};
}

RefreshRate GetDisplayRefreshPeriod(uint32_t display)
{
    const Host::Screen* screen = FindScreen(display);
    if (!screen || screen->refreshPeriod.value == 0 || screen->refreshPeriod.scale == 0)
        return {};
    // A rate is the period turned over: 1/60 of a second becomes 60/1. Periods with a zero on
    // either side were sorted out above, so the rate has no zero denominator.
    return {uint32_t(screen->refreshPeriod.scale), uint32_t(screen->refreshPeriod.value)};
}

// --- Sizes ---

Host::Rect GetScreenSafeAreaFrame(const Host::Screen& screen)
{
    const Host::Insets& insets = screen.safeArea;
    const Host::Rect& frame = screen.frame;
    if (insets == Host::Insets())
        return frame;
    const Host::Application* application = Host::Application::Get();
    // The menu bar and the inset overlap, so the larger one counts, not their sum. For a height of
    // 982, an inset of 32 and a bar of 37 leave 945. Since y starts at the bottom, cutting the top
    // changes only the height.
    const double top = std::max(application ? application->GetMenuBarHeight() : 0, insets.top);
    return {frame.x + insets.left, frame.y + insets.bottom, frame.width - insets.left - insets.right,
            frame.height - top - insets.bottom};
}

Resolution GetDisplaySizeInPixels(uint32_t display)
{
    const Host::Screen* screen = ScreenByDisplayID(display);
    // An unknown display gets a size that is still usable. For a known one the refresh rate is
    // left at its default.
    if (!screen)
        return {640, 480, {60, 1}};
    const Host::Rect frame = GetScreenSafeAreaFrame(*screen);
    return {int32_t(frame.width * screen->backingScale), int32_t(frame.height * screen->backingScale)};
}

bool IsRetinaDisplay(uint32_t display)
{
    const Host::Screen* screen = FindScreen(display);
    return screen && screen->backingScale > 1;
}

bool IsRetinaReady()
{
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    // Without the stored preference the answer depends on the player settings alone; without
    // settings it is false.
    return PlayerPrefs::GetInt("Screenmanager Is Retina Ready", 1) != 0 && settings && settings->macRetinaSupport;
}

float GetBackingScaleFactor(uint32_t display, const Host::Window* window, bool force)
{
    // Without support for high resolution, one point is one pixel, whatever the screen says.
    // Callers that need the real scale pass force.
    if (!force && !IsRetinaReady())
        return 1;
    // An unknown display is replaced by the first one, but only when there is no window, because a
    // window's own scale comes first.
    if (!window && !ScreenByDisplayID(display))
        display = GetDisplayIDForScreenIndex(0);
    const Host::Screen* screen = FindScreen(display);
    const double scale = window ? window->GetBackingScale() : screen ? screen->backingScale : 0;
    // Zero means that neither window nor screen gave a scale. Returning 1 keeps the result fit for
    // multiplying and dividing.
    return scale == 0 ? 1 : float(scale);
}

Host::Size GetWindowContentSizeInPixels(const Host::Window* window)
{
    if (!window)
        return {};
    const Host::Rect content = window->GetContentRect();
    // Follows the same rule as GetBackingScaleFactor, so that sizes and scale agree.
    const double scale = IsRetinaReady() ? window->GetBackingScale() : 1;
    return {content.width * scale, content.height * scale};
}

void UpdateHDRDisplayCapabilities(HDROutputSettings& settings, const Host::Window* window)
{
    const std::optional<Host::Screen> screen = window ? window->GetScreen() : std::nullopt;
    // Set even without a screen, so that the capability does not stay true from an earlier one.
    // The luminances keep their old values then.
    settings.m_DisplayHDRCapable = screen && screen->potentialBrightness > 1;
    if (!screen)
        return;
    constexpr uint32_t kGamutOfAbsoluteLuminance = 4;
    constexpr int32_t kBrightest = 10000, kNitsOfWhite = 100;
    const bool isAbsolute = settings.m_DisplayColorGamut == kGamutOfAbsoluteLuminance;
    // Brightness is a multiple of white, so 4 becomes 400. With the absolute gamut the screen's
    // brightness is not used.
    settings.m_MaxToneMapLuminance = isAbsolute ? kBrightest : int32_t(screen->brightness * kNitsOfWhite);
    settings.m_MaxFullFrameToneMapLuminance = settings.m_MaxToneMapLuminance;
    settings.m_MinToneMapLuminance = 0;
    settings.ValidateLuminance();
}

bool MaySystemSleep()
{
    const ScreenManager* screenManager = GetScreenManagerPtr();
    // Without a screen manager the answer is no.
    return screenManager && screenManager->GetSleepTimeout() != kNeverSleep;
}

WindowPosition GetWindowPositionOnScreen(const Host::Window* window)
{
    const std::optional<Host::Screen> screen = window ? window->GetScreen() : std::nullopt;
    if (!screen)
        return {0, 0};
    const Host::Rect frame = window->GetFrame();
    // The distance from the screen's top edge to the window's. For a screen of height 900 at y =
    // 0, a window at y = 100 with height 600 is 200 points down, or 400 pixels at scale 2.
    const double top = screen->frame.y + screen->frame.height - frame.y - frame.height;
    return {int32_t((frame.x - screen->frame.x) * screen->backingScale), int32_t(top * screen->backingScale)};
}

// --- For scripts ---

static DisplayInfo DescribeDisplay(const Host::Screen& screen)
{
    const double scale = screen.backingScale;
    // Only built-in screens are reduced to their safe area; others count in full.
    const Host::Rect frame = screen.isBuiltIn ? GetScreenSafeAreaFrame(screen) : screen.frame;
    const Host::Rect& free = screen.visibleFrame;
    // The work area is relative to the frame chosen above. With a frame height of 900 and a free
    // area of 805 from y = 70, it begins 25 points below the top.
    const double top = frame.y + frame.height - free.y - free.height;

    DisplayInfo info;
    info.handle = screen.id;
    info.width = int32_t(frame.width * scale);
    info.height = int32_t(frame.height * scale);
    info.refreshRate = GetDisplayRefreshPeriod(screen.id);
    info.workArea = RectInt(int32_t((free.x - frame.x) * scale), int32_t(top * scale), int32_t(free.width * scale),
                            int32_t(free.height * scale));
    info.name = screen.name.c_str();
    return info;
}

dynamic_array<DisplayInfo> BuildDisplayInfoList()
{
    dynamic_array<DisplayInfo> list;
    // Keeps the desktop's order, so that an index here means the same screen as in
    // GetDisplayIDForScreenIndex.
    for (const Host::Screen& screen : Host::Desktop::Get().GetScreens())
        list.push_back(DescribeDisplay(screen));
    return list;
}

/*
 * Chooses display, mode and size for the first window from the command line's overrides, the
 * preferences saved by an earlier run and the player settings. The saved mode and size count while
 * the defaults they were saved under still hold, or when an override flag vouches for them.
 * ReadScreenPreferences works in a fixed order: the mode decides how the window is moved, the
 * display reached gives the native size, and both are needed to choose the resolution.
 */
#include "Runtime/Player/ScreenPreferences.h"

#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>

using PlayerPrefs::GetInt;
using PlayerPrefs::HasKey;
using Size = ScreenManager::Size;

namespace
{
// HasKey tells a saved 0 from a key that was never saved, since GetInt would return 0 for both.
bool IsSavedAs(core::string_ref key, int32_t value)
{
    return HasKey(key) && GetInt(key, 0) == value;
}

/// Whether the preferences were saved while the player settings wanted full screen just as they do now.
bool HasSameDefaultModeKind(const PlayerSettings& settings)
{
    constexpr char kKey[] = "Screenmanager Fullscreen mode Default";
    return HasKey(kKey) && IsFullscreenMode(GetInt(kKey, 0)) == IsFullscreenMode(settings.fullscreenMode);
}

// One changed default is enough to drop the saved size. Going from one full screen mode to another
// does not count, as just the kind of mode is compared.
bool HasSameDefaultResolution(const PlayerSettings& settings)
{
    constexpr char kUseNative[] = "Screenmanager Resolution Use Native Default";
    return IsSavedAs("Screenmanager Resolution Width Default", settings.defaultScreenWidth) &&
           IsSavedAs("Screenmanager Resolution Height Default", settings.defaultScreenHeight) && HasKey(kUseNative) &&
           (GetInt(kUseNative, 0) != 0) == settings.defaultIsNativeResolution && HasSameDefaultModeKind(settings);
}

int32_t ChooseFullscreenMode(const PlayerSettings& settings, const ScreenStartupOverrides& overrides)
{
    if (overrides.fullscreenMode >= 0)
        return overrides.fullscreenMode;
    // Stricter than the test for the size: the default mode must be exactly the saved one, unless
    // the override flag is set.
    const bool isSavedModeGood =
        overrides.hasFullscreenMode || IsSavedAs("Screenmanager Fullscreen mode Default", settings.fullscreenMode);
    return isSavedModeGood ? GetInt("Screenmanager Fullscreen mode", settings.fullscreenMode) : settings.fullscreenMode;
}

/// Returns the size of the display.
Size MoveToDisplay(const ScreenStartupOverrides& overrides, int32_t fullscreenMode)
{
    ScreenManager& screen = GetScreenManager();
    int32_t display = GetInt("QuarnSelectMonitor", -1);
    int32_t x = GetInt("Screenmanager Window Position X", 0);
    int32_t y = GetInt("Screenmanager Window Position Y", 0);
    // The saved position belongs to the saved display, so a display from the command line starts
    // at 0, 0.
    if (overrides.display >= 0)
    {
        display = overrides.display;
        x = y = 0;
    }
    const dynamic_array<Size> displays = screen.GetDisplaySizes();
    // Catches a display that is no longer there as well as -1 for none saved, which the cast turns
    // into a huge index. The window then stays where it is.
    if (size_t(display) >= displays.size())
    {
        const Resolution current = screen.GetCurrentResolution();
        return {current.width, current.height};
    }

    screen.MoveMainWindow(display, x, y);
    screen.ApplyPendingRequests();
    if (!IsFullscreenMode(fullscreenMode))
        screen.MoveMainWindow(display, x, y); // the display's scale may have changed its size on the way
    return displays[display];
}

/// No window is larger. Earlier versions saved any size that a script had asked for.
constexpr int32_t kLargestSize = 16384;

/// Returns 0 by 0 when no size was saved, or none that can be had.
Size GetSavedSize(int32_t fullscreenMode, Size nativeSize)
{
    // The native size is used for full screen only; a window goes on to the saved numbers.
    if (IsFullscreenMode(fullscreenMode) && GetInt("Screenmanager Resolution Use Native", 0) != 0)
        return nativeSize;
    constexpr char kWidth[] = "Screenmanager Resolution Width";
    constexpr char kHeight[] = "Screenmanager Resolution Height";
    if (!HasKey(kWidth) || !HasKey(kHeight))
        return {0, 0};
    const Size size = {GetInt(kWidth, 0), GetInt(kHeight, 0)};
    // Both sides must lie in 1 to 16384. For 1920 by 0 the smaller side is 0, so the whole size is
    // refused.
    const bool canBeHad = std::min(size.width, size.height) >= 1 && std::max(size.width, size.height) <= kLargestSize;
    return canBeHad ? size : Size{0, 0};
}

Size ChooseSize(const PlayerSettings& settings, const ScreenStartupOverrides& overrides, int32_t fullscreenMode,
                Size nativeSize)
{
    const Size saved = GetSavedSize(fullscreenMode, nativeSize);
    const bool isSavedSizeGood = overrides.hasResolution || HasSameDefaultResolution(settings);
    Size size = {settings.defaultScreenWidth, settings.defaultScreenHeight};
    if (isSavedSizeGood && saved.width > 0 && saved.height > 0)
        size = saved;
    else if (IsFullscreenMode(fullscreenMode) && settings.defaultIsNativeResolution)
        size = nativeSize;
    // Width and height are settled separately: the override, then the chosen size, then the native
    // one. An override of 1280 by -1 over 1920 by 1080 gives 1280 by 1080.
    const auto choose = [](int32_t wanted, int32_t otherwise)
    { return wanted >= 1 && wanted <= kLargestSize ? wanted : otherwise; };
    return {choose(overrides.width, choose(size.width, nativeSize.width)),
            choose(overrides.height, choose(size.height, nativeSize.height))};
}
} // namespace

bool ReadScreenPreferences(const ScreenStartupOverrides& overrides)
{
    QualitySettings& quality = GetQualitySettings();
    quality.AwakeFromLoad(kAwakeDefault);

    const PlayerSettings& settings = GetPlayerSettings();
    const int32_t fullscreenMode = ChooseFullscreenMode(settings, overrides);
    const Size nativeSize = MoveToDisplay(overrides, fullscreenMode);
    const Size size = ChooseSize(settings, overrides, fullscreenMode, nativeSize);
    // Comes after AwakeFromLoad, so the level from the command line is set on top of what loading
    // has chosen.
    if (overrides.qualityLevel >= 0)
        quality.SetQualityLevel(overrides.qualityLevel, true);

    ScreenManager& screen = GetScreenManager();
    screen.RequestResolution(size.width, size.height, fullscreenMode, {});
    const bool isApplied = screen.ApplyPendingRequests();
    // Done whether or not the resolution was accepted.
    screen.SetShowCursor(true);
    return isApplied;
}

void ApplyBatchModeScreenSettings()
{
    GetQualitySettings().AwakeFromLoad(kAwakeDefault);
    GetScreenManager().SetupBatchModeResolution();
}

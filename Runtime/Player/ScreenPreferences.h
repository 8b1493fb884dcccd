#pragma once

#include <cstdint>

/// The command line's settings for the first window. They go before those that the last run has left behind.
struct ScreenStartupOverrides
{
    static constexpr int32_t kNotGiven = -1;

    int32_t width = kNotGiven; ///< in pixels
    int32_t height = kNotGiven;
    int32_t qualityLevel = kNotGiven;
    int32_t fullscreenMode = kNotGiven;
    int32_t display = kNotGiven; ///< the main one is 0
    bool hasResolution = false;
    bool hasFullscreenMode = false;
};
inline ScreenStartupOverrides g_ScreenStartupOverrides;

/// Opens the game on the display, in the mode and at the resolution of its last run, or as the player settings say when
/// these have changed since. Returns false when the screen does not take the resolution. Called once, when there are
/// graphics.
bool ReadScreenPreferences(const ScreenStartupOverrides& overrides);

/// Does the same for a player without a window.
void ApplyBatchModeScreenSettings();

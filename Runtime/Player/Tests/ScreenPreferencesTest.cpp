/*
 * Checks how the window's display, position, size and mode are chosen from the command line, the
 * stored preferences and the player settings. Read runs the choice against a fresh fake screen,
 * where a move of the window starts the trace and the resolution is appended. A trace without a
 * display part thus means that the window wasn't moved. Within a test the preferences and settings
 * change step by step, so later expectations build on earlier changes.
 */
#include "Runtime/Player/ScreenPreferences.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>
#include <map>

namespace
{
/// Has two displays, and writes down what it is asked for.
struct FakeScreen : ScreenManager
{
    dynamic_array<Size> GetDisplaySizes() const override { return {{2560, 1440}, {1024, 768}}; }
    void MoveMainWindow(int32_t display, int32_t x, int32_t y) override
    {
        trace = "display " + std::to_string(display) + " at " + std::to_string(x) + "," + std::to_string(y) + ": ";
    }
    bool SetResolutionImmediate(int32_t width, int32_t height, int32_t mode, RefreshRate) override
    {
        trace += std::to_string(width) + "x" + std::to_string(height) + " mode " + std::to_string(mode);
        return true;
    }

    std::string trace;
};

struct ScreenPreferencesTest : testing::Test, ObjectSystem
{
    ScreenPreferencesTest()
    {
        // Stored preferences outlive a fixture, so they are emptied both before and after a test.
        PlayerPrefs::DeleteAll();
        SetManagerPtrInContext(kPlayerSettings, &settings);
        SetManagerPtrInContext(kQualitySettings, &quality);
        quality.Reset();
        settings.defaultScreenWidth = 800;
        settings.defaultScreenHeight = 600;
        settings.defaultIsNativeResolution = false;
        settings.fullscreenMode = kWindowed;
    }
    ~ScreenPreferencesTest()
    {
        PlayerPrefs::DeleteAll();
        SetScreenManager(nullptr);
    }

    std::string Read(const ScreenStartupOverrides& overrides = {})
    {
        FakeScreen screen;
        SetScreenManager(&screen);
        EXPECT_TRUE(ReadScreenPreferences(overrides));
        return screen.trace;
    }

    PlayerSettings& settings = *MakeObject<PlayerSettings>();
    QualitySettings& quality = *MakeObject<QualitySettings>();
};
} // namespace

TEST_F(ScreenPreferencesTest, TakeWhatTheLastRunLeftAsLongAsTheGameIsTheSame)
{
    EXPECT_EQ(Read(), "800x600 mode 3");
    // The Default entries record the settings under which the other values were stored. They equal
    // the present 800, 600, mode 3 and not native, so the stored 640x500 is taken.
    for (const auto& [key, value] : std::map<const char*, int>{{"QuarnSelectMonitor", 1},
                                                               {"Screenmanager Window Position X", 30},
                                                               {"Screenmanager Window Position Y", 40},
                                                               {"Screenmanager Fullscreen mode", 3},
                                                               {"Screenmanager Fullscreen mode Default", 3},
                                                               {"Screenmanager Resolution Width", 640},
                                                               {"Screenmanager Resolution Height", 500},
                                                               {"Screenmanager Resolution Width Default", 800},
                                                               {"Screenmanager Resolution Height Default", 600},
                                                               {"Screenmanager Resolution Use Native", 1},
                                                               {"Screenmanager Resolution Use Native Default", 0}})
        PlayerPrefs::SetInt(key, value);
    EXPECT_EQ(Read(), "display 1 at 30,40: 640x500 mode 3");
    // The stored position belongs to display 1 and isn't carried over to display 0.
    EXPECT_EQ(Read({.display = 0}), "display 0 at 0,0: 640x500 mode 3");
    // One bad number rejects the pair: the stored width of 640 is dropped too.
    for (const int height : {20000, 0, -7}) // no window is that large or small
    {
        PlayerPrefs::SetInt("Screenmanager Resolution Height", height);
        EXPECT_EQ(Read(), "display 1 at 30,40: 800x600 mode 3") << height;
    }
    EXPECT_EQ(Read({.width = 20000, .hasResolution = true}), "display 1 at 30,40: 800x600 mode 3");
    // Full screen with the stored native flag takes the size of display 1, although the stored
    // height is still -7.
    PlayerPrefs::SetInt("Screenmanager Fullscreen mode", kFullscreenWindow);
    EXPECT_EQ(Read(), "display 1 at 30,40: 1024x768 mode 1");

    // The default width no longer matches the stored 800, so the stored size and native flag are
    // ignored. A width of 0 is filled in from the display's 1024, while the height stays 600.
    for (const auto& [width, expected] : {std::pair(900, "900x600"), {0, "1024x600"}})
    {
        settings.defaultScreenWidth = width;
        EXPECT_EQ(Read(), std::string("display 1 at 30,40: ") + expected + " mode 1");
    }
    // The displays are 0 and 1, so 2 moves nothing. The changed mode setting differs from the
    // stored default of 3, and mode 0 replaces the stored mode 1.
    PlayerPrefs::SetInt("QuarnSelectMonitor", 2);
    settings.fullscreenMode = kExclusiveFullscreen;
    settings.defaultIsNativeResolution = true;
    EXPECT_EQ(Read(), "64x64 mode 0");
}

TEST_F(ScreenPreferencesTest, GiveWayToTheCommandLine)
{
    PlayerPrefs::SetInt("Screenmanager Resolution Width", 640);
    PlayerPrefs::SetInt("Screenmanager Resolution Height", 360);
    // No Default entries were stored beside 640x360, so the settings' 800x600 is used.
    EXPECT_EQ(Read({.fullscreenMode = kFullscreenWindow, .hasFullscreenMode = true}), "800x600 mode 1");
    // The width comes without a height, which is then taken from the stored 360 rather than the
    // settings' 600.
    EXPECT_EQ(Read({.width = 320, .hasResolution = true}), "320x360 mode 3");
    Read({.qualityLevel = 1});
    EXPECT_EQ(quality.GetCurrentIndex(), 1);
}

#pragma once

#include "Host/Window.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/RectInt.h"
#include "Runtime/Screens/ScreenManager.h"

// Properties of the machine's displays. A display is known by its id, which is never 0, and stays the same while it is
// connected. Main thread only.

/// A display as scripts see it. Sizes are in pixels.
struct DisplayInfo
{
    uint64_t handle = 0; ///< the display's id
    int32_t width = 0;
    int32_t height = 0;
    RefreshRate refreshRate;
    RectInt workArea; ///< what menu bar and dock leave free; from the display's upper left corner, downwards
    core::string name;
};
dynamic_array<DisplayInfo> BuildDisplayInfoList();

/// Finds the display by its place in the system's list. If there is no such screen, it is the main one, or 0 without
/// any.
uint32_t GetDisplayIDForScreenIndex(uint32_t index);

/// Returns null, with a line on the console, when there is no such screen.
const Host::Screen* ScreenByDisplayID(uint32_t display);

/// Where the display is on the screens, counted from the upper left corner of the main one, downwards.
Host::Rect GetDisplayBounds(uint32_t display);

RefreshRate GetDisplayRefreshPeriod(uint32_t display);

/// The screen without what a camera housing takes away.
Host::Rect GetScreenSafeAreaFrame(const Host::Screen& screen);

/// The size in pixels; {640, 480, {60, 1}} for a display without a screen.
Resolution GetDisplaySizeInPixels(uint32_t display);

bool IsRetinaDisplay(uint32_t display);

/// Whether the player uses all pixels of a display that has several for a point: the settings and the user want it so.
bool IsRetinaReady();

/// How many pixels a point has, as far as the player is concerned: 1 unless it is retina-ready, or `force` asks for the
/// true scale. Without a window, it is the display's scale.
float GetBackingScaleFactor(uint32_t display, const Host::Window* window, bool force = false);

/// Returns {0, 0} for null.
Host::Size GetWindowContentSizeInPixels(const Host::Window* window);

/// Takes down how bright the window's screen can be, and whether it can show more than white.
void UpdateHDRDisplayCapabilities(HDROutputSettings& settings, const Host::Window* window);

/// Whether the game lets the machine go to sleep.
bool MaySystemSleep();

struct WindowPosition
{
    int32_t x, y;
};
/// How far the window's upper left corner is from its screen's, in pixels. {0, 0} for null.
WindowPosition GetWindowPositionOnScreen(const Host::Window* window);

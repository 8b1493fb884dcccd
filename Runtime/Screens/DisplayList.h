#pragma once

#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Screens/ScreenManager.h"

// The displays as scripts number them: the main one is 0, and at most 8 count. A game may draw for several of them.
// Main thread only. The platform implements these functions.

struct DisplayRecord
{
    uint32_t displayID = 0;
    int32_t screenIndex = 0; ///< in the system's list
    int32_t systemWidth = 0; ///< in pixels, as far as the player uses them
    int32_t systemHeight = 0;
    int32_t renderingWidth = 0; ///< of the image that is drawn for it
    int32_t renderingHeight = 0;
    int32_t x = 0; ///< of the lower left corner, in points
    int32_t y = 0;
    RefreshRate refreshRate;
    float backingScale = 1; ///< pixels a point
    bool isActive = false;  ///< the game draws for it
};

/// Call it after the displays have changed. Active displays stay active.
void UpdateDisplayList();
/// Gives scripts their list.
void RecreateScriptDisplayList();

int32_t GetDisplayCount();
const DisplayRecord* GetDisplayInfo(int32_t index); ///< null when there is none
constexpr int32_t GetMainDisplayIndex()
{
    return 0;
}
bool IsDisplayActive(int32_t index);

// These change nothing when there is no such display.
void GetDisplaySystemSize(int32_t index, int32_t& width, int32_t& height);
void GetDisplayRenderingSize(int32_t index, int32_t& width, int32_t& height);

/// Gives the surfaces that Metal draws into for this display. Changes nothing with other renderers.
void GetDisplayRenderingBuffers(int32_t index, RenderSurfaceHandle& color, RenderSurfaceHandle& depth);

/// From now on the game draws for this display, too.
bool ActivateDisplay(int32_t index);

/// Finds the active display that a pixel of the main image lies on, and the pixel of that display's image. All is 0
/// when there is none.
int32_t RelativeMouseAt(int32_t x, int32_t y, int32_t& relativeX, int32_t& relativeY);

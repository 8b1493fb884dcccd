#pragma once

#include "Host/Window.h"
#include "Runtime/Math/Vector2f.h"

// These translate between places on the screens, in the window and in the image that the game draws. The image's are in
// pixels. All count from a lower left corner. Main thread only.

/// Where a display's image lies in the view that shows it, in points, and how many pixels it has.
struct DisplayViewGeometry
{
    Vector2f origin;
    Vector2f size;
    Vector2f renderSize;
};

/// A null window stands for a display without one.
Host::Size ConvertPixelsToPoints(uint32_t display, const Host::Window* window, int32_t width, int32_t height);

/// Returns where the rectangle's upper edge is, counted from that of the main display downwards.
int32_t FlipRectYToMainDisplay(const Host::Rect& rect);

/// Gives {0, 0} for a view without a window.
Host::Point ConvertScreenPointToViewPoint(const Host::View& view, Host::Point point);

/// Gives {0, 0} for an image that the view has no room for.
Vector2f ConvertViewPointToRenderPixel(const DisplayViewGeometry& geometry, Host::Point point);
Host::Point ConvertRenderPixelToScreenPoint(const Host::View& view, const DisplayViewGeometry& geometry,
                                            Vector2f pixel);

/// Where the mouse is in the game's image, now or when the event happened. Returns false when the game has no view: the
/// position is then one on the screens.
bool GetMousePositionInRenderPixels(Vector2f& position, const Host::Event* event = nullptr);

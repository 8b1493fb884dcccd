#include "Platform/macOS/ScreenCoordinates.h"

#include "Platform/macOS/ScreenManagerOSXStandalone.h"

#include <algorithm>
#include <cmath>

Host::Size ConvertPixelsToPoints(uint32_t display, const Host::Window* window, int32_t width, int32_t height)
{
    const double scale = GetBackingScaleFactor(display, window);
    return {width / scale, height / scale};
}

int32_t FlipRectYToMainDisplay(const Host::Rect& rect)
{
    const double mainHeight = GetDisplayBounds(GetDisplayIDForScreenIndex(0)).height;
    return int32_t(mainHeight - rect.y - rect.height);
}

Host::Point ConvertScreenPointToViewPoint(const Host::View& view, Host::Point point)
{
    return view.GetWindow() ? view.GetWindow()->ConvertFromScreen(point) : Host::Point();
}

/// A point inside the image gives one of its pixels, although rounding may lead beyond the last one.
static float ConvertToPixel(double point, float origin, float size, float renderSize)
{
    const float pixel = std::floor(float((point - origin) * (renderSize / size)) + 0.5F);
    return point < origin + size ? std::min(pixel, renderSize - 1) : pixel;
}

Vector2f ConvertViewPointToRenderPixel(const DisplayViewGeometry& geometry, Host::Point point)
{
    constexpr float kNoRoom = 1e-6F;
    const Vector2f& size = geometry.size;
    if (std::abs(size.x) < kNoRoom || std::abs(size.y) < kNoRoom)
        return Vector2f(0, 0);
    return Vector2f(ConvertToPixel(point.x, geometry.origin.x, size.x, geometry.renderSize.x),
                    ConvertToPixel(point.y, geometry.origin.y, size.y, geometry.renderSize.y));
}

Host::Point ConvertRenderPixelToScreenPoint(const Host::View& view, const DisplayViewGeometry& geometry, Vector2f pixel)
{
    if (!view.GetWindow())
        return {};
    return view.GetWindow()->ConvertToScreen({pixel.x / (geometry.renderSize.x / geometry.size.x) + geometry.origin.x,
                                              pixel.y / (geometry.renderSize.y / geometry.size.y) + geometry.origin.y});
}

bool GetMousePositionInRenderPixels(Vector2f& position, const Host::Event* event)
{
    const ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    const std::optional<DisplayViewGeometry> geometry =
        screenManager ? screenManager->GetDisplayViewGeometry(0) : std::nullopt;

    Host::Point onScreen = Host::Desktop::Get().GetMouseLocation();
    if (event)
        onScreen = event->window ? event->window->ConvertToScreen(event->location) : event->location;
    if (!geometry || geometry->size == Vector2f(0, 0))
    {
        position = Vector2f(float(onScreen.x), float(onScreen.y));
        return false;
    }
    const Host::View& view = *screenManager->GetView(0);
    position = ConvertViewPointToRenderPixel(*geometry, ConvertScreenPointToViewPoint(view, onScreen));
    return true;
}

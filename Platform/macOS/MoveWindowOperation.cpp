/*
 * Works out a position for a window on the displays that are there; its size stays. A window that
 * lies wholly on them is not moved, even across two. Otherwise the display that shows most of it,
 * or the nearest if none shows any, is normally the target, and the window is pushed back over
 * that display's edges where its corners are out of sight.
 */
#include "Platform/macOS/MoveWindowOperation.h"

#include <algorithm>

static int64_t GetCommonArea(const RectInt& a, const RectInt& b)
{
    const int64_t width = std::min(a.GetRight(), b.GetRight()) - std::max(a.x, b.x);
    const int64_t height = std::min(a.GetBottom(), b.GetBottom()) - std::max(a.y, b.y);
    return width > 0 && height > 0 ? width * height : 0;
}

static int64_t GetSquaredDistance(const RectInt& a, const RectInt& b)
{
    // Zero when the two overlap or touch along this axis.
    const int64_t x = std::max({a.x - b.GetRight(), b.x - a.GetRight(), 0});
    const int64_t y = std::max({a.y - b.GetBottom(), b.y - a.GetBottom(), 0});
    return x * x + y * y;
}

static const RectInt* FindDisplay(const dynamic_array<RectInt>& displays, int32_t x, int32_t y)
{
    for (const RectInt& display : displays)
        if (x >= display.x && x < display.GetRight() && y >= display.y && y < display.GetBottom())
            return &display;
    return nullptr;
}

WindowPosition FitWindowToDisplays(const RectInt& window, const dynamic_array<RectInt>& displays)
{
    if (displays.empty())
        return {0, 0};

    const RectInt* best = displays.begin();
    int64_t areaOnDisplays = 0;
    for (const RectInt& display : displays)
    {
        // The sum takes it that displays do not overlap; a shared part would count twice.
        areaOnDisplays += GetCommonArea(window, display);
        if (GetCommonArea(window, display) > GetCommonArea(window, *best))
            best = &display;
    }
    if (areaOnDisplays == int64_t(window.width) * window.height)
        return {window.x, window.y};

    const auto isNearer = [&](const RectInt& a, const RectInt& b)
    { return GetSquaredDistance(window, a) < GetSquaredDistance(window, b); };
    if (areaOnDisplays == 0)
        best = std::min_element(displays.begin(), displays.end(), isNearer);

    // A display that is too small for the window does not draw it away from where it begins.
    const RectInt* origin = FindDisplay(displays, window.x, window.y);
    const bool isBestTooSmall = int64_t(best->width) * best->height < int64_t(window.width) * window.height;
    const RectInt& target = origin && isBestTooSmall ? *origin : *best;

    // The last pixels inside the window, since FindDisplay leaves out a display's right and bottom
    // edges.
    const int32_t right = window.GetRight() - 1, bottom = window.GetBottom() - 1;
    const bool isTopLeftVisible = origin;
    const bool areBottomCornersVisible =
        FindDisplay(displays, window.x, bottom) && FindDisplay(displays, right, bottom);
    const bool areRightCornersVisible = FindDisplay(displays, right, window.y) && FindDisplay(displays, right, bottom);

    int32_t x = window.x, y = std::max(target.y, window.y);
    if (!areBottomCornersVisible)
        y = std::min(y, target.GetBottom() - window.height);
    if (!isTopLeftVisible && target.x > x)
        x = target.x;
    // On a single display of 1920 x 1080 at (0, 0), a window of 800 x 600 at (1800, -50) has y 0
    // by now and gets x 1920 - 800 = 1120.
    if (!areRightCornersVisible)
        x = std::min(x, target.GetRight() - window.width);
    if (FindDisplay(displays, x, y))
        return {x, y};
    // A window 2400 wide on that display got x 1920 - 2400 = -480, which no display contains, so x
    // becomes 0.
    return {std::max(target.x, x), std::max(target.y, y)};
}

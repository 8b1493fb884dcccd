#pragma once

namespace Host
{
// In points, each of them one or more pixels wide. Places on the screens count from the lower left corner of the main
// screen, places in a window from that of its content. Y grows upwards.

struct Point
{
    double x = 0;
    double y = 0;

    bool operator==(const Point&) const = default;
};

struct Size
{
    double width = 0;
    double height = 0;

    bool operator==(const Size&) const = default;
};

struct Rect
{
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;

    Point GetOrigin() const { return {x, y}; }
    Size GetSize() const { return {width, height}; }
    bool Contains(Point point) const
    {
        return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;
    }
    bool operator==(const Rect&) const = default;
};

/// The distances between two rectangles, one inside the other.
struct Insets
{
    double top = 0;
    double left = 0;
    double bottom = 0;
    double right = 0;

    bool operator==(const Insets&) const = default;
};
} // namespace Host

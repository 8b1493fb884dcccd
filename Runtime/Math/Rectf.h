#pragma once

#include "Runtime/Math/Vector2f.h"

/// A rectangle by its corner of least coordinates and its size.
class Rectf
{
public:
    static const char* GetTypeString() { return "Rectf"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(x, "x");
        transfer.Transfer(y, "y");
        transfer.Transfer(width, "width");
        transfer.Transfer(height, "height");
    }

    Rectf() = default; // not initialised
    constexpr Rectf(float inX, float inY, float inWidth, float inHeight)
        : x(inX), y(inY), width(inWidth), height(inHeight)
    {
    }

    constexpr float GetRight() const { return x + width; }
    constexpr float GetBottom() const { return y + height; }
    constexpr Vector2f GetPosition() const { return Vector2f(x, y); }
    constexpr Vector2f GetSize() const { return Vector2f(width, height); }

    /// Points on the left and the lower edge are inside, those on the other two are not.
    constexpr bool Contains(float px, float py) const
    {
        return px >= x && px < x + width && py >= y && py < y + height;
    }

    constexpr bool operator==(const Rectf& other) const = default;

    float x, y, width, height;
};

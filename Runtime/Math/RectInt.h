#pragma once

#include <cstdint>

/// A rectangle of whole numbers, pixels for instance.
class RectInt
{
public:
    static const char* GetTypeString() { return "RectInt"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(x, "x");
        transfer.Transfer(y, "y");
        transfer.Transfer(width, "width");
        transfer.Transfer(height, "height");
    }

    constexpr RectInt() = default;
    constexpr RectInt(int32_t inX, int32_t inY, int32_t inWidth, int32_t inHeight)
        : x(inX), y(inY), width(inWidth), height(inHeight)
    {
    }

    constexpr int32_t GetRight() const { return x + width; }
    constexpr int32_t GetBottom() const { return y + height; }

    constexpr bool operator==(const RectInt&) const = default;

    int32_t x = 0, y = 0, width = 0, height = 0;
};

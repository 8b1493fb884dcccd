/*
 * Holds a rectangle of integers that can be serialised and compared, and fits one size into
 * another with its proportions kept. The rectangle is empty by default.
 */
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

    // The right and bottom edges are the first coordinates past the rectangle.
    constexpr int32_t GetRight() const { return x + width; }
    constexpr int32_t GetBottom() const { return y + height; }

    constexpr bool operator==(const RectInt&) const = default;

    int32_t x = 0, y = 0, width = 0, height = 0;
};

/// The largest rectangle with the source's proportions that fits into the target, in its middle. Empty for an empty
/// source.
constexpr RectInt FitRectKeepingAspect(int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth,
                                       int32_t targetHeight)
{
    if (sourceWidth == 0 || sourceHeight == 0)
        return RectInt();
    // Compares the proportions by cross-multiplying, in 64 bits so that the products of two sizes
    // don't overflow.
    const bool isTargetWider = int64_t(targetHeight) * sourceWidth < int64_t(targetWidth) * sourceHeight;
    const int32_t width = isTargetWider ? int32_t(int64_t(targetHeight) * sourceWidth / sourceHeight) : targetWidth;
    // A source of 1920 x 1080 in a target of 1000 x 1000 keeps the width and gets 1000 * 1080 /
    // 1920 = 562 rows, rounded down. It then starts at y = (1000 - 562) / 2 = 219.
    const int32_t height = isTargetWider ? targetHeight : int32_t(int64_t(targetWidth) * sourceHeight / sourceWidth);
    return RectInt((targetWidth - width) / 2, (targetHeight - height) / 2, width, height);
}

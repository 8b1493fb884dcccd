/*
 * Holds a colour as four floats and gives it arithmetic that can run at compile time and treats
 * alpha like the other channels. Nothing here clamps, so sums, differences and Lerp may leave the
 * range 0 to 1.
 */
#pragma once

#include "Runtime/Serialize/TransferFlags.h"

/// A colour of four floats. Colour spaces and conversions: see ColorSpace.h.
class ColorRGBAf
{
public:
    static const char* GetTypeString() { return "ColorRGBA"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(r, "r", kMetaHidden);
        transfer.Transfer(g, "g", kMetaHidden);
        transfer.Transfer(b, "b", kMetaHidden);
        transfer.Transfer(a, "a", kMetaHidden);
    }

    ColorRGBAf() = default; // not initialised
    constexpr ColorRGBAf(float inR, float inG, float inB, float inA = 1.0F) : r(inR), g(inG), b(inB), a(inA) {}

    // Gives the channels as an array, index 0 for r up to 3 for a. This rests on the four floats
    // being declared next to each other in that order.
    float* GetPtr() { return &r; }
    const float* GetPtr() const { return &r; }

    constexpr bool operator==(const ColorRGBAf& other) const = default;

    static const ColorRGBAf kWhite;
    static const ColorRGBAf kBlack; ///< opaque
    static const ColorRGBAf kClear; ///< all zero

    float r, g, b, a;
};

// Defined after the class because the type is still incomplete inside its own body, where a
// constexpr member of it could not be initialised.
inline constexpr ColorRGBAf ColorRGBAf::kWhite(1.0F, 1.0F, 1.0F, 1.0F);
inline constexpr ColorRGBAf ColorRGBAf::kBlack(0.0F, 0.0F, 0.0F, 1.0F);
inline constexpr ColorRGBAf ColorRGBAf::kClear(0.0F, 0.0F, 0.0F, 0.0F);

constexpr ColorRGBAf operator+(const ColorRGBAf& x, const ColorRGBAf& y)
{
    return ColorRGBAf(x.r + y.r, x.g + y.g, x.b + y.b, x.a + y.a);
}
constexpr ColorRGBAf operator-(const ColorRGBAf& x, const ColorRGBAf& y)
{
    return ColorRGBAf(x.r - y.r, x.g - y.g, x.b - y.b, x.a - y.a);
}
constexpr ColorRGBAf operator*(const ColorRGBAf& x, const ColorRGBAf& y)
{
    return ColorRGBAf(x.r * y.r, x.g * y.g, x.b * y.b, x.a * y.a);
}
constexpr ColorRGBAf operator*(const ColorRGBAf& color, float s)
{
    return ColorRGBAf(color.r * s, color.g * s, color.b * s, color.a * s);
}
// t is not clamped: from 0.2 to 0.6, t = 0.5 gives 0.4 and t = 2 gives 1.0.
constexpr ColorRGBAf Lerp(const ColorRGBAf& from, const ColorRGBAf& to, float t)
{
    return from + (to - from) * t;
}

/// Compares channel by channel.
constexpr bool CompareApproximately(const ColorRGBAf& x, const ColorRGBAf& y, float epsilon)
{
    // A NaN difference fails these tests, so such colours count as different. A difference of
    // exactly epsilon passes.
    const ColorRGBAf d = x - y;
    return d.r <= epsilon && d.r >= -epsilon && d.g <= epsilon && d.g >= -epsilon && d.b <= epsilon &&
           d.b >= -epsilon && d.a <= epsilon && d.a >= -epsilon;
}

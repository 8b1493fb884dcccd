/*
 * Holds a pair of floats and the arithmetic on it. The operators and helpers work component by
 * component, while lengths and comparisons by distance all go back to `Dot`. Whatever needs no
 * square root is constexpr. Nothing here checks its input: division by 0 follows the rules of
 * floats and gives infinities or NaN.
 */
#pragma once

#include "Runtime/Serialize/TransferFlags.h"

class Vector2f
{
public:
    static const char* GetTypeString() { return "Vector2f"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        // The fields go out in the order of their declaration. `kHasStoredLayout` relies on this,
        // so a change to one needs a change to the other.
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(x, "x");
        transfer.Transfer(y, "y");
    }

    // `Vector2f v;` holds arbitrary values, whereas `Vector2f v{}` is zero.
    Vector2f() = default; // not initialised
    constexpr Vector2f(float inX, float inY) : x(inX), y(inY) {}

    float* GetPtr() { return &x; }
    const float* GetPtr() const { return &x; }
    // `i` must be 0 or 1. It counts on from `x`, so `y` must stay directly behind it.
    float& operator[](int i) { return GetPtr()[i]; }
    float operator[](int i) const { return GetPtr()[i]; }

    // Compares exactly: 0 equals -0, and a vector with a NaN does not even equal itself.
    // `CompareApproximately` allows for rounding.
    constexpr bool operator==(const Vector2f& other) const = default;

    constexpr Vector2f& operator+=(const Vector2f& b)
    {
        x += b.x;
        y += b.y;
        return *this;
    }
    constexpr Vector2f& operator-=(const Vector2f& b)
    {
        x -= b.x;
        y -= b.y;
        return *this;
    }
    // `s` is a copy, so `v *= v.x` multiplies both components by the old x.
    constexpr Vector2f& operator*=(float s)
    {
        x *= s;
        y *= s;
        return *this;
    }
    constexpr Vector2f& operator/=(float s)
    {
        x /= s;
        y /= s;
        return *this;
    }

    // Only declared here, because the class is incomplete within its own body. The constexpr
    // definitions follow it.
    static const Vector2f kZero;
    static const Vector2f kOne;
    static const Vector2f kInfinity;
    static const Vector2f kXAxis;
    static const Vector2f kYAxis;

    float x, y;
};

inline constexpr Vector2f Vector2f::kZero(0.0F, 0.0F);
inline constexpr Vector2f Vector2f::kOne(1.0F, 1.0F);
inline constexpr Vector2f Vector2f::kInfinity(__builtin_inff(), __builtin_inff());
inline constexpr Vector2f Vector2f::kXAxis(1.0F, 0.0F);
inline constexpr Vector2f Vector2f::kYAxis(0.0F, 1.0F);

constexpr Vector2f operator+(const Vector2f& a, const Vector2f& b)
{
    return Vector2f(a.x + b.x, a.y + b.y);
}
constexpr Vector2f operator-(const Vector2f& a, const Vector2f& b)
{
    return Vector2f(a.x - b.x, a.y - b.y);
}
constexpr Vector2f operator-(const Vector2f& v)
{
    return Vector2f(-v.x, -v.y);
}
constexpr Vector2f operator*(const Vector2f& v, float s)
{
    return Vector2f(v.x * s, v.y * s);
}
constexpr Vector2f operator*(float s, const Vector2f& v)
{
    return v * s;
}
constexpr Vector2f operator/(const Vector2f& v, float s)
{
    return Vector2f(v.x / s, v.y / s);
}

/// Multiplies component by component.
constexpr Vector2f Scale(const Vector2f& a, const Vector2f& b)
{
    return Vector2f(a.x * b.x, a.y * b.y);
}
// A comparison with NaN is false, so the component of `a` is kept whenever either one is NaN.
// `Max` does the same.
constexpr Vector2f Min(const Vector2f& a, const Vector2f& b)
{
    return Vector2f(b.x < a.x ? b.x : a.x, b.y < a.y ? b.y : a.y);
}
constexpr Vector2f Max(const Vector2f& a, const Vector2f& b)
{
    return Vector2f(b.x > a.x ? b.x : a.x, b.y > a.y ? b.y : a.y);
}
// `t` is not clamped: from 1 to 3, a `t` of 2 gives 5. At 1 the result may miss `to` by a rounding
// error.
constexpr Vector2f Lerp(const Vector2f& from, const Vector2f& to, float t)
{
    return from + (to - from) * t;
}

constexpr float Dot(const Vector2f& a, const Vector2f& b)
{
    return a.x * b.x + a.y * b.y;
}
/// The area between them, above 0 when `b` points to the left of `a`.
constexpr float Cross(const Vector2f& a, const Vector2f& b)
{
    return a.x * b.y - a.y * b.x;
}
// Saves the root where lengths are only compared. The squares overflow for components above about
// 1.8e19.
constexpr float SqrMagnitude(const Vector2f& v)
{
    return Dot(v, v);
}
inline float Magnitude(const Vector2f& v)
{
    return __builtin_sqrtf(SqrMagnitude(v));
}

/// The vector must have a length.
inline Vector2f Normalize(const Vector2f& v)
{
    return v / Magnitude(v);
}

/// Vectors shorter than 0.00001 have no direction, and give `fallback`.
inline Vector2f NormalizeSafe(const Vector2f& v, const Vector2f& fallback = Vector2f::kZero)
{
    // A length of NaN fails the comparison and gives `fallback`, too.
    const float length = Magnitude(v);
    return length > 0.00001F ? v / length : fallback;
}

/// Whether the distance is at most `maxDistance`.
constexpr bool CompareApproximately(const Vector2f& a, const Vector2f& b, float maxDistance = 0.00001F)
{
    // Squares both sides to avoid the root, so the sign of `maxDistance` has no effect. Infinite
    // components never match, not even themselves, as their difference is NaN.
    return SqrMagnitude(b - a) <= maxDistance * maxDistance;
}

#pragma once

#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Vector2f.h"

#include <array>

/// Four vectors side by side: what is done to one of them is done to all.
struct Vector2x4
{
    Vector2x4() = default; // not initialised
    Vector2x4(Float4 inX, Float4 inY) : x(inX), y(inY) {}
    Vector2x4(Vector2f a, Vector2f b, Vector2f c, Vector2f d) : x{a.x, b.x, c.x, d.x}, y{a.y, b.y, c.y, d.y} {}
    /// Has the same vector in all four lanes.
    explicit Vector2x4(Vector2f v) : x(Splat(v.x)), y(Splat(v.y)) {}

    Vector2f Get(int lane) const { return Vector2f(x[lane], y[lane]); }
    void Set(int lane, Vector2f v)
    {
        x[lane] = v.x;
        y[lane] = v.y;
    }

    Vector2x4 operator+(const Vector2x4& v) const { return {x + v.x, y + v.y}; }
    Vector2x4 operator-(const Vector2x4& v) const { return {x - v.x, y - v.y}; }
    Vector2x4 operator*(Float4 factor) const { return {x * factor, y * factor}; }
    Vector2x4 operator/(Float4 divisor) const { return *this * (1.0F / divisor); }

    Float4 x, y;
};

inline Float4 Dot(const Vector2x4& a, const Vector2x4& b)
{
    return a.x * b.x + a.y * b.y;
}
inline Float4 Cross(const Vector2x4& a, const Vector2x4& b)
{
    return a.x * b.y - a.y * b.x;
}
inline Float4 SqrMagnitude(const Vector2x4& v)
{
    return Dot(v, v);
}
inline Float4 Magnitude(const Vector2x4& v)
{
    return SquareRoot(SqrMagnitude(v));
}
/// Turns the vectors by a quarter.
inline Vector2x4 GetNormal(const Vector2x4& v)
{
    return {-v.y, v.x};
}
inline Vector2x4 Select(Int4 mask, const Vector2x4& a, const Vector2x4& b)
{
    return {mask ? a.x : b.x, mask ? a.y : b.y};
}
/// Returns the columns of four rows.
inline std::array<Float4, 4> Transpose(Float4 a, Float4 b, Float4 c, Float4 d)
{
    const Float4 ab = Shuffle<0, 4, 1, 5>(a, b), cd = Shuffle<0, 4, 1, 5>(c, d);
    const Float4 endOfAB = Shuffle<2, 6, 3, 7>(a, b), endOfCD = Shuffle<2, 6, 3, 7>(c, d);
    return {Shuffle<0, 1, 4, 5>(ab, cd), Shuffle<2, 3, 6, 7>(ab, cd), Shuffle<0, 1, 4, 5>(endOfAB, endOfCD),
            Shuffle<2, 3, 6, 7>(endOfAB, endOfCD)};
}

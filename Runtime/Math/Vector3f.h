/*
 * Holds three floats and the arithmetic on them, as used for points, directions and colours alike.
 * Operators return new vectors, and the assigning forms change the vector in place and return it.
 * Lengths, normalising and approximate comparison are all built on `Dot`, and therefore share its
 * range: squares of very large components overflow, and those of very small ones vanish.
 */
#pragma once

#include "Runtime/Serialize/TransferFlags.h"

class Vector3f
{
public:
    static const char* GetTypeString() { return "Vector3f"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        // Order and number of these fields must match the members, since `kHasStoredLayout`
        // declares memory and file to be alike.
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(x, "x");
        transfer.Transfer(y, "y");
        transfer.Transfer(z, "z");
    }

    // Leaves large arrays free of needless writes. Write `Vector3f v{}` where zeros are needed.
    Vector3f() = default; // not initialised
    constexpr Vector3f(float inX, float inY, float inZ) : x(inX), y(inY), z(inZ) {}

    float* GetPtr() { return &x; }
    const float* GetPtr() const { return &x; }
    // `i` must lie in 0 ... 2 and is not checked. The members have to stay adjacent and in this
    // order.
    float& operator[](int i) { return GetPtr()[i]; }
    float operator[](int i) const { return GetPtr()[i]; }

    // Exact, without any tolerance. Computed vectors are better compared with
    // `CompareApproximately`.
    constexpr bool operator==(const Vector3f& other) const = default;

    constexpr Vector3f& operator+=(const Vector3f& b)
    {
        x += b.x;
        y += b.y;
        z += b.z;
        return *this;
    }
    constexpr Vector3f& operator-=(const Vector3f& b)
    {
        x -= b.x;
        y -= b.y;
        z -= b.z;
        return *this;
    }
    constexpr Vector3f& operator*=(float s)
    {
        x *= s;
        y *= s;
        z *= s;
        return *this;
    }
    // Divides each component rather than multiplying by a reciprocal, which would round twice.
    constexpr Vector3f& operator/=(float s)
    {
        x /= s;
        y /= s;
        z /= s;
        return *this;
    }

    static const Vector3f kZero;
    static const Vector3f kOne;
    static const Vector3f kInfinity;
    static const Vector3f kXAxis;
    static const Vector3f kYAxis;
    static const Vector3f kZAxis;

    float x, y, z;
};

// Being inline, these can be defined in a header that many sources include, and being constexpr,
// they need no initialisation at startup.
inline constexpr Vector3f Vector3f::kZero(0.0F, 0.0F, 0.0F);
inline constexpr Vector3f Vector3f::kOne(1.0F, 1.0F, 1.0F);
inline constexpr Vector3f Vector3f::kInfinity(__builtin_inff(), __builtin_inff(), __builtin_inff());
inline constexpr Vector3f Vector3f::kXAxis(1.0F, 0.0F, 0.0F);
inline constexpr Vector3f Vector3f::kYAxis(0.0F, 1.0F, 0.0F);
inline constexpr Vector3f Vector3f::kZAxis(0.0F, 0.0F, 1.0F);

constexpr Vector3f operator+(const Vector3f& a, const Vector3f& b)
{
    return Vector3f(a.x + b.x, a.y + b.y, a.z + b.z);
}
constexpr Vector3f operator-(const Vector3f& a, const Vector3f& b)
{
    return Vector3f(a.x - b.x, a.y - b.y, a.z - b.z);
}
constexpr Vector3f operator-(const Vector3f& v)
{
    return Vector3f(-v.x, -v.y, -v.z);
}
constexpr Vector3f operator*(const Vector3f& v, float s)
{
    return Vector3f(v.x * s, v.y * s, v.z * s);
}
constexpr Vector3f operator*(float s, const Vector3f& v)
{
    return v * s;
}
constexpr Vector3f operator/(const Vector3f& v, float s)
{
    return Vector3f(v.x / s, v.y / s, v.z / s);
}

/// Multiplies component by component.
constexpr Vector3f Scale(const Vector3f& a, const Vector3f& b)
{
    return Vector3f(a.x * b.x, a.y * b.y, a.z * b.z);
}
// The result may be a mix of both: (1, 5, 0) and (2, 3, 4) give (1, 3, 0). Merging points this way
// yields the lower corner of their bounds.
constexpr Vector3f Min(const Vector3f& a, const Vector3f& b)
{
    return Vector3f(b.x < a.x ? b.x : a.x, b.y < a.y ? b.y : a.y, b.z < a.z ? b.z : a.z);
}
constexpr Vector3f Max(const Vector3f& a, const Vector3f& b)
{
    return Vector3f(b.x > a.x ? b.x : a.x, b.y > a.y ? b.y : a.y, b.z > a.z ? b.z : a.z);
}
// Goes in a straight line, so between two unit vectors the result is shorter than 1.
// `SlerpVector3` keeps the length.
constexpr Vector3f Lerp(const Vector3f& from, const Vector3f& to, float t)
{
    return from + (to - from) * t;
}

constexpr float Dot(const Vector3f& a, const Vector3f& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
// Normal to both, and as long as the area of the parallelogram they span, so parallel vectors give
// 0. The order matters: x and y give z, while y and x give -z.
constexpr Vector3f Cross(const Vector3f& a, const Vector3f& b)
{
    return Vector3f(a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x);
}
constexpr float SqrMagnitude(const Vector3f& v)
{
    return Dot(v, v);
}
// Not constexpr, because of the root. Use `SqrMagnitude` in constant expressions.
inline float Magnitude(const Vector3f& v)
{
    return __builtin_sqrtf(SqrMagnitude(v));
}

/// The vector must have a length.
inline Vector3f Normalize(const Vector3f& v)
{
    // A zero vector would give NaN in every component, from 0 / 0.
    return v / Magnitude(v);
}

/// Vectors shorter than 0.00001 have no direction, and give `fallback`.
inline Vector3f NormalizeSafe(const Vector3f& v, const Vector3f& fallback = Vector3f::kZero)
{
    const float length = Magnitude(v);
    return length > 0.00001F ? v / length : fallback;
}

/// Whether the distance is at most `maxDistance`.
constexpr bool CompareApproximately(const Vector3f& a, const Vector3f& b, float maxDistance = 0.00001F)
{
    // The limit itself still counts as equal, so a `maxDistance` of 0 accepts equal finite
    // vectors.
    return SqrMagnitude(b - a) <= maxDistance * maxDistance;
}

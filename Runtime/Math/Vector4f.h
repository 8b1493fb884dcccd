/*
 * Holds four floats and the arithmetic on them. `w` is a component like the others: operators,
 * `Dot`, lengths and comparisons all include it, and nothing divides by it. A `Vector3f` goes in
 * together with a `w` and comes out through `GetXYZ`. Only `Magnitude` cannot be used in constant
 * expressions, because of its root.
 */
#pragma once

#include "Runtime/Math/Vector3f.h"
#include "Runtime/Serialize/TransferFlags.h"

class Vector4f
{
public:
    static const char* GetTypeString() { return "Vector4f"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        // The calls follow the order of the members, as `kHasStoredLayout` requires.
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(x, "x");
        transfer.Transfer(y, "y");
        transfer.Transfer(z, "z");
        transfer.Transfer(w, "w");
    }

    // `Vector4f v{}` gives zeros, `Vector4f v;` does not.
    Vector4f() = default; // not initialised
    constexpr Vector4f(float inX, float inY, float inZ, float inW) : x(inX), y(inY), z(inZ), w(inW) {}
    constexpr Vector4f(const Vector3f& xyz, float inW) : x(xyz.x), y(xyz.y), z(xyz.z), w(inW) {}

    // Drops `w` without dividing by it: (2, 4, 6, 2) gives (2, 4, 6).
    constexpr Vector3f GetXYZ() const { return Vector3f(x, y, z); }

    float* GetPtr() { return &x; }
    const float* GetPtr() const { return &x; }
    // Counts on from `x`, so `i` must lie in 0 ... 3, and `w` is 3.
    float& operator[](int i) { return GetPtr()[i]; }
    float operator[](int i) const { return GetPtr()[i]; }

    constexpr bool operator==(const Vector4f& other) const = default;

    constexpr Vector4f& operator+=(const Vector4f& b)
    {
        x += b.x;
        y += b.y;
        z += b.z;
        w += b.w;
        return *this;
    }
    constexpr Vector4f& operator-=(const Vector4f& b)
    {
        x -= b.x;
        y -= b.y;
        z -= b.z;
        w -= b.w;
        return *this;
    }
    // Takes `s` by value, so that a component of this very vector can be the factor and does not
    // change halfway.
    constexpr Vector4f& operator*=(float s)
    {
        x *= s;
        y *= s;
        z *= s;
        w *= s;
        return *this;
    }
    constexpr Vector4f& operator/=(float s)
    {
        x /= s;
        y /= s;
        z /= s;
        w /= s;
        return *this;
    }

    // Defined below the class, where its type is complete and a constexpr object of it can exist.
    static const Vector4f kZero;
    static const Vector4f kOne;
    static const Vector4f kInfinity;

    float x, y, z, w;
};

inline constexpr Vector4f Vector4f::kZero(0.0F, 0.0F, 0.0F, 0.0F);
inline constexpr Vector4f Vector4f::kOne(1.0F, 1.0F, 1.0F, 1.0F);
inline constexpr Vector4f Vector4f::kInfinity(__builtin_inff(), __builtin_inff(), __builtin_inff(), __builtin_inff());

constexpr Vector4f operator+(const Vector4f& a, const Vector4f& b)
{
    return Vector4f(a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w);
}
constexpr Vector4f operator-(const Vector4f& a, const Vector4f& b)
{
    return Vector4f(a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w);
}
// Turns the sign of `w` as well, which matters when it marks a point or holds an offset.
constexpr Vector4f operator-(const Vector4f& v)
{
    return Vector4f(-v.x, -v.y, -v.z, -v.w);
}
constexpr Vector4f operator*(const Vector4f& v, float s)
{
    return Vector4f(v.x * s, v.y * s, v.z * s, v.w * s);
}
constexpr Vector4f operator*(float s, const Vector4f& v)
{
    return v * s;
}
constexpr Vector4f operator/(const Vector4f& v, float s)
{
    return Vector4f(v.x / s, v.y / s, v.z / s, v.w / s);
}

/// Multiplies component by component.
constexpr Vector4f Scale(const Vector4f& a, const Vector4f& b)
{
    return Vector4f(a.x * b.x, a.y * b.y, a.z * b.z, a.w * b.w);
}
// Blends `w` like the rest and accepts any `t`. Values outside 0 ... 1 go beyond the ends.
constexpr Vector4f Lerp(const Vector4f& from, const Vector4f& to, float t)
{
    return from + (to - from) * t;
}

// With a `w` of 1 in one vector, the other's `w` is added as a constant: (1, 2, 3, 1) and (2, 0,
// 1, 4) give 2 + 0 + 3 + 4 = 9.
constexpr float Dot(const Vector4f& a, const Vector4f& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}
constexpr float SqrMagnitude(const Vector4f& v)
{
    return Dot(v, v);
}
// Includes `w`: (0, 3, 0, 4) is 5 long. For the length in space, take `GetXYZ` first.
inline float Magnitude(const Vector4f& v)
{
    return __builtin_sqrtf(SqrMagnitude(v));
}

/// Whether the distance is at most `maxDistance`.
constexpr bool CompareApproximately(const Vector4f& a, const Vector4f& b, float maxDistance = 0.00001F)
{
    // A difference in `w` counts as much as one in x, y or z. Any NaN makes the result false.
    return SqrMagnitude(b - a) <= maxDistance * maxDistance;
}

#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

/// The structs that scripts and the player exchange as bytes. Those that getters return are copies, which can't be
/// assigned to: `transform->GetPosition() += step` doesn't compile, as it would move nothing.
namespace QuarnEngine
{

struct Vector2
{
    float x = 0, y = 0;

    Vector2 operator+(const Vector2& b) const { return {x + b.x, y + b.y}; }
    Vector2 operator-(const Vector2& b) const { return {x - b.x, y - b.y}; }
    Vector2 operator-() const { return {-x, -y}; }
    Vector2 operator*(float scale) const { return {x * scale, y * scale}; }
    Vector2 operator/(float divisor) const { return {x / divisor, y / divisor}; }
    Vector2& operator=(const Vector2&) & = default;
    Vector2& operator+=(const Vector2& b) & { return *this = *this + b; }
    Vector2& operator-=(const Vector2& b) & { return *this = *this - b; }
    bool operator==(const Vector2&) const = default;

    float Length() const { return std::sqrt(Dot(*this, *this)); }
    /// Returns the vector with length 1. If it has no direction, it stays 0.
    Vector2 Normalized() const
    {
        const float length = Length();
        return length > 0 ? *this * (1 / length) : Vector2();
    }
    static float Dot(const Vector2& a, const Vector2& b) { return a.x * b.x + a.y * b.y; }
    /// Goes from one to the other while t goes from 0 to 1, and no further.
    static Vector2 Lerp(const Vector2& from, const Vector2& to, float t)
    {
        return from + (to - from) * std::clamp(t, 0.0F, 1.0F);
    }
};

struct Vector3
{
    float x = 0, y = 0, z = 0;

    Vector3 operator+(const Vector3& b) const { return {x + b.x, y + b.y, z + b.z}; }
    Vector3 operator-(const Vector3& b) const { return {x - b.x, y - b.y, z - b.z}; }
    Vector3 operator-() const { return {-x, -y, -z}; }
    Vector3 operator*(float scale) const { return {x * scale, y * scale, z * scale}; }
    Vector3 operator/(float divisor) const { return {x / divisor, y / divisor, z / divisor}; }
    Vector3& operator=(const Vector3&) & = default;
    Vector3& operator+=(const Vector3& b) & { return *this = *this + b; }
    Vector3& operator-=(const Vector3& b) & { return *this = *this - b; }
    bool operator==(const Vector3&) const = default;

    float Length() const { return std::sqrt(Dot(*this, *this)); }
    /// Returns the vector with length 1. If it has no direction, it stays 0.
    Vector3 Normalized() const
    {
        const float length = Length();
        return length > 0 ? *this * (1 / length) : Vector3();
    }
    static float Dot(const Vector3& a, const Vector3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
    static Vector3 Cross(const Vector3& a, const Vector3& b)
    {
        return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
    }
    /// Goes from one to the other while t goes from 0 to 1, and no further.
    static Vector3 Lerp(const Vector3& from, const Vector3& to, float t)
    {
        return from + (to - from) * std::clamp(t, 0.0F, 1.0F);
    }
};

struct Vector4
{
    float x = 0, y = 0, z = 0, w = 0;
};

struct Vector2Int
{
    int32_t x = 0, y = 0;
};

struct Vector3Int
{
    int32_t x = 0, y = 0, z = 0;
};

struct Quaternion
{
    float x = 0, y = 0, z = 0, w = 1;

    Quaternion& operator=(const Quaternion&) & = default;
    /// Returns the rotation that applies b first.
    Quaternion operator*(const Quaternion& b) const
    {
        return {w * b.x + x * b.w + y * b.z - z * b.y, w * b.y + y * b.w + z * b.x - x * b.z,
                w * b.z + z * b.w + x * b.y - y * b.x, w * b.w - x * b.x - y * b.y - z * b.z};
    }

    /// Returns the vector as the rotation turns it.
    Vector3 operator*(const Vector3& v) const
    {
        const Vector3 axis = {x, y, z}, across = Vector3::Cross(axis, v) * 2;
        return v + across * w + Vector3::Cross(axis, across);
    }

    /// Makes a rotation about an axis of any length. About 0 nothing turns.
    static Quaternion AngleAxis(float degrees, const Vector3& axis)
    {
        const Vector3 unit = axis.Normalized();
        if (unit == Vector3())
            return {};
        const float half = degrees * 0.00872664626F, s = std::sin(half);
        return {unit.x * s, unit.y * s, unit.z * s, std::cos(half)};
    }

    // Through the player.

    /// Makes a rotation about z first, then x, then y, in degrees.
    static Quaternion Euler(const Vector3& degrees);
    /// Returns the same angles, from 0 to 360: -90 is 270.
    Vector3 EulerAngles() const;
    static Quaternion LookRotation(const Vector3& forward, const Vector3& up = {0, 1, 0});
    static Quaternion Slerp(const Quaternion& from, const Quaternion& to, float t);
};

struct Matrix4x4
{
    float m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}; ///< column by column
    bool operator==(const Matrix4x4&) const = default;
};

struct Color
{
    float r = 0, g = 0, b = 0, a = 1;

    Color& operator=(const Color&) & = default;
};

struct Color32
{
    uint8_t r = 0, g = 0, b = 0, a = 255;
};

struct Rect
{
    float x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Rect&) const = default;
};

struct RectInt
{
    int32_t x = 0, y = 0, width = 0, height = 0;
};

/// The direction has length 1.
struct Ray
{
    Vector3 origin, direction;

    Vector3 GetPoint(float distance) const { return origin + direction * distance; }
};

struct Bounds
{
    Vector3 center, extents;
};

struct BoundsInt
{
    Vector3Int position, size;
};

struct LayerMask
{
    int32_t value = 0;
};

struct PropertyName
{
    int32_t id = 0;
};

struct Hash128
{
    uint64_t a = 0, b = 0;
};

struct SphericalHarmonicsL2
{
    float coefficients[27] = {}; ///< nine for each of red, green and blue
};

struct Keyframe
{
    float time = 0, value = 0, inTangent = 0, outTangent = 0;
    int32_t weightedMode = 0;
    float inWeight = 0, outWeight = 0;
};

struct GradientColorKey
{
    Color color;
    float time = 0;
};

struct GradientAlphaKey
{
    float alpha = 1, time = 0;
};

struct RefreshRate
{
    uint32_t numerator = 0, denominator = 1;
};

struct Resolution
{
    int32_t width = 0, height = 0;
    RefreshRate refreshRate;
};

} // namespace QuarnEngine

/*
 * Holds a vector of three doubles with the few operations needed for sums, products and lengths.
 * Floats widen to it implicitly, as that loses nothing, while the way back rounds and has to be
 * asked for by name.
 */
#pragma once

#include "Runtime/Math/Vector3f.h"

#include <cmath>

/// For sums that would lose too much as floats: long ones, and volumes that are all but flat.
struct Double3
{
    double x = 0, y = 0, z = 0;

    constexpr Double3() = default;
    constexpr Double3(double x, double y, double z) : x(x), y(y), z(z) {}
    constexpr Double3(const Vector3f& v) : x(v.x), y(v.y), z(v.z) {}
    constexpr Vector3f ToFloats() const { return {float(x), float(y), float(z)}; }
};

constexpr Double3 operator+(const Double3& a, const Double3& b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr Double3 operator-(const Double3& a, const Double3& b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr Double3 operator*(const Double3& v, double s)
{
    return {v.x * s, v.y * s, v.z * s};
}
constexpr double Dot(const Double3& a, const Double3& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
// The order of the arguments sets the sign: x (1, 0, 0) with y (0, 1, 0) gives z (0, 0, 1), and y
// with x gives -z.
constexpr Double3 Cross(const Double3& a, const Double3& b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline double Magnitude(const Double3& v)
{
    return std::sqrt(Dot(v, v));
}

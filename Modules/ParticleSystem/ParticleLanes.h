#pragma once

#include "Modules/ParticleSystem/ParticleBuffer.h"
#include "Modules/ParticleSystem/ParticleSeedRandom.h"
#include "Runtime/Math/Float4Functions.h"
#include "Runtime/Math/Matrix3x3f.h"

// Kernels use these to work on four particles at a time.

/// A vector for each of the four particles.
struct Vector3x4
{
    Vector3x4() = default; // not initialised
    Vector3x4(Float4 inX, Float4 inY, Float4 inZ) : x(inX), y(inY), z(inZ) {}
    /// Has the same vector in all four lanes.
    explicit Vector3x4(const Vector3f& v) : x(Splat(v.x)), y(Splat(v.y)), z(Splat(v.z)) {}

    Vector3x4 operator+(const Vector3x4& v) const { return {x + v.x, y + v.y, z + v.z}; }
    Vector3x4 operator-(const Vector3x4& v) const { return {x - v.x, y - v.y, z - v.z}; }
    Vector3x4 operator*(const Vector3x4& v) const { return {x * v.x, y * v.y, z * v.z}; }
    Vector3x4 operator*(Float4 factor) const { return {x * factor, y * factor, z * factor}; }
    Vector3x4& operator+=(const Vector3x4& v) { return *this = *this + v; }

    Float4 x, y, z;
};

inline Float4 Dot(const Vector3x4& a, const Vector3x4& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline Vector3x4 Cross(const Vector3x4& a, const Vector3x4& b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline Float4 Magnitude(const Vector3x4& v)
{
    return SquareRoot(Dot(v, v));
}
inline Vector3x4 Select(Int4 mask, const Vector3x4& a, const Vector3x4& b)
{
    return {mask ? a.x : b.x, mask ? a.y : b.y, mask ? a.z : b.z};
}
/// Scales vectors to length 1. Those without a direction become `fallback`.
inline Vector3x4 NormalizeSafe(const Vector3x4& v, const Vector3f& fallback)
{
    const Float4 squared = Dot(v, v);
    return Select(squared > 1e-30F, v * ReciprocalSquareRoot(squared), Vector3x4(fallback));
}
inline Vector3x4 Multiply(const Matrix3x3f& matrix, const Vector3x4& v)
{
    const auto row = [&](int i) { return matrix.Get(i, 0) * v.x + matrix.Get(i, 1) * v.y + matrix.Get(i, 2) * v.z; };
    return {row(0), row(1), row(2)};
}

inline Float4 Load4(const dynamic_array<float>& array, size_t first)
{
    return LoadFloat4(array.data() + first);
}
inline void Store4(dynamic_array<float>& array, size_t first, Float4 values)
{
    StoreFloat4(array.data() + first, values);
}
inline UInt4 Load4(const dynamic_array<uint32_t>& array, size_t first)
{
    UInt4 values;
    __builtin_memcpy(&values, array.data() + first, sizeof(values));
    return values;
}
inline void Store4(dynamic_array<uint32_t>& array, size_t first, UInt4 values)
{
    __builtin_memcpy(array.data() + first, &values, sizeof(values));
}
inline Vector3x4 Load4(const ParticleVectors& vectors, size_t first)
{
    return {Load4(vectors.x, first), Load4(vectors.y, first), Load4(vectors.z, first)};
}
inline void Store4(ParticleVectors& vectors, size_t first, const Vector3x4& values)
{
    Store4(vectors.x, first, values.x);
    Store4(vectors.y, first, values.y);
    Store4(vectors.z, first, values.z);
}

/// The part of their life that four particles have behind them, from 0 at birth to 1 at the end.
inline Float4 GetNormalizedAge(const ParticleBuffer& particles, size_t first)
{
    return Max(Load4(particles.agePercent, first) * 0.01F, Splat(0));
}
inline Vector3x4 GetTotalVelocity(const ParticleBuffer& particles, size_t first)
{
    return Load4(particles.velocity, first) + Load4(particles.animatedVelocity, first);
}
/// The first random number of each particle's own stream.
inline Float4 GetParticleRandom(const ParticleBuffer& particles, size_t first, uint32_t offset)
{
    return ParticleSeedRandom(Load4(particles.randomSeed, first), offset);
}

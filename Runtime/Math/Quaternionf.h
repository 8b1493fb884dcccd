/*
 * Defines the quaternion type with its arithmetic, serialisation and the rotation of vectors. The
 * operators work on the plain components and don't normalise, so callers who chain products or
 * blends have to restore the length themselves.
 */
#pragma once

#include "Runtime/Math/Vector3f.h"
#include "Runtime/Serialize/TransferFlags.h"

/// A rotation, as long as its length is 1; `w` is the scalar part. The product `p * q` applies q first.
///
/// Euler angles, look rotations and blends: see QuaternionMath.h.
class Quaternionf
{
public:
    static const char* GetTypeString() { return "Quaternionf"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(x, "x");
        transfer.Transfer(y, "y");
        transfer.Transfer(z, "z");
        transfer.Transfer(w, "w");
    }

    Quaternionf() = default; // not initialised
    constexpr Quaternionf(float inX, float inY, float inZ, float inW) : x(inX), y(inY), z(inZ), w(inW) {}

    // Indexing relies on x, y, z and w lying next to each other in this order. The index must be 0
    // to 3 and isn't checked.
    float* GetPtr() { return &x; }
    const float* GetPtr() const { return &x; }
    float& operator[](int i) { return GetPtr()[i]; }
    float operator[](int i) const { return GetPtr()[i]; }

    // Compares components exactly, so q and -q differ although they are the same rotation.
    constexpr bool operator==(const Quaternionf& other) const = default;

    static const Quaternionf kIdentity;

    float x, y, z, w;
};

// Defined out here because the class must be complete before a constant of its type can be.
inline constexpr Quaternionf Quaternionf::kIdentity(0.0F, 0.0F, 0.0F, 1.0F);

// The order of the factors matters: (1, 0, 0, 0) times (0, 1, 0, 0) is (0, 0, 1, 0), and the other
// way round it is (0, 0, -1, 0).
constexpr Quaternionf operator*(const Quaternionf& p, const Quaternionf& q)
{
    return Quaternionf(p.w * q.x + p.x * q.w + p.y * q.z - p.z * q.y, p.w * q.y - p.x * q.z + p.y * q.w + p.z * q.x,
                       p.w * q.z + p.x * q.y - p.y * q.x + p.z * q.w, p.w * q.w - p.x * q.x - p.y * q.y - p.z * q.z);
}
constexpr Quaternionf operator*(const Quaternionf& q, float s)
{
    return Quaternionf(q.x * s, q.y * s, q.z * s, q.w * s);
}
constexpr Quaternionf operator+(const Quaternionf& a, const Quaternionf& b)
{
    return Quaternionf(a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w);
}
constexpr Quaternionf operator-(const Quaternionf& a, const Quaternionf& b)
{
    return Quaternionf(a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w);
}
constexpr Quaternionf operator-(const Quaternionf& q)
{
    return Quaternionf(-q.x, -q.y, -q.z, -q.w);
}

// For two rotations this is the cosine of half the angle between them, negative when the signs of
// the quaternions disagree.
constexpr float Dot(const Quaternionf& a, const Quaternionf& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}
inline float Magnitude(const Quaternionf& q)
{
    return __builtin_sqrtf(Dot(q, q));
}

/// The quaternion must have a length.
inline Quaternionf Normalize(const Quaternionf& q)
{
    const float length = Magnitude(q);
    return Quaternionf(q.x / length, q.y / length, q.z / length, q.w / length);
}

/// Quaternions shorter than 0.00001 give the identity.
inline Quaternionf NormalizeSafe(const Quaternionf& q)
{
    return Magnitude(q) < 0.00001F ? Quaternionf::kIdentity : Normalize(q);
}

// This is the inverse rotation, but only for a length of 1.
constexpr Quaternionf Conjugate(const Quaternionf& q)
{
    return Quaternionf(-q.x, -q.y, -q.z, q.w);
}

// Gives q * v * Conjugate(q) with two cross products, for a q of length 1. A quarter turn about z
// takes x to y: t is (0, 1.4142, 0), t * w adds (0, 1, 0), and the last product, (-1, 0, 0),
// cancels v.
constexpr Vector3f RotateVectorByQuat(const Quaternionf& q, const Vector3f& v)
{
    const Vector3f axis(q.x, q.y, q.z);
    const Vector3f t = Cross(axis, v) * 2.0F;
    return v + t * q.w + Cross(axis, t);
}

#pragma once

#include "Modules/Animation/Data/OffsetPtr.h"
#include "Runtime/Math/Float4Functions.h"
#include "Runtime/Serialize/TransferFlags.h"
#include "Runtime/Transform/LocalTransform.h"

// The mathematics that all of animation shares. Vectors and quaternions lie in four lanes; the fourth one of a vector
// is 0 and means nothing. Estimates of the processor are refined to nearly a float's precision: results differ in the
// last bits from machine to machine.

// How the lanes are stored. Records hold them as Float4, and name one of these in their transfer.

struct float3
{
    static const char* GetTypeString() { return "float3"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        auto* values = reinterpret_cast<float*>(&lanes);
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(values[0], "x");
        transfer.Transfer(values[1], "y");
        transfer.Transfer(values[2], "z");
    }

    float3() = default;
    float3(Float4 vector) : lanes(vector) {}
    operator Float4() const { return lanes; }

    Float4 lanes{};
};

struct float4
{
    static const char* GetTypeString() { return "float4"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        auto* values = reinterpret_cast<float*>(&lanes);
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(values[0], "x");
        transfer.Transfer(values[1], "y");
        transfer.Transfer(values[2], "z");
        transfer.Transfer(values[3], "w");
    }

    float4() = default;
    float4(Float4 vector) : lanes(vector) {}
    operator Float4() const { return lanes; }

    Float4 lanes{};
};

template <class TransferFunction>
void TransferFloat3(TransferFunction& transfer, Float4& vector, const char* name)
{
    transfer.Transfer(reinterpret_cast<float3&>(vector), name);
}
template <class TransferFunction>
void TransferFloat4(TransferFunction& transfer, Float4& vector, const char* name)
{
    transfer.Transfer(reinterpret_cast<float4&>(vector), name);
}

inline constexpr Float4 kIdentityRotation = {0, 0, 0, 1};
inline constexpr Float4 kUnitScale = {1, 1, 1, 0};

/// The place of something as seen from something else: `parent * child` is the child as the parent's parent sees it.
struct xform
{
    static const char* GetTypeString() { return "xform"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        TransferFloat3(transfer, t, "t");
        TransferFloat4(transfer, q, "q");
        TransferFloat3(transfer, s, "s");
    }

    Float4 t{};                   ///< translation
    Float4 q = kIdentityRotation; ///< rotation, a quaternion of length 1
    Float4 s = kUnitScale;        ///< scale
};
static_assert(sizeof(xform) == sizeof(LocalTransform)); // poses are copied into transform hierarchies

/// The sum of the products, in all lanes.
inline Float4 DotLanes(Float4 a, Float4 b)
{
    Float4 sum = a * b;
    sum += Swizzle<1, 0, 3, 2>(sum);
    return sum + Swizzle<2, 3, 0, 1>(sum);
}
/// The dot product without the fourth lanes.
inline Float4 DotLanes3(Float4 a, Float4 b)
{
    const Float4 product = a * b;
    return Swizzle<0, 0, 0, 0>(product) + Swizzle<1, 1, 1, 1>(product) + Swizzle<2, 2, 2, 2>(product);
}
inline float Length3(Float4 v)
{
    return __builtin_sqrtf(DotLanes3(v, v)[0]);
}

inline Float4 QuatMul(Float4 a, Float4 b)
{
    return TransformMath::MultiplyQuaternions(a, b);
}
inline Float4 QuatConjugate(Float4 q)
{
    return TransformMath::Conjugate(q);
}
inline Float4 QuatRotate(Float4 q, Float4 v)
{
    return TransformMath::Rotate(q, v);
}

/// Zero stays zero.
inline Float4 QuatNormalizeFast(Float4 q)
{
    const Float4 squaredLength = DotLanes(q, q);
    return q * ReciprocalSquareRoot(squaredLength > 1e-37F ? squaredLength : Splat(1e-37F));
}
/// The identity when there is no length.
inline Float4 QuatNormalizeSafe(Float4 q)
{
    return TransformMath::NormalizeRotation(q);
}
/// A part of the rotation, from none of it at 0 to all of it at 1.
inline Float4 QuatWeight(Float4 q, float weight)
{
    return QuatNormalizeFast(q * Float4{weight, weight, weight, 1});
}
/// Returns the quaternion or its opposite, which means the same rotation: the one on the reference's side. Only such
/// ones can be added.
inline Float4 QuatAlign(Float4 reference, Float4 q)
{
    return Float4(Int4(q) ^ SignBits(DotLanes(reference, q)));
}
inline Float4 QuatLerp(Float4 from, Float4 to, float t)
{
    return QuatNormalizeFast(from + (QuatAlign(from, to) - from) * t);
}

/// Below a parent that mirrors, rotations go the other way, as those of transforms do.
inline xform operator*(const xform& parent, const xform& child)
{
    return {QuatRotate(parent.q, parent.s * child.t) + parent.t,
            QuatMul(parent.q, TransformMath::MirrorRotation(child.q, parent.s)), parent.s * child.s};
}
/// The way back: what `x` is as seen from the parent. Where the parent's scale is 0, so is the result.
inline xform RelativeTo(const xform& parent, const xform& x)
{
    const Float4 inverseRotation = QuatConjugate(parent.q);
    const Float4 inverseScale = TransformMath::InvertScale(parent.s);
    return {QuatRotate(inverseRotation, x.t - parent.t) * inverseScale,
            TransformMath::MirrorRotation(QuatMul(inverseRotation, x.q), parent.s), inverseScale * x.s};
}

/// The shortest rotation that turns one direction into the other. Between opposite ones, half a turn about some axis
/// across; without a direction, none.
Float4 ShortestArc(Float4 from, Float4 to);

/// Makes a rotation from the axes of its matrix.
Float4 QuatFromAxes(Float4 x, Float4 y, Float4 z);

/// Makes a rotation from Euler angles in radians. The order is a RotationOrder; an unknown one gives the identity.
Float4 QuatFromEuler(Float4 angles, uint32_t order);

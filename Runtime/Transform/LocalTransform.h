#pragma once

#include "Runtime/Math/Float4.h"

/// One level of a transform hierarchy: how a transform lies in its parent. The inline operations below take one step up
/// or down; see TransformAccess for whole ways.
struct LocalTransform
{
    Float4 position; ///< x, y, z; the fourth float means nothing
    Float4 rotation; ///< a quaternion of length 1
    Float4 scale;    ///< x, y, z
};
static_assert(sizeof(LocalTransform) == 48); // jobs stream them

namespace TransformMath
{
inline Float4 Cross(Float4 a, Float4 b)
{
    return Swizzle<1, 2, 0, 3>(a * Swizzle<1, 2, 0, 3>(b) - Swizzle<1, 2, 0, 3>(a) * b);
}

inline Float4 Rotate(Float4 q, Float4 v)
{
    const Float4 t = Cross(q, v);
    const Float4 twice = t + t;
    return v + Swizzle<3, 3, 3, 3>(q) * twice + Cross(q, twice);
}

inline Float4 Conjugate(Float4 q)
{
    return Float4(Int4(q) ^ Int4{INT32_MIN, INT32_MIN, INT32_MIN, 0});
}

/// The rotation `b`, then `a`.
inline Float4 MultiplyQuaternions(Float4 a, Float4 b)
{
    const Int4 minusYW = {0, INT32_MIN, 0, INT32_MIN};
    const Int4 minusZW = {0, 0, INT32_MIN, INT32_MIN};
    const Int4 minusXW = {INT32_MIN, 0, 0, INT32_MIN};
    return Swizzle<3, 3, 3, 3>(a) * b + Swizzle<0, 0, 0, 0>(a) * Float4(Int4(Swizzle<3, 2, 1, 0>(b)) ^ minusYW) +
           Swizzle<1, 1, 1, 1>(a) * Float4(Int4(Swizzle<2, 3, 0, 1>(b)) ^ minusZW) +
           Swizzle<2, 2, 2, 2>(a) * Float4(Int4(Swizzle<1, 0, 3, 2>(b)) ^ minusXW);
}

/// Turns a rotation into what a mirroring scale around it makes of it. -0 mirrors, too.
inline Float4 MirrorRotation(Float4 q, Float4 scale)
{
    return Float4(Int4(q) ^ SignBits(Float4(Int4(Swizzle<1, 2, 0, 3>(scale)) ^ Int4(Swizzle<2, 0, 1, 3>(scale)))));
}

/// Turns a direction into what a mirroring scale around it makes of it. -0 does not mirror.
inline Float4 MirrorDirection(Float4 direction, Float4 scale)
{
    return scale < Float4{} ? -direction : direction;
}

/// If a scale has crushed everything, there is no way back: the result is 0.
inline Float4 InvertScale(Float4 scale)
{
    return Abs(scale) < Splat(1e-9F) ? Float4{} : Reciprocal(scale);
}

inline float Dot(Float4 a, Float4 b)
{
    const Float4 product = a * b;
    return (product[0] + product[1]) + (product[2] + product[3]);
}

/// The identity when there is no length.
inline Float4 NormalizeRotation(Float4 q)
{
    const float squaredLength = Dot(q, q);
    return squaredLength > 1e-30F ? q / __builtin_sqrtf(squaredLength) : Float4{0.0F, 0.0F, 0.0F, 1.0F};
}
} // namespace TransformMath

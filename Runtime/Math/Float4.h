#pragma once

#include <cstdint>

#ifdef __SSE__
#include <xmmintrin.h>
#endif

/// Four floats in one register. The operators of C++ work lane by lane; comparisons give masks for `mask ? a : b`.
using Float4 = float __attribute__((vector_size(16)));
using Int4 = int32_t __attribute__((vector_size(16)));

inline Float4 LoadFloat4(const float* from)
{
    Float4 v;
    __builtin_memcpy(&v, from, sizeof(v));
    return v;
}
/// The fourth lane becomes 0.
inline Float4 LoadFloat3(const float* from)
{
    return Float4{from[0], from[1], from[2], 0.0F};
}
inline void StoreFloat4(float* to, Float4 v)
{
    __builtin_memcpy(to, &v, sizeof(v));
}
inline Float4 Splat(float value)
{
    return Float4{value, value, value, value};
}

/// Picks lanes by number: `Swizzle<1, 2, 0, 3>(v)` is (y, z, x, w).
template <int X, int Y, int Z, int W>
inline Float4 Swizzle(Float4 v)
{
    return __builtin_shuffle(v, Int4{X, Y, Z, W});
}
/// Picks lanes of both: 4 to 7 are those of `b`.
template <int X, int Y, int Z, int W>
inline Float4 Shuffle(Float4 a, Float4 b)
{
    return __builtin_shuffle(a, b, Int4{X, Y, Z, W});
}

inline Float4 SquareRoot(Float4 v)
{
#ifdef __SSE__
    return _mm_sqrt_ps(v);
#else
    return Float4{__builtin_sqrtf(v[0]), __builtin_sqrtf(v[1]), __builtin_sqrtf(v[2]), __builtin_sqrtf(v[3])};
#endif
}

inline Int4 SignBits(Float4 v)
{
    return Int4(v) & INT32_MIN;
}
inline Float4 Abs(Float4 v)
{
    return Float4(Int4(v) & INT32_MAX);
}

/// A bit for each lane in which a comparison holds.
inline uint32_t GetSetLanes(Int4 mask)
{
#ifdef __SSE__
    return uint32_t(_mm_movemask_ps(__m128(mask)));
#else
    return (mask[0] & 1) | (mask[1] & 2) | (mask[2] & 4) | (mask[3] & 8);
#endif
}
/// Gives a bit for each lane below zero. -0 and NaN are not below it.
inline uint32_t GetNegativeLanes(Float4 v)
{
    return GetSetLanes(v < 0);
}
inline bool IsAnyNegative(Float4 v)
{
    return GetNegativeLanes(v) != 0;
}

/// The processor's quick estimate, good for some 12 bits.
inline Float4 EstimateReciprocal(Float4 v)
{
#ifdef __SSE__
    return _mm_rcp_ps(v);
#else
    return 1.0F / v;
#endif
}
inline Float4 EstimateReciprocalSquareRoot(Float4 v)
{
#ifdef __SSE__
    return _mm_rsqrt_ps(v);
#else
    return Float4{1.0F / __builtin_sqrtf(v[0]), 1.0F / __builtin_sqrtf(v[1]), 1.0F / __builtin_sqrtf(v[2]),
                  1.0F / __builtin_sqrtf(v[3])};
#endif
}

// The estimates, refined to nearly a float's precision.

inline Float4 Reciprocal(Float4 v)
{
    const Float4 estimate = EstimateReciprocal(v);
    Float4 r = estimate * (2.0000005F - v * estimate);
    r = r * (2.0F - v * r);
    return r == r ? r : estimate; // that of infinity is 0
}
/// For 0 the result is very large, but a number.
inline Float4 ReciprocalSquareRoot(Float4 v)
{
    const Float4 largest = Splat(0x1.fffffep127F);
    Float4 r = EstimateReciprocalSquareRoot(v) * 0.99999982F;
    r = r < largest ? r : largest;
    return r * 0.5F * (3.0000002F - v * r * r);
}

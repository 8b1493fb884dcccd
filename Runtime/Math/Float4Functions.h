#pragma once

#include "Runtime/Math/Float4.h"

#include <smmintrin.h>

// Functions of four numbers at a time. They give the same results on every machine, except for those that say they are
// estimates.

/// The nearest whole numbers; halves go to the even one.
inline Float4 RoundToEven(Float4 v)
{
    return _mm_round_ps(v, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC);
}
inline Float4 Floor(Float4 v)
{
    return _mm_floor_ps(v);
}
/// Takes the second one where the first is NaN.
inline Float4 Min(Float4 a, Float4 b)
{
    return a < b ? a : b;
}
inline Float4 Max(Float4 a, Float4 b)
{
    return a > b ? a : b;
}

/// The sine of so many turns, for a quarter turn at most in both directions.
inline Float4 SineOfTurns(Float4 turns)
{
    const Float4 s2 = turns * turns;
    const Float4 s4 = s2 * s2;
    return turns * (6.283185F - 41.34166F * s2 + (81.60182F - 76.56862F * s2) * s4 + 39.657032F * (s4 * s4));
}

// These are quick, and good to some 2e-6. Angles are in radians.

inline Float4 FastCosine(Float4 angle)
{
    const Float4 turns = angle * 0.15915494F;
    return SineOfTurns(0.25F - Abs(turns - RoundToEven(turns)));
}
inline Float4 FastSine(Float4 angle)
{
    const Float4 turns = angle * 0.15915494F - 0.25F;
    return SineOfTurns(0.25F - Abs(turns - RoundToEven(turns)));
}
/// The angle of (x, y) from the x axis.
inline Float4 FastArcTangent(Float4 y, Float4 x)
{
    const Float4 slope = Abs(y / x);
    const Float4 t = slope > 1 ? Reciprocal(slope) : slope, u = t * t;
    const Float4 eighth =
        t *
        (0.99999946F +
         u * (-0.33326459F +
              u * (0.19881524F + u * (-0.13487266F + u * (0.083871357F + u * (-0.037013143F + u * 0.0078625083F))))));
    const Float4 quarter = slope > 1 ? 1.5707964F - eighth : eighth;
    const Float4 half = Int4(x) < 0 ? 3.1415927F - quarter : quarter; // also for -0
    return Int4(y) < 0 ? -half : half;
}

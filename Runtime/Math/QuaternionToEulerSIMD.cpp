/*
 * Computes three Euler angles at once by putting each into the form of an arctangent, one per
 * lane; the fourth lane is unused. The signs are taken off before the shared polynomial and put
 * back afterwards.
 */
#include "Runtime/Math/QuaternionToEulerSIMD.h"

#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"

namespace
{
/// The numbers may not be negative.
Float4 Arctangent(Float4 t)
{
    constexpr float kQuarterTurn = 1.57079633F;
    // Beyond 1 the polynomial gets 1 / t, and the result is taken from a quarter turn.
    const Float4 u = t <= 1.0F ? t : Reciprocal(t);
    const Float4 u2 = u * u;
    Float4 p = Splat(0.0078625083F);
    p = p * u2 - 0.0370131433F;
    p = p * u2 + 0.0838713571F;
    p = p * u2 - 0.13487266F;
    p = p * u2 + 0.198815241F;
    p = p * u2 - 0.333264589F;
    p = p * u2 + 0.999999464F;
    p *= u;
    return t <= 1.0F ? p : kQuarterTurn - p;
}
} // namespace

Float4 QuaternionToEulerSIMD(const Quaternionf& q, uint32_t order)
{
    if (order > kOrderZYX)
        return Float4{};
    const RotationOrderAxes axes = kRotationOrderAxes[order];
    const float a = q[axes.first], b = q[axes.middle], c = q[axes.last], w = q.w;
    const float e = axes.sign;

    // The first and the last angle are arctangents of n / d, the middle one is the arcsine of s.
    float s = 2.0F * (w * b - e * a * c);
    Float4 n, d;
    if (s * s > 0.999995947F)
    {
        // Here the last angle gets a numerator of 0, and the first takes the whole turn.
        n = Float4{2.0F * a * w, s, 0.0F, 0.0F};
        d = Float4{w * w - a * a, 1.0F, 1.0F, 1.0F};
    }
    else
    {
        n = Float4{2.0F * (w * a + e * b * c), s, 2.0F * (w * c + e * a * b), 0.0F};
        d = Float4{w * w - a * a - b * b + c * c, 1.0F, w * w + a * a - b * b - c * c, 1.0F};
    }
    s = s < 1.0F ? s > -1.0F ? s : -1.0F : 1.0F;
    Float4 t = Abs(n / d);
    // arcsin(s) is arctan(s / sqrt(1 - s * s)), so this replaces the quotient in the middle lane.
    t[1] = __builtin_fabsf(s) * ReciprocalSquareRoot(Splat(1.0F - s * s))[0];

    const Float4 angle = Arctangent(t);
    // Restores the quadrant as atan2 does: n = 1 and d = -1 give pi / 4 first, then 3 / 4 pi.
    const Float4 turned = SignBits(d) != 0 ? kPi - angle : angle;
    const Float4 result = Float4(Int4(turned) | SignBits(n));

    Float4 euler{};
    euler[axes.first] = result[0];
    euler[axes.middle] = result[1];
    euler[axes.last] = result[2];
    return euler;
}

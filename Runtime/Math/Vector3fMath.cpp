/*
 * Makes vectors orthonormal, turns them towards each other and normalises them over the whole
 * range of floats. Turning treats direction and length apart: the direction rotates about an axis
 * normal to both vectors, and the length changes linearly. That axis does not exist for parallel
 * vectors and is not unique for opposite ones, so each function branches on the cosine first.
 * Vectors too short to have a direction are moved in a straight line instead.
 */
#include "Runtime/Math/Vector3fMath.h"

#include "Runtime/Math/Angles.h"
#include "Runtime/Math/Matrix3x3f.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr float kTiny = 0.00001F;
// The cosine of about 0.0045 radians. Closer than this, the cross product is too short for a good
// axis, and `acos` loses its precision.
constexpr float kSameDirection = 0.99999F;

/// Any unit vector normal to a unit vector.
Vector3f GetNormalTo(const Vector3f& a)
{
    // Leaves out either x or z, so that the squares under the root add up to about a half or more
    // and the division is sound. (0, 0, 1) gives (0, -1, 0).
    if (std::abs(a.z) > 0.70710677F)
        return Vector3f(0.0F, -a.z, a.y) / std::sqrt(a.y * a.y + a.z * a.z);
    return Vector3f(-a.y, a.x, 0.0F) / std::sqrt(a.x * a.x + a.y * a.y);
}

Vector3f Rotate(const Vector3f& v, const Vector3f& axis, float angle)
{
    Matrix3x3f rotation;
    rotation.SetAxisAngle(axis, angle);
    return rotation.MultiplyVector3(v);
}

Vector3f MoveTowards(const Vector3f& current, const Vector3f& target, float maxDistance)
{
    const Vector3f way = target - current;
    const float squared = SqrMagnitude(way);
    // Returns the target itself, so that repeated calls arrive exactly and do not overshoot.
    if (squared <= maxDistance * maxDistance)
        return target;
    const float distance = std::sqrt(squared);
    return distance > kTiny ? current + way / distance * maxDistance : current;
}
} // namespace

void OrthoNormalize(Vector3f& a, Vector3f& b)
{
    a = NormalizeSafe(a, Vector3f::kXAxis);
    // Takes away the part along `a`, which must already be 1 long for this. With `a` = (1, 0, 0),
    // (3, 4, 0) becomes (0, 4, 0).
    b -= a * Dot(a, b);
    const float length = Magnitude(b);
    b = length < kTiny ? GetNormalTo(a) : b / length;
}

void OrthoNormalize(Vector3f& a, Vector3f& b, Vector3f& c)
{
    OrthoNormalize(a, b);
    c = c - a * Dot(a, c) - b * Dot(b, c);
    // `a` and `b` are normal unit vectors by now, so their cross product is a unit vector as well.
    c = NormalizeSafe(c, Cross(a, b));
}

Vector3f RotateTowards(const Vector3f& current, const Vector3f& target, float maxRadians, float maxLengthChange)
{
    const float length = Magnitude(current);
    const float targetLength = Magnitude(target);
    // Written with negations so that a NaN length ends up here, too.
    if (!(length > kTiny) || !(targetLength > kTiny))
        return MoveTowards(current, target, maxLengthChange);

    const Vector3f from = current / length;
    const Vector3f to = target / targetLength;
    const float cosine = Dot(from, to);
    Vector3f direction;
    if (cosine > kSameDirection)
    {
        // The last bit counts, too: it is a metre at a distance of 220.
        const float angle = Magnitude(to - from), turn = std::max(maxRadians, 0.0F);
        if (angle <= turn && std::abs(targetLength - length) <= maxLengthChange)
            return target;
        // `angle` is greater than `turn` here and so above 0, which rules out 0 / 0. For angles
        // this small the chord stands in for the arc.
        direction = angle > turn ? Normalize(from + (to - from) * (turn / angle)) : to;
    }
    else if (cosine < -kSameDirection)
        direction = Rotate(from, GetNormalTo(from), std::min(kPi, maxRadians));
    else
        direction = Rotate(from, Normalize(Cross(from, to)), std::min(std::acos(cosine), maxRadians));
    // Stops at the target's length: from 1 to 3 with a change of 0.5 gives 1.5, with a change of 5
    // it gives 3.
    const float newLength = targetLength > length ? length + std::min(maxLengthChange, targetLength - length)
                                                  : length - std::min(maxLengthChange, length - targetLength);
    return direction * newLength;
}

Vector3f SlerpVector3(const Vector3f& from, const Vector3f& to, float t)
{
    const float fromLength = Magnitude(from);
    const float toLength = Magnitude(to);
    if (fromLength < kTiny || toLength < kTiny)
        return Lerp(from, to, t);
    const float cosine = Dot(from, to) / (fromLength * toLength);
    if (cosine > kSameDirection)
        return Lerp(from, to, t);

    const Vector3f direction = from / fromLength;
    const float length = (1.0F - t) * fromLength + t * toLength;
    // Every plane through opposite vectors is equally good for the half turn, so an arbitrary
    // normal serves as the axis.
    if (cosine < -kSameDirection)
        return Rotate(direction, GetNormalTo(direction), kPi * t) * length;
    return Rotate(direction, Normalize(Cross(from, to)), std::acos(cosine) * t) * length;
}

NormalizedParts NormalizeIgnoringTinyParts(const Vector3f& v, float threshold)
{
    Vector3f kept = Vector3f::kZero;
    int largest = 0;
    for (int i = 0; i < 3; ++i)
    {
        // NaN fails this comparison and counts as 0, like the components up to the threshold.
        if (std::abs(v[i]) > threshold)
            kept[i] = v[i];
        if (std::abs(kept[i]) > std::abs(kept[largest]))
            largest = i;
    }
    const float amount = std::abs(kept[largest]);
    // A scale of 0 over an amount of 1 makes the reciprocal length 0 without a division by 0.
    if (amount == 0.0F)
        return {Vector3f::kYAxis, 0.0F, 1.0F};
    // Squares of the quotients can neither overflow nor vanish.
    const Vector3f quotients = kept / amount;
    // The largest quotient is 1 or -1, so the magnitude lies between 1 and the root of 3.
    const float scale = 1.0F / Magnitude(quotients);
    return {quotients * scale, scale, amount};
}

Vector3f NormalizeIgnoringTiny(const Vector3f& v, float threshold, float& reciprocalLength)
{
    const NormalizedParts parts = NormalizeIgnoringTinyParts(v, threshold);
    // For (0, 3, 4) the quotients are (0, 0.75, 1) with magnitude 1.25. The scale is 0.8, and 0.8
    // / 4 = 0.2 is 1 / 5.
    reciprocalLength = parts.scale / parts.largestComponent;
    return parts.direction;
}

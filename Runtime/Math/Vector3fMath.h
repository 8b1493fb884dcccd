#pragma once

#include "Runtime/Math/Vector3f.h"

/// Makes the vectors normal to each other and 1 long. The first keeps its direction. A vector of length 0, or one that
/// depends on those before it, gets any direction that fits.
void OrthoNormalize(Vector3f& a, Vector3f& b);
void OrthoNormalize(Vector3f& a, Vector3f& b, Vector3f& c);

inline float TriangleArea(const Vector3f& a, const Vector3f& b, const Vector3f& c)
{
    return 0.5F * Magnitude(Cross(b - a, c - a));
}

/// Turns and stretches a vector towards another, by so much at most.
Vector3f RotateTowards(const Vector3f& current, const Vector3f& target, float maxRadians, float maxLengthChange);

/// Turns from one direction to the other. `t` may lie outside 0 ... 1.
Vector3f SlerpVector3(const Vector3f& from, const Vector3f& to, float t);

/// A direction of length 1, however small or large the vector is.
struct NormalizedParts
{
    Vector3f direction;
    float scale;            ///< largestComponent / length. 0 for a vector without length
    float largestComponent; ///< its amount
};
/// Components up to the threshold count as 0. The direction of zero is up.
NormalizedParts NormalizeIgnoringTinyParts(const Vector3f& v, float threshold);
Vector3f NormalizeIgnoringTiny(const Vector3f& v, float threshold, float& reciprocalLength);

#pragma once

#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Keyframe.h"
#include "Runtime/Math/Vector2f.h"

/// a·x³ + b·x² + c·x + d: a segment of a polynomial curve, with x = 0 at its start.
struct CubicPolynomial
{
    /// Evaluates at one place, or at four.
    template <class T>
    T Evaluate(T x) const
    {
        return ((a * x + b) * x + c) * x + d;
    }
    CubicPolynomial operator*(float s) const { return {a * s, b * s, c * s, d * s}; }

    // When F is the result, x·F(x) is the integral from 0, and x²·F(x) the integral of that.

    CubicPolynomial Integrate() const { return {a * 0.25F, b * (1.0F / 3), c * 0.5F, d}; }
    CubicPolynomial DoubleIntegrate() const { return {a * 0.05F, b * (1.0F / 12), c * (1.0F / 6), d * 0.5F}; }

    /// The part of an unweighted animation curve between two keys.
    static CubicPolynomial BetweenKeys(const Keyframe& left, const Keyframe& right);

    float a, b, c, d;
};

/// The real roots of a·x³ + b·x² + c·x + d, to a float's precision. Returns how many there are.
int CubicPolynomialRoots(float (&roots)[3], double a, double b, double c, double d);

/// Widens a range (x to y) to hold the values.
Vector2f MergeMinMax4(Vector2f minMax, Float4 values);

/// Widens the range to hold an integrated segment from `start` to `end`. `integral(time)` is its value.
template <class Integral>
void MergeIntegratedSegment(Vector2f& minMax, const CubicPolynomial& integrated, float start, float end,
                            Integral integral)
{
    Float4 values = Splat(integral(end));
    float roots[3]; // of the derivative: where the integral turns
    const int count = CubicPolynomialRoots(roots, 4 * integrated.a, 3 * integrated.b, 2 * integrated.c, integrated.d);
    for (int i = 0; i < count; ++i)
    {
        if (roots[i] >= 0 && start + roots[i] < end)
            values[i] = integral(start + roots[i]);
    }
    minMax = MergeMinMax4(minMax, values);
}

/// The range of a function that is 0 at 0, from samples up to 1.
template <class Function>
Vector2f SampleMinMax(Function function)
{
    Vector2f minMax(0, 0);
    for (int i = 1; i <= 20; i += 4)
        minMax = MergeMinMax4(minMax, Float4{function(0.05F * i), function(0.05F * (i + 1)), function(0.05F * (i + 2)),
                                             function(0.05F * (i + 3))});
    return minMax;
}

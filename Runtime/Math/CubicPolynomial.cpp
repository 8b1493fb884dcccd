/*
 * Turns the stretch between two keys into polynomial coefficients, finds real roots, and widens
 * ranges. The cubic solver finds one root in double precision, divides it out and leaves the
 * remaining quadratic to the float solver.
 */
#include "Runtime/Math/CubicPolynomial.h"

#include "Runtime/Math/CurveSegment.h"

#include <algorithm>
#include <cmath>

CubicPolynomial CubicPolynomial::BetweenKeys(const Keyframe& left, const Keyframe& right)
{
    const CurveStep step = GetCurveStep(left, right, 0);
    if (step != kNoStep)
        return {0, 0, 0, step == kHoldLeft ? left.value : right.value};

    // The lower limit keeps the divisions finite for keys at the same time. Values 0 and 1 two
    // seconds apart with flat slopes give a = -0.25 and b = 0.75, which is 1 again at x = 2.
    const float dt = std::max(right.time - left.time, 0.0001F);
    const float dv = right.value - left.value;
    const float m0 = left.outSlope * dt;
    const float m1 = right.inSlope * dt;
    return {(m0 + m1 - 2 * dv) / (dt * dt * dt), (3 * dv - 2 * m0 - m1) / (dt * dt), left.outSlope, left.value};
}

namespace
{
/// The greatest one, if there are several.
double FindRoot(double a, double b, double c, double d)
{
    const double p = b / (3 * a);
    const double q = c / (3 * a) - p * p;
    const double r = p * p * p - p * c / (2 * a) + d / (2 * a);
    const double discriminant = q * q * q + r * r;
    if (discriminant > 0)
    {
        // Of the two cubes, -r plus or minus the root, the one whose terms do not cancel each other.
        const double u = std::cbrt(-r - std::copysign(std::sqrt(discriminant), r));
        return u - q / u - p;
    }
    const double length = std::sqrt(-q * q * q);
    if (length == 0)
        return -p; // three roots in one place
    // Rounding can push the quotient just past 1, where acos would give NaN.
    const double angle = std::acos(std::clamp(-r / length, -1.0, 1.0));
    return 2 * std::sqrt(-q) * std::cos(angle / 3) - p;
}

int QuadraticRoots(float* roots, float a, float b, float c)
{
    constexpr float kNothing = 1e-5F;
    if (std::abs(a) < kNothing)
    {
        // Without a slope there is no single root, so none is reported, even if c is 0 too.
        if (std::abs(b) <= kNothing)
            return 0;
        roots[0] = -c / b;
        return 1;
    }
    const float discriminant = b * b - 4 * a * c;
    if (discriminant < 0)
        return 0;
    const float root = std::sqrt(discriminant);
    // A discriminant of 0 stores the same root twice and counts two.
    roots[0] = (root - b) * (0.5F / a);
    roots[1] = (-root - b) * (0.5F / a);
    return 2;
}
} // namespace

int CubicPolynomialRoots(float (&roots)[3], double a, double b, double c, double d)
{
    if (std::abs(a) < 1e-4F)
        return QuadraticRoots(roots, float(b), float(c), float(d));
    // For x³ - 6x² + 11x - 6 this finds 3; dividing it out leaves x² - 3x + 2 with the roots 2 and
    // 1.
    const double root = FindRoot(a, b, c, d);
    roots[0] = float(root);
    return 1 + QuadraticRoots(roots + 1, float(a), float(a * root + b), float((a * root + b) * root + c));
}

Vector2f MergeMinMax4(Vector2f minMax, Float4 values)
{
    for (int i = 0; i < 4; ++i)
        minMax = Vector2f(std::min(minMax.x, values[i]), std::max(minMax.y, values[i]));
    return minMax;
}

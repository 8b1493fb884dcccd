#pragma once

#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/CubicPolynomial.h"

/// An animation curve over times from 0 to 1 with at most three keys, prepared for many evaluations and for its
/// integral. Particles have most of their curves in this form, and evaluate four of them at a time by its fields.
///
///     TwoSegmentPolynomialCurve speed;
///     if (speed.BuildFromCurve(curve, 1))
///     {
///         speed.Integrate();
///         distance = speed.EvaluateIntegrated(age);
///     }
///
/// Each of the three evaluations belongs to one state: as built, after Integrate, or after DoubleIntegrate.
struct TwoSegmentPolynomialCurve
{
    static bool IsValid(const AnimationCurve& curve);

    /// False, and nothing is written, when the curve does not fit.
    bool BuildFromCurve(const AnimationCurve& curve, float scale);
    void Integrate();
    void DoubleIntegrate();

    float Evaluate(float t) const
    {
        return t <= timeValue ? segments[0].Evaluate(t) : segments[1].Evaluate(t - timeValue);
    }
    float EvaluateIntegrated(float t) const
    {
        const float t0 = t < timeValue ? t : timeValue;
        const float t1 = t - t0;
        return segments[0].Evaluate(t0) * t0 + segments[1].Evaluate(t1) * t1;
    }
    float EvaluateDoubleIntegrated(float t) const
    {
        const float t0 = t < timeValue ? t : timeValue;
        const float t1 = t - t0;
        return segments[0].Evaluate(t0) * t0 * t0 + segments[1].Evaluate(t1) * t1 * t1 + t1 * velocityValue;
    }

    // The least and the greatest value from 0 to 1.

    Vector2f FindMinMaxIntegrated() const;
    Vector2f FindMinMaxDoubleIntegrated() const;

    CubicPolynomial segments[2];
    float timeValue;     ///< where the second segment begins
    float velocityValue; ///< the integral up to there, after DoubleIntegrate
};

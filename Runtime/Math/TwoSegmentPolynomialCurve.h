#pragma once

#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/CubicPolynomial.h"

/// An animation curve over times from 0 to 1 with at most three keys, prepared for many evaluations and for its
/// integral. Particles have most of their curves in this form.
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

    /// Returns false, and leaves the polynomial alone, when the curve does not fit.
    bool BuildFromCurve(const AnimationCurve& curve, float scale);
    void Integrate();
    void DoubleIntegrate();

    /// After 1, the last segment goes on.
    float Evaluate(float t) const
    {
        return timeValue <= (t < kLastStart ? t : kLastStart) ? segments[1].Evaluate(t - timeValue)
                                                              : segments[0].Evaluate(t);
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

    // The same at four times.

    Float4 Evaluate4(Float4 t) const
    {
        const Int4 isSecond = (t < kLastStart ? t : Splat(kLastStart)) >= timeValue;
        const auto select = [&](float CubicPolynomial::*factor)
        { return isSecond ? Splat(segments[1].*factor) : Splat(segments[0].*factor); };
        const Float4 x = isSecond ? t - timeValue : t;
        return ((select(&CubicPolynomial::a) * x + select(&CubicPolynomial::b)) * x + select(&CubicPolynomial::c)) * x +
               select(&CubicPolynomial::d);
    }
    Float4 EvaluateIntegrated4(Float4 t) const
    {
        const Float4 t0 = t < timeValue ? t : Splat(timeValue);
        const Float4 t1 = t - t0;
        return segments[0].Evaluate(t0) * t0 + segments[1].Evaluate(t1) * t1;
    }
    Float4 EvaluateDoubleIntegrated4(Float4 t) const
    {
        const Float4 t0 = t < timeValue ? t : Splat(timeValue);
        const Float4 t1 = t - t0;
        return segments[0].Evaluate(t0) * t0 * t0 + segments[1].Evaluate(t1) * t1 * t1 + t1 * velocityValue;
    }

    // The least and the greatest value from 0 to 1.

    Vector2f FindMinMaxIntegrated() const;
    Vector2f FindMinMaxDoubleIntegrated() const;

    CubicPolynomial segments[2];
    float timeValue;     ///< where the second segment begins
    float velocityValue; ///< after DoubleIntegrate, the integral up to the second segment

private:
    static constexpr float kLastStart = 0.99999F; ///< a second segment that begins later lasts for no time
};

/*
 * Converts a curve of at most three keys into two cubics and integrates them in place.
 * `BuildFromCurve` comes first, then either `Integrate` or `DoubleIntegrate`, once, since each
 * overwrites the segments. An integrated segment is stored divided by its time, or by the square
 * of it, and the evaluations multiply this back. The searches for extremes need the matching
 * state.
 */
#include "Runtime/Math/TwoSegmentPolynomialCurve.h"

#include "Runtime/Math/CurveSegment.h"

#include <algorithm>
#include <cmath>

bool TwoSegmentPolynomialCurve::IsValid(const AnimationCurve& curve)
{
    constexpr float kTimeTolerance = 0.0001F;
    const dynamic_array<Keyframe>& keys = curve.GetKeys();
    // A single key is constant, so its time does not matter.
    if (keys.size() < 2)
        return true;
    if (keys.size() > 3)
        return false;
    const Keyframe& last = keys.back();
    const Keyframe& beforeLast = keys[keys.size() - 2];
    // A step at the end would be lost: its value lasts for no time.
    if (std::abs(last.value - beforeLast.value) > 1e-9F && GetCurveStep(beforeLast, last, 0) != kNoStep)
        return false;
    // `Evaluate` takes the first segment to begin at 0 and the last to end at 1. Weighted tangents
    // would not give a cubic in time.
    return std::abs(keys[0].time) <= kTimeTolerance && std::abs(last.time - 1) <= kTimeTolerance &&
           std::none_of(keys.begin(), keys.end(), [](const Keyframe& key) { return key.weightedMode != kNotWeighted; });
}

bool TwoSegmentPolynomialCurve::BuildFromCurve(const AnimationCurve& curve, float scale)
{
    if (!IsValid(curve))
        return false;
    const dynamic_array<Keyframe>& keys = curve.GetKeys();
    *this = {};
    // With fewer than three keys the first segment covers the whole range.
    timeValue = 1;
    if (keys.size() == 1)
        segments[0].d = keys[0].value;
    else if (keys.size() > 1)
        segments[0] = CubicPolynomial::BetweenKeys(keys[0], keys[1]);
    segments[1] = segments[0];
    if (keys.size() == 3)
    {
        segments[1] = CubicPolynomial::BetweenKeys(keys[1], keys[2]);
        timeValue = keys[1].time;
    }
    // Scaling the coefficients scales the values and, later, their integrals alike.
    for (CubicPolynomial& segment : segments)
        segment = segment * scale;
    return true;
}

void TwoSegmentPolynomialCurve::Integrate()
{
    for (CubicPolynomial& segment : segments)
        segment = segment.Integrate();
}

void TwoSegmentPolynomialCurve::DoubleIntegrate()
{
    // Must come before the loop, which overwrites the first segment. A constant 2 up to time 0.5
    // gives 2 * 0.5 = 1, and the second segment then adds 1 for each unit of its own time.
    velocityValue = segments[0].Integrate().Evaluate(timeValue) * timeValue;
    for (CubicPolynomial& segment : segments)
        segment = segment.DoubleIntegrate();
}

Vector2f TwoSegmentPolynomialCurve::FindMinMaxIntegrated() const
{
    // The integral is 0 at time 0, so 0 always belongs to the range.
    Vector2f minMax(0, 0);
    const auto integral = [this](float t) { return EvaluateIntegrated(t); };
    MergeIntegratedSegment(minMax, segments[0], 0, timeValue, integral);
    MergeIntegratedSegment(minMax, segments[1], timeValue, 1, integral);
    return minMax;
}

Vector2f TwoSegmentPolynomialCurve::FindMinMaxDoubleIntegrated() const
{
    return SampleMinMax([this](float t) { return EvaluateDoubleIntegrated(t); });
}

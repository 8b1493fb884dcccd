#pragma once

#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/CubicPolynomial.h"

/// Does the same as TwoSegmentPolynomialCurve for curves of up to eight segments, which may begin after 0 and end
/// before 1.
struct PolynomialCurve
{
    static constexpr int kMaxSegments = 8;

    enum Suitability
    {
        kSuitable,
        kRepeatsBefore, ///< and does not begin at 0
        kRepeatsAfter,  ///< and does not end at 1
        kTooManySegments
    };
    static Suitability CheckSuitability(const AnimationCurve& curve);

    /// Ignores weights, and keeps the first and last value outside of the keys. Returns false when the curve takes too
    /// many segments.
    bool BuildFromCurve(const AnimationCurve& curve, float scale);
    void Integrate();
    void DoubleIntegrate();

    float Evaluate(float t) const
    {
        const int i = FindSegment(t);
        return segments[i].Evaluate(t - GetStart(i));
    }
    float EvaluateIntegrated(float t) const
    {
        const int i = FindSegment(t);
        const float x = t - GetStart(i);
        return segments[i].Evaluate(x) * x + integrationCache[i];
    }
    float EvaluateDoubleIntegrated(float t) const
    {
        const int i = FindSegment(t);
        const float x = t - GetStart(i);
        return (segments[i].Evaluate(x) * x + integrationCache[i]) * x + doubleIntegrationCache[i];
    }

    // The least and the greatest value from 0 to 1.

    Vector2f FindMinMaxIntegrated() const;
    Vector2f FindMinMaxDoubleIntegrated() const;

    CubicPolynomial segments[kMaxSegments];
    float integrationCache[kMaxSegments];       ///< the integral up to the segment
    float doubleIntegrationCache[kMaxSegments]; ///< and the integral of that
    float times[kMaxSegments];                  ///< where the segments end
    int32_t segmentCount;

private:
    float GetStart(int i) const { return i > 0 ? times[i - 1] : 0.0F; }
    int FindSegment(float t) const
    {
        int i = 0;
        while (i < segmentCount - 1 && times[i] < t)
            ++i;
        return i;
    }
    void AddSegment(const CubicPolynomial& segment, float end);
    void IntegrateUpToSegments();
};

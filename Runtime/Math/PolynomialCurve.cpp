/*
 * Turns an animation curve over 0 to 1 into a few cubic segments, so that its value, integral or
 * double integral can be computed directly. BuildFromCurve comes first. One call to Integrate or
 * DoubleIntegrate may then follow, which replaces the segments in place and fills the caches that
 * the matching evaluation reads.
 */
#include "Runtime/Math/PolynomialCurve.h"

#include <algorithm>

namespace
{
constexpr float kEnd = 1.01F; // of the last segment, so that 1 lies within

bool IsRepeating(int32_t wrapMode)
{
    return wrapMode < kCurveClamp;
}
} // namespace

// Counts segments the way BuildFromCurve does: one between two neighbouring keys, plus a constant
// one for a gap at either end. Only a gap makes the wrap mode matter.
PolynomialCurve::Suitability PolynomialCurve::CheckSuitability(const AnimationCurve& curve)
{
    const dynamic_array<Keyframe>& keys = curve.GetKeys();
    if (keys.empty())
        return kSuitable;
    size_t count = keys.size() - 1;
    if (keys[0].time != 0)
    {
        if (IsRepeating(curve.GetPreInfinity()))
            return kRepeatsBefore;
        ++count;
    }
    if (keys.back().time != 1)
    {
        if (IsRepeating(curve.GetPostInfinity()))
            return kRepeatsAfter;
        ++count;
    }
    return count > kMaxSegments ? kTooManySegments : kSuitable;
}

void PolynomialCurve::AddSegment(const CubicPolynomial& segment, float end)
{
    segments[segmentCount] = segment;
    times[segmentCount++] = end;
}

// Two keys at 0.25 and 0.5 give three segments, which end at 0.25, 0.5 and kEnd. When it returns
// false, the old contents are already cleared.
bool PolynomialCurve::BuildFromCurve(const AnimationCurve& curve, float scale)
{
    const dynamic_array<Keyframe>& keys = curve.GetKeys();
    *this = {};
    if (keys.size() <= 1)
    {
        // Without keys the curve is the constant 1, which `scale` still multiplies below.
        AddSegment({0, 0, 0, keys.empty() ? 1 : keys[0].value}, kEnd);
    }
    else
    {
        const bool isLate = keys[0].time != 0;
        const bool isShort = keys.back().time != 1;
        if (keys.size() - 1 + isLate + isShort > kMaxSegments)
            return false;
        if (isLate)
            AddSegment({0, 0, 0, keys[0].value}, keys[0].time);
        for (size_t i = 1; i < keys.size(); ++i)
            AddSegment(CubicPolynomial::BetweenKeys(keys[i - 1], keys[i]), keys[i].time);
        if (isShort)
            AddSegment({0, 0, 0, keys.back().value}, kEnd);
        times[segmentCount - 1] = kEnd;
    }
    for (int i = 0; i < segmentCount; ++i)
        segments[i] = segments[i] * scale;
    return true;
}

/// Call it while the segments are as built.
void PolynomialCurve::IntegrateUpToSegments()
{
    for (int i = 1; i < segmentCount; ++i)
    {
        // An integrated segment is stored divided by x, so that it still fits a cubic; hence the
        // factor `length` here and in EvaluateIntegrated.
        const float length = times[i - 1] - GetStart(i - 1);
        integrationCache[i] = integrationCache[i - 1] + segments[i - 1].Integrate().Evaluate(length) * length;
    }
}

void PolynomialCurve::Integrate()
{
    // The caches need the original segments, so this has to run before they are replaced.
    IntegrateUpToSegments();
    for (CubicPolynomial& segment : segments)
        segment = segment.Integrate();
}

void PolynomialCurve::DoubleIntegrate()
{
    IntegrateUpToSegments();
    for (CubicPolynomial& segment : segments)
        segment = segment.DoubleIntegrate();
    for (int i = 1; i < segmentCount; ++i)
    {
        const float length = std::max(times[i - 1] - GetStart(i - 1), 0.0F);
        // The segments are already divided by x twice here. For a constant 2 up to 0.5 the stored
        // value is 1, and the cache gets (1 * 0.5 + 0) * 0.5 = 0.25.
        doubleIntegrationCache[i] = doubleIntegrationCache[i - 1] +
                                    (segments[i - 1].Evaluate(length) * length + integrationCache[i - 1]) * length;
    }
}

Vector2f PolynomialCurve::FindMinMaxIntegrated() const
{
    Vector2f minMax(0, 0);
    // The last segment ends at kEnd, so its range is cut back to 1.
    for (int i = 0; i < segmentCount; ++i)
        MergeIntegratedSegment(minMax, segments[i], GetStart(i), std::min(times[i], 1.0F),
                               [this](float t) { return EvaluateIntegrated(t); });
    return minMax;
}

Vector2f PolynomialCurve::FindMinMaxDoubleIntegrated() const
{
    return SampleMinMax([this](float t) { return EvaluateDoubleIntegrated(t); });
}

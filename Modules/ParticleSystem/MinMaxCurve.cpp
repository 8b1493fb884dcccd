/*
 * Sets up curves that are a constant, a curve, or a span between two of either, and finds the
 * range of their values and integrals. Keyed curves live in blocks made on demand, each with a
 * polynomial built from its keys and m_Scalar. EnsureCurveData rebuilds these polynomials, so it
 * has to run after a change of mode, keys or scalar. The range methods give the minimum in x and
 * the maximum in y.
 */
#include "Modules/ParticleSystem/MinMaxCurve.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace
{
Vector2f Widen(Vector2f range, float value)
{
    return {std::min(range.x, value), std::max(range.y, value)};
}

/// All values that the curve takes from its first to its last key.
Vector2f CalculateCurveValueRange(Vector2f range, const AnimationCurve& curve)
{
    const dynamic_array<Keyframe>& keys = curve.GetKeys();
    if (keys.empty())
        return range;
    range = Widen(range, keys[0].value);
    for (size_t i = 1; i < keys.size(); ++i)
    {
        // Between keys the curve may go beyond both of their values, so the points where its slope
        // is zero count too. Positions are measured in time from the left key.
        const CubicPolynomial segment = CubicPolynomial::BetweenKeys(keys[i - 1], keys[i]);
        const float length = keys[i].time - keys[i - 1].time;
        const auto turn = [&](float u)
        {
            if (u >= 0 && u < length)
                range = Widen(range, segment.Evaluate(u));
        };
        // The slope is a * u * u + b * u + segment.c. For 4u - 4u² on a length of 1, a is 0 and b
        // is -8, so the turn is at -4 / -8 = 0.5 with a value of 1, though both keys are 0. Nearly
        // zero factors take the simpler branches, which avoids dividing by them.
        const float a = 3 * segment.a, b = 2 * segment.b;
        const float discriminant = b * b - 4 * a * segment.c;
        if (std::abs(a) < 1e-5F)
        {
            if (std::abs(b) > 1e-5F)
                turn(-segment.c / b);
        }
        else if (discriminant >= 0)
        {
            turn((-b + std::sqrt(discriminant)) / (2 * a));
            turn((-b - std::sqrt(discriminant)) / (2 * a));
        }
        range = Widen(range, segment.Evaluate(length));
    }
    return range;
}
} // namespace

void MinMaxCurve::SetDefaultCurve(AnimationCurve& curve, float scalar)
{
    // The curve is multiplied by the scalar, so a flat 1 stands for the scalar itself.
    const float value = std::abs(scalar) > 1e-6F ? 1 : 0;
    const Keyframe keys[] = {{0, value}, {1, value}};
    curve.AssignKeys(std::begin(keys), std::end(keys));
}

AnimationCurve& MinMaxCurve::GetOrCreate(OnDemand<Block>& block, float scalar)
{
    // An existing curve is kept as it is; the scalar only matters for a new one.
    if (!block)
        SetDefaultCurve(block.GetOrCreate().curve, scalar);
    return block->curve;
}

void MinMaxCurve::Reset(Mode mode, float scalar, float startValue, float endValue)
{
    m_Mode = mode;
    m_Scalar = m_MinScalar = scalar;
    const float slope = endValue - startValue;
    Keyframe ramp[] = {{0, startValue}, {1, endValue}};
    // The keys are 1 apart in time, so the difference in value is also the slope that makes the
    // ramp straight.
    ramp[0].outSlope = ramp[1].inSlope = slope;
    for (OnDemand<Block>* block : {&m_Max, &m_Min})
    {
        // Only curves that the mode uses get the ramp. Another block goes back to the default if
        // it exists, but is not created for that.
        if (mode == kTwoCurves || (mode == kCurve && block == &m_Max))
            GetOrCreate(*block, scalar).AssignKeys(std::begin(ramp), std::end(ramp));
        else if (*block)
            SetDefaultCurve((*block)->curve, scalar);
    }
    EnsureCurveData();
}

void MinMaxCurve::EnsureCurveData()
{
    // Stays false on an early return, so an outdated polynomial is not taken for a current one.
    m_IsOptimized = false;
    if (!HasCurves())
        return;
    GetOrCreate(m_Max, m_Scalar);
    bool isOptimized = m_Max->polynomial.BuildFromCurve(m_Max->curve, m_Scalar);
    if (m_Mode == kTwoCurves)
    {
        GetOrCreate(m_Min, m_MinScalar);
        // Both curves are scaled by m_Scalar. One that cannot be built in the optimized form makes
        // the pair count as not optimized.
        isOptimized = isOptimized && m_Min->polynomial.BuildFromCurve(m_Min->curve, m_Scalar);
    }
    m_IsOptimized = isOptimized;
}

void MinMaxCurve::SetScalar(float scalar)
{
    m_Scalar = scalar;
    EnsureCurveData();
}

void MinMaxCurve::Limit(const SettingRange<float>& range)
{
    float scalar = m_Scalar;
    range.Limit(scalar);
    // Setting the scalar rebuilds the polynomials, so this is done only if the limit changed it.
    // m_MinScalar is not built into them and needs no rebuild.
    if (scalar < m_Scalar || scalar > m_Scalar)
        SetScalar(scalar);
    range.Limit(m_MinScalar);
}

float MinMaxCurve::Evaluate(float time, float random) const
{
    // The evaluator works on several values at once, so one is spread over all lanes and the first
    // result taken.
    return MinMaxCurveEvaluator(*this)(Splat(time), Splat(random))[0];
}

// --- Ranges ---

Vector2f MinMaxCurve::GetValueRange() const
{
    // A constant's range includes 0: 5 gives 0 to 5, and -3 gives -3 to 0.
    if (m_Mode == kConstant)
        return Widen({0, 0}, m_Scalar);
    if (!HasCurves())
        return Widen({m_Scalar, m_Scalar}, m_MinScalar);
    // Starts inverted, so the first key replaces both ends, and a range that is still inverted
    // afterwards shows that there were no keys.
    Vector2f range = CalculateCurveValueRange({INFINITY, -INFINITY}, m_Max->curve);
    if (m_Mode == kTwoCurves)
        range = CalculateCurveValueRange(range, m_Min->curve);
    if (range.x > range.y)
        return {0, 0}; // no keys: there is no value but this
    // Widening puts the ends in order for a negative scalar: 0.5 to 2 times -3 gives -6 to -1.5.
    return Widen({range.x * m_Scalar, range.x * m_Scalar}, range.y * m_Scalar);
}

/// `weight` is what a constant of 1 gives, `find` looks at a polynomial of either kind.
template <class Find>
Vector2f MinMaxCurve::FindIntegratedRange(float weight, Find find) const
{
    const float scalar = m_Scalar * weight, minScalar = m_MinScalar * weight;
    if (m_Mode == kConstant)
        return Widen({0, 0}, scalar);
    if (!HasCurves())
        return Widen({scalar, scalar}, minScalar);
    const auto findIn = [&](const Block& block)
    {
        if (m_IsOptimized)
            return find(block.polynomial);
        // Without the optimized form, a general polynomial is built for this call alone, with the
        // same scalar.
        PolynomialCurve general = {};
        general.BuildFromCurve(block.curve, m_Scalar);
        return find(general);
    };
    const Vector2f range = findIn(*m_Max);
    if (m_Mode == kCurve)
        return range;
    const Vector2f other = findIn(*m_Min);
    return Widen(Widen(range, other.x), other.y);
}

Vector2f MinMaxCurve::GetIntegratedRange() const
{
    return FindIntegratedRange(1,
                               [](auto polynomial)
                               {
                                   // The polynomial is passed by value, so integrating it leaves
                                   // the one in the block unchanged.
                                   polynomial.Integrate();
                                   return polynomial.FindMinMaxIntegrated();
                               });
}

Vector2f MinMaxCurve::GetDoubleIntegratedRange() const
{
    // A constant integrated twice over a time from 0 to 1 gives half of itself, so 4 yields 0 to
    // 2.
    return FindIntegratedRange(0.5F,
                               [](auto polynomial)
                               {
                                   polynomial.DoubleIntegrate();
                                   return polynomial.FindMinMaxDoubleIntegrated();
                               });
}

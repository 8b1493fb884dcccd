#pragma once

#include "Modules/ParticleSystem/MinMaxCurve.h"
#include "Runtime/Math/Float4.h"

/// The forms of a curve: its value at a time, or its integral, or the integral of that, from 0 up to the time.
enum CurveForm
{
    kCurveValue,
    kCurveIntegral,
    kCurveDoubleIntegral
};

/// Evaluates a setting for four particles at a time:
///
///     MinMaxCurveEvaluator speed(module.speed);
///     for (size_t i = first; i < end; i += 4)
///         Add(velocities + i, speed(times(i), randoms(i)));
///
/// Make one in each call of a kernel: it remembers where it was last, so threads can't share it.
template <CurveForm kForm = kCurveValue>
class MinMaxCurveEvaluator
{
public:
    explicit MinMaxCurveEvaluator(const MinMaxCurve& curve)
        : m_Mode(curve.GetMode())
        , m_IsOptimized(curve.IsOptimized())
        , m_Scalar(curve.GetScalar())
        , m_MinScalar(curve.GetMinScalar())
    {
        if (!curve.HasCurves())
            return;
        m_Max.Prepare(curve.GetMaxCurve(), curve.GetMaxPolynomial(), m_IsOptimized, m_Scalar);
        if (m_Mode == MinMaxCurve::kTwoCurves)
            m_Min.Prepare(curve.GetMinCurve(), curve.GetMinPolynomial(), m_IsOptimized, m_Scalar);
    }

    Float4 operator()(Float4 times, Float4 randoms)
    {
        switch (m_Mode)
        {
        case MinMaxCurve::kConstant:
            return IntegrateConstant(Splat(m_Scalar), times);
        case MinMaxCurve::kCurve:
            return m_Max.Evaluate(times, m_IsOptimized, m_Scalar);
        case MinMaxCurve::kTwoCurves:
        {
            const Float4 min = m_Min.Evaluate(times, m_IsOptimized, m_Scalar);
            return min + (m_Max.Evaluate(times, m_IsOptimized, m_Scalar) - min) * randoms;
        }
        default:
            return IntegrateConstant(m_MinScalar + (m_Scalar - m_MinScalar) * randoms, times);
        }
    }

private:
    static Float4 IntegrateConstant(Float4 constants, Float4 times)
    {
        if constexpr (kForm == kCurveValue)
            return constants;
        else if constexpr (kForm == kCurveIntegral)
            return constants * times;
        else
            return constants * times * times * 0.5F;
    }

    /// The data of one of the two curves.
    struct Side
    {
        void Prepare(const AnimationCurve& source, const TwoSegmentPolynomialCurve& quickForm, bool isOptimized,
                     float scalar)
        {
            curve = &source;
            if (isOptimized)
            {
                polynomial = quickForm;
                if constexpr (kForm == kCurveIntegral)
                    polynomial.Integrate();
                else if constexpr (kForm == kCurveDoubleIntegral)
                    polynomial.DoubleIntegrate();
            }
            else if constexpr (kForm != kCurveValue)
            {
                general = {}; // stays so when there are too many keys
                general.BuildFromCurve(source, scalar);
                if constexpr (kForm == kCurveIntegral)
                    general.Integrate();
                else
                    general.DoubleIntegrate();
            }
        }

        Float4 Evaluate(Float4 times, bool isOptimized, float scalar)
        {
            if constexpr (kForm == kCurveValue)
                return isOptimized ? polynomial.Evaluate4(times)
                                   : ForEachLane(times, [&](float t) { return curve->Evaluate(t, &general); }) * scalar;
            else if constexpr (kForm == kCurveIntegral)
                return isOptimized ? polynomial.EvaluateIntegrated4(times)
                                   : ForEachLane(times, [&](float t) { return general.EvaluateIntegrated(t); });
            else
                return isOptimized ? polynomial.EvaluateDoubleIntegrated4(times)
                                   : ForEachLane(times, [&](float t) { return general.EvaluateDoubleIntegrated(t); });
        }

        template <class Function>
        static Float4 ForEachLane(Float4 times, Function function)
        {
            return Float4{function(times[0]), function(times[1]), function(times[2]), function(times[3])};
        }

        const AnimationCurve* curve;
        TwoSegmentPolynomialCurve polynomial;
        std::conditional_t<kForm == kCurveValue, AnimationCurve::EvalCache, PolynomialCurve> general;
    };

    MinMaxCurve::Mode m_Mode;
    bool m_IsOptimized;
    float m_Scalar;
    float m_MinScalar;
    Side m_Max;
    Side m_Min;
};

MinMaxCurveEvaluator(const MinMaxCurve&)->MinMaxCurveEvaluator<kCurveValue>;

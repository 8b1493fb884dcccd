#pragma once

#include "Modules/ParticleSystem/OnDemand.h"
#include "Modules/ParticleSystem/SettingRange.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/PolynomialCurve.h"
#include "Runtime/Math/TwoSegmentPolynomialCurve.h"

struct ScriptingMinMaxCurve;

/// A setting that may change over a particle's life, and differ from particle to particle: the size, a force, a rate.
///
///     size.Reset(MinMaxCurve::kCurve, 3);   // rises from 0 to 3
///     const float now = size.Evaluate(agePercent * 0.01F, random);
///
/// Times go from 0 to 1, and so do the random values that pick between two constants or two curves. Kernels evaluate
/// through a MinMaxCurveEvaluator. Any number of threads may read; writers must wait for the system's job first.
class MinMaxCurve
{
public:
    /// Tells what the setting consists of. Any other number in a file or a script counts as two constants.
    enum Mode : uint16_t
    {
        kConstant,
        kCurve,
        kTwoCurves,
        kTwoConstants
    };

    static const char* GetTypeString() { return "MinMaxCurve"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    explicit MinMaxCurve(float constant = 1) : m_Scalar(constant), m_MinScalar(constant) {}
    /// Makes the curve that Reset would.
    MinMaxCurve(Mode mode, float scalar, float startValue = 0, float endValue = 1)
    {
        Reset(mode, scalar, startValue, endValue);
    }

    /// Sets the mode. Both constants become `scalar`. Curves run straight from one value to the other, times `scalar`.
    void Reset(Mode mode, float scalar, float startValue = 0, float endValue = 1);

    Mode GetMode() const { return m_Mode; }
    bool HasCurves() const { return m_Mode == kCurve || m_Mode == kTwoCurves; }
    bool HasTwoValues() const { return m_Mode >= kTwoCurves; }
    /// Whether all values are 0, so that there is nothing to do.
    bool IsZero() const { return m_Scalar == 0 && !(m_Mode == kTwoConstants && m_MinScalar != 0); }
    /// The constant, the upper one of two, or the number by which curves are multiplied.
    float GetScalar() const { return m_Scalar; }
    /// The lower constant of two.
    float GetMinScalar() const { return m_MinScalar; }
    void SetScalar(float scalar);
    void SetMinScalar(float scalar) { m_MinScalar = scalar; }
    /// Keeps both constants within limits.
    void Limit(const SettingRange<float>& range);

    // The curves without the multiplier. They exist in the modes that use them.

    const AnimationCurve& GetMaxCurve() const { return m_Max->curve; }
    const AnimationCurve& GetMinCurve() const { return m_Min->curve; }

    /// Whether the quick forms can be used, which have the multiplier in them.
    bool IsOptimized() const { return m_IsOptimized; }
    const TwoSegmentPolynomialCurve& GetMaxPolynomial() const { return m_Max->polynomial; }
    const TwoSegmentPolynomialCurve& GetMinPolynomial() const { return m_Min->polynomial; }

    float Evaluate(float time, float random) const;

    // The lowest and the highest value, as x and y, of the setting itself and of its integrals over times from 0 to 1.

    /// The range of all values. That of a constant reaches to 0.
    Vector2f GetValueRange() const;
    Vector2f GetIntegratedRange() const;
    Vector2f GetDoubleIntegratedRange() const;

    // Scripts read and write copies of the curves.

    void AssignFromScript(const ScriptingMinMaxCurve& value);
    void CopyToScript(ScriptingMinMaxCurve& value) const;

private:
    struct Block
    {
        AnimationCurve curve;
        TwoSegmentPolynomialCurve polynomial;
    };

    static void SetDefaultCurve(AnimationCurve& curve, float scalar);
    static AnimationCurve& GetOrCreate(OnDemand<Block>& block, float scalar);
    template <class TransferFunction>
    static void TransferCurve(TransferFunction& transfer, const char* name, OnDemand<Block>* block, float scalar);
    template <class TransferFunction>
    void ReadConstantsOfCurves(TransferFunction& transfer);
    /// Computes the quick forms. Call it after each change of a curve, the mode or the multiplier.
    void EnsureCurveData();
    template <class Find>
    Vector2f FindIntegratedRange(float weight, Find find) const;

    Mode m_Mode = kConstant;
    bool m_IsOptimized = false;
    float m_Scalar;
    float m_MinScalar;
    OnDemand<Block> m_Max;
    OnDemand<Block> m_Min;
};

template <class TransferFunction>
void MinMaxCurve::TransferCurve(TransferFunction& transfer, const char* name, OnDemand<Block>* block, float scalar)
{
    if (block)
        return transfer.Transfer(GetOrCreate(*block, scalar), name);
    AnimationCurve unused;
    transfer.Transfer(unused, name);
}

/// Old files have the two constants as curves of one key.
template <class TransferFunction>
void MinMaxCurve::ReadConstantsOfCurves(TransferFunction& transfer)
{
    const auto read = [&](const char* name)
    {
        AnimationCurve curve;
        transfer.Transfer(curve, name);
        return curve.GetKeyCount() ? curve.GetKey(0).value * m_Scalar : 0.0F;
    };
    m_MinScalar = read("minCurve");
    m_Scalar = read("maxCurve");
}

template <class TransferFunction>
void MinMaxCurve::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    if constexpr (TransferFunction::kIsRemapping)
        return; // there are no references
    auto mode = uint16_t(m_Mode);
    transfer.Transfer(mode, "minMaxState");
    if constexpr (TransferFunction::kIsReading)
        m_Mode = Mode(mode);
    transfer.Align();
    transfer.Transfer(m_Scalar, "scalar");
    transfer.Transfer(m_MinScalar, "minScalar");
    if (transfer.IsVersionSmallerOrEqual(1) && m_Mode == kTwoConstants)
        ReadConstantsOfCurves(transfer);
    TransferCurve(transfer, "maxCurve", HasCurves() ? &m_Max : nullptr, m_Scalar);
    TransferCurve(transfer, "minCurve", m_Mode == kTwoCurves ? &m_Min : nullptr, m_MinScalar);
    if constexpr (TransferFunction::kIsReading)
        EnsureCurveData();
}

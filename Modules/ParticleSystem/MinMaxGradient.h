#pragma once

#include "Modules/ParticleSystem/OnDemand.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/PackedGradient.h"

struct ScriptingMinMaxGradient;

/// A colour that may change over a particle's life, and differ from particle to particle. See MinMaxCurve.
class MinMaxGradient
{
public:
    enum Mode : uint16_t
    {
        kColor,
        kGradient,
        kTwoColors,
        kTwoGradients,
        kRandomColor ///< from anywhere in the gradient, at any time
    };

    static const char* GetTypeString() { return "MinMaxGradient"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    /// Makes a white one.
    MinMaxGradient() = default;
    explicit MinMaxGradient(Mode mode) { Reset(mode); }

    /// Makes it white, in this mode.
    void Reset(Mode mode);
    void SetMode(Mode mode);
    Mode GetMode() const { return m_Mode; }
    bool HasMaxGradient() const { return m_Mode == kGradient || m_Mode == kTwoGradients || m_Mode == kRandomColor; }

    // The gradients. They exist in the modes that use them.

    const Gradient& GetMaxGradient() const { return *m_Max; }
    const Gradient& GetMinGradient() const { return *m_Min; }

    ColorRGBA32 Evaluate(float time, float random) const;
    void Evaluate4(Float4 times, Float4 randoms, ColorRGBA32 (&out)[4]) const;
    ColorRGBAx4 EvaluateFloat4(Float4 times, Float4 randoms) const;

    // Scripts read and write copies of the gradients.

    void AssignFromScript(const ScriptingMinMaxGradient& value);
    void CopyToScript(ScriptingMinMaxGradient& value) const;

    ColorRGBAf minColor = ColorRGBAf::kWhite;
    ColorRGBAf maxColor = ColorRGBAf::kWhite; ///< the one colour, or the second of two

private:
    template <class TransferFunction>
    static void TransferColor(TransferFunction& transfer, ColorRGBAf& color, const char* name);
    template <class TransferFunction>
    static void TransferGradient(TransferFunction& transfer, const char* name, OnDemand<Gradient>* gradient);

    Mode m_Mode = kColor;
    OnDemand<Gradient> m_Max;
    OnDemand<Gradient> m_Min;
};

/// Evaluates for the particles of a whole system, four at a time, somewhat more coarsely. Make one in each call of a
/// kernel:
///
///     const MinMaxGradientEvaluator colors(module.gradient);
///     colors(times, randoms, out);
class MinMaxGradientEvaluator
{
public:
    explicit MinMaxGradientEvaluator(const MinMaxGradient& gradient);

    void operator()(Float4 times, Float4 randoms, ColorRGBA32 (&out)[4]) const;

private:
    const MinMaxGradient& m_Gradient;
    PackedGradient m_Max;
    PackedGradient m_Min;
};

/// Multiplies two colours as MultiplyColors4 does, but quickly: the result may miss by 1.
ColorRGBA32 MultiplyRoughly(ColorRGBA32 a, ColorRGBA32 b);

template <class TransferFunction>
void MinMaxGradient::TransferColor(TransferFunction& transfer, ColorRGBAf& color, const char* name)
{
    if (!transfer.IsVersionSmallerOrEqual(1))
        return transfer.Transfer(color, name);
    ColorRGBA32 stored(255, 255, 255);
    transfer.Transfer(stored, name);
    color = ColorRGBAf(stored);
}

template <class TransferFunction>
void MinMaxGradient::TransferGradient(TransferFunction& transfer, const char* name, OnDemand<Gradient>* gradient)
{
    if (gradient)
        return transfer.Transfer(gradient->GetOrCreate(), name);
    Gradient unused;
    transfer.Transfer(unused, name);
}

template <class TransferFunction>
void MinMaxGradient::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    if constexpr (TransferFunction::kIsRemapping)
        return; // there are no references
    auto mode = uint16_t(m_Mode);
    transfer.Transfer(mode, "minMaxState");
    if constexpr (TransferFunction::kIsReading)
        m_Mode = Mode(mode);
    transfer.Align();
    TransferColor(transfer, minColor, "minColor");
    TransferColor(transfer, maxColor, "maxColor");
    TransferGradient(transfer, "maxGradient", HasMaxGradient() ? &m_Max : nullptr);
    TransferGradient(transfer, "minGradient", m_Mode == kTwoGradients ? &m_Min : nullptr);
}

/*
 * Computes particle colours, four at a time, from colours or gradients as the mode tells.
 * EvaluateFloat4 has the rules of the modes, Evaluate4 turns its results into bytes, and Evaluate
 * sends a single particle through Evaluate4. MinMaxGradientEvaluator packs gradients once, then
 * reads the packed forms. The gradients of a mode must exist before evaluation, which SetMode sees
 * to.
 */
#include "Modules/ParticleSystem/MinMaxGradient.h"

#include "Runtime/Math/ColorLanes.h"

#include <algorithm>

namespace
{
/// `colors` go towards the others, in steps of 1/256.
void Blend4(ColorRGBA32 (&colors)[4], const ColorRGBA32 (&others)[4], Float4 randoms)
{
    // The conversion cuts off the fraction: a random value of 0.5 gives weight 127, and 1 gives
    // 255.
    const Int4 weights = __builtin_convertvector(randoms * 255.0F, Int4);
    StoreColors4(colors, BlendColors4(LoadColors4(colors), LoadColors4(others), weights));
}

void ToBytes(const ColorRGBAx4& colors, ColorRGBA32 (&out)[4])
{
    for (int i = 0; i < 4; ++i)
        out[i] = ColorRGBA32(ColorRGBAf(colors.r[i], colors.g[i], colors.b[i], colors.a[i]));
}

void EvaluatePacked4(const PackedGradient& packed, Gradient::Mode mode, Float4 times, ColorRGBA32 (&out)[4])
{
    switch (mode)
    {
    case Gradient::kBlend:
        return packed.EvaluateBlend4(times, out);
    case Gradient::kFixed:
        return packed.EvaluateFixed4(times, out);
    default:
        return packed.EvaluatePerceptual4(times, out);
    }
}
} // namespace

void MinMaxGradient::Reset(Mode mode)
{
    minColor = maxColor = ColorRGBAf::kWhite;
    // SetMode only creates what is missing, so gradients left from an earlier mode are set back
    // here.
    if (m_Max)
        *m_Max = {};
    if (m_Min)
        *m_Min = {};
    SetMode(mode);
}

void MinMaxGradient::SetMode(Mode mode)
{
    // Comes first because HasMaxGradient reads it. Gradients that the new mode doesn't use stay as
    // they are.
    m_Mode = mode;
    if (HasMaxGradient())
        m_Max.GetOrCreate();
    if (m_Mode == kTwoGradients)
        m_Min.GetOrCreate();
}

ColorRGBAx4 MinMaxGradient::EvaluateFloat4(Float4 times, Float4 randoms) const
{
    const auto splat = [](const ColorRGBAf& color) {
        return ColorRGBAx4{Splat(color.r), Splat(color.g), Splat(color.b), Splat(color.a)};
    };
    const auto blend = [&](const ColorRGBAx4& min, const ColorRGBAx4& max)
    {
        return ColorRGBAx4{min.r + (max.r - min.r) * randoms, min.g + (max.g - min.g) * randoms,
                           min.b + (max.b - min.b) * randoms, min.a + (max.a - min.a) * randoms};
    };
    switch (m_Mode)
    {
    case kGradient:
        return m_Max->Evaluate4(times);
    case kTwoColors:
        return blend(splat(minColor), splat(maxColor));
    case kTwoGradients:
        return blend(m_Min->Evaluate4(times), m_Max->Evaluate4(times));
    // The random value is the place in the gradient; the time plays no part.
    case kRandomColor:
        return m_Max->Evaluate4(randoms);
    default:
        return splat(maxColor);
    }
}

void MinMaxGradient::Evaluate4(Float4 times, Float4 randoms, ColorRGBA32 (&out)[4]) const
{
    if (m_Mode != kTwoGradients)
        return ToBytes(EvaluateFloat4(times, randoms), out);
    // Both become bytes before the blend, while two colours blend as floats. `out` starts as the
    // lower one and moves towards `max`.
    ColorRGBA32 max[4];
    ToBytes(m_Max->Evaluate4(times), max);
    ToBytes(m_Min->Evaluate4(times), out);
    Blend4(out, max, randoms);
}

ColorRGBA32 MinMaxGradient::Evaluate(float time, float random) const
{
    if (m_Mode == kColor) // as most
        return ColorRGBA32(maxColor);
    ColorRGBA32 colors[4];
    Evaluate4(Splat(time), Splat(random), colors);
    return colors[0];
}

// Keeps a reference: the gradient must outlive the evaluator, and its mode must not change, since
// calls read the mode again but don't pack anew.
MinMaxGradientEvaluator::MinMaxGradientEvaluator(const MinMaxGradient& gradient) : m_Gradient(gradient)
{
    const MinMaxGradient::Mode mode = gradient.GetMode();
    if (mode == MinMaxGradient::kGradient || mode == MinMaxGradient::kTwoGradients)
        m_Max.Build(gradient.GetMaxGradient());
    if (mode == MinMaxGradient::kTwoGradients)
        m_Min.Build(gradient.GetMinGradient());
}

void MinMaxGradientEvaluator::operator()(Float4 times, Float4 randoms, ColorRGBA32 (&out)[4]) const
{
    switch (m_Gradient.GetMode())
    {
    case MinMaxGradient::kGradient:
        return EvaluatePacked4(m_Max, m_Gradient.GetMaxGradient().GetMode(), times, out);
    case MinMaxGradient::kTwoGradients:
    {
        ColorRGBA32 max[4];
        EvaluatePacked4(m_Max, m_Gradient.GetMaxGradient().GetMode(), times, max);
        EvaluatePacked4(m_Min, m_Gradient.GetMinGradient().GetMode(), times, out);
        return Blend4(out, max, randoms);
    }
    // kRandomColor comes here too, as the constructor doesn't pack its gradient.
    default:
        return m_Gradient.Evaluate4(times, randoms, out);
    }
}

ColorRGBA32 MultiplyRoughly(ColorRGBA32 a, ColorRGBA32 b)
{
    // Adding 1 lets x = 255 leave y unchanged, as 256 * y >> 8 is y. For 100 and 200, 101 * 200 >>
    // 8 gives 78; exact is about 78.4.
    const auto multiply = [](uint8_t x, uint8_t y) { return uint8_t((x + 1) * y >> 8); };
    return {multiply(a.r, b.r), multiply(a.g, b.g), multiply(a.b, b.b), multiply(a.a, b.a)};
}

#include "Modules/VFX/Batches/VFXBakedCurveTexture.h"

#include "Modules/VFX/Data/VFXExpression.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/HalfFloat.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{
constexpr uint32_t kWidth = VFXBakedCurveTexture::kWidth;
constexpr float kLargestHalf = 65504;

/// Curves without length count as one second long.
struct CurveTimes
{
    explicit CurveTimes(const AnimationCurve& curve)
    {
        if (curve.GetKeyCount() == 0)
            return;
        const auto [first, last] = curve.TimeRange();
        start = first;
        if (last > first)
            duration = last - first;
    }
    float start = 0;
    float duration = 1;
};

/// Makes the samples fit into halves. Returns the factor by which shaders multiply them again.
float ScaleSamples(float* samples, size_t count, float largest)
{
    if (!(largest > kLargestHalf))
        return 1;
    for (size_t i = 0; i < count; ++i)
        samples[i] *= kLargestHalf / largest;
    return largest / kLargestHalf;
}

float SampleCurveForBake(const AnimationCurve& curve, float* samples)
{
    const CurveTimes times(curve);
    const bool repeats = curve.GetPreInfinity() == kCurveRepeat && curve.GetPostInfinity() == kCurveRepeat;
    AnimationCurve::EvalCache cache;
    float largest = 0;
    for (uint32_t i = 0; i < kWidth; ++i)
    {
        const float time = repeats ? times.start + (float(i) + 0.5F) * times.duration * (1.0F / kWidth)
                                   : times.start + float(i) * times.duration / (kWidth - 1);
        samples[i] = curve.Evaluate(time, &cache);
        largest = std::max(largest, std::abs(samples[i]));
    }
    return ScaleSamples(samples, kWidth, largest);
}

float SampleGradientForBake(const Gradient& gradient, ColorRGBAf* samples)
{
    float largest = 0;
    for (uint32_t i = 0; i < kWidth; i += 4)
    {
        const Float4 indices = {float(i), float(i + 1), float(i + 2), float(i + 3)};
        const ColorRGBAx4 colors = gradient.Evaluate4(indices / float(kWidth - 1));
        for (uint32_t lane = 0; lane < 4; ++lane)
        {
            samples[i + lane] = ColorRGBAf(colors.r[lane], colors.g[lane], colors.b[lane], colors.a[lane]);
            largest = std::max({largest, colors.r[lane], colors.g[lane], colors.b[lane]});
        }
    }
    float scale = 1;
    if (largest > kLargestHalf)
        for (uint32_t i = 0; i < kWidth; ++i)
            scale = ScaleSamples(&samples[i].r, 3, largest);
    return scale;
}
} // namespace

VFXBakedCurveTexture::VFXBakedCurveTexture(const VFXExpressionContainer& expressions, uint32_t capacity)
    : m_ConstantCurves(expressions.constantBakeCurveCount)
    , m_ConstantGradients(expressions.constantBakeGradientCount)
    , m_DynamicCurves(expressions.dynamicBakeCurveCount)
    , m_DynamicGradients(expressions.dynamicBakeGradientCount)
    , m_Capacity(capacity)
    , m_PendingRows(capacity, kMemVFX)
{
}

bool VFXBakedCurveTexture::InitializeTexture(Texture2D& texture) const
{
    if (!texture.InitTexture(kWidth, int(GetHeight()), kTextureFormatRGBAHalf))
    {
        LogError("Failed to initialize texture");
        return false;
    }
    const dynamic_array<ColorRGBAf> black(kWidth * GetHeight(), ColorRGBAf(0, 0, 0, 0), kMemTempAlloc);
    const RectInt all(0, 0, kWidth, int(GetHeight()));
    return texture.SetPixels(all, black.size(), black.data(), 0) == kTextureAccessOK;
}

// --- Baking ---

Vector4f VFXBakedCurveTexture::BakeCurve(uint32_t slot, uint32_t index, const AnimationCurve& curve)
{
    const bool isConstant = index < m_ConstantCurves;
    CurveRow row;
    row.number = isConstant ? index : index + slot * m_DynamicCurves;
    const float scale = SampleCurveForBake(curve, row.samples);
    if (!isConstant || slot == m_FirstUpdatedSlot)
        m_PendingRows[slot].curves.push_back(row);
    return MakeCurveBakeDescriptor(row.number, curve, scale);
}

Vector4f VFXBakedCurveTexture::MakeCurveBakeDescriptor(uint32_t number, const AnimationCurve& curve, float scale) const
{
    const CurveTimes times(curve);
    const uint32_t toRow = FloatToHalf(1 / times.duration) | uint32_t(FloatToHalf(-times.start / times.duration)) << 16;
    const uint32_t mode =
        number % 4 + 4 * (curve.GetPostInfinity() != kCurveRepeat) + 8 * (curve.GetPreInfinity() != kCurveRepeat);
    return Vector4f(std::bit_cast<float>(toRow), scale, (float(number / 4) + 0.5F) / float(GetHeight()),
                    std::bit_cast<float>(mode));
}

Vector3f VFXBakedCurveTexture::BakeGradient(uint32_t slot, uint32_t index, const Gradient& gradient)
{
    const bool isConstant = index < m_ConstantGradients;
    GradientRow row;
    row.number = isConstant ? index : index + slot * m_DynamicGradients;
    const float scale = SampleGradientForBake(gradient, row.samples);
    if (!isConstant || slot == m_FirstUpdatedSlot)
        m_PendingRows[slot].gradients.push_back(row);
    return Vector3f((float(GetCurveRowCount() + row.number) + 0.5F) / float(GetHeight()),
                    gradient.GetMode() == Gradient::kFixed, scale);
}

bool VFXBakedCurveTexture::UploadPendingRows(Texture2D& texture)
{
    bool isAny = false;
    const auto getRow = [](uint32_t row) { return RectInt(0, int(row), kWidth, 1); };
    for (PendingRows& pending : m_PendingRows)
    {
        for (const CurveRow& row : pending.curves)
        {
            ColorRGBAf pixels[kWidth];
            texture.GetPixels(getRow(row.number / 4), 0, pixels);
            for (uint32_t i = 0; i < kWidth; ++i)
                (&pixels[i].r)[row.number % 4] = row.samples[i];
            texture.SetPixels(getRow(row.number / 4), kWidth, pixels, 0);
        }
        for (const GradientRow& row : pending.gradients)
            texture.SetPixels(getRow(GetCurveRowCount() + row.number), kWidth, row.samples, 0);
        isAny |= !pending.curves.empty() || !pending.gradients.empty();
        pending.curves.clear_dealloc();
        pending.gradients.clear_dealloc();
    }
    return isAny;
}

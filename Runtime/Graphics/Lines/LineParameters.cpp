#include "Runtime/Graphics/Lines/LineParameters.h"

#include <algorithm>
#include <cmath>

static void SetTwoKeys(AnimationCurveTpl<float>& curve, float start, float end)
{
    KeyframeTpl<float> keys[2];
    keys[0].time = 0;
    keys[0].value = start;
    keys[1].time = 1;
    keys[1].value = end;
    curve.AssignKeys(keys, keys + 2);
}

LineParameters::LineParameters(MemLabelId label) : SharedObject(label)
{
    KeyframeTpl<float> key;
    key.time = 0;
    key.value = 1;
    widthCurve.AddKey(key);
}

LineParameters::LineParameters(const LineParameters& other, MemLabelId label)
    : SharedObject(label)
    , widthMultiplier(other.widthMultiplier)
    , widthCurve(other.widthCurve)
    , colorGradient(other.colorGradient)
    , numCornerVertices(other.numCornerVertices)
    , numCapVertices(other.numCapVertices)
    , alignment(other.alignment)
    , textureMode(other.textureMode)
    , textureScale(other.textureScale)
    , shadowBias(other.shadowBias)
    , generateLightingData(other.generateLightingData)
{
}

void LineParameters::CheckConsistency()
{
    const auto keepPositive = [](float& value) { value = value > 0 ? value : 0; }; // also when it is NaN
    keepPositive(widthMultiplier);
    keepPositive(shadowBias);
    numCornerVertices = std::clamp(numCornerVertices, 0, kMostExtraVertices);
    numCapVertices = std::clamp(numCapVertices, 0, kMostExtraVertices);
}

float LineParameters::GetMaximumWidth() const
{
    float widest = 0;
    for (const auto& key : widthCurve.GetKeys())
        widest = std::max(widest, key.value);
    return widest * widthMultiplier;
}

float LineParameters::GetLongestWayAcross() const
{
    float widest = 0;
    for (const auto& key : widthCurve.GetKeys())
        widest = std::max(widest, std::abs(key.value * widthMultiplier));
    return widest;
}

// --- The ends ---

float LineParameters::GetStartWidth() const
{
    return widthCurve.GetKeyCount() > 0 ? widthCurve.GetKeys().front().value * widthMultiplier : 0;
}

float LineParameters::GetEndWidth() const
{
    return widthCurve.GetKeyCount() > 0 ? widthCurve.GetKeys().back().value * widthMultiplier : 0;
}

/// The key's value that gives this width with the multiplier.
static float GetKeyValue(float width, float multiplier)
{
    return multiplier != 0 ? width / multiplier : 0;
}

static bool Differs(float a, float b)
{
    return !(std::abs(a - b) <= 1e-6F);
}

bool LineParameters::NeedsStartWidth(float width) const
{
    return widthCurve.GetKeyCount() == 0 ||
           Differs(widthCurve.GetKeys().front().value, GetKeyValue(width, widthMultiplier));
}

bool LineParameters::NeedsEndWidth(float width) const
{
    return widthCurve.GetKeyCount() < 2 ||
           Differs(widthCurve.GetKeys().back().value, GetKeyValue(width, widthMultiplier));
}

void LineParameters::SetStartWidth(float width)
{
    const float value = GetKeyValue(width, widthMultiplier);
    if (widthCurve.GetKeyCount() == 0)
        return SetTwoKeys(widthCurve, value, value);
    widthCurve.GetKeyForChange(0).value = value;
    widthCurve.InvalidateCache();
}

/// A curve with one key keeps it, and gets another one at its end.
void LineParameters::SetEndWidth(float width)
{
    const float value = GetKeyValue(width, widthMultiplier);
    const size_t count = widthCurve.GetKeyCount();
    if (count == 0)
        return SetTwoKeys(widthCurve, value, value);
    if (count == 1 && widthCurve.GetKey(0).time < 1)
    {
        KeyframeTpl<float> end;
        end.time = 1;
        end.value = value;
        widthCurve.AddKey(end);
        return;
    }
    widthCurve.GetKeyForChange(count - 1).value = value;
    widthCurve.InvalidateCache();
}

ColorRGBAf LineParameters::GetStartColor() const
{
    ColorRGBAf color = colorGradient.GetColorKey(0).color;
    color.a = colorGradient.GetAlphaKey(0).alpha;
    return ColorRGBAf(ColorRGBA32(color));
}

ColorRGBAf LineParameters::GetEndColor() const
{
    return ColorRGBAf(ColorRGBA32(colorGradient.Evaluate(1)));
}

/// Replaces the first or the last key of both lists.
static void SetGradientEnd(Gradient& gradient, const ColorRGBAf& given, bool isLast)
{
    const ColorRGBAf color(ColorRGBA32{given});
    GradientColorKey colors[Gradient::kMaxKeys];
    GradientAlphaKey alphas[Gradient::kMaxKeys];
    const int colorCount = gradient.GetColorKeyCount(), alphaCount = gradient.GetAlphaKeyCount();
    for (int i = 0; i < colorCount; ++i)
        colors[i] = gradient.GetColorKey(i);
    for (int i = 0; i < alphaCount; ++i)
        alphas[i] = gradient.GetAlphaKey(i);
    colors[isLast ? colorCount - 1 : 0].color = color;
    alphas[isLast ? alphaCount - 1 : 0].alpha = color.a;
    gradient.SetKeys(colors, size_t(colorCount), alphas, size_t(alphaCount));
}

void LineParameters::SetStartColor(const ColorRGBAf& color)
{
    SetGradientEnd(colorGradient, color, false);
}

void LineParameters::SetEndColor(const ColorRGBAf& color)
{
    SetGradientEnd(colorGradient, color, true);
}

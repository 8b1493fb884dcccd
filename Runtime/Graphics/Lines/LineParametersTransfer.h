#pragma once

#include "Runtime/Graphics/Lines/LineParameters.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"

#include <algorithm>

/// Reads what lines and trails stored before they had curves.
template <class TransferFunction>
void TransferOldWidths(TransferFunction& transfer, LineParameters& parameters, const char* startName,
                       const char* endName)
{
    float start = 1, end = 1;
    transfer.Transfer(start, startName);
    transfer.Transfer(end, endName);
    parameters.widthMultiplier = std::max({start, end, 1.0F});
    parameters.SetStartWidth(start);
    parameters.SetEndWidth(end);
}

/// The colours that trails stored then, from their head to their end.
struct OldTrailColors
{
    static const char* GetTypeString() { return "DeprecatedColors"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        static constexpr const char* kNames[] = {"m_Color[0]", "m_Color[1]", "m_Color[2]", "m_Color[3]", "m_Color[4]"};
        for (size_t i = 0; i < std::size(kNames); ++i)
            transfer.Transfer(colors[i], kNames[i]);
    }
    void ApplyTo(Gradient& gradient) const
    {
        constexpr size_t kCount = 5;
        GradientColorKey colorKeys[kCount];
        GradientAlphaKey alphaKeys[kCount];
        for (size_t i = 0; i < kCount; ++i)
        {
            const ColorRGBAf color(colors[i]);
            colorKeys[i] = {color, float(i) / (kCount - 1)};
            alphaKeys[i] = {color.a, float(i) / (kCount - 1)};
        }
        gradient.SetKeys(colorKeys, kCount, alphaKeys, kCount);
    }

    ColorRGBA32 colors[5];
};

template <class TransferFunction>
void LineParameters::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    transfer.Transfer(widthMultiplier, "widthMultiplier");
    transfer.Transfer(widthCurve, "widthCurve");
    transfer.Transfer(colorGradient, "colorGradient");
    transfer.Transfer(numCornerVertices, "numCornerVertices");
    transfer.Transfer(numCapVertices, "numCapVertices");
    TransferEnum(transfer, alignment, "alignment");
    TransferEnum(transfer, textureMode, "textureMode");
    transfer.Transfer(textureScale, "textureScale");
    transfer.Transfer(shadowBias, "shadowBias");
    transfer.Transfer(generateLightingData, "generateLightingData");
    transfer.Align();
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        TransferOldWidths(transfer, *this, "startWidth", "endWidth");
        ColorRGBA32 startColor(255, 255, 255, 255), endColor = startColor;
        transfer.Transfer(startColor, "m_StartColor");
        transfer.Transfer(endColor, "m_EndColor");
        SetStartColor(ColorRGBAf(startColor));
        SetEndColor(ColorRGBAf(endColor));
    }
    if (transfer.IsVersionSmallerOrEqual(2))
        shadowBias = 0;
}

/*
 * Chooses the four numbers with which a shader brings stored colours back to their range. The
 * usage mode is first reduced to an encoding; that and the texture's colour space pick the vector,
 * and the second function also works the user's intensity into the first number.
 */
#include "Runtime/Graphics/TextureDecodeValues.h"

#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

namespace
{
enum class Encoding
{
    Plain,
    Other, ///< nothing to decode, and no intensity either
    DoubleLDR,
    RGBM,
    NormalMap
};

Encoding GetEncoding(int32_t usageMode)
{
    switch (usageMode)
    {
    case 0:
        return Encoding::Plain;
    case 1:
    case 7:
        return Encoding::DoubleLDR;
    case 2:
    case 5:
    case 9:
        return Encoding::RGBM;
    case 4:
        return Encoding::NormalMap;
    // Takes in 3, 6, 8 and all numbers outside the list.
    default:
        return Encoding::Other;
    }
}

constexpr float kRGBMRange = 5;
// In linear space the power is taken before the range is applied: (5 * m)^2.2 equals 34.49 *
// m^2.2.
constexpr float kLinearRGBMRange = 34.493244F; // 5 to the power of 2.2
constexpr float kLinearDouble = 4.5947938F;    // 2 to the power of 2.2
} // namespace

Vector4f GetTextureDecodeValues(int32_t usageMode, int32_t textureColorSpace)
{
    const bool isLinear = textureColorSpace != 0;
    switch (GetEncoding(usageMode))
    {
    case Encoding::DoubleLDR:
        return Vector4f(isLinear ? kLinearDouble : 2, 1, 0, 0);
    case Encoding::RGBM:
        return isLinear ? Vector4f(kLinearRGBMRange, 2.2F, 0, 1) : Vector4f(kRGBMRange, 1, 0, 1);
    case Encoding::NormalMap:
        // Scale 2 and offset -1 take 0..1 to -1..1, so 0.5 becomes 0.
        return Vector4f(2, 1, -1, 0);
    default:
        return Vector4f(1, 1, 0, 0);
    }
}

Vector4f GetTextureDecodeValuesWithIntensity(int32_t usageMode, int32_t textureColorSpace, int32_t activeColorSpace,
                                             float intensity)
{
    const bool isLinear = textureColorSpace != 0;
    const float shown = activeColorSpace == kLinearColorSpace ? SignedGammaToLinearSpace(intensity) : intensity;
    switch (GetEncoding(usageMode))
    {
    case Encoding::Plain:
        return Vector4f(shown, 1, 0, 0);
    case Encoding::DoubleLDR:
        // The doubling is converted together with the intensity, so kLinearDouble is not needed
        // here.
        return Vector4f(isLinear ? SignedGammaToLinearSpace(2 * intensity) : 2 * intensity, 1, 0, 0);
    case Encoding::RGBM:
        return isLinear ? Vector4f(SignedGammaToLinearSpace(intensity) * kLinearRGBMRange, 2.2F, 0, 1)
                        : Vector4f(shown * kRGBMRange, 1, 0, 1);
    default:
        return GetTextureDecodeValues(usageMode, textureColorSpace);
    }
}

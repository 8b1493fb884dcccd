/*
 * Converts colours between gamma and linear space, blends them perceptually, and makes them from
 * temperatures and from text. A blend takes linear light to cube roots, mixes those, cubes the
 * result and turns it back into linear RGB; gamma input is made linear first, and the result is
 * encoded again as floats or bytes. The single-channel conversions compute the curve with powers,
 * while the byte path reads it from a table.
 */
#include "Runtime/Math/ColorSpace.h"

#include "Runtime/Core/HexText.h"
#include "Runtime/Core/StringCompare.h"

#include <algorithm>
#include <cmath>

namespace
{
// Oklab. Its second matrix is left out: blends come out the same without it.

CubeRootLMS ToCubeRootLMS(const ColorRGBAf& linear)
{
    const auto [r, g, b, a] = linear;
    // The factors of each row add up to 1, so a grey gives three equal roots and white gives 1, 1,
    // 1. Alpha passes through without a root.
    return {std::cbrt(0.41222146F * r + 0.53633255F * g + 0.05144599F * b),
            std::cbrt(0.2119035F * r + 0.6806995F * g + 0.10739696F * b),
            std::cbrt(0.08830246F * r + 0.28171885F * g + 0.6299787F * b), a};
}

// Mixing happens on the roots, and cubing undoes them before the matrix leads back to linear RGB.
// Halfway from black to white the roots are 0.5, the cubes 0.125, and so is each channel. Strong
// colours may come out slightly below 0 or above 1; nothing is clamped here.
ColorRGBx4 Blend(const CubeRootLMS& from, const CubeRootLMS& to, Float4 t)
{
    const auto mix = [t](float a, float b)
    {
        const Float4 root = a + (b - a) * t;
        return root * root * root;
    };
    const Float4 l = mix(from.l, to.l), m = mix(from.m, to.m), s = mix(from.s, to.s);
    return {4.0767417F * l - 3.3077116F * m + 0.23096994F * s, -1.268438F * l + 2.6097574F * m - 0.34131938F * s,
            -0.0041960864F * l - 0.7034186F * m + 1.7076147F * s};
}

// The upper half of an entry is the sRGB byte at the beginning of an eighth of an octave, the lower half how fast it
// grows from there. By Fabian Giesen.
// clang-format off
constexpr uint32_t kLinearToSRGB8[104] = {
    0x0073000d, 0x007a000d, 0x0080000d, 0x0087000d, 0x008d000d, 0x0094000d, 0x009a000d, 0x00a1000d,
    0x00a7001a, 0x00b4001a, 0x00c1001a, 0x00ce001a, 0x00da001a, 0x00e7001a, 0x00f4001a, 0x0101001a,
    0x010e0033, 0x01280033, 0x01410033, 0x015b0033, 0x01750033, 0x018f0033, 0x01a80033, 0x01c20033,
    0x01dc0067, 0x020f0067, 0x02430067, 0x02760067, 0x02aa0067, 0x02dd0067, 0x03110067, 0x03440067,
    0x037800ce, 0x03df00ce, 0x044600ce, 0x04ad00ce, 0x051400ce, 0x057b00c5, 0x05dd00bc, 0x063b00b5,
    0x06970158, 0x07420142, 0x07e30130, 0x087b0120, 0x090b0112, 0x09940106, 0x0a1700fc, 0x0a9500f2,
    0x0b0f01cb, 0x0bf401ae, 0x0ccb0195, 0x0d950180, 0x0e56016e, 0x0f0d015e, 0x0fbc0150, 0x10630143,
    0x11070264, 0x1238023e, 0x1357021d, 0x14660201, 0x156601e9, 0x165a01d3, 0x174401c0, 0x182401af,
    0x18fe0331, 0x1a9602fe, 0x1c1502d2, 0x1d7e02ad, 0x1ed4028d, 0x201a0270, 0x21520256, 0x227d0240,
    0x239f0443, 0x25c003fe, 0x27bf03c4, 0x29a10392, 0x2b6a0367, 0x2d1d0341, 0x2ebe031f, 0x304d0300,
    0x31d105b0, 0x34a80555, 0x37520507, 0x39d504c5, 0x3c37048b, 0x3e7c0458, 0x40a8042a, 0x42bd0401,
    0x44c20798, 0x488e071e, 0x4c1c06b6, 0x4f76065d, 0x52a50610, 0x55ac05cc, 0x5892058f, 0x5b590559,
    0x5e0c0a23, 0x631c0980, 0x67db08f6, 0x6c55087f, 0x70940818, 0x74a007bd, 0x787d076c, 0x7c330723,
};
// clang-format on

uint8_t LinearToSRGB8(float linear)
{
    // From 2^-13 up to just below 1 there are 13 octaves of eight entries, which are the table's
    // 104. Both limits keep the index inside it.
    constexpr float kLeast = 0x1p-13F;
    constexpr float kMost = 0x1.fffffep-1F;
    const float clamped = linear > kLeast ? std::min(linear, kMost) : kLeast; // also for NaN
    const uint32_t bits = __builtin_bit_cast(uint32_t, clamped);
    // The subtraction makes kLeast entry 0. The shift leaves the exponent and the top three bits
    // of the mantissa, so the index grows by one for each eighth of an octave.
    const uint32_t entry = kLinearToSRGB8[(bits - __builtin_bit_cast(uint32_t, kLeast)) >> 20];
    // The upper half counts in 128ths of a byte step, and the next eight mantissa bits say how far
    // to go towards the next entry. For 0.5 the index is 96, the upper half 0x5e0c = 24076, and
    // 24076 / 128 gives byte 188.
    return uint8_t(((entry >> 16) * 512 + (entry & 0xFFFF) * (bits >> 12 & 0xFF)) >> 16);
}
} // namespace

float GammaToLinearSpace(float channel)
{
    const float c = std::max(channel, 0.0F);
    if (c < 0.04045F)
        return c * (1 / 12.92F);
    // From 1 upwards a plain power takes over. Both formulas give 1 at 1, so the curve has no jump
    // there.
    return c < 1 ? std::pow((c + 0.055F) * (1 / 1.055F), 2.4F) : std::pow(c, 2.2F);
}

float SignedGammaToLinearSpace(float channel)
{
    // The same slope as just above 0, so the two parts meet without a kink: -1.292 becomes -0.1.
    return channel < 0 ? channel / 12.92F : GammaToLinearSpace(channel);
}

float LinearToGammaSpace(float channel)
{
    const float c = std::max(channel, 0.0F);
    if (c <= 0.0031308F)
        return c * 12.92F;
    return c < 1 ? 1.055F * std::pow(c, 0.4166667F) - 0.055F : std::pow(c, 0.45454547F);
}

ColorRGBAf GammaToLinearSpace(const ColorRGBAf& color)
{
    return ColorRGBAf(GammaToLinearSpace(color.r), GammaToLinearSpace(color.g), GammaToLinearSpace(color.b), color.a);
}

Float4 LinearToGammaSpace4(Float4 channels)
{
    // One channel above 1 switches the whole register to the exact curve, because the table ends
    // at 1. So 0.5 becomes 188 / 255 = 0.7373 among channels up to 1, but 0.7354 next to a 2.
    const bool isAboveOne = channels[0] > 1 || channels[1] > 1 || channels[2] > 1 || channels[3] > 1;
    Float4 gamma;
    for (int i = 0; i < 4; ++i)
        gamma[i] = isAboveOne ? LinearToGammaSpace(channels[i]) : LinearToSRGB8(channels[i]) * 0.00392156886F;
    return gamma;
}

void LinearToSRGB8x4(const ColorRGBx4& linear, Float4 alpha, ColorRGBA32 (&out)[4])
{
    for (int i = 0; i < 4; ++i)
    {
        // This assignment replaces the whole pixel, so the three colour bytes must be written
        // after it. Alpha gets no gamma curve.
        out[i] = ColorRGBA32(ColorRGBAf(0, 0, 0, alpha[i]));
        out[i].r = LinearToSRGB8(linear.r[i]);
        out[i].g = LinearToSRGB8(linear.g[i]);
        out[i].b = LinearToSRGB8(linear.b[i]);
    }
}

ColorRGBx4 OklabBlend4(const ColorRGBAf& from, const ColorRGBAf& to, Float4 t, bool areLinear)
{
    // The flag holds for the input and for the result alike. The alphas of the two colours have no
    // influence on the result.
    if (areLinear)
        return Blend(ToCubeRootLMS(from), ToCubeRootLMS(to), t);
    const ColorRGBx4 linear = Blend(ColorToCubeRootLMS(from), ColorToCubeRootLMS(to), t);
    return {LinearToGammaSpace4(linear.r), LinearToGammaSpace4(linear.g), LinearToGammaSpace4(linear.b)};
}

CubeRootLMS ColorToCubeRootLMS(const ColorRGBAf& gammaColor)
{
    return ToCubeRootLMS(GammaToLinearSpace(gammaColor));
}

void BlendCubeRootLMS4(const CubeRootLMS& from, const CubeRootLMS& to, Float4 t, ColorRGBA32 (&out)[4])
{
    // Alpha is mixed directly, not through cubes, since it was stored without a root.
    LinearToSRGB8x4(Blend(from, to, t), from.alpha + (to.alpha - from.alpha) * t, out);
}

ColorRGBAf CorrelatedColorTemperatureToRGB(float kelvin)
{
    const float k = std::clamp(kelvin, 1000.0F, 40000.0F) / 1000;
    // The formulas change sides at 6570 kelvin, which also keeps the divisors of red and green on
    // the cold side away from 0: they would reach it near 3530 and 2720 kelvin.
    const bool isWarm = k < 6.57F;
    const float red = isWarm ? 1 : (0.000633715F * k * k + 0.216422F * k + 1.35651F) / (0.918711F * k - 3.24223F);
    const float green =
        isWarm ? (111.543F * k * k + 414.271F * k - 399.809F) / (84.7356F * k * k + 164.143F * k + 2779.24F)
               : (0.689955F * k * k + 734.616F * k + 1370.38F) / (1699.87F * k - 4625.69F);
    const float blue =
        k <= 6.57F ? (183.62F * k * k - 523.53F * k + 348.963F) / (78.8614F * k * k - 214.52F * k + 2848.82F) : 1;
    // The fits overshoot a little: at 6570 kelvin red comes to about 1.004 before this clamp.
    return ColorRGBAf(std::clamp(red, 0.0F, 1.0F), std::clamp(green, 0.0F, 1.0F), std::clamp(blue, 0.0F, 1.0F));
}

namespace
{
// Searched from the top, ignoring case. Some colours have two names, such as cyan and aqua, and
// "green" is the half-bright one while "lime" is full green.
constexpr struct
{
    const char* name;
    ColorRGBA32 color;
} kNamedColors[] = {
    {"red", {0xff, 0x00, 0x00, 0xff}},         {"grey", {0x80, 0x80, 0x80, 0xff}},
    {"cyan", {0x00, 0xff, 0xff, 0xff}},        {"black", {0x00, 0x00, 0x00, 0xff}},
    {"blue", {0x00, 0x00, 0xff, 0xff}},        {"orange", {0xff, 0xa5, 0x00, 0xff}},
    {"darkblue", {0x00, 0x00, 0x8b, 0xff}},    {"brown", {0xa5, 0x2a, 0x2a, 0xff}},
    {"lightblue", {0xad, 0xd8, 0xe6, 0xff}},   {"maroon", {0x80, 0x00, 0x00, 0xff}},
    {"purple", {0x80, 0x00, 0x80, 0xff}},      {"green", {0x00, 0x80, 0x00, 0xff}},
    {"yellow", {0xff, 0xff, 0x00, 0xff}},      {"olive", {0x80, 0x80, 0x00, 0xff}},
    {"lime", {0x00, 0xff, 0x00, 0xff}},        {"navy", {0x00, 0x00, 0x80, 0xff}},
    {"fuchsia", {0xff, 0x00, 0xff, 0xff}},     {"teal", {0x00, 0x80, 0x80, 0xff}},
    {"white", {0xff, 0xff, 0xff, 0xff}},       {"aqua", {0x00, 0xff, 0xff, 0xff}},
    {"silver", {0xc0, 0xc0, 0xc0, 0xff}},      {"magenta", {0xff, 0x00, 0xff, 0xff}},
    {"transparent", {0x00, 0x00, 0x00, 0x00}},
};

bool ParseHexColor(core::string_ref digits, ColorRGBA32& color)
{
    const size_t count = digits.size();
    const bool isShort = count == 3 || count == 4;
    if (!isShort && count != 6 && count != 8)
        return false;
    // Alpha stays opaque unless the text has digits for it.
    uint8_t channels[4] = {0, 0, 0, 255};
    for (size_t i = 0; i < count; ++i)
    {
        const int digit = core::HexDigitValue(digits[i]);
        if (digit < 0)
            return false;
        uint8_t& channel = channels[isShort ? i : i / 2];
        // A single digit stands for itself twice, which is times 17: 8 becomes 136, or 0x88. In
        // the long form the first digit of a pair sets the upper four bits and clears what was
        // there, and the second one adds the lower four.
        channel = uint8_t(isShort ? digit * 17 : i % 2 == 0 ? digit << 4 : channel | digit);
    }
    // Written once all digits are known to be good, so a failure leaves the caller's colour as it
    // was.
    color = ColorRGBA32(channels[0], channels[1], channels[2], channels[3]);
    return true;
}
} // namespace

bool ParseHtmlColor(core::string_ref text, ColorRGBA32& color)
{
    // Set before parsing, since neither way of failing below writes the colour.
    color = ColorRGBA32(255, 255, 255);
    if (!text.empty() && text[0] == '#')
        return ParseHexColor(text.substr(1), color);
    for (const auto& [name, named] : kNamedColors)
    {
        if (core::EqualsIgnoringCase(text, name))
        {
            color = named;
            return true;
        }
    }
    return false;
}

/*
 * Fills the gaps of a double-sized picture and halves it, for byte colours and for half-precision
 * ones. DilateAndDownsample walks over blocks of 2 x 2 texels, gets each texel through
 * Picture::GetDilated and joins the four with Texel::Merge. AlbedoTexel and EmissionTexel supply
 * the same set of functions, so that one template serves both formats. Alpha 0 marks a texel as
 * uncovered throughout.
 */
#include "Modules/GlobalIllumination/Inputs/MaterialTexels.h"

#include "Modules/GlobalIllumination/Data/GIFiles.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/HalfFloat.h"

#include <algorithm>

namespace
{
/// Cuts a number down to 16 bits without rounding. Numbers that are too large become infinite, and so does NaN.
uint16_t TruncateToHalf(float value)
{
    // The bits of 2^-14, the least normal half, and of 65536, the first power of two beyond its
    // range. Without the sign, the bits of floats sort like the floats themselves, so integers can
    // be compared.
    constexpr uint32_t kLeastNormal = 0x38800000, kInfinite = 0x47800000;
    const uint32_t bits = __builtin_bit_cast(uint32_t, value);
    const uint32_t positive = bits & 0x7FFFFFFF;
    const uint32_t sign = bits >> 16 & 0x8000;
    if (positive >= kInfinite)
        return uint16_t(sign | 0x7C00);
    // Halves below 2^-14 are multiples of 2^-24. Scaling by 2^24 gives that multiple, which is
    // also the bit pattern: 2^-15 becomes 512. The cast drops the rest.
    if (positive < kLeastNormal)
        return uint16_t(sign | uint32_t(__builtin_bit_cast(float, positive) * 0x1p24F));
    // The exponent's bias falls from 127 to 15, thus by 112, and the mantissa loses 13 bits. For
    // 1.0, 0x3F800000 - 0x38000000 = 0x07800000, which shifts down to 0x3C00.
    return uint16_t(sign | (positive - (112 << 23)) >> 13);
}

struct AlbedoTexel
{
    static AlbedoTexel FromMean(Float4 color)
    {
        AlbedoTexel texel;
        // The cast needs channels from 0 to 1, which means of GetColor values keep. It cuts off:
        // 0.5 becomes 127.
        for (int i = 0; i < 4; ++i)
            texel.channels[i] = uint8_t(color[i] * 255);
        return texel;
    }
    static AlbedoTexel Merge(const AlbedoTexel (&texels)[4])
    {
        AlbedoTexel merged;
        // The bytes are added as int, so the sum of up to 1020 doesn't wrap. 255, 255, 255 and 0
        // give 765 >> 2 = 191. Alpha is averaged likewise, and clear texels darken the result.
        for (int i = 0; i < 4; ++i)
            merged.channels[i] = uint8_t(
                (texels[0].channels[i] + texels[1].channels[i] + texels[2].channels[i] + texels[3].channels[i]) >> 2);
        return merged;
    }
    Float4 GetColor() const
    {
        return Float4{float(channels[0]), float(channels[1]), float(channels[2]), float(channels[3])} / 255.0F;
    }

    uint8_t channels[4] = {};
};

struct EmissionTexel
{
    static EmissionTexel FromMean(Float4 color)
    {
        EmissionTexel texel;
        for (int i = 0; i < 4; ++i)
            texel.channels[i] = TruncateToHalf(color[i]);
        return texel;
    }
    static EmissionTexel Merge(const EmissionTexel (&texels)[4])
    {
        return FromMean((texels[0].GetColor() + texels[1].GetColor() + texels[2].GetColor() + texels[3].GetColor()) *
                        0.25F);
    }
    Float4 GetColor() const
    {
        return Float4{HalfToFloat(channels[0]), HalfToFloat(channels[1]), HalfToFloat(channels[2]),
                      HalfToFloat(channels[3])};
    }

    uint16_t channels[4] = {};
};

template <class Texel>
struct Picture
{
    const Texel& Get(uint32_t x, uint32_t y) const { return texels[size_t(y) * width + x]; }
    bool IsSameGroup(uint32_t x, uint32_t y, uint32_t otherX, uint32_t otherY) const
    {
        // Without groups, all texels belong together.
        return !groups || groups[size_t(y) * width + x] == groups[size_t(otherY) * width + otherX];
    }

    /// The texel, or what its neighbours make of it. Stays clear when they are clear, too.
    Texel GetDilated(uint32_t x, uint32_t y) const
    {
        // A covered texel is passed on bit for bit, without a trip through floats.
        if (Get(x, y).GetColor()[3] != 0)
            return Get(x, y);
        Float4 sum = {}; // colours times alpha, and alpha
        float count = 0;
        // The bounds keep the 3 x 3 window inside the picture. Subtracting a bool avoids the wrap
        // of an unsigned 0 - 1 at the first row or column. The middle texel is visited as well,
        // but its alpha of 0 rules it out.
        for (uint32_t nearY = y - (y > 0); nearY <= std::min(y + 1, height - 1); ++nearY)
            for (uint32_t nearX = x - (x > 0); nearX <= std::min(x + 1, width - 1); ++nearX)
            {
                const Float4 color = Get(nearX, nearY).GetColor();
                const float alpha = color[3];
                if (alpha == 0 || !IsSameGroup(x, y, nearX, nearY))
                    continue;
                sum += Float4{color[0], color[1], color[2], 1} * alpha;
                ++count;
            }
        if (count == 0)
            return {};
        // Colours are weighted by alpha, while alpha is the plain mean of the texels that counted.
        // Red 1 with alpha 1 and red 0 with alpha 0.5 give red 1 / 1.5 = 0.67 and alpha 1.5 / 2 =
        // 0.75.
        const float alpha = sum[3];
        return Texel::FromMean(Float4{sum[0] / alpha, sum[1] / alpha, sum[2] / alpha, alpha / count});
    }

    const Texel* texels;
    uint32_t width, height;
    const uint32_t* groups;
};

template <class Texel>
void DilateAndDownsample(const void* texels, uint32_t width, uint32_t height, void* destination,
                         const TexelGroupMap* groups)
{
    const bool hasGroups = groups && groups->width == width && groups->height == height;
    const Picture<Texel> picture{static_cast<const Texel*>(texels), width, height,
                                 hasGroups ? groups->values : nullptr};
    // The result goes to a separate, tightly packed buffer of half the width and height. As the
    // source stays unchanged, filled texels don't feed their neighbours, and colours spread by one
    // texel at most.
    auto* next = static_cast<Texel*>(destination);
    for (uint32_t y = 0; y + 1 < height; y += 2)
        for (uint32_t x = 0; x + 1 < width; x += 2)
            *next++ = Texel::Merge({picture.GetDilated(x, y), picture.GetDilated(x + 1, y),
                                    picture.GetDilated(x, y + 1), picture.GetDilated(x + 1, y + 1)});
}
} // namespace

void DilateAndDownsampleAlbedo(const void* picture, uint32_t width, uint32_t height, void* destination,
                               const TexelGroupMap* groups)
{
    DilateAndDownsample<AlbedoTexel>(picture, width, height, destination, groups);
}

void DilateAndDownsampleEmission(const void* picture, uint32_t width, uint32_t height, void* destination,
                                 const TexelGroupMap* groups)
{
    DilateAndDownsample<EmissionTexel>(picture, width, height, destination, groups);
}

#include "Runtime/Math/PackedGradient.h"

#include "Runtime/Math/Gradient.h"

#include <algorithm>
#include <cstring>

namespace
{
using UInt16x8 = uint16_t __attribute__((vector_size(16)));
using UInt8x8 = uint8_t __attribute__((vector_size(8)));

constexpr float kTimeStep = 1.5259022e-05F; // 1 / 65535, the least between two keys

bool AreAll(Int4 mask)
{
    return (mask[0] & mask[1] & mask[2] & mask[3]) != 0;
}

Float4 Clamp01(Float4 v)
{
    v = v > 0.0F ? v : Splat(0);
    return v < 1.0F ? v : Splat(1);
}

UInt16x8 SplatColor(ColorRGBA32 color)
{
    const ColorRGBA32 two[2] = {color, color};
    return __builtin_convertvector(__builtin_bit_cast(UInt8x8, two), UInt16x8);
}

/// Looks for each time's boundary, from the given one on. `getColors(index, out)` gives the colours that the four times
/// have if they lie before that boundary.
template <class GetColors>
void VisitBoundaries(const PackedGradient& packed, uint32_t index, Float4 times, ColorRGBA32 (&out)[4],
                     GetColors getColors)
{
    Int4 result = Int4{} - 1; // white
    Int4 waiting = result;
    while (index + 1 < packed.count && AreAll(times > packed.times[index]))
        ++index;
    for (; index < packed.count && (waiting[0] | waiting[1] | waiting[2] | waiting[3]); ++index)
    {
        ColorRGBA32 colors[4];
        getColors(index, colors);
        result = waiting ? __builtin_bit_cast(Int4, colors) : result;
        waiting &= ~(times < packed.times[index]);
    }
    memcpy(out, &result, sizeof(out));
}
} // namespace

void PackedGradient::Build(const Gradient& gradient)
{
    std::fill(times, times + kMaxTimes, 1.0F);
    count = 0;
    for (int i = 0; i < gradient.GetColorKeyCount(); ++i)
        times[count++] = gradient.GetColorKey(i).time;
    for (int i = 0; i < gradient.GetAlphaKeyCount(); ++i)
        times[count++] = gradient.GetAlphaKey(i).time;
    std::sort(times, times + count);
    count = uint32_t(std::unique(times, times + count) - times);
    if (gradient.GetMode() == Gradient::kFixed)
    {
        for (uint32_t i = 0; i < count; ++i)
            times[i] -= kTimeStep; // a key's colour ends at its time
    }
    count = std::min(count + 1, kMaxTimes);
    std::fill(times + count - 1, times + kMaxTimes, 1.0F);

    for (uint32_t i = 0; i < kMaxTimes; i += 4)
    {
        const ColorRGBAx4 evaluated = gradient.Evaluate4(LoadFloat4(times + i));
        for (int lane = 0; lane < 4; ++lane)
        {
            const ColorRGBAf color(evaluated.r[lane], evaluated.g[lane], evaluated.b[lane], evaluated.a[lane]);
            colors[i + lane] = ColorRGBA32(color);
            if (gradient.GetMode() == Gradient::kPerceptualBlend)
                lmsColors[i + lane] = ColorToCubeRootLMS(color);
        }
    }

    inverseSpans[0] = 0;
    for (uint32_t i = 1; i < kMaxTimes; ++i)
        inverseSpans[i] = Reciprocal(Splat(std::max(times[i] - times[i - 1], 1e-6F)))[0];
}

void PackedGradient::EvaluateBlend4(Float4 at, ColorRGBA32 (&out)[4]) const
{
    VisitBoundaries(
        *this, 1, at, out,
        [&](uint32_t i, ColorRGBA32(&blended)[4])
        {
            const Int4 weights = __builtin_convertvector(Clamp01(at - times[i - 1]) * inverseSpans[i] * 255.0F, Int4);
            const UInt16x8 weight = UInt16x8(weights);
            const UInt16x8 from = SplatColor(colors[i - 1]);
            const UInt16x8 change = SplatColor(colors[i]) - from;
            // The upper byte of each product counts, modulo 256: what overflows does not matter.
            const auto blendTwo = [&](UInt16x8 w)
            { return __builtin_convertvector(from + ((w * change + 128) >> 8), UInt8x8); };
            const UInt8x8 halves[2] = {blendTwo(__builtin_shuffle(weight, UInt16x8{0, 0, 0, 0, 2, 2, 2, 2})),
                                       blendTwo(__builtin_shuffle(weight, UInt16x8{4, 4, 4, 4, 6, 6, 6, 6}))};
            memcpy(blended, halves, sizeof(halves));
        });
}

void PackedGradient::EvaluateFixed4(Float4 at, ColorRGBA32 (&out)[4]) const
{
    VisitBoundaries(*this, 0, at, out,
                    [&](uint32_t i, ColorRGBA32(&same)[4]) { std::fill(same, same + 4, colors[i]); });
}

void PackedGradient::EvaluatePerceptual4(Float4 at, ColorRGBA32 (&out)[4]) const
{
    VisitBoundaries(*this, 1, at, out,
                    [&](uint32_t i, ColorRGBA32(&blended)[4])
                    {
                        const Float4 factor = Clamp01(at - times[i - 1]) * inverseSpans[i];
                        BlendCubeRootLMS4(lmsColors[i - 1], lmsColors[i], factor, blended);
                    });
}

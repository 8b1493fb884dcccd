/*
 * Turns a gradient's keys into one sorted list of times with the colour at each, and evaluates
 * four times at once from it. Build merges colour and alpha keys, samples the gradient at the
 * merged times and stores the inverse spans between them. The three evaluations share
 * VisitBoundaries, which finds the interval of each lane, and differ in how they get a colour from
 * it. Build must run before them, and in the mode that the evaluation expects.
 */
#include "Runtime/Math/PackedGradient.h"

#include "Runtime/Math/ColorLanes.h"
#include "Runtime/Math/Gradient.h"

#include <algorithm>

namespace
{
constexpr float kTimeStep = 1.5259022e-05F; // 1 / 65535, the least between two keys
constexpr float kMoment = 1e-6F;            // within which a colour jumps

Float4 Clamp01(Float4 v)
{
    v = v > 0.0F ? v : Splat(0);
    return v < 1.0F ? v : Splat(1);
}

Int4 SplatColor(ColorRGBA32 color)
{
    return Int4{} + __builtin_bit_cast(int32_t, color);
}

/// Looks for each time's boundary, from the given one on. `getColors(index)` gives the colours that the four times have
/// if they lie before that boundary.
template <class GetColors>
void VisitBoundaries(const PackedGradient& packed, uint32_t index, Float4 times, ColorRGBA32 (&out)[4],
                     GetColors getColors)
{
    Int4 result = Int4{} - 1; // white
    Int4 waiting = result;
    // Skips boundaries that all four times have passed, but stops at the last one so that the loop
    // below still gives them a colour.
    while (index + 1 < packed.count && GetSetLanes(times > packed.times[index]) == 0xF)
        ++index;
    for (; index < packed.count && GetSetLanes(waiting) != 0; ++index)
    {
        // Lanes that still wait take this interval's colours, and those before its boundary then
        // stop waiting. With boundaries 0.3 and 0.6, a time of 0.1 keeps the first colours, while
        // 0.5 has them replaced in the second round. A time past the last boundary keeps the last
        // colours.
        result = waiting ? getColors(index) : result;
        waiting &= ~(times < packed.times[index]);
    }
    StoreColors4(out, result);
}
} // namespace

void PackedGradient::Build(const Gradient& gradient)
{
    std::fill(times, times + kMaxTimes, 1.0F);
    count = 0;
    float previous = -1;
    const auto addKey = [&](float time)
    {
        // Without the shift, the removal of duplicates below would merge both sides of the jump.
        const bool isJump = time == previous && time < 1; // to the colour of the later key
        times[count++] = isJump ? time + kMoment : time;
        previous = time;
    };
    for (int i = 0; i < gradient.GetColorKeyCount(); ++i)
        addKey(gradient.GetColorKey(i).time);
    // Alpha keys start afresh: one at the time of a colour key is no jump, and the two merge into
    // one entry.
    previous = -1;
    for (int i = 0; i < gradient.GetAlphaKeyCount(); ++i)
        addKey(gradient.GetAlphaKey(i).time);
    std::sort(times, times + count);
    count = uint32_t(std::unique(times, times + count) - times);
    if (gradient.GetMode() == Gradient::kFixed)
    {
        for (uint32_t i = 0; i < count; ++i)
            times[i] -= kTimeStep; // a key's colour ends at its time
    }
    count = std::min(count + 1, kMaxTimes);
    // Ends the list at 1 and fills the unused entries too, since the loop below samples whole
    // groups of four: 5 entries evaluate 8.
    std::fill(times + count - 1, times + kMaxTimes, 1.0F);

    for (uint32_t i = 0; i < count; i += 4)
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
    // A last key at 1 is followed by the end, also at 1; the lower limit keeps that span from
    // being 0.
    for (uint32_t i = 1; i < count; ++i)
        inverseSpans[i] = Reciprocal(Splat(std::max(times[i] - times[i - 1], 1e-6F)))[0];
}

void PackedGradient::EvaluateBlend4(Float4 at, ColorRGBA32 (&out)[4]) const
{
    // Starts at 1 because each interval needs the entry before it.
    VisitBoundaries(*this, 1, at, out,
                    [&](uint32_t i)
                    {
                        // Weights go from 0 at the earlier entry to 255 at the later one: halfway
                        // between 0.25 and 0.75 gives about 127. The clamp holds times before the
                        // first key at weight 0.
                        const Float4 weights = Clamp01(at - times[i - 1]) * inverseSpans[i] * 255.0F;
                        return BlendColors4(SplatColor(colors[i - 1]), SplatColor(colors[i]),
                                            __builtin_convertvector(weights, Int4));
                    });
}

void PackedGradient::EvaluateFixed4(Float4 at, ColorRGBA32 (&out)[4]) const
{
    // Starts at 0, as each entry's colour holds for the times up to it and needs no earlier one.
    VisitBoundaries(*this, 0, at, out, [&](uint32_t i) { return SplatColor(colors[i]); });
}

void PackedGradient::EvaluatePerceptual4(Float4 at, ColorRGBA32 (&out)[4]) const
{
    VisitBoundaries(*this, 1, at, out,
                    [&](uint32_t i)
                    {
                        // Here the factor stays between 0 and 1. Build fills lmsColors in the
                        // perceptual mode alone, so a gradient built in another mode has none to
                        // blend.
                        const Float4 factor = Clamp01(at - times[i - 1]) * inverseSpans[i];
                        ColorRGBA32 blended[4];
                        BlendCubeRootLMS4(lmsColors[i - 1], lmsColors[i], factor, blended);
                        return LoadColors4(blended);
                    });
}

/*
 * Makes frames at another speed than the source has, and adds samples to a mix while their gains
 * glide, four numbers at a time where the layout allows it. A place is a 64-bit number: the upper
 * half counts source frames, the lower half is the fraction between two of them, so that adding
 * the step moves both. Resample lets a mono or stereo routine do whole groups, and a plain loop
 * does what is left over or has another channel count. Nothing is remembered between calls: the
 * caller passes the place, and the gains for both ends of the block.
 */
#include "Host/Sound/Resampling.h"

#include <cstring>

namespace SoundKit
{
namespace
{
using Float4 = float __attribute__((vector_size(16)));
using Int4 = int32_t __attribute__((vector_size(16)));
using UInt4 = uint32_t __attribute__((vector_size(16)));

// The copy works for an address of any alignment. That matters because the loads begin at whatever
// frame the place points to.
Float4 Load(const float* samples)
{
    Float4 loaded;
    std::memcpy(&loaded, samples, sizeof loaded);
    return loaded;
}
void Store(float* samples, Float4 value)
{
    std::memcpy(samples, &value, sizeof value);
}

/// A curve that leads from b to c, and is smooth at both.
template <class T>
T Interpolate(T a, T b, T c, T d, T t)
{
    // The slope at b is half the way from a to c, the slope at c half the way from b to d, so that
    // neighbouring pieces join without a kink. With t = 0 the result is b, with t = 1 it is c. For
    // 0, 1, 2, 3 and t = 0.5, square and cube are 0, linear is 1, and the result is 1.5.
    const T linear = (c - a) * 0.5F;
    const T square = a - b * 2.5F + c * 2.0F - d * 0.5F;
    const T cube = (d - a) * 0.5F + (b - c) * 1.5F;
    return ((cube * t + square) * t + linear) * t + b;
}

/// The fractions of places that lie between two frames, as numbers from 0 to 1.
Float4 GetFractions(UInt4 places)
{
    // Without its low 8 bits a fraction has 24, which a float holds exactly, so that the result
    // stays below 1. The shift also keeps the sign bit clear for Int4. For example, 0x80000000
    // becomes 0x800000, and that times 1 / 2^24 is 0.5.
    return __builtin_convertvector(Int4(places >> 8), Float4) * (1.0F / (1 << 24));
}

/// Four samples at once: each has four neighbours in a row, which change places with columns.
uint32_t ResampleMono(const float* source, uint64_t& place, uint64_t step, uint32_t frames, float* out)
{
    // These hold just the fractions. They may wrap around at 32 bits, because the whole frames
    // come from the 64-bit place.
    UInt4 places = uint32_t(place) + uint32_t(step) * UInt4{0, 1, 2, 3};
    uint32_t i = 0;
    for (; i + 4 <= frames; i += 4, place += 4 * step, places += 4 * uint32_t(step))
    {
        const Float4 a = Load(source + (place >> 32)), b = Load(source + ((place + step) >> 32)),
                     c = Load(source + ((place + 2 * step) >> 32)), d = Load(source + ((place + 3 * step) >> 32));
        // Two rounds of interleaving turn rows into columns: lowAB is a0 b0 a1 b1, lowCD is c0 d0
        // c1 d1, and their first halves together are a0 b0 c0 d0, the first neighbours of the four
        // results.
        const Float4 lowAB = __builtin_shuffle(a, b, Int4{0, 4, 1, 5});
        const Float4 highAB = __builtin_shuffle(a, b, Int4{2, 6, 3, 7});
        const Float4 lowCD = __builtin_shuffle(c, d, Int4{0, 4, 1, 5});
        const Float4 highCD = __builtin_shuffle(c, d, Int4{2, 6, 3, 7});
        Store(out + i, Interpolate(__builtin_shuffle(lowAB, lowCD, Int4{0, 1, 4, 5}),
                                   __builtin_shuffle(lowAB, lowCD, Int4{2, 3, 6, 7}),
                                   __builtin_shuffle(highAB, highCD, Int4{0, 1, 4, 5}),
                                   __builtin_shuffle(highAB, highCD, Int4{2, 3, 6, 7}), GetFractions(places)));
    }
    return i;
}

/// Two frames at once.
uint32_t ResampleStereo(const float* source, uint64_t& place, uint64_t step, uint32_t frames, float* out)
{
    // Left and right of a frame share one fraction, hence the doubled factors.
    UInt4 places = uint32_t(place) + uint32_t(step) * UInt4{0, 0, 1, 1};
    uint32_t i = 0;
    for (; i + 2 <= frames; i += 2, place += 2 * step, places += 2 * uint32_t(step))
    {
        // A frame is two floats here, so the four neighbours fill two loads: the first has
        // neighbours one and two, the second three and four.
        const float* first = source + 2 * (place >> 32);
        const float* second = source + 2 * ((place + step) >> 32);
        const Float4 a = Load(first), b = Load(first + 4), c = Load(second), d = Load(second + 4);
        Store(out + 2 * i,
              Interpolate(__builtin_shuffle(a, c, Int4{0, 1, 4, 5}), __builtin_shuffle(a, c, Int4{2, 3, 6, 7}),
                          __builtin_shuffle(b, d, Int4{0, 1, 4, 5}), __builtin_shuffle(b, d, Int4{2, 3, 6, 7}),
                          GetFractions(places)));
    }
    return i;
}
} // namespace

void Resample(const float* source, int32_t channels, uint64_t place, uint64_t step, uint32_t frames, float* out)
{
    uint32_t i = 0;
    if (channels == 1)
        i = ResampleMono(source, place, step, frames, out);
    else if (channels == 2)
        i = ResampleStereo(source, place, step, frames, out);
    const auto stride = size_t(channels);
    // Goes on where the groups ended, since `place` was passed by reference: at most three frames
    // of mono, one of stereo, or the whole block for other channel counts.
    for (; i < frames; ++i, place += step)
    {
        const float* around = source + (place >> 32) * stride;
        const float fraction = float(uint32_t(place) >> 8) * (1.0F / (1 << 24));
        for (size_t channel = 0; channel < stride; ++channel)
            out[i * stride + channel] =
                Interpolate(around[channel], around[stride + channel], around[2 * stride + channel],
                            around[3 * stride + channel], fraction);
    }
}

void MixWithGains(const float* samples, int32_t channels, float* mix, int32_t speakers, uint32_t frames,
                  const GainMatrix& from, const GainMatrix& to)
{
    // The gain moves by this share of the difference per frame, beginning with `from`. From 0 to 1
    // over 4 frames it is 0, 0.25, 0.5, 0.75, so a next block that begins with 1 goes on evenly.
    const float share = 1 / float(frames);
    if (speakers == 2 && channels <= 2)
    {
        // Two frames at once: left, right, left, right
        Float4 gains[2], steps[2];
        for (int32_t channel = 0; channel < channels; ++channel)
        {
            const Float4 start = {from[channel][0], from[channel][1], from[channel][0], from[channel][1]};
            const Float4 end = {to[channel][0], to[channel][1], to[channel][0], to[channel][1]};
            const Float4 step = (end - start) * share;
            // The upper two lanes are one frame later and so one step ahead. A round covers two
            // frames, which is why the steps are doubled.
            gains[channel] = start + step * Float4{0, 0, 1, 1};
            steps[channel] = step * 2.0F;
        }
        uint32_t i = 0;
        for (; i + 2 <= frames; i += 2)
        {
            Float4 sum = Load(mix + 2 * i);
            if (channels == 1)
            {
                sum += Float4{samples[i], samples[i], samples[i + 1], samples[i + 1]} * gains[0];
            }
            else
            {
                const Float4 both = Load(samples + 2 * i);
                sum += __builtin_shuffle(both, Int4{0, 0, 2, 2}) * gains[0];
                sum += __builtin_shuffle(both, Int4{1, 1, 3, 3}) * gains[1];
                gains[1] += steps[1];
            }
            gains[0] += steps[0];
            Store(mix + 2 * i, sum);
        }
        // An odd frame count leaves one frame, which gets the end gains as they are.
        for (; i < frames; ++i)
            for (int32_t channel = 0; channel < channels; ++channel)
                for (int32_t speaker = 0; speaker < 2; ++speaker)
                    mix[2 * i + uint32_t(speaker)] +=
                        samples[i * uint32_t(channels) + uint32_t(channel)] * to[channel][speaker];
        return;
    }
    for (int32_t channel = 0; channel < channels; ++channel)
        for (int32_t speaker = 0; speaker < speakers; ++speaker)
        {
            float gain = from[channel][speaker];
            const float step = (to[channel][speaker] - gain) * share;
            // Both must be zero for a pair to be skipped: a gain that starts at 0 may still rise.
            if (gain == 0 && step == 0)
                continue;
            for (uint32_t i = 0; i < frames; ++i, gain += step)
                mix[i * uint32_t(speakers) + uint32_t(speaker)] +=
                    samples[i * uint32_t(channels) + uint32_t(channel)] * gain;
        }
}
} // namespace SoundKit

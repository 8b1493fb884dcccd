/*
 * Turns running playback time into a place in a clip, and carries a transform over whole passes
 * through it. Large times are split in double precision before going to float, so the fraction
 * stays exact enough after long play. Looping, reversal and snapping to frames are then applied in
 * that order.
 */
#include "Modules/Animation/ClipEvaluation/ClipTime.h"

#include <algorithm>
#include <cmath>

static float Clamp01(float value)
{
    return std::min(std::max(value, 0.0F), 1.0F);
}

double GetLongPast(double time)
{
    constexpr double kRecent = 1024;
    // Rounds towards zero to a multiple of 1024: 2500 gives 2048, and -1500 gives -1024.
    return std::trunc(time / kRecent) * kRecent;
}

ClipTime ComputeClipTime(bool loop, double time, float startTime, float stopTime, float cycleOffset, float speed,
                         float frameRate)
{
    ClipTime result = {.normalizedTime = Clamp01(float(time)), .cycle = 0};
    if (loop)
    {
        const double longPast = GetLongPast(time);
        const float recent = float(time - longPast) + cycleOffset;
        result.normalizedTime = std::modf(recent, &result.cycle);
        // modf keeps the sign, so -0.25 gives -0.25 and cycle 0. This makes it 0.75 of cycle -1.
        if (recent < 0)
        {
            result.normalizedTime += 1;
            result.cycle -= 1;
        }
        result.cycle += float(longPast);
    }
    if (std::signbit(speed))
    {
        result.normalizedTime = 1 - result.normalizedTime;
        result.cycle = -result.cycle;
    }

    const float duration = stopTime - startTime;
    result.time = result.normalizedTime * duration + startTime;
    if (duration > 0 && frameRate > 0)
    {
        // At 30 frames a second, 0.51 becomes round(15.3) / 30 = 0.5. Rounding may pass an end of
        // the clip, hence the clamp below.
        result.time = std::round(result.time * frameRate) / frameRate;
        result.normalizedTime = Clamp01((result.time - startTime) / duration);
    }
    return result;
}

xform CycleTransform(const xform& x, const xform& start, const xform& stop, int32_t cycles)
{
    if (cycles == 0)
        return x;
    const xform &from = cycles > 0 ? start : stop, &to = cycles > 0 ? stop : start;
    const Float4 back = QuatConjugate(from.q);
    xform once = {QuatRotate(to.q, QuatRotate(back, -from.t)) + to.t, QuatMul(to.q, back)};
    xform all;
    // Powers of two keep this short: 5 cycles combine one pass with four. Negating as unsigned
    // also works for the lowest int32_t.
    for (uint32_t left = cycles > 0 ? uint32_t(cycles) : -uint32_t(cycles); left; left >>= 1)
    {
        if (left & 1)
            all = all * once;
        once = once * once;
    }
    return {QuatRotate(all.q, x.t) + all.t, QuatMul(all.q, x.q), x.s};
}

#include "Modules/ParticleSystem/ParticleSystemRuntimeState.h"
#include "Modules/ParticleSystem/Simulation/EmissionModule.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace
{
/// Bursts come late by so many seconds. Steps often end just when one is due: then rounding must not decide which step
/// has it. It is always the next one, in which the last burst's particles are still there.
constexpr float kBurstDelay = 0.0001F;

/// Adds what is due, and returns how many whole particles that makes.
uint64_t Accumulate(ParticleSystemEmissionState& state, float due)
{
    constexpr float kMostAtOnce = 1e9F; // nothing else would fit into memory
    due = due > 0 ? due : 0;            // NaN would stay for ever
    state.toEmitAccumulator = std::min(state.toEmitAccumulator + due, kMostAtOnce);
    const auto count = uint64_t(state.toEmitAccumulator);
    state.toEmitAccumulator -= float(count);
    state.particleSpacing = due >= 0.0001F ? 1 / due : 1;
    return count;
}

uint64_t ToCount(float value)
{
    return value > 0 ? uint64_t(std::min(value, 1e9F)) : 0;
}

/// When a burst is repeated between two moments of a loop, or a negative number.
float FindRepetition(const ParticleSystemEmissionBurst& burst, float from, float to)
{
    const float cycle = (from - burst.time) / burst.repeatInterval;
    const float lastCycle = std::trunc((to - burst.time) / burst.repeatInterval);
    const bool isRepeated = burst.cycleCount == 0 || cycle < float(burst.cycleCount - 1);
    return isRepeated && std::trunc(cycle) < lastCycle ? burst.time + lastCycle * burst.repeatInterval : -1;
}
} // namespace

uint64_t EmissionModule::EmitOverTime(ParticleSystemEmissionState& state, uint64_t& rateCount, float from, float to,
                                      float duration) const
{
    float step = to - from;
    from = std::max(from, 0.0F);
    to = std::max(to, 0.0F);
    const bool isWrapped = from > to; // the loop restarted within the step
    step += isWrapped ? duration : 0;
    const float random = state.random.GetFloat();
    float due = 0;
    if (rateOverTime.GetScalar() > 0)
    {
        const auto evaluate = [&](float time)
        { return std::max(rateOverTime.Evaluate(time / duration, random), 0.0F); };
        if (isWrapped)
            due = to * evaluate(to) + (duration - from) * evaluate(duration);
        else
            due = (to - from) * evaluate(to);
    }

    uint64_t burstTotal = 0;
    const auto fire = [&](const ParticleSystemEmissionBurst& burst, float end, float age)
    {
        burstTotal += CalculateBurstCount(state, burst, end / duration);
        state.burstFraction = std::clamp((age - kBurstDelay) / step, 0.0F, 1.0F);
    };
    const auto active = std::span(bursts).first(size_t(burstCount));
    const float first = std::max(from - kBurstDelay, 0.0F), last = std::max(to - kBurstDelay, 0.0F);
    if (isWrapped)
    {
        for (const ParticleSystemEmissionBurst& burst : active)
            if (burst.time < last)
                fire(burst, to, to - burst.time);
        for (const ParticleSystemEmissionBurst& burst : active)
            if (burst.time >= first)
                fire(burst, duration, to + duration - burst.time);
    }
    else
        for (const ParticleSystemEmissionBurst& burst : active)
        {
            const float time = burst.time >= first ? burst.time : FindRepetition(burst, first, last);
            if (time >= 0 && time < last)
                fire(burst, to, to - time);
        }

    rateCount = Accumulate(state, due);
    return burstTotal + rateCount;
}

uint64_t EmissionModule::CalculateBurstCount(ParticleSystemEmissionState& state,
                                             const ParticleSystemEmissionBurst& burst, float time)
{
    if (burst.probability == 0 || (burst.probability < 1 && state.random.GetFloat() >= burst.probability))
        return 0;
    const MinMaxCurve& count = burst.countCurve;
    if (count.GetMode() == MinMaxCurve::kConstant)
        return ToCount(count.GetScalar());
    if (count.HasCurves())
        return ToCount(count.Evaluate(time, state.random.GetFloat()));
    const uint64_t lowest = ToCount(std::min(count.GetMinScalar(), count.GetScalar()));
    const uint64_t highest = ToCount(std::max(count.GetMinScalar(), count.GetScalar()));
    return lowest + state.random.Next() % (highest - lowest + 1);
}

uint64_t EmissionModule::EmitOverDistance(ParticleSystemEmissionState& state, const Vector3f& velocity, float time,
                                          float step, float duration) const
{
    if (rateOverDistance.GetScalar() == 0)
        return 0;
    const float rate = rateOverDistance.Evaluate(time / duration, state.random.GetFloat());
    return Accumulate(state, Magnitude(velocity) * std::max(rate, 0.0F) * step);
}

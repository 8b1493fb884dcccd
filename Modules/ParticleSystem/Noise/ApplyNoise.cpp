/*
 * Pushes particles along the curl of a noise field, and turns and resizes them by it. Update moves
 * the scroll on, places the field by the system's seed and splits the particles into parts; for
 * each part the Apply of the chosen quality runs, directly or in a job. Apply adds to the animated
 * velocity and the rotation, and leaves its flow in noiseGroupB. UpdateSizes reads that group, so
 * Update has to come before it in a step. Jobs share the module but only read it, and each writes
 * its own groups of four particles.
 */
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/Noise/NoiseField.h"
#include "Modules/ParticleSystem/Noise/NoiseModule.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleSystemMainSettings.h"
#include "Modules/ParticleSystem/ParticleSystemRuntimeState.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_NoiseJob("ParticleSystem.NoiseJob", kProfilerParticles);

/// The particles that one job works on.
struct NoiseModule::Range
{
    ParticleBuffer& particles;
    // In the copy that Update shares, this spans the whole work; each job narrows a copy of its
    // own.
    size_t first;
    size_t end;
    Vector3f sampleOffset; ///< each seed has a field of its own
    Float4 steps;
};

namespace
{
/// All octaves at a place. Coordinates are those of the field, in the order in which it uses them.
template <NoiseModule::Quality kQuality>
NoiseSlopes4 SampleOctaves(const NoiseModule& noise, float frequency, Float4 a, Float4 b, Float4 c)
{
    const auto sample = [&](float atFrequency)
    {
        if constexpr (kQuality == NoiseModule::Quality::k1D)
            return SampleNoiseGradient1D(a, atFrequency);
        else if constexpr (kQuality == NoiseModule::Quality::k2D)
            return SampleNoiseGradient2D(a, b, atFrequency);
        else
            return SampleNoiseGradient3D(a, b, c, atFrequency);
    };
    // Slopes grow with the frequency, so at an octaveScale of 2 and a multiplier of 0.5 each
    // octave is about as steep as the first.
    NoiseSlopes4 slopes = sample(frequency);
    float weight = 1, total = 1;
    for (int i = 1; i < noise.octaves; ++i)
    {
        frequency *= noise.octaveScale;
        weight *= noise.octaveMultiplier;
        total += weight;
        slopes = slopes + sample(frequency) * Splat(weight);
    }
    // Makes the result a weighted mean: three octaves at a multiplier of 0.5 weigh 1, 0.5 and
    // 0.25, and are divided by 1.75.
    return slopes * Splat(1 / total);
}
} // namespace

template <NoiseModule::Quality kQuality>
void NoiseModule::Apply(const Range& range) const
{
    constexpr float kAcross = 100;  // to another part of the field
    constexpr double kRound = 4096; // waves: the field has repeated by then, for whole octaves, too
    constexpr float kHalfDegree = kDegreesToRadians / 2;
    ParticleBuffer& particles = range.particles;
    const float usedFrequency = std::max(frequency, 0.000001F), wavelength = 1 / usedFrequency;
    // Wrapping while it is still a double keeps the fraction exact after long scrolling. At
    // frequency 0.5 a wave is 2 long, so the scroll starts again at 8192.
    const float scroll = float(std::fmod(scrollOffset, kRound * wavelength));
    // The scroll goes to the last coordinate that the quality reads, as SampleOctaves ignores
    // those after it.
    const float scrollA = kQuality == Quality::k1D ? scroll : 0;
    const float scrollB = kQuality == Quality::k2D ? scroll : 0;
    const float scrollC = kQuality == Quality::k3D ? scroll : 0;
    using Evaluator = MinMaxCurveEvaluator<>;
    Evaluator strengths[] = {Evaluator(strength), Evaluator(strengthY), Evaluator(strengthZ)};
    Evaluator remaps[] = {Evaluator(remap), Evaluator(separateAxes ? remapY : remap),
                          Evaluator(separateAxes ? remapZ : remap)};
    MinMaxCurveEvaluator position(positionAmount), rotation(rotationAmount);
    for (size_t i = range.first; i < range.end; i += 4)
    {
        const Float4 age = GetNormalizedAge(particles, i);
        XorshiftRandom4 random;
        // Seeding anew from the particle's own seed gives it the same numbers in each step, so its
        // strength does not flicker.
        random.SetSeeds(Load4(particles.randomSeed, i) + 0x3EDCBA94);
        Float4 strengthOf[3];
        // Without separateAxes, y and z take over the value of x and draw no number.
        for (int axis = 0; axis < 3; ++axis)
            strengthOf[axis] = axis && !separateAxes ? strengthOf[0] : strengths[axis](age, random.GetFloats());

        // What flows along such curls neither gathers nor thins out.
        const Vector3x4 place = Load4(particles.position, i) + Vector3x4(range.sampleOffset);
        const auto sample = [&](Float4 a, Float4 b, Float4 c)
        { return SampleOctaves<kQuality>(*this, usedFrequency, a + scrollA, b + scrollB, c + scrollC); };
        // Slopes come back for the first two coordinates only, so the order of arguments picks the
        // derivatives: alongX.x is the slope along z, and alongX.y that along y.
        const NoiseSlopes4 alongX = sample(place.z, place.y, place.x);
        const NoiseSlopes4 alongY = sample(place.x + kAcross, place.z, place.y);
        const NoiseSlopes4 alongZ = sample(place.y, place.x + kAcross, place.z);
        // The curl of the three fields: flow along x is the slope of alongZ along y, less that of
        // alongY along z.
        Float4 flow[3] = {alongZ.x - alongY.y, alongX.x - alongZ.y, alongY.x - alongX.y};
        for (int axis = 0; axis < 3; ++axis)
        {
            if (remapEnabled)
            {
                // Maps flows from -2 to 2 times the frequency onto 0 to 1 for the curve, whose
                // result is scaled back. At frequency 0.5, a flow of 0.5 is looked up at 0.75, and
                // a result of 0.5 gives a flow of 0.5 again.
                const Float4 from = Min(Max(flow[axis] * (wavelength * 0.25F) + 0.5F, Splat(0)), Splat(1));
                flow[axis] = remaps[axis](from, Splat(1)) * (2 * usedFrequency);
            }
            // Damping divides by the frequency, which cancels the steeper slopes of finer noise.
            flow[axis] *= strengthOf[axis] * (damping ? wavelength : 1);
        }

        const Vector3x4 value(flow[0], flow[1], flow[2]);
        const Float4 moved = position(age, GetParticleRandom(particles, i, 0xB77CE39A));
        Store4(particles.animatedVelocity, i, Load4(particles.animatedVelocity, i) + value * moved);
        if (!rotationAmount.IsZero())
        {
            // Unlike the velocity, the rotation is changed directly here, so it needs the time
            // step. An amount of 90 over half a second gives 0.39 radians for a flow of 1.
            const Float4 turned =
                rotation(age, GetParticleRandom(particles, i, 0xA92BEDCB)) * range.steps * kHalfDegree;
            Store4(particles.rotation.z, i, Load4(particles.rotation.z, i) + value.z * turned);
            if (particles.rotation3D)
            {
                Store4(particles.rotation.x, i, Load4(particles.rotation.x, i) + value.x * turned);
                Store4(particles.rotation.y, i, Load4(particles.rotation.y, i) + value.y * turned);
            }
        }
        // Group A adds up flow over time, while group B holds just the flow of this step.
        if (particles.hasNoiseGroupA)
            Store4(particles.noiseGroupA, i, Load4(particles.noiseGroupA, i) + value * range.steps);
        if (particles.hasNoiseGroupB)
            Store4(particles.noiseGroupB, i, value);
    }
}

void NoiseModule::Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                         ParticleBuffer& particles, size_t first, size_t end, Float4 steps, bool scrolls)
{
    constexpr size_t kSmallestParts[] = {3000, 1500, 500}; // by quality
    // Has to happen before any job starts, since they all read scrollOffset.
    if (scrolls)
        if (const float way = scrollSpeed.Evaluate(state.time / settings.lengthInSec, 1) * steps[0]; std::isfinite(way))
            scrollOffset += way; // NaN would stay for ever
    XorshiftRandom random;
    // The same seed in every step gives the same offset; otherwise the field would jump.
    random.SetSeed(settings.randomSeed);
    Vector3f offset;
    for (int axis = 0; axis < 3; ++axis)
        offset[axis] = random.GetFloat() * 100;

    // Large systems share the work.
    const size_t count = end - first, smallest = kSmallestParts[size_t(quality)];
    const size_t most = std::min(size_t(std::max(GetJobQueueWorkerCount(), 0)) + 1, size_t(16));
    // With 10000 particles in 3D and 7 workers, 20 parts are wanted but 8 allowed. Each gets 1250,
    // rounded up to 1252 so that no two jobs write to the same group of four; the last ends at
    // `end`. Without particles there is one empty part.
    const size_t parts = std::clamp(DivideUp(count, smallest), size_t(1), most);
    struct Work
    {
        const NoiseModule& module;
        Range range;
        size_t particlesInPart;
    } work = {*this, {particles, first, end, offset, steps}, RoundUp(DivideUp(count, parts), 4)};
    const auto run = [](void* data, uint32_t part)
    {
        const ProfilerMarker::AutoSample sample(s_NoiseJob);
        const Work& shared = *static_cast<const Work*>(data);
        Range range = shared.range;
        range.first += part * shared.particlesInPart;
        range.end = std::min(range.first + shared.particlesInPart, range.end);
        switch (shared.module.quality)
        {
        case Quality::k1D:
            return shared.module.Apply<Quality::k1D>(range);
        case Quality::k2D:
            return shared.module.Apply<Quality::k2D>(range);
        case Quality::k3D:
            return shared.module.Apply<Quality::k3D>(range);
        }
    };
    if (parts == 1)
        return run(&work, 0);
    // `work` lies on this stack frame, so the jobs have to finish before the method returns.
    JobFence fence;
    ScheduleJobForEach(fence, run, &work, uint32_t(parts));
    SyncFence(fence);
}

void NoiseModule::UpdateSizes(ParticleBuffer& particles, size_t first, size_t end, bool isFirst) const
{
    constexpr uint32_t kRandomOffset = 0x38683AAF;
    // Nothing is written in this case, not even with `isFirst`.
    if (sizeAmount.IsZero() || !particles.hasNoiseGroupB)
        return;
    MinMaxCurveEvaluator amount(sizeAmount);
    for (size_t i = first; i < end; i += 4)
    {
        const Float4 half =
            amount(GetNormalizedAge(particles, i), GetParticleRandom(particles, i, kRandomOffset)) * 0.5F;
        const auto update =
            [&](dynamic_array<float>& current, const dynamic_array<float>& start, const dynamic_array<float>& noise)
        {
            // An amount of 1 and a flow of 0.5 give 1.25. Strong negative flow stops at 0, so
            // sizes never turn negative.
            const Float4 factor = Max(half * Load4(noise, i) + 1, Splat(0));
            // Starting from the start size keeps the factor from piling up from step to step;
            // later modules multiply what is already there.
            Store4(current, i, factor * Load4(isFirst ? start : current, i));
        };
        update(particles.currentSize.x, particles.startSize.x, particles.noiseGroupB.x);
        if (!particles.size3D)
            continue;
        update(particles.currentSize.y, particles.startSize.y, particles.noiseGroupB.y);
        update(particles.currentSize.z, particles.startSize.z, particles.noiseGroupB.z);
    }
}

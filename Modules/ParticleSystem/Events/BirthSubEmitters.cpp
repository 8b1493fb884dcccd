#include "Modules/ParticleSystem/Events/SubModule.h"
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Simulation/SubEmitterEmission.h"

#include <cmath>
#include <limits>

void SubModule::ProcessBirthSubEmitters(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps)
{
    constexpr uint32_t kDelayOffset = 0x34BFA39A;
    ParticleBuffer& particles = context.particles;
    const auto& entries = context.GetSubEmitters(SubEmitterType::kBirth);
    for (size_t entry = 0; entry < entries.size(); ++entry)
    {
        const ParticleSystemMainSettings& child = entries[entry].context->settings;
        const EmissionModule& emission = entries[entry].context->modules.emission;
        const float rate = emission.rateOverTime.GetScalar(), rateOverDistance = emission.rateOverDistance.GetScalar();
        const float longest = child.looping ? std::numeric_limits<float>::max() : child.lengthInSec;
        MinMaxCurveEvaluator delay(child.startDelay);
        const bool isAccumulated = entry < size_t(particles.emitAccumulatorCount);
        for (size_t i = first; i < end; i += 4)
        {
            // The time that has passed since the child's delay: as a part of the particle's life, and in seconds.
            const Float4 inverse = Load4(particles.invStartLifetime, i);
            const Float4 delays = delay(Splat(0), GetParticleRandom(particles, i, kDelayOffset)) * inverse;
            const Float4 ages = Load4(particles.agePercent, i);
            const Float4 now = ages * 0.01F - delays, before = (ages - steps * 100 * inverse) * 0.01F - delays;
            const Float4 nowInSeconds = now / inverse, beforeInSeconds = before / inverse;
            const Int4 isActive = (now >= 0) & (now < 1) & (nowInSeconds < longest);
            for (int lane = 0; lane < 4 && i + lane < end; ++lane)
            {
                if (!isActive[lane])
                    continue;
                const size_t particle = i + lane;
                ParticleSystemEmissionState state = MakeSubEmitterState(context, particles.randomSeed[particle]);
                if (isAccumulated)
                    state.toEmitAccumulator = particles.emitAccumulator[entry][particle];
                else
                {
                    const Vector3f velocity =
                        particles.velocity.Get(particle) + particles.animatedVelocity.Get(particle);
                    const float due = nowInSeconds[lane] * (rate + rateOverDistance * Magnitude(velocity));
                    state.toEmitAccumulator = due - std::floor(due);
                }
                EmitSubEmitterParticles(context, SubEmitterType::kBirth, entry, particle, state,
                                        {.startTime = beforeInSeconds[lane],
                                         .endTime = nowInSeconds[lane],
                                         .startAge = before[lane],
                                         .endAge = now[lane],
                                         .duration = longest});
                if (isAccumulated)
                    particles.emitAccumulator[entry][particle] = state.toEmitAccumulator;
            }
        }
    }
}

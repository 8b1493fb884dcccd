/*
 * Makes particles late, from short records, instead of at the moment of emission.
 * RecordProceduralEmission notes in state.proceduralEmissions how many are born at which time;
 * EmitProcedural later rebuilds the whole buffer from these batches, moves each particle to where
 * its age puts it, drops the dead and empties the list. Without batches, EmitProcedural leaves the
 * buffer as it is.
 */
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Simulation/SimulationSteps.h"

#include <algorithm>

void RecordProceduralEmission(ParticleSystemUpdateContext& context, uint64_t rateCount, uint64_t count, float time,
                              float emitTime)
{
    ParticleSystemRuntimeState& state = context.state;
    if (context.settings.ringBufferMode == ParticleSystemRingBufferMode::kDisabled)
    {
        uint64_t recorded = 0;
        for (const ParticleEmissionBatch& batch : state.proceduralEmissions)
            recorded += batch.count;
        // Room is what the limit leaves after the recorded batches; the inner min keeps the
        // unsigned subtraction from wrapping when they exceed it. With a limit of 100, 80 recorded
        // and 30 new ones, 20 of them by rate, 20 fit: the rate loses 10, so 10 burst particles
        // and 10 by rate remain.
        const auto most = uint64_t(context.modules.initial.maxNumParticles);
        const uint64_t fitting = std::min(count, most - std::min(most, recorded));
        rateCount -= std::min(rateCount, count - fitting); // bursts go first
        count = fitting;
    }
    // Burst and rate particles go into separate batches, as only the latter are spaced out over
    // the time. count includes rateCount, so it must not be smaller.
    ParticleEmissionBatch batch = {.time = time,
                                   .age = emitTime,
                                   .firstAge = state.emission.toEmitAccumulator,
                                   .spacing = state.emission.particleSpacing * emitTime,
                                   .count = uint32_t(count - rateCount),
                                   .spacedCount = 0};
    if (batch.count)
        state.proceduralEmissions.push_back(batch);
    batch.age = 0;
    batch.count = uint32_t(rateCount);
    batch.spacedCount = rateCount;
    if (batch.count)
        state.proceduralEmissions.push_back(batch);
}

/// Moves new particles to where they are by now: they have been on their way since their birth. Their velocities are
/// only directions before.
static void CatchUp(const InitialModule& initial, ParticleBuffer& particles, size_t first, size_t end,
                    const Vector3f& gravity, float loopTime)
{
    for (size_t i = first; i < end; ++i)
    {
        // An age of 50 percent at a lifetime of 4 seconds is 50 * 0.01 / 0.25 = 2 seconds. As the
        // speed is multiplied into the velocity here, this may run only once for each particle.
        const float age = particles.agePercent[i] * 0.01F / particles.invStartLifetime[i];
        const Vector3f velocity =
            particles.velocity.Get(i) * initial.EvaluateStartSpeed(particles.randomSeed[i], loopTime);
        particles.position.Set(i, particles.position.Get(i) + velocity * age + gravity * (0.5F * age * age));
        particles.velocity.Set(i, velocity + gravity * age);
    }
}

void EmitProcedural(ParticleSystemUpdateContext& context)
{
    ParticleSystemRuntimeState& state = context.state;
    ParticleSystemModules& modules = context.modules;
    ParticleBuffer& particles = context.particles;
    dynamic_array<ParticleEmissionBatch>& batches = state.proceduralEmissions;
    if (batches.empty())
        return;
    const bool isInWorld = context.settings.IsInWorldSpace();
    const Matrix4x4f emitter = isInWorld ? state.emitterToSimulation : Matrix4x4f::identity;
    Vector3f gravity = modules.initial.GetGravity() * modules.initial.gravityModifier.GetScalar();
    if (!isInWorld)
        gravity = state.worldToLocal.MultiplyVector3(gravity);

    size_t most = 0;
    for (const ParticleEmissionBatch& batch : batches)
        most += batch.count;
    particles.SetCount(0);
    // Five particles fill two groups of four, 8 places, which 5 + 3 covers; the next batch starts
    // at the real end and writes over the surplus.
    particles.SetCount(most + 3); // the last group of a batch is whole
    dynamic_array<size_t> ends(kMemTempAlloc);
    size_t count = 0;
    for (const ParticleEmissionBatch& batch : batches)
    {
        count =
            modules.initial.StartParticleBatch(particles, emitter, isInWorld ? state.emitterVelocity : Vector3f::kZero,
                                               batch, context.settings.lengthInSec, count);
        ends.push_back(count);
    }
    particles.SetCount(count);
    particles.PadToFour();

    if (modules.shape.enabled)
    {
        // The shape's generator is seeded for this call alone and put back afterwards, so its
        // running sequence goes on undisturbed.
        const XorshiftRandom4 random = modules.shape.random;
        modules.shape.random.SetSeed(context.settings.randomSeed); // each time the same places
        modules.shape.Emit(state, state.emission, particles, emitter, 0, count, true);
        modules.shape.random = random;
    }
    if (modules.lights.enabled)
        modules.lights.SelectParticles(particles, 0, count);
    size_t first = 0;
    for (size_t i = 0; i < batches.size(); ++i)
    {
        CatchUp(modules.initial, particles, first, ends[i], gravity, batches[i].time / context.settings.lengthInSec);
        first = ends[i];
    }
    batches.clear(); // from here on, their particles are simulated like all others
    if (context.settings.ringBufferMode == ParticleSystemRingBufferMode::kDisabled)
        for (float& age : particles.agePercent)
            if (age >= 100) // they have died in the meantime, while others of their group live
                age = ParticleBuffer::kDeadAge;
    // Comes after CatchUp, because the ranges in ends no longer fit once particles have been taken
    // out.
    KillDeadParticles(context, 0);

    const float turning = modules.initial.randomizeRotationDirection;
    if (modules.rotation.enabled)
        modules.rotation.UpdateProcedural(particles, turning);
    if (modules.velocity.enabled)
        modules.velocity.UpdateProcedural(context.settings, state, particles);
    if (modules.force.enabled)
        modules.force.UpdateProcedural(context.settings, state, particles);
    UpdateCurrentSizes(context, 0, particles.GetCount());
}

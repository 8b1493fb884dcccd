#pragma once

#include "Modules/ParticleSystem/ParticleSystemUpdateContext.h"

// The parts of an update, in Simulation/. All but the first two work on a range of particles that begins at a multiple
// of 4, and take the time step for each lane of a group: new particles have lived for different times.

/// What a job does: all steps that are due, with their births and deaths.
void UpdateParticleSystem(ParticleSystemUpdateContext& context, int32_t collisionQueryBudget);
/// Of the time that has passed, in equal parts that are not too long.
float GetStepSize(const ParticleSystemUpdateContext& context, float scaledDeltaTime);

/// Forces, gravity, rotation. `isStep`: not for new particles alone.
void UpdateVelocityModules(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps, bool isStep);
/// Particles grow older, move, and die.
void IntegrateParticles(ParticleSystemUpdateContext& context, size_t first, Float4 steps);
/// Collisions, triggers, lights, trails, and what they set off.
void UpdateEventModules(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps);
/// How large particles are at present.
void UpdateCurrentSizes(ParticleSystemUpdateContext& context, size_t first, size_t end);
/// Whether other modules want to know that in each step.
bool NeedsSizesInEachStep(const ParticleSystemModules& modules);

// --- Deaths ---

void KillDeadParticles(ParticleSystemUpdateContext& context, size_t first);
/// The last particle takes its slot.
void KillParticle(ParticleSystemUpdateContext& context, size_t index);

// --- Births ---

/// Particles that come together, or one after the other.
struct ParticleEmission
{
    ParticleSystemEmissionState& state;
    uint64_t rateCount; ///< the first ones are spread over the time, the others come with a burst
    uint64_t count;
    float startTime; ///< within the loop, from 0 to 1
    float endTime;
    float emitTime;       ///< in seconds: how long that is
    float stepsAfter = 0; ///< how many more steps will follow
    float timeOffset = 0; ///< how much of their life is still to be simulated
    Matrix4x4f emitter;   ///< to the simulation space
    Vector3f emitterVelocity;
    bool withShape = true;
};

/// Makes new particles, and takes them to the end of the step.
void EmitParticles(ParticleSystemUpdateContext& context, ParticleEmission& emission);
/// The same from where the emitter is. Times are in seconds, within the loop.
void EmitStep(ParticleSystemUpdateContext& context, uint64_t rateCount, uint64_t count, float endTime, float emitTime,
              float stepsAfter, float timeOffset);

#pragma once

#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"

// The parts of an update, in Simulation/. Functions that work on a range of particles want it to begin at a multiple of
// 4, and take a time step for each lane of a group: new particles have lived for different times.

/// Does the work of a job: all steps that are due, with their births and deaths.
void UpdateParticleSystem(ParticleSystemUpdateContext& context);

/// Applies forces, gravity and rotation. With `isStep`, the range has all particles, not only new ones.
void UpdateVelocityModules(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps, bool isStep);
/// Makes particles grow older, move, and die.
void IntegrateParticles(ParticleSystemUpdateContext& context, size_t first, float step);
/// Handles collisions, triggers, lights and trails, and what they set off.
void UpdateEventModules(ParticleSystemUpdateContext& context, size_t first, size_t end, float step);

/// Computes the present sizes of particles.
void UpdateCurrentSizes(ParticleSystemUpdateContext& context, size_t first, size_t end);
/// Whether other modules want to know the sizes in each step.
bool NeedsSizesInEachStep(const ParticleSystemModules& modules);

/// Moves the time of the loop on, and counts loops.
void AdvanceLoopTime(const ParticleSystemMainSettings& settings, ParticleSystemRuntimeState& state, float step);
/// Chooses the length of the next step out of the time that is pending, so that nobody waits for ever. `previous` is
/// the last step, or `stepSize`.
float GetNextStep(const ParticleSystemUpdateContext& context, float pendingTime, float stepSize, float previous);

// --- Deaths ---

void KillDeadParticles(ParticleSystemUpdateContext& context, size_t first);
/// Removes a particle. The last one takes its slot, and the arrays keep their length.
void KillParticle(ParticleSystemUpdateContext& context, size_t index, size_t& count);

// --- Births ---

/// Particles that come together, or one after the other.
struct ParticleEmission
{
    const ParticleSystemEmissionState& state;
    uint64_t rateCount = 0; ///< the first ones are spread over the time, the others come with a burst
    uint64_t count;
    float startTime; ///< within the loop, from 0 to 1
    float endTime;
    float emitTime = 0;                             ///< the time between these two, in seconds
    float stepsAfter = 0;                           ///< how many more steps will follow
    float timeOffset = 0;                           ///< how much of their life is still to be simulated
    Matrix4x4f emitter = Matrix4x4f::identity;      ///< to the simulation space
    Vector3f emitterVelocity = Vector3f::kZero;     ///< which particles may inherit
    Vector3f emitterWayPerSecond = emitterVelocity; ///< new particles lie along it
    bool setsAxisOfRotation = true;                 ///< from the shape
};

/// Gives new particles their speeds and lifetimes. They have a direction already. `times` are those of the loop, from 0
/// to 1.
void ApplyBirthModules(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 times,
                       const Vector3f& emitterVelocity, bool appliesStartSpeed = true);
/// Makes new particles behind the others, and takes them to the end of the step. Returns the index of the first one:
/// there may be a gap before it, for FinishEmission to close.
size_t StartEmission(ParticleSystemUpdateContext& context, const ParticleEmission& emission);
/// Ends an emission. When there is no room for more particles, new ones take the place of old ones.
void FinishEmission(ParticleSystemUpdateContext& context, size_t oldCount, size_t first);

/// The particles of a step. Times are in seconds, within the loop. See ParticleEmission for the rest.
struct ParticleStepEmission
{
    uint64_t rateCount = 0;
    uint64_t count;
    float endTime;
    float emitTime = 0;
    float stepsAfter = 0;
    float timeOffset = 0;
};
/// Emits by rate and by bursts, from where the emitter is.
void EmitStep(ParticleSystemUpdateContext& context, const ParticleStepEmission& emission);

// --- Births that are made up for ---

/// Remembers what EmitStep would have made.
void RecordProceduralEmission(ParticleSystemUpdateContext& context, uint64_t rateCount, uint64_t count, float time,
                              float emitTime);
/// Recreates all particles as they would be by now.
void EmitProcedural(ParticleSystemUpdateContext& context);

#pragma once

#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"

struct ParticleRecord;

/// The moment when something happens to a particle: by the clock of the sub-emitter, and by the particle's age, from 0
/// to 1.
struct SubEmitterEvent
{
    float startTime = 0;
    float endTime = 0;
    float startAge = 1;
    float endAge = 1;
    float duration = 0; ///< of the sub-emitter's curves
};

/// Makes the state for one event of one particle, which has the same random numbers each time.
ParticleSystemEmissionState MakeSubEmitterState(const ParticleSystemUpdateContext& context, uint32_t particleSeed);

/// Has the system's sub-emitter with this number emit what the event brings.
void EmitSubEmitterParticles(ParticleSystemUpdateContext& context, SubEmitterType type, size_t entry, size_t particle,
                             ParticleSystemEmissionState& state, const SubEmitterEvent& event);
/// Does the same for all sub-emitters of the type, when the particle is that old.
void EmitSubEmittersOfType(ParticleSystemUpdateContext& context, SubEmitterType type, size_t particle, float age);
/// Emits for a particle that a script has. `context` is that of its system.
void EmitSubEmitterForRecord(ParticleSystemUpdateContext& context, const ParticleSystemUpdateContext::SubEmitter& entry,
                             const ParticleRecord& particle, ParticleSystemEmissionState& state, float age);

/// Finds the sub-emitters of a system. Only its own particles have some: the ones that come from those emit nothing
/// themselves. Main thread.
void PrepareSubEmitters(ParticleSystemUpdateContext& context);

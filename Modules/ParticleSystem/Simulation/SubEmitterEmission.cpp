#include "Modules/ParticleSystem/Simulation/SubEmitterEmission.h"

// Provisional: sub-emitters rest.

ParticleSystemEmissionState MakeSubEmitterState(const ParticleSystemUpdateContext&, size_t)
{
    return {};
}

void EmitSubEmitterParticles(ParticleSystemUpdateContext&, SubEmitterType, size_t, size_t, ParticleSystemEmissionState&,
                             const SubEmitterEvent&)
{
}
void EmitSubEmittersOfType(ParticleSystemUpdateContext&, SubEmitterType, size_t, float) {}
void PrepareSubEmitters(ParticleSystemUpdateContext&) {}

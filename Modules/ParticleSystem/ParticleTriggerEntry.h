#pragma once

#include <cstdint>

/// The events of particles and the colliders of the TriggerModule.
enum ParticleTriggerEvent
{
    kParticleInside,
    kParticleOutside,
    kParticleEnter,
    kParticleExit,
    kParticleTriggerEventCount
};

struct ParticleTriggerEntry
{
    uint32_t particleIndex;
    uint32_t randomSeed; ///< of the particle: another one may have taken its slot since
    uint32_t colliders;  ///< one index, or a bit for each of them, as the module was asked for
};

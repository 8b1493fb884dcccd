#pragma once

#include "Modules/ParticleSystem/ParticleLanes.h"

/// Turns some of the particles the other way. All modules agree on which ones.
inline Float4 ApplyRotationDirection(const ParticleBuffer& particles, size_t first, float randomizeDirection,
                                     Float4 rotation)
{
    constexpr uint32_t kRandomOffset = 0xFF2BB1A4;
    return GetParticleRandom(particles, first, kRandomOffset) > randomizeDirection ? rotation : -rotation;
}

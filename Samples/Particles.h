#pragma once

#include "GameData/EngineValues.h"
#include "GameData/Particles.h"

/// Describes particles. Where there are two values, each particle has one between them.
struct ParticleDescription
{
    int32_t seed;
    float rate = 0; ///< a second; 0: scripts emit them
    std::array<float, 2> lifetime;
    std::array<float, 2> speed;
    std::array<float, 2> size;
};

/// Makes particles that fly through the world, the same way every evening. They begin when a script wants it.
GameData::StoredObject MakeParticles(const ParticleDescription& description);
void FadeOverLife(GameData::StoredObject& particles, const GameData::GradientKeys& colors);
/// Draws particles without shadows.
GameData::StoredObject MakeParticleRenderer(GameData::ObjectRef material);

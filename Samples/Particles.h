#pragma once

#include "Tests/Support/GameData/EngineValues.h"
#include "Tests/Support/GameData/Particles.h"

/// They fly through the world, the same way every evening, and begin when a script wants it. Where there are two
/// values, each particle has one between them.
GameData::StoredObject MakeParticles(int32_t seed, float rate, std::array<float, 2> lifetime,
                                     std::array<float, 2> speed, std::array<float, 2> size);
void FadeOverLife(GameData::StoredObject& particles, const GameData::GradientKeys& colors);
/// Without shadows.
GameData::StoredObject MakeParticleRenderer(GameData::ObjectRef material);

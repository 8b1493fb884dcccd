#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

// Particle systems as the engine makes them:
//
//     StoredObject sparks = ParticleSystem();
//     sparks["EmissionModule"]["rateOverTime"]["scalar"] = 50;
//     AddComponent(file, stove, std::move(sparks));
//     AddComponent(file, stove, ParticleSystemRenderer(material));

namespace GameData
{

/// For AddComponent(), with all 23 modules.
StoredObject ParticleSystem();
StoredObject ParticleSystemRenderer(ObjectRef material = {});
/// For AddBehaviour().
StoredObject ParticleSystemForceField();

// What the settings of particles are made of. Two values are picked from at random.

Field ParticleCurve(std::string name, float constant);
Field ParticleCurve(std::string name, float min, float max);
/// A straight line, times `scale`.
Field ParticleRamp(std::string name, float start, float end, float scale = 1);
Field ParticleColor(std::string name, std::array<float, 4> color = {1, 1, 1, 1});

Field ParticleBurst(float time, float count);

} // namespace GameData

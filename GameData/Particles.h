#pragma once

#include "GameData/EngineValues.h"
#include "GameData/SerializedFile.h"

// Particle systems as the engine makes them:
//
//     StoredObject sparks = ParticleSystem();
//     SetCurve(sparks["InitialModule"]["startSpeed"], 2, 4);
//     SetRamp(Enable(sparks, "SizeModule")["curve"], 1, 0);
//     AddComponent(file, stove, std::move(sparks));
//     AddComponent(file, stove, ParticleSystemRenderer(material));

namespace GameData
{

/// Pass it to AddComponent(). It has all 23 modules.
StoredObject ParticleSystem();
StoredObject ParticleSystemRenderer(ObjectRef material = {});
/// Pass it to AddBehaviour().
StoredObject ParticleSystemForceField();

/// Most modules do nothing before. Returns the module.
Field& Enable(StoredObject& system, std::string_view module);
/// Emits so many particles at once.
void AddBurst(StoredObject& system, float time, float count);

/// Sets a setting of particles: to a number, or to one that is picked at random for each particle.
void SetCurve(Field& setting, float constant);
void SetCurve(Field& setting, float min, float max);
/// A straight line over the particle's life, times `scale`.
void SetRamp(Field& setting, float start, float end, float scale = 1);
void SetColor(Field& setting, std::array<float, 4> color);
/// Sets the colours of a particle over its life.
void SetColors(Field& setting, const GradientKeys& colors);

} // namespace GameData

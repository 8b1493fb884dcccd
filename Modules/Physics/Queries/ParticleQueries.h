#pragma once

#include "Runtime/Modules/PhysicsQueryInterface.h"

// These find out how particles meet colliders: see PhysicsQueryInterface.

void SweepParticlesThroughScene(uint32_t scene, const float (&timeSteps)[4], std::span<const ParticleSweeps> sweeps,
                                int32_t particleCount, const ParticleCollisionSettings& settings,
                                dynamic_array<ParticleCollision>& collisions, dynamic_array<ParticleForce>& forces);
void SweepParticlesAtColliders(std::span<ParticleTriggerSweeps> sweeps, std::span<Collider* const> colliders,
                               ParticleTriggerMode mode);

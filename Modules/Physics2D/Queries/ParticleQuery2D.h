#pragma once

#include "Runtime/Modules/PhysicsScenes.h"

class PhysicsSceneWorld;

// These find out how particles meet 2D colliders. Particles are circles. Any thread may ask, several at once, while no
// scene is stepped or changed: nothing is written but the caller's lists. See Physics2DModuleInterface.

void CollideParticles2D(const PhysicsSceneWorld& scene, const float (&timeSteps)[4],
                        std::span<const ParticleSweeps> sweeps, int32_t particleCount,
                        const ParticleCollisionSettings& settings, dynamic_array<ParticleCollision>& collisions,
                        dynamic_array<ParticleForce2D>& forces);
void FindParticleTriggers2D(std::span<ParticleTriggerSweeps> sweeps, std::span<Collider2D* const> colliders,
                            ParticleTriggerMode mode);
/// Pushes the bodies that particles have hit. Main thread only.
void ApplyParticleForces2D(std::span<const ParticleForce2D> forces);

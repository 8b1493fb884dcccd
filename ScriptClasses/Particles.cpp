/*
 * Registers the particle system, its nested particle struct, its renderer and its force field with
 * their engine class names, through constants that are set up during static initialization.
 */
#include "ScriptClasses/Particles.h"

namespace QuarnEngine
{
namespace
{
#define ASSEMBLY "QuarnEngine.ParticleSystemModule.dll"

const auto s_ParticleSystem =
    Class<ParticleSystem, Component>("QuarnEngine.ParticleSystem", ASSEMBLY).ConstructedAtBirth();
// The slash marks Particle as a type nested in ParticleSystem.
const auto s_Particle = Class<ParticleSystem::Particle>("QuarnEngine.ParticleSystem/Particle", ASSEMBLY);
const auto s_ParticleSystemRenderer =
    Class<ParticleSystemRenderer, Renderer>("QuarnEngine.ParticleSystemRenderer", ASSEMBLY).ConstructedAtBirth();
const auto s_ParticleSystemForceField =
    Class<ParticleSystemForceField, Behaviour>("QuarnEngine.ParticleSystemForceField", ASSEMBLY).ConstructedAtBirth();

} // namespace
} // namespace QuarnEngine

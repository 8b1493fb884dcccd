#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"

#include "Runtime/Core/LazyStaticObject.h"

static LazyStaticObject<ParticleSystemManager> s_Manager(kMemParticles, "Managers", "ParticleSystemManager");

ParticleSystemManager& ParticleSystemManager::Get()
{
    return *s_Manager;
}

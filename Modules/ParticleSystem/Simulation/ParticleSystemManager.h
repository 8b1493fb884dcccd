#pragma once

#include "Runtime/Math/XorshiftRandom.h"

/// All particle systems that have something to do. Main thread only.
class ParticleSystemManager
{
public:
    static ParticleSystemManager& Get();

    ParticleSystemManager() { GenerateRandomSeed128(&m_SeedRandom); }

    uint32_t DrawSeed() { return m_SeedRandom.Next(); }

private:
    XorshiftRandom m_SeedRandom;
};

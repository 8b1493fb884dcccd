#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// What the engine wants of the particle systems.
class ParticleSystemInterface
{
public:
    virtual void PrepareRenderers() = 0; ///< they are about to be drawn

protected:
    ~ParticleSystemInterface() = default;
};

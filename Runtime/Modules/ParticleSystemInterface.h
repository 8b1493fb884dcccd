#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// The functions of particle systems for the rest of the engine.
class ParticleSystemInterface
{
public:
    virtual void PrepareRenderers() = 0; ///< they are about to be drawn

protected:
    ~ParticleSystemInterface() = default;
};

#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// What the engine wants of the particle systems.
class ParticleSystemInterface
{
public:
    virtual void PrepareRenderers() = 0; ///< they are about to be drawn
    /// What is drawn from now on are faces of a cube, which are mirrored; or no more.
    virtual void SetRendersCubemap(bool rendersCubemap) = 0;

protected:
    ~ParticleSystemInterface() = default;
};

#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

struct CullResults;

/// What the engine wants of visual effects.
class VFXModuleInterface
{
public:
    /// What it keeps for the cull is no longer needed.
    virtual void ForgetCull(const CullResults& cull) = 0;

protected:
    ~VFXModuleInterface() = default;
};

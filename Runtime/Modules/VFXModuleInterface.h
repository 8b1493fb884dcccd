#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

struct CullResults;

/// The functions of visual effects for the rest of the engine.
class VFXModuleInterface
{
public:
    /// Call it when nobody needs what the module keeps for the cull.
    virtual void ForgetCull(const CullResults& cull) = 0;

protected:
    ~VFXModuleInterface() = default;
};

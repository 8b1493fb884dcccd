#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// What the engine asks of textures that are in memory only tile by tile.
class VirtualTexturingModuleInterface
{
public:
    virtual void Initialize() = 0; ///< there is a graphics device

protected:
    ~VirtualTexturingModuleInterface() = default;
};

#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// Several players that show one picture together, each a part of it.
class ClusterRendererInterface
{
public:
    virtual bool IsIdle() = 0; ///< there are no others
    /// Waits until all are at the same frame. False when that failed, or the time came from them.
    virtual bool SynchronizeFrame() = 0;

protected:
    ~ClusterRendererInterface() = default;
};

#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// Several players that show one picture together, each a part of it. One of them is the master: the others get time,
/// input and random numbers from it, once a frame. Null in games that no cluster plays.
class ClusterRendererInterface
{
public:
    /// Returns true, too, for a player that is alone.
    virtual bool IsMasterOfCluster() const = 0;
    /// Whether some of the others are missing, or there are none.
    virtual bool IsDisconnected() const = 0;

protected:
    ~ClusterRendererInterface() = default;
};

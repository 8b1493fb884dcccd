#pragma once

#include "Runtime/GfxDevice/SharedObject.h"

/// A place in the GPU's work that another of its queues can wait for.
// Provisional: no device has any, and scripts cannot ask for one.
class GraphicsFence : public SharedObject
{
public:
    using SharedObject::SharedObject;
};

/// Keeps the fences that scripts have asked for until the GPU has passed them, and uses them again.
// Provisional: there are none to keep.
class GPUFencePool
{
public:
    // With the graphics device
    static void Create() {}
    static void Destroy() {}

    /// Once a frame at least. Nothing happens without a pool.
    static void ProcessPending() {}
};

#pragma once

#include "Runtime/Camera/Batches/NodePassDrawer.h"
#include "Runtime/Camera/RenderLoops/ForwardRenderLoop.h"

/// Draws some of a forward loop's passes. Made on the main thread, run on any that has a device.
struct ForwardDrawJob final : NodePassJob
{
    ForwardDrawJob(uint32_t firstPass, uint32_t endPass, bool isLastJob)
        : NodePassJob(firstPass, endPass), isLast(isLastJob)
    {
    }

    static void Run(SharedObject* job, SharedObject* loop);

    const bool isLast;

private:
    class Drawer;
};

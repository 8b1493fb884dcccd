#pragma once

#include "Runtime/Camera/Batches/NodePassDrawer.h"
#include "Runtime/Camera/RenderLoops/ForwardRenderLoop.h"

/// Draws some of a forward loop's passes. The main thread makes it, and any thread that has a device runs it.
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

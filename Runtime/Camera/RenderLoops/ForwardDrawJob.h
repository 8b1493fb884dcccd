#pragma once

#include "Runtime/Camera/RenderLoops/ForwardRenderLoop.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

/// Draws some of a forward loop's passes, which follow each other, with properties and keywords of its own. Made on the
/// main thread, run on any that has a device.
struct ForwardDrawJob final : SharedObject
{
    ForwardDrawJob(uint32_t first, uint32_t end, bool isLastJob)
        : SharedObject(kMemTempJobAlloc)
        , firstPass(first)
        , endPass(end)
        , isLast(isLastJob)
        , properties(kMemTempJobAlloc)
    {
        properties.CopyFrom(GetGlobalShaderProperties());
    }

    static void Run(SharedObject* job, SharedObject* loop);

    const uint32_t firstPass;
    const uint32_t endPass;
    const bool isLast;
    GlobalShaderProperties properties;
};

#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxDevice.h"

#include <utility>

/// Returns whether the graphics device can take tiles. If it can't, the render thread gets nothing to do.
bool CanStreamTiles();

/// Runs a function between the commands that the device gets before and after, on the render thread if there is one.
template <class Function>
void RunOnRenderThread(Function function)
{
    constexpr uint32_t kEventID = 23135464; // belongs to no plug-in
    auto* const record = NewWithLabel<Function>(kMemVirtualTexturing, std::move(function));
    GetGfxDevice()->InsertCustomMarkerCallback(
        [](int32_t, void* data)
        {
            auto* const work = static_cast<Function*>(data);
            (*work)();
            DeleteWithLabel(work, kMemVirtualTexturing);
        },
        kEventID, 0, record, 0);
}

/// Waits until the render thread has done everything that it was given.
inline void WaitForRenderThread()
{
    GetGfxDevice()->WaitOnCPUFence(GetGfxDevice()->InsertCPUFence());
}

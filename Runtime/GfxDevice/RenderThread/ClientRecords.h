#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/RenderSurface.h"

#include <atomic>

// The client device hands these out in place of objects that only the real device can make. The caller has them at
// once; the render thread fills in `real` when it gets there. Since it carries out the commands in order, everything is
// there before a command needs it. While commands are recorded, the client never looks at `real`.

struct ClientRenderSurface : RenderSurfaceBase
{
    RenderSurfaceBase* real;
};

template <class State>
struct ClientState : State
{
    const State* real = nullptr;
};

struct ClientComputeProgram final : ComputeProgram
{
    ComputeProgram* real = nullptr;
};

struct ClientConstantBuffer final : ConstantBuffer
{
    explicit ClientConstantBuffer(uint32_t inSize) : size(inSize) {}

    ConstantBuffer* real = nullptr;
    uint32_t size;
};

struct ClientAsyncReadbackData final : AsyncReadbackData
{
    struct Report
    {
        uint32_t request = 0; ///< the number of the request that it is about
        uint32_t status = kAsyncReadbackFailed;
    };

    AsyncReadbackData* real = nullptr;
    uint32_t requestCount = 0;
    std::atomic<Report> report{Report()}; ///< from the render thread
};

// A command's arguments as the real device wants them. Most go through as they are.

template <class T>
const T& ForRealDevice(GfxDevice&, const T& argument)
{
    return argument;
}

inline RenderSurfaceBase* ForRealDevice(GfxDevice&, RenderSurfaceBase* surface)
{
    return surface && surface->isClientRecord ? static_cast<ClientRenderSurface*>(surface)->real : surface;
}
inline const RenderSurfaceBase* ForRealDevice(GfxDevice& device, const RenderSurfaceBase* surface)
{
    return ForRealDevice(device, const_cast<RenderSurfaceBase*>(surface));
}

inline ComputeProgram* ForRealDevice(GfxDevice&, ComputeProgram* program)
{
    return static_cast<ClientComputeProgram*>(program)->real;
}

/// A graphics job may use a state whose creation still waits in another thread's commands. So it is made by the first
/// that needs it.
template <class State>
const State* GetRealState(GfxDevice& device, const State* state,
                          const State* (GfxDevice::*create)(const decltype(State::sourceState)&))
{
    if (!state)
        return nullptr;
    auto* record = const_cast<ClientState<State>*>(static_cast<const ClientState<State>*>(state));
    if (!record->real)
        record->real = (device.*create)(record->sourceState);
    return record->real;
}
inline const DeviceBlendState* ForRealDevice(GfxDevice& device, const DeviceBlendState* state)
{
    return GetRealState(device, state, &GfxDevice::CreateBlendState);
}
inline const DeviceDepthState* ForRealDevice(GfxDevice& device, const DeviceDepthState* state)
{
    return GetRealState(device, state, &GfxDevice::CreateDepthState);
}
inline const DeviceStencilState* ForRealDevice(GfxDevice& device, const DeviceStencilState* state)
{
    return GetRealState(device, state, &GfxDevice::CreateStencilState);
}
inline const DeviceRasterState* ForRealDevice(GfxDevice& device, const DeviceRasterState* state)
{
    return GetRealState(device, state, &GfxDevice::CreateRasterState);
}

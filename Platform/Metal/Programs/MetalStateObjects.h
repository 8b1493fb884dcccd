#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/Programs/StateObjectCache.h"
#include "Runtime/GfxDevice/GfxStates.h"

#include <memory>

/// The render states that were ever asked for, each once, so that whoever compares them compares pointers. All devices
/// share them; the main one owns them.
///
///     const DeviceBlendState* state = m_StateObjects->Get(description);
class MetalStateObjects
{
public:
    const DeviceBlendState* Get(const GfxBlendState& state) { return Intern<DeviceBlendState>(m_BlendStates, state); }
    const DeviceDepthState* Get(const GfxDepthState& state) { return Intern<DeviceDepthState>(m_DepthStates, state); }
    const DeviceStencilState* Get(const GfxStencilState& state)
    {
        return Intern<DeviceStencilState>(m_StencilStates, state);
    }
    const DeviceRasterState* Get(const GfxRasterState& state)
    {
        return Intern<DeviceRasterState>(m_RasterStates, state);
    }

private:
    template <class Description, class State>
    using Cache = StateObjectCache<Description, std::shared_ptr<State>>;

    template <class State, class Description>
    static const State* Intern(Cache<Description, State>& cache, const Description& description)
    {
        return cache
            .GetOrCreate(description, [](const Description& state) { return std::make_shared<State>(State{state}); })
            .get();
    }

    Cache<GfxBlendState, DeviceBlendState> m_BlendStates;
    Cache<GfxDepthState, DeviceDepthState> m_DepthStates;
    Cache<GfxStencilState, DeviceStencilState> m_StencilStates;
    Cache<GfxRasterState, DeviceRasterState> m_RasterStates;
};

#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/Programs/StateObjectCache.h"
#include "Runtime/GfxDevice/GfxStates.h"

/// Identifies a depth-stencil state of the GPU.
struct DepthStencilKey
{
    const DeviceDepthState* depthState = nullptr;     ///< null: depths are neither compared nor written
    const DeviceStencilState* stencilState = nullptr; ///< null: no stencil
    // Whether the target has them
    bool hasDepth = false;
    bool hasStencil = false;
    uint8_t padding[6] = {}; ///< caches compare all bytes
};
static_assert(sizeof(DepthStencilKey) == 24);

Gpu::Ref<Gpu::DepthStencilState> MakeDepthStencilState(const DepthStencilKey& key);

/// The render states that were ever asked for, each once, so that comparing pointers is enough. All devices share them;
/// the main one owns them.
///
///     const DeviceBlendState* state = m_StateObjects->Get(description);
class MetalStateObjects
{
public:
    const DeviceBlendState* Get(const GfxBlendState& state) { return Intern(m_BlendStates, state); }
    const DeviceDepthState* Get(const GfxDepthState& state) { return Intern(m_DepthStates, state); }
    const DeviceStencilState* Get(const GfxStencilState& state) { return Intern(m_StencilStates, state); }
    const DeviceRasterState* Get(const GfxRasterState& state) { return Intern(m_RasterStates, state); }

    Gpu::DepthStencilState* Get(const DepthStencilKey& key)
    {
        return m_DepthStencilStates.GetOrCreate(key, &MakeDepthStencilState);
    }

private:
    template <class Description, class State>
    static const State* Intern(StateObjectCache<Description, State>& cache, const Description& description)
    {
        return &cache.GetOrCreate(description, [](const Description& state) { return State{state}; });
    }

    StateObjectCache<GfxBlendState, DeviceBlendState> m_BlendStates;
    StateObjectCache<GfxDepthState, DeviceDepthState> m_DepthStates;
    StateObjectCache<GfxStencilState, DeviceStencilState> m_StencilStates;
    StateObjectCache<GfxRasterState, DeviceRasterState> m_RasterStates;
    StateObjectCache<DepthStencilKey, Gpu::Ref<Gpu::DepthStencilState>> m_DepthStencilStates;
};

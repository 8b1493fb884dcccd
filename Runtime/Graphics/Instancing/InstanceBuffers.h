#pragma once

#include "Runtime/Graphics/Instancing/InstancingLayout.h"
#include "Runtime/Jobs/JobFence.h"

class GfxDevice;

/// The constant buffers out of which the programs that are set read their instances. One chunk follows the other, each
/// with as many instances as a draw can have:
///
///     InstanceBuffers buffers(device, layout);
///     for (uint32_t first = 0; first < total; first += buffers.GetInstanceCount())
///     {
///         buffers.BeginChunk(total - first);
///         FillInstanceProperties(layout.GetAttributes(), buffers.GetBlocks(), first, buffers.GetInstanceCount(), ...);
///         buffers.EndChunk();
///         ...                                              // draw them
///     }
///
/// In the end the programs have the buffers again that they had before.
class InstanceBuffers
{
public:
    /// Buffers whose bits are set in `excludedBuffers` are the caller's affair, and have no block.
    InstanceBuffers(GfxDevice& device, const InstancingLayout& layout, uint32_t excludedBuffers = 0);
    InstanceBuffers(const InstanceBuffers&) = delete;
    ~InstanceBuffers();

    /// Begins a draw of at most so many instances.
    void BeginChunk(uint32_t instanceCount);
    uint32_t GetInstanceCount() const { return m_InstanceCount; }
    /// The blocks that the properties go into, one for each buffer of the layout.
    uint8_t* const* GetBlocks() const { return m_Blocks.data(); }
    /// The fence is that of a job that still fills the blocks.
    void EndChunk(JobFence fence = {});

private:
    /// Binds them in place of the buffers that are bound.
    void Bind(const dynamic_array<uint64_t>& keys, uint32_t arraySize);

    GfxDevice& m_Device;
    const InstancingLayout& m_Layout;
    uint32_t m_InstanceCount = 0;
    dynamic_array<uint8_t*> m_Blocks{kMemTempAlloc};
    // The buffers that have a block, and the keys by which the device knows them: see GetNamedConstantBuffer
    dynamic_array<uint32_t> m_Buffers{kMemTempAlloc};
    dynamic_array<size_t> m_Sizes{kMemTempAlloc};
    dynamic_array<uint64_t> m_DeclaredKeys{kMemTempAlloc};
    dynamic_array<uint64_t> m_BoundKeys{kMemTempAlloc};
};

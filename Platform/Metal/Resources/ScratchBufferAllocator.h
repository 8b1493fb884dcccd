#pragma once

#include "Platform/Metal/Resources/MetalBufferSlice.h"

/// Memory that only the current frame needs: for constants, and for data on their way to the GPU.
///
///     MetalBufferSlice slice = device->GetScratch().AllocateScratch(size, 256);
///     memcpy(slice.GetContents(), data, size);
///     slice.DidModifyRange(0, size);
///
/// It comes from large blocks, which are used again once the GPU is done with their frame. Any thread may allocate.
// Provisional: each slice has a buffer of its own.
class ScratchBufferAllocator
{
public:
    struct Settings
    {
        uint32_t index; ///< in the blocks' names
        uint64_t blockSize;
        uint32_t maxRetained;
        uint32_t minRetained;
        Gpu::ResourceOptions options;
    };
    explicit ScratchBufferAllocator(const Settings& settings) : m_Settings(settings) {}

    /// Without a buffer when there is no memory.
    MetalBufferSlice AllocateScratch(uint64_t size, uint64_t alignment);

    /// Once a frame, when it is handed to the GPU.
    void UpdateScratchFrame() {}

private:
    const Settings m_Settings;
};

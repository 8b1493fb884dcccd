#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"

/// A piece of a buffer.
struct MetalBufferSlice
{
    Gpu::Ref<Gpu::Buffer> buffer; ///< null: there is none
    uint64_t offset = 0;
    uint64_t length = 0;

    /// The address for the CPU to write to. Null for private memory.
    uint8_t* GetContents() const
    {
        auto* const contents = buffer ? static_cast<uint8_t*>(buffer->GetContents()) : nullptr;
        return contents ? contents + offset : nullptr;
    }
    /// Call it when the CPU has written to this range of the slice. Does nothing where the GPU sees that by itself.
    void DidModifyRange(uint64_t begin, uint64_t size) const
    {
        if (buffer && buffer->GetStorageMode() == Gpu::StorageMode::Managed)
            buffer->DidModifyRange(offset + begin, size);
    }
};

#pragma once

#include "Platform/Metal/Resources/MetalBufferSlice.h"

#include <array>

class GfxDeviceMetalBase;
class ScratchBufferAllocator;

/// The buffers that shaders see, and the constants among them.
///
/// Constants lie in blocks of scratch memory. What a draw has been given stays as it is: the next write to such a block
/// goes into a new part of it.
// Provisional: nothing is bound yet.
class MetalConstantBufferBinder
{
public:
    void SetDevice(GfxDeviceMetalBase* device) { m_Device = device; }
    void SetScratch(ScratchBufferAllocator* scratch) { m_Scratch = scratch; }

    // Life of the blocks

    void ResetConstantBlocks() {}
    void BeginBinderFrame() {}
    /// The next write takes fresh memory.
    void ForgetBlockSpace() {}
    /// Shows the GPU what was written.
    void FlushConstantBlocks() {}
    void MarkBlocksForRebind() {}

    // The constant buffers of the current programs. Keys have the name in the lower half, the size in the upper.

    void ResetConstantBufferEntries() {}
    void AddConstantBuffer(uint64_t key, uint32_t size, bool isPerInstance, Gpu::Stage stage, uint32_t binding) {}
    /// -1 when no program has it.
    int32_t FindConstantBuffer(uint64_t key) const { return -1; }
    /// Returns whether anything has changed.
    bool SetConstantBufferData(int32_t entry, uint32_t offset, const void* data, uint32_t size) { return false; }

    // Any buffer

    void SetBoundBuffer(Gpu::Stage stage, int32_t index, Gpu::Buffer* buffer, uint64_t offset, bool applyNow = false) {}
    /// Tells the open encoders what has changed, or with `isAccumulated` all: for new ones.
    void ApplyBufferBindings(bool isAccumulated, Gpu::Stage first, Gpu::Stage last) {}
    void ResetStageBindings(Gpu::Stage first, Gpu::Stage last) {}
    /// The first binding that the programs need, and that nobody has bound; -1: none.
    int32_t FindMissingRequiredBuffer(Gpu::Stage first, Gpu::Stage last) { return -1; }

    /// What DrawClearQuad puts aside.
    struct Snapshot
    {
        std::array<const void*, 8> data = {};
        std::array<uint32_t, 8> sizes = {};
    };
    Snapshot SnapshotConstantBlocks() const { return {}; }
    void RestoreConstantBlocks(const Snapshot& snapshot) {}

private:
    GfxDeviceMetalBase* m_Device = nullptr;
    ScratchBufferAllocator* m_Scratch = nullptr;
};

#pragma once

#include "Platform/Metal/MetalFrames.h"
#include "Platform/Metal/Resources/MetalBufferSlice.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Threads/Mutex.h"

#include <deque>
#include <optional>

/// Data for the GPU begin at multiples of this: constants need so much, and everything else less.
constexpr uint32_t kGpuAlignment = 256;

constexpr uint64_t RoundUpToGpuAlignment(uint64_t size)
{
    return RoundUp(size, kGpuAlignment);
}

/// Memory that only the current frame needs: for constants, and for data on their way to the GPU.
///
///     MetalBufferSlice slice = device->GetScratch().AllocateScratch(size);
///     memcpy(slice.GetContents(), data, size);
///     slice.DidModifyRange(0, size);
///
/// It comes from large blocks, one after the other, which are used again once the GPU is done with their frame. How
/// many are kept follows from how many the frames of the last seconds took. Any thread may allocate.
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

    /// The slice has no buffer when there is no memory.
    MetalBufferSlice AllocateScratch(uint64_t size, uint64_t alignment = kGpuAlignment);

    /// Call it once a frame, when the frame is handed to the GPU.
    void UpdateScratchFrame();

private:
    struct Block
    {
        Gpu::Ref<Gpu::Buffer> buffer;
        SubmittedFrame frame; // that has used it last
        uint64_t used = 0;
    };

    void AcquireScratchBlock(uint64_t size);
    Gpu::Ref<Gpu::Buffer> NewScratchMetalBuffer(uint64_t size);
    void TrimScratchBlocks();

    const Settings m_Settings;
    Mutex m_Mutex; // guards the blocks
    std::optional<Block> m_Current;
    std::deque<Block> m_Retired; // oldest first
    uint32_t m_BufferCount = 0;  // that were ever made

    // How many blocks a frame takes
    SubmittedFrame m_LastFrame{~0U};
    uint32_t m_BlocksInFrame = 0;
    uint32_t m_CountedFrames = 0;
    uint32_t m_CountedBlocks = 0;
    double m_CountedSince = 0.0;
    uint32_t m_TargetRetained = 0;
    uint32_t m_FramesSinceTrim = 0;
};

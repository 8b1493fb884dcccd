/*
 * Hands out short-lived pieces of larger buffers by moving an offset through the current block. A
 * block serves a single frame; then it joins a queue, and its buffer can be used again once that
 * frame has completed. UpdateScratchFrame measures how many blocks the frames take, derives how
 * many to keep, and now and then frees idle ones. The mutex guards the blocks, so
 * AcquireScratchBlock and TrimScratchBlocks expect their caller to hold it.
 */
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

MetalBufferSlice ScratchBufferAllocator::AllocateScratch(uint64_t size, uint64_t alignment)
{
    Mutex::AutoLock lock(m_Mutex);
    // With 100 bytes used and an alignment of 16, the piece starts at 112. An alignment of 0
    // counts as 1.
    uint64_t offset = m_Current ? RoundUp(m_Current->used, std::max<uint64_t>(alignment, 1)) : 0;
    // A block from an earlier frame is retired even if it has room, because its one frame number
    // must tell when the GPU is done with all of it.
    if (!m_Current || m_Current->frame != GetCurrentFrame() || offset + size > m_Current->buffer->GetLength())
    {
        AcquireScratchBlock(size);
        offset = 0;
    }
    if (!m_Current)
        return {};
    m_Current->used = offset + size;
    return {m_Current->buffer, offset, size};
}

/// There is no current block afterwards when there is no memory.
void ScratchBufferAllocator::AcquireScratchBlock(uint64_t size)
{
    if (m_Current)
        m_Retired.push_back(std::move(*m_Current));
    m_Current.reset();

    // Blocks retire in the order of their frames, so the front is the oldest. It is reused only
    // when the queue has reached its target.
    const bool isOldestFree =
        !m_Retired.empty() && m_Retired.size() >= m_TargetRetained && m_Retired.front().frame < GetCompletedFrame();
    Gpu::Ref<Gpu::Buffer> buffer;
    if (isOldestFree && m_Retired.front().buffer->GetLength() >= size)
    {
        buffer = std::move(m_Retired.front().buffer);
        m_Retired.pop_front();
    }
    else
    {
        if (m_Retired.size() >= m_Settings.maxRetained)
            m_Retired.pop_front(); // the GPU holds it as long as need be
        buffer = NewScratchMetalBuffer(size);
    }
    if (!buffer)
        return;
    m_Current = Block{std::move(buffer), GetCurrentFrame()};
    ++m_BlocksInFrame;
}

Gpu::Ref<Gpu::Buffer> ScratchBufferAllocator::NewScratchMetalBuffer(uint64_t size)
{
    constexpr uint64_t kMiB = 1 << 20;
    constexpr uint64_t kLargestPowerOfTwo = 128 * kMiB;
    uint64_t length = m_Settings.blockSize;
    if (size > length)
        length = size < kLargestPowerOfTwo ? std::bit_ceil(size) : RoundUp(size, kMiB);
    Gpu::Ref<Gpu::Buffer> buffer = GetMetalDevice()->NewBuffer(length, m_Settings.options);
    if (!buffer)
        return buffer;
    const bool isNumbered = m_Settings.maxRetained > 1;
    buffer->label = (isNumbered ? core::Format("ScratchBuffer%d_%i", m_Settings.index, m_BufferCount)
                                : core::Format("ScratchBuffer%d", m_Settings.index))
                        .c_str();
    ++m_BufferCount;
    return buffer;
}

void ScratchBufferAllocator::UpdateScratchFrame()
{
    constexpr double kSecondsToCount = 10.0;
    constexpr uint32_t kFramesInFlight = 3;
    constexpr uint32_t kFramesBetweenTrims = 60;
    // Only the first call in a frame gets past this.
    if (std::exchange(m_LastFrame, GetCurrentFrame()) == GetCurrentFrame())
        return;
    const double now = GetTimeSinceStartup();
    // Starting the count anew lets the target fall again after a busy time.
    if (now - m_CountedSince >= kSecondsToCount)
    {
        m_CountedSince = now;
        m_CountedFrames = m_CountedBlocks = 0;
    }
    Mutex::AutoLock lock(m_Mutex);
    // Frames without blocks don't lower the average, and the divisor below is at least 1. Thirty
    // blocks in 12 frames average 2.5, which rounds to 3 and gives a target of 9.
    if (m_BlocksInFrame != 0)
    {
        ++m_CountedFrames;
        m_CountedBlocks += std::exchange(m_BlocksInFrame, 0);
        m_TargetRetained = kFramesInFlight * uint32_t(std::lround(double(m_CountedBlocks) / m_CountedFrames));
    }
    if (++m_FramesSinceTrim == kFramesBetweenTrims)
    {
        m_FramesSinceTrim = 0;
        TrimScratchBlocks();
    }
}

/// Frees a third of the idle blocks, oldest first.
void ScratchBufferAllocator::TrimScratchBlocks()
{
    const auto isIdle = [](const Block& block) { return block.frame < GetCompletedFrame(); };
    const auto idle = std::min(uint32_t(std::ranges::count_if(m_Retired, isIdle)), m_Settings.maxRetained);
    if (idle < 2)
        return;
    const size_t leastCount = std::max(m_Settings.minRetained, m_TargetRetained);
    // Ten idle blocks let 3 go, and two let 1 go. The loop ends sooner if the queue shrinks to
    // leastCount.
    uint32_t toFree = std::max((idle - 1) / 3, 1U);
    for (auto block = m_Retired.begin(); block != m_Retired.end() && toFree > 0 && m_Retired.size() > leastCount;)
    {
        if (!isIdle(*block))
        {
            ++block;
            continue;
        }
        block = m_Retired.erase(block);
        --toFree;
    }
}

/*
 * Measures profiler markers on the GPU with a ring of timestamps, and hands the times to the
 * markers some frames later. Samples take numbers from a shared write index, and the once-a-frame
 * step closes the current frame's range, resolves it, and reports the frame three back. Reporting
 * moves the read index on, which frees places in the ring. The two indices also decide whether the
 * next frame is measured at all.
 */
#include "Runtime/GfxDevice/GpuTimestamps.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Profiler/ProfilerManager.h"

#include <algorithm>
#include <atomic>

namespace
{
constexpr uint32_t kCapacity = 256;
// Must exceed the delay below: the current frame and the three still waiting take 4 of these 5
// places.
constexpr uint32_t kFrames = 5;
constexpr uint32_t kFrameDelay = 3; // before the GPU is surely through

struct alignas(64) GpuTimestampBlock
{
    struct Sample
    {
        ProfilerMarker* marker;
        ProfilerEvent event;
    };
    /// Timestamps are numbered from the start on; number i lies at i % kCapacity.
    struct Frame
    {
        uint32_t first;
        uint32_t end;
        bool isValid;
    };

    // Counts on past the capacity and is reduced only on access. Since 256 divides the range of 32
    // bits, places and differences stay right when it overflows.
    std::atomic<uint32_t> writeIndex{0};
    bool isFrameOpen = false;
    // Timestamps before this number are done with, and their places may be used again.
    uint32_t readIndex = 0;
    uint32_t frameCounter = 0;
    Sample samples[kCapacity] = {};
    Frame frames[kFrames] = {};

    Frame& GetFrame(uint32_t frame) { return frames[frame % kFrames]; }
};
GpuTimestampBlock* s_Block;

void AddTimestamp(GfxDevice& device, ProfilerMarker& marker, ProfilerEvent event)
{
    GpuTimestampBlock* block = s_Block;
    if (!block || !marker.HasListeners(ProfilerMarker::kGpuSamples))
        return;
    // The number is taken even if nothing gets recorded. That is how the frame step learns that
    // samples come while no frame is open, and that the ring overflowed.
    const uint32_t index = block->writeIndex.fetch_add(1);
    // With a read index of 100, number 355 still fits, but 356 would overwrite the unread place
    // 100.
    if (index - block->readIndex >= kCapacity || !block->isFrameOpen)
        return;
    block->samples[index % kCapacity] = {&marker, event};
    device.RecordTimestamp(index % kCapacity, event);
}

/// Calls the function for the one or two stretches that a range of timestamps takes in the ring.
template <class Function>
void ForEachStretch(uint32_t first, uint32_t count, Function function)
{
    // For first 250 and count 10 the calls are (250, 6, 0) and (0, 4, 6); the last argument is the
    // offset into the caller's data.
    const uint32_t place = first % kCapacity;
    const uint32_t untilWrap = std::min(count, kCapacity - place);
    function(place, untilWrap, 0);
    if (count > untilWrap)
        function(0, count - untilWrap, untilWrap);
}

void ReportFrame(GfxDevice& device, GpuTimestampBlock& block, uint32_t frameNumber)
{
    const GpuTimestampBlock::Frame& frame = block.GetFrame(frameNumber);
    if (frame.first == frame.end)
        return;
    // Moved before the checks below, so that a frame that cannot be read gives its places back
    // too.
    block.readIndex = frame.end;
    uint64_t frequency = 0;
    if (!frame.isValid || !device.GetTimestampFrequency(frameNumber % kFrames, frequency))
        return;

    // Large enough for any frame, as a range that reaches the capacity is dropped before it gets
    // here.
    uint64_t times[kCapacity];
    const uint32_t count = frame.end - frame.first;
    bool isRead = true;
    ForEachStretch(frame.first, count,
                   [&](uint32_t place, uint32_t length, uint32_t offset)
                   { isRead = isRead && device.ReadTimestamps(times + offset, place, length); });
    if (!isRead)
        return;
    // Some devices tell how long a sample took, as a begin below 0: such times must stay whole.
    constexpr uint64_t kNanoseconds = 1000000000;
    const float nanosecondsPerTick = float(double(kNanoseconds) / double(frequency));
    uint64_t nanoseconds = 0;
    for (uint32_t i = 0; i < count; ++i)
    {
        const GpuTimestampBlock::Sample& sample = block.samples[(frame.first + i) % kCapacity];
        // A tick of one nanosecond skips the floating-point path, which would round large values:
        // a begin of -500 is stored as 2^64 - 500. At 10 MHz each tick becomes 100 ns.
        nanoseconds = frequency == kNanoseconds ? times[i] : uint64_t(double(times[i]) * nanosecondsPerTick);
        if (sample.marker)
            sample.marker->EmitGpuSample(sample.event, nanoseconds);
    }
    // The GPU's frame is closed with the time of its last timestamp.
    if (ProfilerManager* profiler = ProfilerManager::Get())
        profiler->GetRecorders().CloseFrame(ProfilerRecorders::kMeasuredFrameOfGpu, nanoseconds);
}
} // namespace

void GpuTimestamps::Create(GfxDevice& device)
{
    // The block is made only once the queries exist, so a non-null pointer stands for both, and
    // the other functions test nothing else.
    if (!s_Block && GetGraphicsCaps().m_HasGPUTimestamps && device.CreateTimestampQueries())
        s_Block = NewWithLabel<GpuTimestampBlock>(kMemGfxDevice);
}

void GpuTimestamps::Destroy(GfxDevice& device)
{
    if (!s_Block)
        return;
    device.DestroyTimestampQueries();
    DeleteWithLabel(s_Block, kMemGfxDevice);
    s_Block = nullptr;
}

void GpuTimestamps::BeginSample(GfxDevice& device, ProfilerMarker& marker)
{
    AddTimestamp(device, marker, kProfilerBegin);
}

void GpuTimestamps::EndSample(GfxDevice& device, ProfilerMarker& marker)
{
    AddTimestamp(device, marker, kProfilerEnd);
}

// Call once per frame: it ends the current frame, reports an older one and opens the next.
void GpuTimestamps::ProcessFrame(GfxDevice& device)
{
    if (!s_Block)
        return;
    GpuTimestampBlock& block = *s_Block;
    GpuTimestampBlock::Frame& frame = block.GetFrame(block.frameCounter);
    if (block.isFrameOpen)
        device.EndTimestampFrame(block.frameCounter % kFrames);
    frame.end = block.writeIndex;
    // Samples of a frame that was not open were only numbered, so there are no times to read for
    // it.
    frame.isValid = block.isFrameOpen;

    if (frame.end - block.readIndex >= kCapacity)
    {
        // More than there is room for: start over without them.
        uint64_t dropped[kCapacity];
        device.ResolveTimestamps(0, kCapacity);
        device.ReadTimestamps(dropped, 0, kCapacity);
        block.frameCounter = 0;
        // Frame 0 starts empty at the read index. With the write index put back there as well, the
        // next frame stays closed until new samples are counted.
        block.frames[0] = {block.readIndex, block.readIndex, false};
        block.writeIndex = block.readIndex;
    }
    else
    {
        if (block.isFrameOpen && frame.end != frame.first)
            ForEachStretch(frame.first, frame.end - frame.first,
                           [&](uint32_t place, uint32_t length, uint32_t) { device.ResolveTimestamps(place, length); });
        ++block.frameCounter;
        block.GetFrame(block.frameCounter) = {frame.end, frame.end, false};
        // The counter restarts at 0 after an overflow, so this also keeps the subtraction from
        // going below 0 and old ranges from being reported.
        if (block.frameCounter >= kFrameDelay)
            ReportFrame(device, block, block.frameCounter - kFrameDelay);
    }
    // Measures only as long as samples come.
    block.isFrameOpen = block.writeIndex != block.readIndex;
    // After the last sample, frames stay open until its own is reported and the read index catches
    // up.
    if (block.isFrameOpen)
        device.BeginTimestampFrame(block.frameCounter % kFrames);
}

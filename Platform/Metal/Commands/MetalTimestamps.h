#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <iterator>

/// GPU times that were asked for, by the numbers of their queries. A thread of the GPU layer writes them once the GPU
/// is done, and keeps them until then.
struct MetalTimestamps
{
    static constexpr uint32_t kCount = 256;
    static constexpr uint64_t kNone = ~0ULL; ///< not there yet, or never

    MetalTimestamps() { Forget(0, kCount); }
    void Forget(uint32_t first, uint32_t count) { std::fill_n(times + first, count, kNone); }

    std::atomic<uint64_t> times[kCount];
};

/// Both clocks at the beginning and at the end of a frame.
struct MetalTimerCalibration
{
    static constexpr uint32_t kFrames = 5;

    uint64_t cpuBegin = 0; ///< in nanoseconds
    uint64_t gpuBegin = 0;
    uint64_t cpuEnd = 0;
    uint64_t gpuEnd = 0;
};

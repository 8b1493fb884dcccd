#pragma once

#include "Host/Gpu/Commands/SoftwareCommandQueue.h"

namespace Host::Gpu
{
/// The GPU's clock does not count as the CPU's does.
constexpr uint64_t kGpuTicksPerSecond = 100'000'000;

class SoftwareCounterSampleBuffer final : public CounterSampleBuffer
{
public:
    explicit SoftwareCounterSampleBuffer(uint32_t count) : m_Timestamps(count, ~0ull) {}

    uint32_t GetCount() const { return m_Timestamps.size(); }
    void Sample(uint32_t index) { m_Timestamps[index] = uint64_t(GetGpuTime() * kGpuTicksPerSecond); }

    std::vector<uint64_t> ResolveCounterRange(uint32_t first, uint32_t count) override
    {
        if (first > m_Timestamps.size() || count > m_Timestamps.size() - first)
            return {};
        return {m_Timestamps.begin() + first, m_Timestamps.begin() + first + count};
    }

private:
    std::vector<uint64_t> m_Timestamps; // all bits set: never taken
};
} // namespace Host::Gpu

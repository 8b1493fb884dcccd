#pragma once

#include "Host/Gpu/Resource.h"

#include <vector>

namespace Host::Gpu
{
/// The set of counters that has nothing but the time.
inline const std::string kCounterSetTimestamp = "timestamp";

struct CounterSampleBufferDescriptor
{
    std::string counterSet;
    uint32_t sampleCount = 0;
    StorageMode storageMode = StorageMode::Shared;
};

/// Takes down the GPU's time at chosen places: see CommandEncoder::SampleCounters.
class CounterSampleBuffer : public Object
{
public:
    /// The samples of a range, in the GPU's ticks. Empty when the buffer doesn't have that range.
    virtual std::vector<uint64_t> ResolveCounterRange(uint32_t first, uint32_t count) = 0;
};
} // namespace Host::Gpu

#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

void MetalContext::BeginProfileEvent(ProfilerMarker& marker) {}

void MetalContext::EndProfileEvent(ProfilerMarker& marker) {}

bool MetalContext::InitCounterSampling()
{
    return {};
}

void MetalContext::ReleaseCounterSampling() {}

bool MetalContext::SampleTimestamp(uint32_t slot)
{
    return {};
}

void MetalContext::ResolveMetalCounters(uint32_t first, uint32_t count, uint64_t* timestamps) {}

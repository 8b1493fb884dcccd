#include "Platform/Metal/Commands/MetalTimestamps.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Runtime/GfxDevice/GpuTimestamps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

// --- Events: tools show them as groups, and the profiler measures them ---

/// Within a render pass that the engine has announced, groups belong to its encoder.
template <class Function>
void MetalContext::ForGroups(const Function& function)
{
    if (m_Device->IsInsideRenderPass())
    {
        if (m_RenderEncoder)
            function(*m_RenderEncoder);
    }
    else if (m_Frame)
    {
        function(*m_Frame);
    }
}

void MetalContext::BeginProfileEvent(ProfilerMarker& marker)
{
    const char* const name = marker.GetName();
    m_DebugGroups.push_back(name);
    ForGroups([=](auto& commands) { commands.PushDebugGroup(name); });
    if (!marker.HasListeners(ProfilerMarker::kGpuSamples))
        return;
    if (PickSamplingEncoder())
        GpuTimestamps::BeginSample(*m_Device, marker);
    else
        m_PendingSamples.push_back({&marker, false});
}

void MetalContext::EndProfileEvent(ProfilerMarker& marker)
{
    const char* const name = marker.GetName();
    if (m_DebugGroups.empty())
    {
        LogError("EndProfileEvent(\"%s\") was called without a corresponding BeginProfileEvent(\"%s\") call. Did you "
                 "call `cmd.Clear()` after `BeginProfileEvent(\"%s\")` or inside a `using (new ProfilingScope(cmd, "
                 "\"%s\"))` block?\n",
                 name, name, name, name);
        return;
    }
    if (strcmp(m_DebugGroups.back(), name) != 0)
    {
        LogError(
            "`BeginProfileEvent(\"%s\")` / `EndProfileEvent(\"%s\")` mismatch calls detected. Did you call "
            "`cmd.Clear()` after `BeginProfileEvent(\"%s\")` or inside a `using (new ProfilingScope(cmd, \"%s\"))` "
            "block?\n",
            m_DebugGroups.back(), name, name, name);
        return;
    }
    m_DebugGroups.pop_back();
    ForGroups([](auto& commands) { commands.PopDebugGroup(); });
    if (!marker.HasListeners(ProfilerMarker::kGpuSamples))
        return;
    if (PickSamplingEncoder())
        return GpuTimestamps::EndSample(*m_Device, marker);
    // Without an encoder in all that time there is nothing to measure.
    const auto pending = std::find_if(m_PendingSamples.begin(), m_PendingSamples.end(),
                                      [&](const PendingSample& sample) { return sample.marker == &marker; });
    if (pending != m_PendingSamples.end())
        m_PendingSamples.erase(pending);
    else
        m_PendingSamples.push_back({&marker, true});
}

void MetalContext::PopDebugGroups()
{
    for (size_t i = 0; m_Frame && i < m_DebugGroups.size(); ++i)
        m_Frame->PopDebugGroup();
}

/// Called for each encoder that was just opened.
void MetalContext::FlushPendingSamples(bool canSample)
{
    if (!canSample || m_PendingSamples.empty())
        return;
    for (const PendingSample& sample : m_PendingSamples)
    {
        if (sample.isEnd)
            GpuTimestamps::EndSample(*m_Device, *sample.marker);
        else
            GpuTimestamps::BeginSample(*m_Device, *sample.marker);
    }
    m_PendingSamples.clear();
}

// --- Times ---

/// An open encoder that can take down the time, or null.
Gpu::CommandEncoder* MetalContext::PickSamplingEncoder() const
{
    const MetalCaps& caps = GetMetalCaps();
    if (m_RenderEncoder && caps.supportsCounterSamplingAtDraw)
        return m_RenderEncoder;
    if (m_ComputeEncoder && caps.supportsCounterSamplingAtDispatch)
        return m_ComputeEncoder;
    return caps.supportsCounterSamplingAtBlit ? m_BlitEncoder.Get() : nullptr;
}

bool MetalContext::InitCounterSampling()
{
    m_CounterSamples = nullptr;
    if (GetMetalCaps().systemVersionLevel < kMetalSystem11)
        return false;
    Gpu::CounterSampleBufferDescriptor descriptor;
    for (const std::string& set : GetMetalDevice()->GetCounterSets())
        if (set == Gpu::kCounterSetTimestamp)
            descriptor.counterSet = set;
    descriptor.sampleCount = MetalTimestamps::kCount;
    m_CounterSamples = GetMetalDevice()->NewCounterSampleBuffer(descriptor);
    return m_CounterSamples != nullptr;
}

void MetalContext::ReleaseCounterSampling()
{
    m_CounterSamples = nullptr;
}

bool MetalContext::SampleTimestamp(uint32_t slot)
{
    Gpu::CommandEncoder* const encoder = m_CounterSamples ? PickSamplingEncoder() : nullptr;
    if (encoder)
        encoder->SampleCounters(m_CounterSamples, slot, true);
    return encoder != nullptr;
}

void MetalContext::ResolveMetalCounters(uint32_t first, uint32_t count, std::shared_ptr<MetalTimestamps> results)
{
    if (!m_CounterSamples)
        return;
    const auto resolve = [samples = m_CounterSamples, first, count, results = std::move(results)]
    {
        const std::vector<uint64_t> times = samples->ResolveCounterRange(first, count);
        std::copy(times.begin(), times.end(), results->times + first);
    };
    if (m_Frame)
        m_Frame->AddCompletedHandler(resolve);
    else
        resolve();
}

#include "Runtime/GfxDevice/FrameTimingManager.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerManager.h"
#include "Runtime/Screens/DisplayList.h"
#include "Stavlex/Timer.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <utility>

namespace
{
ProfilerMarker s_GpuFrame("FrameTime.GPU", kProfilerRender, kMarkerGpu);

std::atomic<int> s_ListenedCounters; // of the profiler's frame times

uint64_t Now()
{
    return Stavlex_Timer_GetHighPrecisionTimerTicks();
}
} // namespace

FrameTimingManager::FrameTimingManager(GfxDevice& device)
    : m_Device(device)
    , m_LastFrameClose(Now())
    , m_PresentWaitTime(kProfilerRender, "Gfx.WaitForPresentOnGfxThread", ProfilerMarker::kCpuSamples)
    , m_FrameRateWaitTime(kProfilerVSync, "WaitForTargetFPS", ProfilerMarker::kCpuSamples, &m_PresentWaitTime)
    , m_GpuTime(kProfilerRender, "FrameTime.GPU", ProfilerMarker::kGpuSamples)
{
    constexpr const char* kNames[] = {"CPU Total Frame Time", "CPU Main Thread Frame Time",
                                      "CPU Render Thread Frame Time", "GPU Frame Time"};
    ProfilerManager* profiler = ProfilerManager::Get();
    for (size_t i = 0; profiler && i < std::size(kNames); ++i)
        m_Counters[i] = profiler->GetCounters().Create({.name = kNames[i],
                                                        .category = kProfilerRender,
                                                        .markerFlags = kMarkerInPlayer,
                                                        .dataType = kProfilerDouble,
                                                        .unit = kProfilerNanoseconds,
                                                        .firstListenerAdded = [](void*) { ++s_ListenedCounters; },
                                                        .lastListenerRemoved = [](void*) { --s_ListenedCounters; }});
}

FrameTimingManager::~FrameTimingManager() = default;

double FrameTimingManager::GetVSyncsPerSecond() const
{
    constexpr double kUsual = 60;
    const DisplayRecord* const display = GetDisplayInfo(int32_t(m_Device.GetActiveDisplay()));
    if (!display || display->refreshRate.numerator == 0 || display->refreshRate.denominator == 0)
        return kUsual;
    return double(display->refreshRate.numerator) / display->refreshRate.denominator;
}

uint64_t FrameTimingManager::GetCpuTimerFrequency() const
{
    const auto ratio = Stavlex_Timer_GetTicksToNanosecondsConversionRatio();
    return 1000000000 * ratio.denominator / ratio.numerator;
}

uint32_t FrameTimingManager::GetLatestTimings(uint32_t count, FrameTiming* timings) const
{
    if (!m_Enabled || m_FrameCount < 4)
        return 0;
    count = std::min({count, kMaxTimings, m_FrameCount - 4});
    for (uint32_t i = 0; i < count; ++i)
        timings[i] = GetFrame(m_FrameCount - 4 - i);
    return count;
}

void FrameTimingManager::SetEnabled(bool enabled)
{
    m_Enabled = enabled;
    for (MarkerTime* time : {&m_PresentWaitTime, &m_FrameRateWaitTime, &m_GpuTime})
        enabled ? time->Start() : time->Stop();
    if (enabled)
    {
        m_Frames[0] = FrameTiming();
        m_RestartsRenderFrames = true;
    }
    else
        m_FrameCount = 0;
}

void FrameTimingManager::SetFrameScaleInfo(uint32_t syncValue, float scaleX, float scaleY)
{
    m_SyncValue = float(syncValue);
    m_ScaleX = scaleX;
    m_ScaleY = scaleY;
}

void FrameTimingManager::UpdateFrame()
{
    const uint64_t now = Now();
    const uint64_t lastFrameClose = std::exchange(m_LastFrameClose, now);
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    const bool isWanted = (settings && settings->enableFrameTimingStats) || s_ListenedCounters > 0;
    if (isWanted != m_Enabled)
        SetEnabled(isWanted);
    if (!m_Enabled)
        return;

    const uint32_t n = m_FrameCount;
    FrameTiming& closed = GetFrame(n);
    closed.frameStartTicks = lastFrameClose;
    closed.cpuTotalMs = (now - lastFrameClose) / 1e6;
    closed.cpuPresentWaitMs = (m_PresentWaitTime.Take() + m_FrameRateWaitTime.Take()) / 1e6;
    closed.cpuMainMs = std::max(closed.cpuTotalMs - closed.cpuPresentWaitMs, 0.0);
    closed.scaleX = m_ScaleX;
    closed.scaleY = m_ScaleY;
    closed.syncValue = uint32_t(m_SyncValue);

    // The GPU's times are those of three frames ago.
    const uint64_t gpuTime = m_GpuTime.Take();
    if (n >= 3)
    {
        FrameTiming& measured = GetFrame(n - 3);
        if (gpuTime != 0)
        {
            measured.gpuCompleteTicks = std::max(measured.firstSubmitTicks + gpuTime, measured.presentTicks);
            measured.gpuMs = gpuTime / 1e6;
        }
        else if (measured.gpuCompleteTicks == 0)
            measured.gpuCompleteTicks = measured.presentTicks;
    }
    OnFrameClosed();
    if (n >= 3)
        PublishTimes(GetFrame(n - 3));
    GetFrame(n + 1) = FrameTiming();
    ++m_FrameCount;
}

void FrameTimingManager::RecordGpuTime(double milliseconds)
{
    if (m_FrameCount < 2)
        return;
    FrameTiming& frame = GetFrame(m_FrameCount - 1);
    frame.gpuMs = milliseconds;
    frame.gpuCompleteTicks = std::max(frame.frameStartTicks + uint64_t(milliseconds * 1e6 + 0.5), frame.presentTicks);
}

void FrameTimingManager::PublishTimes(const FrameTiming& frame)
{
    const double times[] = {frame.cpuTotalMs, frame.cpuMainMs, frame.cpuRenderMs, frame.gpuMs};
    for (size_t i = 0; i < std::size(times); ++i)
    {
        if (!m_Counters[i])
            continue;
        std::atomic_ref(m_Counters[i]->value).store(std::bit_cast<uint64_t>(times[i] * 1e6));
        m_Counters[i]->Flush();
    }
}

void FrameTimingManager::BeginRenderThreadFrame()
{
    if (m_RenderFrameActive)
        return;
    if (m_RestartsRenderFrames.exchange(false))
    {
        m_RenderFrameIndex = m_FrameCount;
        m_RenderBusy = 0;
        m_RenderWaitDepth = 0;
        m_FirstSubmitSeen = false;
    }
    if (m_RenderFrameIndex != m_FrameCount)
    {
        GetFrame(m_RenderFrameIndex++).cpuRenderMs = m_RenderBusy / 1e6;
        m_RenderBusy = 0;
        m_RenderWaitDepth = 0;
        m_FirstSubmitSeen = false;
    }
    m_RenderFrameActive = true;
    m_RenderBusy -= Now();
}

void FrameTimingManager::EndRenderThreadFrame()
{
    if (!m_RenderFrameActive)
        return;
    m_RenderFrameActive = false;
    const uint64_t now = Now();
    m_RenderBusy += now;
    m_RenderBusy -= now * m_RenderWaitDepth; // an open wait lasts up to here
    m_RenderWaitDepth = 0;
}

void FrameTimingManager::OnRenderThreadWait(bool isWaiting)
{
    if (!m_Enabled || !m_RenderFrameActive)
        return;
    if (isWaiting)
    {
        m_RenderBusy += Now();
        ++m_RenderWaitDepth;
    }
    else if (m_RenderWaitDepth > 0)
    {
        m_RenderBusy -= Now();
        --m_RenderWaitDepth;
    }
}

void FrameTimingManager::MarkFirstSubmit()
{
    if (!m_FirstSubmitSeen)
        GetFrame(m_RenderFrameIndex).firstSubmitTicks = Now();
    m_FirstSubmitSeen = true;
}

void FrameTimingManager::MarkPresent()
{
    GetFrame(m_RenderFrameIndex).presentTicks = Now();
}

void FrameTimingManager::BeginGpuFrame()
{
    if (!m_GpuMarkerActive)
        m_Device.BeginProfileEvent(&s_GpuFrame, 0);
    m_GpuMarkerActive = true;
}

void FrameTimingManager::EndGpuFrame()
{
    if (m_GpuMarkerActive)
        m_Device.EndProfileEvent(&s_GpuFrame);
    m_GpuMarkerActive = false;
}

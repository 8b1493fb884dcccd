#include "Runtime/GfxDevice/GfxDeviceStats.h"

#include "Runtime/Profiler/TimeSinceStartup.h"

GfxDeviceStats g_GfxDeviceStats;

void GfxDeviceStats::ResetFrame()
{
    m_FrameDeltaTime = 0.0;
    m_TimedSectionTime = 0.0;
    m_Counters = GfxDeviceCounters();
}

void GfxDeviceStats::BeginTimedSection()
{
    m_TimedSectionTime -= GetTimeSinceStartup();
}

void GfxDeviceStats::EndTimedSection()
{
    m_TimedSectionTime += GetTimeSinceStartup();
}

void GfxDeviceStats::EndFrame()
{
    const double now = GetTimeSinceStartup();
    if (m_LastFrameEndTime != 0.0)
        m_FrameDeltaTime = now - m_LastFrameEndTime;
    m_LastFrameEndTime = now;
    if (m_Counters.drawCalls >= 1)
    {
        m_LastFrame.counters = m_Counters;
        m_LastFrame.frameTime = float(m_FrameDeltaTime);
        m_LastFrame.timedSectionTime = float(m_TimedSectionTime);
    }
    ResetFrame();
}

void GfxDeviceStats::SetScreenParams(uint32_t width, uint32_t height, const int32_t (&bytesPerPixel)[3])
{
    m_LastFrame.screenWidth = width;
    m_LastFrame.screenHeight = height;
    uint64_t pixelBytes = 0;
    for (int i = 0; i < 3; ++i)
    {
        if (bytesPerPixel[i] >= 0)
            m_LastFrame.screenBytesPerPixel[i] = bytesPerPixel[i];
        pixelBytes += m_LastFrame.screenBytesPerPixel[i];
    }
    m_LastFrame.screenBytes = pixelBytes * width * height;
}

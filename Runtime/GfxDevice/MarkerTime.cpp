/*
 * Listens to a profiler marker and adds up the time between the begin and end of its samples.
 * Start attaches the listener, OnSample adds to m_Elapsed, and Stop detaches it and drops time not
 * yet taken.
 */
#include "Runtime/GfxDevice/MarkerTime.h"

#include "Runtime/Profiler/ProfilerManager.h"
#include "Stavlex/Timer.h"

MarkerTime::MarkerTime(uint16_t category, const char* markerName, ProfilerMarker::Samples samples,
                       const MarkerTime* around)
    : m_Category(category), m_Samples(samples), m_MarkerName(markerName), m_Around(around)
{
}

void MarkerTime::Start()
{
    if (!m_Marker && ProfilerManager::Get())
        m_Marker = ProfilerManager::Get()->FindMarker(m_Category, m_MarkerName);
    if (m_Marker)
        m_Marker->AddListener(m_Listener, m_Samples);
}

void MarkerTime::Stop()
{
    if (m_Marker)
        m_Marker->RemoveListener(m_Listener, m_Samples);
    // The next Start looks the marker up again, and a second Stop, such as the destructor's, has
    // nothing to remove.
    m_Marker = nullptr;
    m_Begin = 0;
    m_Elapsed = 0;
}

void MarkerTime::OnSample(ProfilerMarker&, uint16_t event, uint16_t, const ProfilerMetadataValue* data, void* user)
{
    MarkerTime& self = *static_cast<MarkerTime*>(user);
    const uint64_t now = self.m_Samples == ProfilerMarker::kGpuSamples ? *static_cast<const uint64_t*>(data->data)
                                                                       : Stavlex_Timer_GetHighPrecisionTimerTicks();
    // A begin of 0 makes the matching end add nothing. Otherwise 100 to 350 adds 250.
    if (event == kProfilerBegin)
        self.m_Begin = self.m_Around && self.m_Around->m_Begin != 0 ? 0 : now;
    else if (const uint64_t begin = self.m_Begin.exchange(0); event == kProfilerEnd && begin != 0)
        self.m_Elapsed += now - begin;
}

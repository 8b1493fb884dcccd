#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Profiler/ProfilerMarker.h"

/// A profiler sample that the graphics device shows, too.
class VFXDeviceSample
{
public:
    explicit VFXDeviceSample(ProfilerMarker& marker) : m_Marker(marker), m_Sample(marker)
    {
        GetGfxDevice()->BeginProfileEvent(&marker, 0);
    }
    VFXDeviceSample(const VFXDeviceSample&) = delete;
    ~VFXDeviceSample() { GetGfxDevice()->EndProfileEvent(&m_Marker); }

private:
    ProfilerMarker& m_Marker;
    const ProfilerMarker::AutoSample m_Sample;
};

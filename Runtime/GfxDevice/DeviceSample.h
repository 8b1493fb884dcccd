#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Profiler/ProfilerMarker.h"

/// Samples a marker, and shows it among the graphics device's commands as well:
///
///     static ProfilerMarker s_Clear("Clear", kProfilerRender);
///     const DeviceSample sample(*device, s_Clear);
///
/// The instance ID is that of the object that is drawn for; 0: of none.
class DeviceSample
{
public:
    DeviceSample(GfxDevice& device, ProfilerMarker& marker, int32_t instanceID = 0)
        : m_Device(device), m_Marker(marker), m_Sample(marker)
    {
        m_Device.BeginProfileEvent(&m_Marker, uint32_t(instanceID));
    }
    DeviceSample(const DeviceSample&) = delete;
    ~DeviceSample() { m_Device.EndProfileEvent(&m_Marker); }

private:
    GfxDevice& m_Device;
    ProfilerMarker& m_Marker;
    const ProfilerMarker::AutoSample m_Sample;
};

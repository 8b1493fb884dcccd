#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"

/// Makes sure that the graphics device is inside a frame. If it begins one, it also ends it.
class DeviceFrameScope
{
public:
    explicit DeviceFrameScope(GfxDevice& device) : m_Device(device), m_IsOwn(!device.IsInsideFrame())
    {
        if (m_IsOwn)
            m_Device.BeginFrame();
    }
    DeviceFrameScope(const DeviceFrameScope&) = delete;
    ~DeviceFrameScope()
    {
        if (m_IsOwn)
            m_Device.EndFrame();
    }

    /// Returns false when the device was lost.
    bool IsDeviceReady() const { return !m_IsOwn || m_Device.IsReadyToRender(); }

private:
    GfxDevice& m_Device;
    const bool m_IsOwn;
};

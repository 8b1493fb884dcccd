#pragma once

#include "Modules/XR/Input/XRInputDeviceListener.h"

/// Tells scripts once a frame which devices have come, gone or changed.
class DeviceConnectionEventQueue : public XRInputDeviceListener
{
public:
    static DeviceConnectionEventQueue& Get();

    DeviceConnectionEventQueue() { ReplayConnectedDevices(); }

    void OnDeviceConnected(const XRInputDevice& device) override { Add(kConnected, device); }
    void OnDeviceDisconnected(const XRInputDevice& device) override { Add(kDisconnected, device); }
    void OnDeviceConfigurationChanged(const XRInputDevice& device) override { Add(kConfigurationChanged, device); }
    void OnUpdate(uint32_t updateType) override;

private:
    enum Change : uint32_t
    {
        kConnected,
        kDisconnected,
        kConfigurationChanged
    };
    struct XRConnectionEvent
    {
        Change change;
        uint64_t deviceId;
    };

    void Add(Change change, const XRInputDevice& device) { m_Events.push_back({change, device.definition.deviceId}); }

    dynamic_array<XRConnectionEvent> m_Events{kMemVR};
};

#pragma once

#include "Modules/XR/Input/XRInputDeviceListener.h"

#include <memory>

class XRInputSystemDevice;

/// Brings XR input devices to the input-system package, if the game uses it. Main thread only.
class XRInputSystemBridge : public XRInputDeviceListener
{
public:
    static XRInputSystemBridge& Get();

    XRInputSystemBridge();
    ~XRInputSystemBridge();

    void OnDeviceConnected(const XRInputDevice& device) override;
    void OnDeviceDisconnected(const XRInputDevice& device) override;
    void OnUpdate(uint32_t updateType) override;

private:
    dynamic_array<std::unique_ptr<XRInputSystemDevice>> m_Devices;
};

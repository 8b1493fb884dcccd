#pragma once

#include "Modules/XR/Input/XRInputManager.h"

/// Hears of all input devices, for as long as it lives. The constructor of a derived class ends with
/// ReplayConnectedDevices, since some devices may have come before it.
class XRInputDeviceListener
{
public:
    XRInputDeviceListener();
    XRInputDeviceListener(const XRInputDeviceListener&) = delete;

    /// Called when the game's input starts over.
    virtual void Reset() {}
    virtual void OnDeviceConnected(const XRInputDevice& device) = 0;
    virtual void OnDeviceDisconnected(const XRInputDevice& device) = 0; ///< called while the device is still there
    virtual void OnDeviceConfigurationChanged(const XRInputDevice& device)
    {
        OnDeviceDisconnected(device);
        OnDeviceConnected(device);
    }
    /// Called when all devices have their new values.
    virtual void OnUpdate(uint32_t updateType) {}

protected:
    virtual ~XRInputDeviceListener();
    void ReplayConnectedDevices();
};

#pragma once

#include "Modules/XR/Input/XRInputDeviceListener.h"

/// Remembers devices that have gone, so that scripts still learn their names.
class DisconnectedDeviceCache : public XRInputDeviceListener
{
public:
    static DisconnectedDeviceCache& Get();

    /// The definition of a device that has gone. Null when no such device has gone.
    const XRInputDeviceDefinition* Find(uint64_t deviceId) const;

    void OnDeviceConnected(const XRInputDevice& device) override;
    void OnDeviceDisconnected(const XRInputDevice& device) override;
    void OnDeviceConfigurationChanged(const XRInputDevice& device) override {}

private:
    dynamic_array<XRInputDeviceDefinition> m_Definitions;
};

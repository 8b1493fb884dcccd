#include "Modules/XR/Input/DisconnectedDeviceCache.h"

#include <algorithm>

const XRInputDeviceDefinition* DisconnectedDeviceCache::Find(uint64_t deviceId) const
{
    const auto found = std::ranges::find(m_Definitions, deviceId, &XRInputDeviceDefinition::deviceId);
    return found != m_Definitions.end() ? found : nullptr;
}

void DisconnectedDeviceCache::OnDeviceConnected(const XRInputDevice& device)
{
    if (const XRInputDeviceDefinition* const known = Find(device.definition.deviceId))
        m_Definitions.erase(m_Definitions.begin() + (known - m_Definitions.begin()));
}

void DisconnectedDeviceCache::OnDeviceDisconnected(const XRInputDevice& device)
{
    OnDeviceConnected(device);
    m_Definitions.push_back(device.definition);
}

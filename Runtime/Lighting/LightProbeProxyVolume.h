#pragma once

/// The boxes in which large objects are lit by many light probes at once. Main thread only.
// Provisional: there are none.
class LightProbeProxyVolumeManager
{
public:
    void Update() {}
};

inline LightProbeProxyVolumeManager& GetLightProbeProxyVolumeList()
{
    static LightProbeProxyVolumeManager s_Manager;
    return s_Manager;
}

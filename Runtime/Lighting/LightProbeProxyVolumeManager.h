#pragma once

#include "Runtime/Camera/ProbeVolumeContext.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"

class LightProbeProxyVolume;

/// Knows all light probe volumes that are enabled. Each frame it brings them up to date, and tells renderers of them.
/// Main thread only, except for the context.
class LightProbeProxyVolumeManager
{
public:
    LightProbeProxyVolumeManager();
    LightProbeProxyVolumeManager(const LightProbeProxyVolumeManager&) = delete;
    ~LightProbeProxyVolumeManager();

    void Update();
    const ProbeVolumeContext& GetContext() const { return m_Context; } ///< as of the last update

    void AddVolume(LightProbeProxyVolume& volume);
    void RemoveVolume(LightProbeProxyVolume& volume);

private:
    dynamic_array<LightProbeProxyVolume*> m_Volumes{kMemManager};
    ProbeVolumeContext m_Context;
    SphericalHarmonicsL2 m_AmbientProbe;
};

LightProbeProxyVolumeManager& GetLightProbeProxyVolumeList();

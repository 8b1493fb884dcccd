#pragma once

#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Math/Vector3f.h"

/// The light that scenes have stored for things that move.
// Provisional: there are no light probes: what comes from everywhere is the same everywhere, and nothing is in shadow.
class LightProbeContext
{
public:
    /// With the light of the active scene. Main thread only; then any thread may ask.
    void Init();

    /// What there is without probes.
    const SphericalHarmonicsL2& GetAmbientProbe() const { return m_AmbientProbe; }
    void GetInterpolatedProbe(const Vector3f& position, SphericalHarmonicsL2& probe, Vector4f& occlusion) const
    {
        probe = m_AmbientProbe;
        occlusion = Vector4f(1, 1, 1, 1);
    }

private:
    SphericalHarmonicsL2 m_AmbientProbe;
};

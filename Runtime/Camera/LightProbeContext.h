#pragma once

#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Math/Vector3f.h"

/// The light that scenes have stored for things that move.
// Provisional: there are no light probes, so that it is dark everywhere and nothing lies in a shadow.
class LightProbeContext
{
public:
    /// What there is without probes.
    const SphericalHarmonicsL2& GetAmbientProbe() const { return m_AmbientProbe; }
    void GetInterpolatedProbe(const Vector3f& position, SphericalHarmonicsL2& probe, Vector4f& occlusion) const
    {
        probe.SetZero();
        occlusion = Vector4f(1, 1, 1, 1);
    }

private:
    SphericalHarmonicsL2 m_AmbientProbe;
};

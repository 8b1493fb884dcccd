#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Lighting/LightProbes/LightProbeData.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"

/// The light that was baked for things that move: what comes from all sides, at many places of a scene. Renderers don't
/// read the asset itself: the LightProbesManager brings the assets of all scenes together for them.
class LightProbes : public NamedObject
{
    DECLARE_NATIVE_CLASS(LightProbes, NamedObject, 258)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    const LightProbeData& GetData() const { return m_Data; }
    const dynamic_array<Vector3f>& GetPositions() const { return m_Data.m_Positions; }
    /// There is one entry for each probe; but scripts may store any number.
    const dynamic_array<SphericalHarmonicsL2>& GetBakedCoefficients() const { return m_BakedCoefficients; }
    void SetBakedCoefficients(const dynamic_array<SphericalHarmonicsL2>& coefficients);
    const dynamic_array<LightProbeOcclusion>& GetBakedLightOcclusion() const { return m_BakedLightOcclusion; }

    /// The first probe of a set without cells, and how many it has. -1 and 0 when there is no such set.
    std::pair<int32_t, int32_t> FindNonTetrahedralizedProbeSet(const Hash128& hash) const;

private:
    LightProbeData m_Data;
    dynamic_array<SphericalHarmonicsL2> m_BakedCoefficients;
    dynamic_array<LightProbeOcclusion> m_BakedLightOcclusion;
};

/// The hash by which the asset is known: two assets with the same probes and the same light are one and the same.
Hash128 ComputeLightProbesHash(const LightProbes& probes);

/// Lists all sets in the order of their hashes, each hash once.
void BuildProbeSetHashLookup(const dynamic_array<ProbeSetIndex>& probeSets,
                             dynamic_array<std::pair<Hash128, ProbeSetIndex>>& lookup);

/// The light probes of the active scene. May be null.
LightProbes* GetLightmapSettingsLightProbes();

/// Tells everyone, also scripts, that the light of probes is another one.
void NotifyLightProbesChanged();

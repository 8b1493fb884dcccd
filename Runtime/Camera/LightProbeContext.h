#pragma once

#include "Runtime/Camera/LightProbeSample.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"

#include <span>

struct RenderNode;

/// Where the baked light of an object comes from.
enum LightProbeMode : uint32_t
{
    kLightProbesLightmapped, ///< the object has a lightmap instead
    kLightProbesAmbient,     ///< there are no probes
    kLightProbesBaked,
    kLightProbesRealtime, ///< what real-time global illumination adds, alone
    kLightProbesAll,
    kLightProbesOwn ///< the object's properties have the light
};

/// The light that scenes have stored for things that move, as it was when the context was made:
///
///     LightProbeContext probes;
///     probes.Init();                                            // on the main thread; then any thread may ask
///     LightProbeSample sample;
///     probes.FindTetrahedron(position, lastCell, sample);       // remember sample.index for the next time
///     const SphericalHarmonicsL2 light = probes.GetInterpolatedProbe(sample, kLightProbesAll);
class LightProbeContext
{
public:
    /// Takes the light of the active scene.
    void Init();

    bool HasProbes() const { return bool(m_Probes); }
    bool HasCells() const { return m_Probes && m_Probes->data.HasCells(); }
    bool HasOcclusion() const { return m_Probes && !m_Probes->occlusion.empty(); }
    /// Whether all but the finest levels of detail are lit by probes, even if they have lightmaps.
    bool LightsCoarseLODs() const { return m_LightsCoarseLODs; }
    /// The light where there are no probes.
    const SphericalHarmonicsL2& GetAmbientProbe() const { return m_AmbientProbe; }

    /// Finds the probes around the position. Returns false when there are none, or only too far away. `hint` is the
    /// index from the last time, or -1.
    bool FindTetrahedron(const Vector3f& position, int32_t hint, LightProbeSample& sample) const;

    /// Gives the ambient light if no probes were found. Modes without probes give none.
    SphericalHarmonicsL2 GetInterpolatedProbe(const LightProbeSample& sample, LightProbeMode mode) const;
    /// How much of each baked light arrives: one number for each channel of shadow masks.
    Vector4f GetInterpolatedProbeOcclusion(const LightProbeSample& sample) const;
    /// The same for one light, by the number that baking gave it.
    float GetOcclusionForLight(const LightProbeSample& sample, int32_t lightIndex) const;

    /// Scripts call it with many places at once: each has its last cell, its light and its occlusion.
    void CalculateInterpolatedLightAndOcclusionProbe(const Vector3f& position, int32_t& cell,
                                                     SphericalHarmonicsL2& light, Vector4f& occlusion) const;

private:
    /// The probes of a sample, each with its weight.
    struct WeightedProbes
    {
        int32_t indices[4];
        float weights[4];
        int count = 0;
    };
    WeightedProbes GetProbes(const LightProbeSample& sample) const;

    SphericalHarmonicsL2 m_AmbientProbe;
    float m_IndirectScale = 1;
    bool m_LightsCoarseLODs = false;
    bool m_EndsAtOutermostProbes = false;                      ///< places beyond them find no probes
    SharedObjectRef<const SharedLightProbeData> m_Probes;      // none: there are no probes
    SharedObjectRef<const RealtimeProbeLight> m_RealtimeLight; // may be none
};

LightProbeMode EvaluateLightProbeMode(const LightProbeContext& probes, const RenderNode& node);

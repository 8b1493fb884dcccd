#include "Runtime/Camera/LightProbeContext.h"

#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/LightProbes/LightProbeInterpolation.h"
#include "Runtime/Lighting/LightmapSettings.h"

#include <algorithm>

void LightProbeContext::Init()
{
    m_AmbientProbe = GetRenderSettings().GetFinalAmbientProbe();
    if (const LightingSettings* lighting = GetLightingSettings())
    {
        m_IndirectScale = lighting->GetIndirectOutputScale();
        m_LightsCoarseLODs = lighting->GetRealtimeGI();
    }
    constexpr int32_t kAmbientOutside = 1;
    m_EndsAtOutermostProbes = GetGraphicsSettings().m_LightProbeOutsideHullStrategy == kAmbientOutside;
    const LightProbesManager& manager = GetCurrentLightProbes();
    const bool hasProbes = manager.GetSharedData().data.GetProbeCount() > 0;
    m_Probes = SharedObjectRef<const SharedLightProbeData>(hasProbes ? &manager.GetSharedData() : nullptr);
    m_RealtimeLight = SharedObjectRef<const RealtimeProbeLight>(hasProbes ? manager.GetRealtimeLight() : nullptr);
}

// --- Where ---

/// A search that had to give up may count some probes below zero: they would make the object flash.
static void RepairWeights(const LightProbeData& data, LightProbeSample& sample)
{
    float sum = 0;
    bool isGood = true;
    for (float& weight : sample.weights)
    {
        isGood &= weight >= 0;
        weight = weight > 0 ? weight : 0;
        sum += weight;
    }
    if (isGood)
        return;
    const int count = data.m_Tetrahedralization.m_Tetrahedra[sample.index].GetProbeCount();
    for (int i = 0; i < 4; ++i)
        sample.weights[i] = sum > 0 ? sample.weights[i] / sum : i < count ? 1.0F / float(count) : 0;
}

bool LightProbeContext::FindTetrahedron(const Vector3f& position, int32_t hint, LightProbeSample& sample) const
{
    sample = {};
    if (!HasCells() || (m_EndsAtOutermostProbes && !m_Probes->data.BoundingBoxContains(position)))
        return false;
    if (!GetLightProbeInterpolationWeights(m_Probes->data, position, hint, sample.weights))
        return false;
    sample.index = hint;
    sample.isTetrahedron = true;
    RepairWeights(m_Probes->data, sample);
    return true;
}

LightProbeContext::WeightedProbes LightProbeContext::GetProbes(const LightProbeSample& sample) const
{
    WeightedProbes probes;
    if (sample.index < 0 || !m_Probes)
        return probes;
    if (!sample.isTetrahedron)
    {
        probes.indices[0] = sample.index;
        probes.weights[0] = 1;
        probes.count = 1;
        return probes;
    }
    const dynamic_array<Tetrahedron>& cells = m_Probes->data.m_Tetrahedralization.m_Tetrahedra;
    if (size_t(sample.index) >= cells.size())
        return probes;
    probes.count = cells[sample.index].GetProbeCount();
    std::copy_n(cells[sample.index].indices, probes.count, probes.indices);
    std::copy_n(sample.weights, probes.count, probes.weights);
    return probes;
}

// --- How bright ---

SphericalHarmonicsL2 LightProbeContext::GetInterpolatedProbe(const LightProbeSample& sample, LightProbeMode mode) const
{
    const bool hasBaked = mode == kLightProbesBaked || mode == kLightProbesAll;
    if (hasBaked && sample.index < 0)
        return m_AmbientProbe;
    SphericalHarmonicsL2 light;
    const auto add = [&](const dynamic_array<SphericalHarmonicsL2>& coefficients, float scale)
    {
        const WeightedProbes probes = GetProbes(sample);
        for (int i = 0; i < probes.count; ++i)
            if (uint32_t(probes.indices[i]) < coefficients.size())
                light.AddWeighted(coefficients[probes.indices[i]], probes.weights[i] * scale);
    };
    if (m_Probes && hasBaked)
        add(m_Probes->coefficients, 1);
    if (m_RealtimeLight && (mode == kLightProbesRealtime || mode == kLightProbesAll))
        add(m_RealtimeLight->coefficients, m_IndirectScale);
    return light;
}

Vector4f LightProbeContext::GetInterpolatedProbeOcclusion(const LightProbeSample& sample) const
{
    float occlusion[4] = {};
    bool isUsed[4] = {};
    const WeightedProbes probes = GetProbes(sample);
    for (int i = 0; i < probes.count; ++i)
        if (uint32_t(probes.indices[i]) < m_Probes->occlusion.size())
        {
            const LightProbeOcclusion& probe = m_Probes->occlusion[probes.indices[i]];
            for (int slot = 0; slot < 4; ++slot)
                if (const int channel = probe.m_OcclusionMaskChannel[slot]; channel >= 0 && channel < 4)
                {
                    isUsed[channel] = true;
                    occlusion[channel] += probe.m_Occlusion[slot] * probes.weights[i];
                }
        }
    const auto get = [&](int channel) { return isUsed[channel] ? occlusion[channel] : 1; };
    return {get(0), get(1), get(2), get(3)};
}

float LightProbeContext::GetOcclusionForLight(const LightProbeSample& sample, int32_t lightIndex) const
{
    const WeightedProbes probes = GetProbes(sample);
    if (lightIndex < 0 || probes.count == 0 || !HasOcclusion())
        return 1;
    float occlusion = 0;
    for (int i = 0; i < probes.count; ++i)
    {
        float ofProbe = 1;
        if (uint32_t(probes.indices[i]) < m_Probes->occlusion.size())
        {
            const LightProbeOcclusion& probe = m_Probes->occlusion[probes.indices[i]];
            const int32_t* const lights = probe.m_ProbeOcclusionLightIndex;
            if (const auto slot = std::find(lights, lights + 4, lightIndex) - lights; slot < 4)
                ofProbe = probe.m_Occlusion[slot];
        }
        occlusion += ofProbe * probes.weights[i];
    }
    return occlusion;
}

void LightProbeContext::CalculateInterpolatedLightAndOcclusionProbe(const Vector3f& position, int32_t& cell,
                                                                    SphericalHarmonicsL2& light,
                                                                    Vector4f& occlusion) const
{
    LightProbeSample sample;
    FindTetrahedron(position, cell, sample);
    light = GetInterpolatedProbe(sample, kLightProbesAll);
    occlusion = GetInterpolatedProbeOcclusion(sample);
    cell = sample.index;
}

LightProbeMode EvaluateLightProbeMode(const LightProbeContext& probes, const RenderNode& node)
{
    constexpr uint32_t kOneProbe = 3; // the node names it
    const uint32_t usage = node.flags.lightProbeUsage;
    const bool blends = usage == kLightProbesBlend || usage == kLightProbesProxyVolume;
    const bool hasProbes = blends ? probes.HasCells() : usage == kOneProbe && probes.HasProbes();
    if (node.HasLightmap(kDynamicLightmap))
        return kLightProbesLightmapped;
    if (usage == kLightProbesCustom)
        return kLightProbesOwn;
    const bool isLightmapped = node.HasLightmap(kStaticLightmap);
    if (node.lodMask >= 2 && hasProbes && probes.LightsCoarseLODs())
        return isLightmapped ? kLightProbesRealtime : kLightProbesAll;
    if (isLightmapped)
        return kLightProbesLightmapped;
    return hasProbes ? kLightProbesAll : kLightProbesAmbient;
}

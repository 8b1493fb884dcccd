#include "Runtime/Lighting/LightProbes/LightProbes.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/SpookyHash.h"
#include "Runtime/Lighting/LightProbes/LightProbeEvents.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(LightProbes, "Core")

template <class TransferFunction>
void LightProbes::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Data, "m_Data");
    transfer.Transfer(m_BakedCoefficients, "m_BakedCoefficients");
    transfer.Transfer(m_BakedLightOcclusion, "m_BakedLightOcclusion");
}
IMPLEMENT_OBJECT_TRANSFER(LightProbes)

void LightProbes::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    NotifyLightProbesChanged();
}

void LightProbes::SetBakedCoefficients(const dynamic_array<SphericalHarmonicsL2>& coefficients)
{
    m_BakedCoefficients = coefficients;
    NotifyLightProbesChanged();
}

std::pair<int32_t, int32_t> LightProbes::FindNonTetrahedralizedProbeSet(const Hash128& hash) const
{
    const int32_t set = m_Data.m_NonTetrahedralizedProbeSetIndexMap.Find(hash);
    return set < 0 ? std::pair(-1, 0) : std::pair(m_Data.m_ProbeSets[set].m_Offset, m_Data.m_ProbeSets[set].m_Size);
}

Hash128 ComputeLightProbesHash(const LightProbes& probes)
{
    Hash128 hash;
    const auto add = [&](const void* bytes, size_t size)
    { SpookyHash::Hash128(bytes, size, hash.words[0], hash.words[1]); };
    const LightProbeData& data = probes.GetData();
    const uint64_t count = data.m_Positions.size();
    add(&count, sizeof(count));
    for (const ProbeSetIndex& set : data.m_ProbeSets)
        add(&set.m_Hash, sizeof(set.m_Hash));
    for (const auto& [key, set] : data.m_NonTetrahedralizedProbeSetIndexMap.entries)
        add(&key, sizeof(key));
    const dynamic_array<SphericalHarmonicsL2>& light = probes.GetBakedCoefficients();
    add(light.data(), light.size() * sizeof(light[0]));
    return hash;
}

void BuildProbeSetHashLookup(const dynamic_array<ProbeSetIndex>& probeSets,
                             dynamic_array<std::pair<Hash128, ProbeSetIndex>>& lookup)
{
    using Entry = std::pair<Hash128, ProbeSetIndex>;
    lookup.clear();
    for (const ProbeSetIndex& set : probeSets)
        lookup.emplace_back(set.m_Hash, set);
    std::ranges::stable_sort(lookup, HashOrder(), &Entry::first);
    const auto repeated = std::ranges::unique(lookup, {}, &Entry::first);
    lookup.erase(repeated.begin(), repeated.end());
}

LightProbes* GetLightmapSettingsLightProbes()
{
    const LightmapSettings* const settings = GetLightmapSettingsIfExists();
    return settings ? settings->GetLightProbes() : nullptr;
}

void NotifyLightProbesChanged()
{
    GlobalCallbacks::Get().lightProbesChanged.Invoke();
    TellScriptsLightProbesUpdated();
}

/*
 * Keeps the solver's probe sets in step with the wanted ones and lets them write into one shared
 * array of coefficients, m_Output. Each set gets the part of the array that starts at its offset
 * in the current light probes. When these places change, all sets are removed and added again.
 * Sets are known here by data hash, but the manager knows them by GUID, so each entry holds both.
 */
#include "Modules/GlobalIllumination/Systems/GIProbeSetRegistry.h"

#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Modules/GlobalIllumination/HLRTManager.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

static ProfilerMarker s_UpdateProbeSets("EnlightenRuntimeManager.UpdateProbeSets", kProfilerLighting);

using Places = dynamic_array<std::pair<Hash128, ProbeSetIndex>>;

// The binary search needs places sorted by HashLess. The result points into places.
static const ProbeSetIndex* FindPlace(const Places& places, const Hash128& dataHash)
{
    const auto found =
        std::lower_bound(places.begin(), places.end(), dataHash,
                         [](const auto& place, const Hash128& hash) { return HashLess()(place.first, hash); });
    return found != places.end() && found->first == dataHash ? &found->second : nullptr;
}

void GIProbeSetRegistry::SyncProbeSets(const SortedHashSet<Hash128>& wanted, const LightProbeData& probes,
                                       const Hash128& environment, HLRTManager& manager, RadiosityDataManager& data)
{
    const ProfilerMarker::AutoSample sample(s_UpdateProbeSets);
    Places places(kMemTempAlloc);
    BuildProbeSetHashLookup(probes.m_ProbeSets, places);
    // The hash covers the offsets and the number of probes: a change of either means that the sets
    // would write to the wrong coefficients.
    Hash128 placesHash;
    placesHash.Append(places.data(), places.size() * sizeof(places[0]));
    placesHash.Append(probes.GetProbeCount());
    const auto isUnwanted = [&](const RegisteredGIObject& probeSet) { return !wanted.Find(probeSet.dataHash); };
    // The new hash is stored in any case. After a removal the loop below adds all wanted sets
    // again, even those that were there before.
    if (std::exchange(m_Places, placesHash) != placesHash ||
        std::ranges::any_of(m_ProbeSets.GetEntries(), isUnwanted)) // its light would stay
        RemoveAll(manager);

    // A set that can't be added isn't registered, so the next call comes here with it again. Only
    // sets that are new get the environment here.
    for (const Hash128& dataHash : wanted.GetEntries())
        if (HasProbeSet(dataHash))
            continue;
        else if (!data.FindProbeSetData(dataHash))
            LogError("Error adding Enlighten probeset %s: Data not available.", Hash128ToString(dataHash).c_str());
        else if (const ProbeSetIndex* place = FindPlace(places, dataHash); place && probes.GetProbeCount() > 0)
        {
            // One output serves all sets and is made with the first of them. It needs at least one
            // probe, since AddProbeSet takes the address of its first coefficient.
            if (!m_Output)
                m_Output = Adopt(NewWithLabel<RealtimeProbeLight>(kMemGI, probes.GetProbeCount(), kMemGI));
            if (AddProbeSet(dataHash, *place, manager, data))
                manager.EnqueueProbeSetCommand(m_ProbeSets.Find(dataHash)->guid, &Enlighten::ProbeSet::SetEnvironment,
                                               ToGeoGuid(environment));
        }

    LightProbesManager& current = GetCurrentLightProbes();
    // The light probes are told only when the output is another one, not at every call.
    if (m_ProbeSets.GetCount() == 0)
        current.ForgetRealtimeLight();
    else if (current.GetRealtimeLight() != m_Output.Get())
        current.SetRealtimeLight(m_Output.Get(), false);
}

bool GIProbeSetRegistry::AddProbeSet(const Hash128& dataHash, const ProbeSetIndex& place, HLRTManager& manager,
                                     RadiosityDataManager& data)
{
    dynamic_array<SphericalHarmonicsL2>& output = m_Output->coefficients;
    // With 100 coefficients, an offset of 90 leaves room for 10. An offset of -1 turns into a huge
    // number, is cut to 100 and leaves 0 bytes.
    const size_t first = std::min(size_t(place.m_Offset), output.size()); // a negative one lies beyond the end
    Enlighten::ProbeSet* const probeSet =
        manager.AllocateProbeSet(data.FindProbeSetData(dataHash)->core, output[0].sh + first * std::size(output[0].sh),
                                 (output.size() - first) * sizeof(SphericalHarmonicsL2));
    if (!probeSet)
    {
        LogError("Error adding Enlighten probe set: Failed to allocate probe set %s.",
                 Hash128ToString(dataHash).c_str());
        return false;
    }
    if (!manager.AddProbeSet(probeSet))
    {
        LogError("Error adding Enlighten probe set: Failed to add probe set %s to update manager.",
                 Hash128ToString(dataHash).c_str());
        // The manager hasn't taken the set, so it must be released here.
        manager.ReleaseProbeSet(probeSet);
        return false;
    }
    m_ProbeSets.Add({dataHash, ToHash128(probeSet->GetGuid())});
    return true;
}

void GIProbeSetRegistry::RemoveAll(HLRTManager& manager)
{
    // The light probes must let go of the output, and the sets that write to it must be gone,
    // before the reference to it is dropped.
    GetCurrentLightProbes().ForgetRealtimeLight();
    for (const RegisteredGIObject& probeSet : m_ProbeSets.GetEntries())
        manager.RemoveProbeSet(ToGeoGuid(probeSet.guid));
    m_ProbeSets.Clear();
    m_Output = {}; // scripts may still look at it
}

bool GIProbeSetRegistry::TakeNewLight(const HLRTManager& manager)
{
    // The versions of all outputs are hashed in the order of the entries. Adding or removing a set
    // therefore counts as new light too. Each registered set must still be in the manager, as the
    // result of the search is used unchecked.
    Hash128 light;
    for (const RegisteredGIObject& probeSet : m_ProbeSets.GetEntries())
        light.Append(manager.FindProbeSet(ToGeoGuid(probeSet.guid))->GetOutputVersion());
    return std::exchange(m_LastLight, light) != light;
}

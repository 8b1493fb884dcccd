#pragma once

#include "Modules/GlobalIllumination/Data/SortedHashSet.h"
#include "Modules/GlobalIllumination/Systems/RegisteredGIObject.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"

class HLRTManager;
class RadiosityDataManager;
struct LightProbeData;
struct ProbeSetIndex;

/// Gives the solver the probe sets that the scenes want, as far as their data are loaded and the current light probes
/// have them. These probes get the light that the solver computes.
///
/// Main thread only. It is for one manager, until it has removed all probe sets from there.
class GIProbeSetRegistry
{
public:
    /// Adds and removes probe sets until there are exactly the wanted ones. The log tells which can't be had: they are
    /// tried again the next time. All get the environment.
    void SyncProbeSets(const SortedHashSet<Hash128>& wanted, const LightProbeData& probes, const Hash128& environment,
                       HLRTManager& manager, RadiosityDataManager& data);
    void RemoveAll(HLRTManager& manager);

    bool HasProbeSet(const Hash128& dataHash) const { return m_ProbeSets.Find(dataHash) != nullptr; }
    /// Whether an update has changed the light of any probe since the last call.
    bool TakeNewLight(const HLRTManager& manager);

private:
    bool AddProbeSet(const Hash128& dataHash, const ProbeSetIndex& place, HLRTManager& manager,
                     RadiosityDataManager& data);

    SortedHashSet<RegisteredGIObject> m_ProbeSets{kMemGI};
    Hash128 m_Places;                             // of the probes of each set
    SharedObjectRef<RealtimeProbeLight> m_Output; // for each of the current light probes; none until needed
    Hash128 m_LastLight;
};

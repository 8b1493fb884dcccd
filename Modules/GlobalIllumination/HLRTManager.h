#pragma once

#include "Host/Enlighten/MultithreadCpuUpdateManager.h"
#include "Modules/GlobalIllumination/Data/GIKit.h"

#include <utility>

class AtlasedSystem;

/// The solver, as the engine uses it: its systems are AtlasedSystems. The engine asks things of systems and probe sets
/// by their hash, so that those which are gone by now don't matter:
///
///     manager->EnqueueSystemCommand(system, &Enlighten::CpuSystem::SetRequiredUpdates, 1U);
///
/// The solver has no thread of its own that would read commands: each has been carried out when the call returns.
/// Main thread only.
class HLRTManager final : public Enlighten::MultithreadCpuUpdateManager
{
public:
    /// Returns null if there is no memory.
    static HLRTManager* Create(const Enlighten::UpdateManagerProperties& properties);
    void Release();

    /// Returns null if there is no such system.
    AtlasedSystem* FindSystem(const Hash128& guid) const;
    /// Returns the hash by which the system's RadiosityData are found. It is zero if there is no such system.
    Hash128 GetSystemCoreHash(const Hash128& guid) const;

    template <class... Parameters, class... Arguments>
    void EnqueueSystemCommand(const Hash128& system, void (Enlighten::CpuSystem::*operation)(Parameters...),
                              Arguments&&... arguments)
    {
        if (Enlighten::CpuSystem* found = MultithreadCpuUpdateManager::FindSystem(ToGeoGuid(system)))
            (found->*operation)(std::forward<Arguments>(arguments)...);
    }

    template <class... Parameters, class... Arguments>
    void EnqueueProbeSetCommand(const Hash128& probeSet, void (Enlighten::ProbeSet::*operation)(Parameters...),
                                Arguments&&... arguments)
    {
        if (Enlighten::ProbeSet* found = FindProbeSet(ToGeoGuid(probeSet)))
            (found->*operation)(std::forward<Arguments>(arguments)...);
    }

protected:
    Enlighten::CpuSystem* CreateSystem() override;

private:
    using MultithreadCpuUpdateManager::MultithreadCpuUpdateManager;
    template <class T, class... Arguments>
    friend T* Geo::New(const char*, Arguments&&...);
};

#pragma once

#include "Modules/GlobalIllumination/Data/RadiosityData.h"
#include "Modules/GlobalIllumination/Data/SortedHashSet.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Threads/Mutex.h"

#include <functional>
#include <map>

/// The GI data that are loaded, each found by its hash. Loading threads hand over what they have read for a scene; the
/// main thread takes it over once the scene is there:
///
///     manager.AddRadiosityData(sceneHandle, data);      // any thread
///     manager.CommitPending(sceneHandle);               // main thread, like all the rest
///     if (RadiosityData* data = manager.FindRadiosityData(systemHash)) ...
///
/// The manager owns the data from the first of these calls on.
class RadiosityDataManager
{
public:
    RadiosityDataManager() = default;
    ~RadiosityDataManager();
    RadiosityDataManager(const RadiosityDataManager&) = delete;
    RadiosityDataManager& operator=(const RadiosityDataManager&) = delete;

    void AddRadiosityData(int32_t sceneHandle, const RadiosityData& data);
    void AddProbeSetData(int32_t sceneHandle, const ProbeSetData& data);

    /// Makes the scene's data take effect. If there are data with the same hash already, those stay.
    void CommitPending(int32_t sceneHandle);
    /// Waits until nobody is handing over data any more.
    void Synchronize();

    /// Returns null if there are no such data. They stay where they are until they are removed.
    RadiosityData* FindRadiosityData(const Hash128& systemHash) { return m_Systems.Find(systemHash); }
    ProbeSetData* FindProbeSetData(const Hash128& probeSetHash) { return m_ProbeSets.Find(probeSetHash); }
    const SortedHashSet<Hash128>& GetSystemHashes() const { return m_Systems.hashes; }
    const SortedHashSet<Hash128>& GetProbeSetHashes() const { return m_ProbeSets.hashes; }

    void RemoveSystem(const Hash128& systemHash) { m_Systems.Remove(systemHash); }
    void RemoveProbeSet(const Hash128& probeSetHash) { m_ProbeSets.Remove(probeSetHash); }

    /// Removes all data that aren't wanted. Returns how many there were.
    size_t PurgeSystems(const SortedHashSet<Hash128>& wanted) { return m_Systems.Purge(wanted); }
    size_t PurgeProbeSets(const SortedHashSet<Hash128>& wanted) { return m_ProbeSets.Purge(wanted); }
    using IsUsed = std::function<bool(const Hash128&)>;
    void RemoveUnusedSystems(const IsUsed& isUsed) { m_Systems.RemoveUnused(isUsed); }
    void RemoveUnusedProbeSets(const IsUsed& isUsed) { m_ProbeSets.RemoveUnused(isUsed); }

    /// Frees the colours of all systems' surfaces. They are black until they are drawn again.
    void ReleaseAllAlbedoData();

private:
    template <class Data>
    struct Registry
    {
        using Group = dynamic_array<Data>;

        void Commit(int32_t sceneHandle);
        Data* Find(const Hash128& hash);
        void Remove(const Hash128& hash);
        size_t Purge(const SortedHashSet<Hash128>& wanted);
        void RemoveUnused(const IsUsed& isUsed);
        void ReleaseAll();

        core::hash_map<int32_t, Group> pending; ///< by scene, in the order of their arrival
        std::map<Hash128, Data, HashLess> data;
        SortedHashSet<Hash128> hashes; ///< the hashes of `data`
    };

    Mutex m_Mutex; // guards the pending data
    Registry<RadiosityData> m_Systems;
    Registry<ProbeSetData> m_ProbeSets;
};

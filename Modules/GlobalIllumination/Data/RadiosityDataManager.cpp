/*
 * Keeps loaded GI data in two registries with the same code, one for systems and one for probe
 * sets; the GetHash overloads tell which hash identifies an item. An item first waits in its
 * scene's pending group, and Commit moves it into the map and adds its hash to the sorted set. The
 * mutex is held only while pending groups grow or are committed. Lookups and removals take no
 * lock, so they must stay on one thread.
 */
#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"

static const Hash128& GetHash(const RadiosityData& data)
{
    return data.systemHash;
}
static const Hash128& GetHash(const ProbeSetData& data)
{
    return data.probeSetHash;
}

// --- One kind of data ---

template <class Data>
void RadiosityDataManager::Registry<Data>::Commit(int32_t sceneHandle)
{
    const auto group = pending.find(sceneHandle);
    if (group == pending.end())
        return;
    // The structs are copied with their pointers, so one copy must be released when the hash is
    // taken. Of pending hashes 5, 1, 3, 5, the last is released and three stay.
    for (Data& added : group->second)
        if (data.emplace(GetHash(added), added).second)
            hashes.Add(GetHash(added));
        else
            added.Release();
    pending.erase(group);
}

template <class Data>
Data* RadiosityDataManager::Registry<Data>::Find(const Hash128& hash)
{
    const auto found = data.find(hash);
    return found != data.end() ? &found->second : nullptr;
}

template <class Data>
void RadiosityDataManager::Registry<Data>::Remove(const Hash128& hash)
{
    const auto found = data.find(hash);
    if (found == data.end())
        return;
    // The map and the set must lose the hash together, because Purge looks only at the set.
    hashes.Erase(hash);
    found->second.Release();
    data.erase(found);
}

template <class Data>
size_t RadiosityDataManager::Registry<Data>::Purge(const SortedHashSet<Hash128>& wanted)
{
    dynamic_array<Hash128> missing(kMemTempAlloc), unwanted(kMemTempAlloc);
    // What is wanted but not loaded ends up in `missing`, which is ignored.
    Difference(hashes, wanted, missing, unwanted);
    for (const Hash128& hash : unwanted)
        Remove(hash);
    return unwanted.size();
}

template <class Data>
void RadiosityDataManager::Registry<Data>::RemoveUnused(const IsUsed& isUsed)
{
    // Remove erases from the map, which would invalidate the iterator of a loop over it, so the
    // hashes are collected first.
    dynamic_array<Hash128> unused(kMemTempAlloc);
    for (const auto& [hash, item] : data)
        if (!isUsed(hash))
            unused.push_back(hash);
    for (const Hash128& hash : unused)
        Remove(hash);
}

template <class Data>
void RadiosityDataManager::Registry<Data>::ReleaseAll()
{
    for (auto& [hash, item] : data)
        item.Release();
    for (auto& [scene, group] : pending)
        for (Data& item : group)
            item.Release();
}

// The header's inline methods call these templates, whose bodies are only here; without the
// instantiations other files wouldn't link.
template struct RadiosityDataManager::Registry<RadiosityData>;
template struct RadiosityDataManager::Registry<ProbeSetData>;

// --- All of it ---

RadiosityDataManager::~RadiosityDataManager()
{
    Synchronize();
    m_Systems.ReleaseAll();
    m_ProbeSets.ReleaseAll();
}

void RadiosityDataManager::Synchronize()
{
    // Getting the lock means that no other thread holds it; it is given back at once.
    const Mutex::AutoLock lock(m_Mutex);
}

void RadiosityDataManager::AddRadiosityData(int32_t sceneHandle, const RadiosityData& data)
{
    const Mutex::AutoLock lock(m_Mutex);
    m_Systems.pending[sceneHandle].push_back(data);
}

void RadiosityDataManager::AddProbeSetData(int32_t sceneHandle, const ProbeSetData& data)
{
    const Mutex::AutoLock lock(m_Mutex);
    m_ProbeSets.pending[sceneHandle].push_back(data);
}

void RadiosityDataManager::CommitPending(int32_t sceneHandle)
{
    const Mutex::AutoLock lock(m_Mutex);
    m_Systems.Commit(sceneHandle);
    m_ProbeSets.Commit(sceneHandle);
}

void RadiosityDataManager::ReleaseAllAlbedoData()
{
    // Data that are still pending aren't touched.
    for (auto& [hash, system] : m_Systems.data)
        system.ReleaseMaterialMemory();
}

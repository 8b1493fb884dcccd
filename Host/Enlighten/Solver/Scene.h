#pragma once

#include "Host/Enlighten/MultithreadCpuUpdateManager.h"
#include "Host/Enlighten/Solver/Environment.h"
#include "Host/Enlighten/Solver/SurfaceLighting.h"

#include <algorithm>
#include <functional>
#include <map>
#include <vector>

namespace Enlighten
{
/// Objects in the order of their GUIDs. The list doesn't own them.
template <class T>
class NamedList
{
public:
    T* Find(const GeoGuid& guid) const
    {
        const auto found = FindPlace(guid);
        return found != m_Items.end() && (*found)->GetGuid() == guid ? *found : nullptr;
    }
    void Add(T* item) { m_Items.insert(FindPlace(item->GetGuid()), item); }
    /// Takes an object out. Returns null when there is none of that name.
    T* Remove(const GeoGuid& guid)
    {
        const auto found = FindPlace(guid);
        if (found == m_Items.end() || (*found)->GetGuid() != guid)
            return nullptr;
        T* const item = *found;
        m_Items.erase(found);
        return item;
    }
    auto begin() const { return m_Items.begin(); }
    auto end() const { return m_Items.end(); }

private:
    auto FindPlace(const GeoGuid& guid) const
    {
        return std::ranges::lower_bound(m_Items, guid, {}, [](const T* item) { return item->GetGuid(); });
    }

    std::vector<T*> m_Items;
};

/// Everything that an update manager knows. While light is worked out, several threads read it.
class Scene
{
public:
    /// Something that sends light.
    struct Source
    {
        std::span<const Color> light;
        uint64_t version = 0; ///< changes with the light, and is never used again; 0 for nothing
    };
    Source FindSource(const GeoGuid& system) const;
    Source FindEnvironment(const GeoGuid& guid) const;

    uint64_t GetNextVersion() { return ++m_LastVersion; }

    /// Calls the function for each part of `count` items, on all threads at once.
    void RunInParts(size_t count, size_t partSize, const std::function<void(size_t begin, size_t end)>& function);

    UpdateManagerProperties properties;
    UpdateManagerWorkerProperties workerProperties;
    NamedList<CpuSystem> systems;
    NamedList<ProbeSet> probeSets;
    std::vector<SceneLight> lights;
    uint64_t lightsVersion = 0;
    struct VersionedEnvironment
    {
        Environment environment;
        uint64_t version;
    };
    std::map<GeoGuid, VersionedEnvironment> environments;

private:
    uint64_t m_LastVersion = 0;
};
} // namespace Enlighten

#pragma once

#include "Runtime/Core/String.h"

#include <atomic>
#include <map>
#include <set>

/// The versions that a cache holds, those first that were not used for longest. Its owner locks it; the sum of the
/// sizes may be read at any time.
class CacheIndex
{
public:
    struct Version
    {
        core::string folder;
        uint64_t size = 0;
        int64_t lastUsed = 0;    ///< seconds since 1970, 0 when unknown
        core::string dataFile{}; ///< empty: the one in the folder
    };

private:
    struct ByLastUse
    {
        bool operator()(const Version& a, const Version& b) const { return a.lastUsed < b.lastUsed; }
    };
    using Versions = std::multiset<Version, ByLastUse>;

public:
    using const_iterator = Versions::const_iterator;

    const_iterator begin() const { return m_Versions.begin(); }
    const_iterator end() const { return m_Versions.end(); }
    bool empty() const { return m_Versions.empty(); }
    int64_t GetUsedBytes() const { return m_UsedBytes; }

    const Version* Find(core::string_ref folder) const
    {
        const auto found = m_ByFolder.find(folder);
        return found == m_ByFolder.end() ? nullptr : &*found->second;
    }

    /// Takes the place of the same version. Comes after others that were used in the same second.
    void Add(Version version)
    {
        Remove(version.folder);
        m_UsedBytes += version.size;
        const const_iterator added = m_Versions.insert(std::move(version));
        m_ByFolder.emplace(added->folder, added);
    }

    void Remove(core::string_ref folder)
    {
        const auto found = m_ByFolder.find(folder);
        if (found != m_ByFolder.end())
            Remove(found->second);
    }

    /// Returns the one behind it.
    const_iterator Remove(const_iterator version)
    {
        m_UsedBytes -= version->size;
        m_ByFolder.erase(version->folder);
        return m_Versions.erase(version);
    }

    void Clear()
    {
        m_UsedBytes = 0;
        m_ByFolder.clear();
        m_Versions.clear();
    }

private:
    Versions m_Versions;
    std::map<core::string_ref, const_iterator> m_ByFolder; // the keys lie in m_Versions
    std::atomic<int64_t> m_UsedBytes{0};
};

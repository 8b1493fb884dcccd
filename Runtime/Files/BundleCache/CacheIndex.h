#pragma once

#include "Runtime/Core/String.h"

#include <atomic>
#include <map>
#include <set>

struct CacheIndexEntry
{
    core::string folder; ///< of the version
    uint64_t size = 0;
    int64_t lastUsed = 0;    ///< seconds since 1970, 0 when unknown
    core::string dataFile{}; ///< empty: the one in the folder
};

/// The versions that a cache holds, beginning with the one that was not used for longest. Its owner locks it; the sum
/// of the sizes may be read at any time.
class CacheIndex
{
    struct ByLastUse
    {
        bool operator()(const CacheIndexEntry& a, const CacheIndexEntry& b) const { return a.lastUsed < b.lastUsed; }
    };
    using Entries = std::multiset<CacheIndexEntry, ByLastUse>;

public:
    using const_iterator = Entries::const_iterator;

    const_iterator begin() const { return m_Entries.begin(); }
    const_iterator end() const { return m_Entries.end(); }
    bool empty() const { return m_Entries.empty(); }
    int64_t GetUsedBytes() const { return m_UsedBytes; }

    const CacheIndexEntry* Find(core::string_ref folder) const
    {
        const auto found = m_ByFolder.find(folder);
        return found == m_ByFolder.end() ? nullptr : &*found->second;
    }

    /// Replaces the same version. The new entry comes after others that were used in the same second.
    void Add(CacheIndexEntry entry)
    {
        Remove(entry.folder);
        m_UsedBytes += entry.size;
        const const_iterator added = m_Entries.insert(std::move(entry));
        m_ByFolder.emplace(added->folder, added);
    }

    void Remove(core::string_ref folder)
    {
        const auto found = m_ByFolder.find(folder);
        if (found != m_ByFolder.end())
            Remove(found->second);
    }

    /// Returns the entry behind the removed one.
    const_iterator Remove(const_iterator entry)
    {
        m_UsedBytes -= entry->size;
        m_ByFolder.erase(entry->folder);
        return m_Entries.erase(entry);
    }

    void Clear()
    {
        m_UsedBytes = 0;
        m_ByFolder.clear();
        m_Entries.clear();
    }

private:
    Entries m_Entries;
    std::map<core::string_ref, const_iterator> m_ByFolder; // the keys lie in m_Entries
    std::atomic<int64_t> m_UsedBytes{0};
};

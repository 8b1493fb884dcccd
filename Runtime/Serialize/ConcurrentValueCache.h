#pragma once

#include "Runtime/Core/HashMap.h"
#include "Runtime/Threads/ReadWriteLock.h"
#include "Runtime/Threads/SimpleLock.h"

#include <optional>

/// Keeps values that are costly to make and wanted by many threads:
///
///     ConcurrentValueCache<uint64_t, Layout> layouts(kMemTypeTree);
///     std::optional<Layout> layout = layouts.Find(key);
///     if (!layout)
///         layout = layouts.FindOrInsert(key, MakeLayout(key));
///
/// Values are handed out as copies, so they should be cheap to copy. A thread that looks a value up never waits for the
/// table to grow.
template <class Key, class Value, class Hash = core::hash<Key>>
class ConcurrentValueCache
{
public:
    explicit ConcurrentValueCache(MemLabelId label) : m_Table(label) {}

    std::optional<Value> Find(const Key& key)
    {
        ReadWriteLock::AutoReadLock lock(m_TableLock);
        const auto entry = m_Table.find(key);
        return entry != m_Table.end() ? std::optional<Value>(entry->second) : std::nullopt;
    }

    /// If several threads have made the same value, all get the first one.
    Value FindOrInsert(const Key& key, const Value& value)
    {
        SimpleLock::AutoLock writer(m_WriterLock);
        if (const std::optional<Value> found = Find(key))
            return *found;
        Insert(key, value);
        return value;
    }

    void Clear()
    {
        SimpleLock::AutoLock writer(m_WriterLock);
        Table old(m_Table.get_label()); // destroys the values when nobody waits any more
        ReadWriteLock::AutoWriteLock lock(m_TableLock);
        std::swap(old, m_Table);
    }

private:
    struct Table : core::hash_map<Key, Value, Hash>
    {
        using core::hash_map<Key, Value, Hash>::hash_map;
        bool HasRoom() const { return this->m_FreePlaces > 0; }
    };

    void Insert(const Key& key, const Value& value)
    {
        if (m_Table.HasRoom())
        {
            ReadWriteLock::AutoWriteLock lock(m_TableLock);
            m_Table.insert(key, value);
            return;
        }
        // Readers go on with the old table while the larger one is made.
        Table grown(m_Table, m_Table.get_label());
        grown.insert(key, value);
        ReadWriteLock::AutoWriteLock lock(m_TableLock);
        std::swap(grown, m_Table);
    }

    SimpleLock m_WriterLock; // one thread at a time inserts
    ReadWriteLock m_TableLock;
    Table m_Table;
};

#pragma once

#include "Runtime/Core/HashMap.h"
#include "Runtime/Threads/ReadWriteLock.h"
#include "Runtime/Threads/SimpleLock.h"

#include <optional>

/// Keeps values that are costly to make and wanted by many threads:
///
///     ConcurrentValueCache<uint64_t, Layout> layouts(kMemTypeTree);
///     const Layout layout = layouts.GetOrCreate(key, [&] { return MakeLayout(key); });
///
/// Values are handed out as copies, so they should be cheap to copy. A thread that looks a value up never waits for one
/// that makes one, nor for the table to grow.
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

    /// Of several threads that miss the same value, one makes it. `create` may use other caches, not this one.
    template <class Create>
    Value GetOrCreate(const Key& key, Create create)
    {
        if (std::optional<Value> found = Find(key))
            return *found;
        SimpleLock::AutoLock writer(m_WriterLock);
        if (std::optional<Value> found = Find(key)) // another writer was quicker
            return *found;
        Value value = create();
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
        bool HasRoom() const { return this->m_FreeSlots > 0; }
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

    SimpleLock m_WriterLock; // one thread at a time makes and inserts
    ReadWriteLock m_TableLock;
    Table m_Table;
};

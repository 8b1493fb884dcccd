#pragma once

#include "Runtime/Core/Hash.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <cstring>
#include <deque>
#include <memory>
#include <vector>

/// Keeps what is slow to make, by the bytes of its description.
///
///     const SamplerRef& sampler = m_Samplers.GetOrCreate(key, &CreateSamplerState);
///
/// Any thread may ask. Finding something that exists never waits, not even while others create something. References
/// stay valid until Clear(). Keys have no gaps.
template <class Key, class Value>
class StateObjectCache
{
public:
    /// Makes the value if it is asked for the first time. One thread at a time does, so that `create` must not ask this
    /// cache.
    template <class Create>
    const Value& GetOrCreate(const Key& key, const Create& create)
    {
        const uint32_t hash = core::HashBytes(&key, sizeof(Key));
        if (const Value* value = Find(key, hash))
            return *value;
        const Mutex::AutoLock lock(m_Mutex);
        if (const Value* value = Find(key, hash))
            return *value;
        return Insert(key, hash, create(key));
    }

    /// Returns null when it isn't there.
    const Value* Find(const Key& key) const { return Find(key, core::HashBytes(&key, sizeof(Key))); }

    /// Keeps the value unless there is one already. Returns the one that stays.
    const Value& InsertIfAbsent(const Key& key, Value value)
    {
        return GetOrCreate(key, [&](const Key&) { return std::move(value); });
    }

    /// Call it only while nobody else uses the cache.
    void Clear()
    {
        m_Table = nullptr;
        m_Tables.clear();
        m_Entries.clear();
    }

private:
    struct Entry
    {
        Key key;
        Value value;
    };
    struct Bucket
    {
        uint32_t hash; // written before the entry is
        std::atomic<const Entry*> entry{nullptr};
    };
    /// Its size is a power of two. One bucket in three stays empty: searches end there.
    struct Table
    {
        explicit Table(size_t size) : mask(size - 1), buckets(new Bucket[size]) {}

        const size_t mask;
        const std::unique_ptr<Bucket[]> buckets;
    };

    const Value* Find(const Key& key, uint32_t hash) const
    {
        const Table* const table = m_Table.load(std::memory_order_acquire);
        if (!table)
            return nullptr;
        for (size_t i = hash;; ++i)
        {
            const Bucket& bucket = table->buckets[i & table->mask];
            const Entry* const entry = bucket.entry.load(std::memory_order_acquire);
            if (!entry)
                return nullptr;
            if (bucket.hash == hash && memcmp(&entry->key, &key, sizeof(Key)) == 0)
                return &entry->value;
        }
    }

    const Value& Insert(const Key& key, uint32_t hash, Value value)
    {
        constexpr size_t kSmallest = 64;
        Table* table = m_Tables.empty() ? nullptr : m_Tables.back().get();
        if (!table || (m_Entries.size() + 1) * 3 > (table->mask + 1) * 2)
        {
            // Others may still search the old table, which therefore stays.
            const Table* const old = table;
            table = m_Tables.emplace_back(std::make_unique<Table>(old ? (old->mask + 1) * 2 : kSmallest)).get();
            for (size_t i = 0; old && i <= old->mask; ++i)
                if (const Entry* entry = old->buckets[i].entry.load(std::memory_order_relaxed))
                    Put(*table, old->buckets[i].hash, *entry);
        }
        const Entry& entry = m_Entries.emplace_back(Entry{key, std::move(value)});
        Put(*table, hash, entry);
        m_Table.store(table, std::memory_order_release);
        return entry.value;
    }

    static void Put(Table& table, uint32_t hash, const Entry& entry)
    {
        size_t i = hash;
        while (table.buckets[i & table.mask].entry.load(std::memory_order_relaxed))
            ++i;
        Bucket& bucket = table.buckets[i & table.mask];
        bucket.hash = hash;
        bucket.entry.store(&entry, std::memory_order_release);
    }

    std::atomic<const Table*> m_Table{nullptr};
    Mutex m_Mutex;                                // guards what follows
    std::vector<std::unique_ptr<Table>> m_Tables; // the last one is in use
    std::deque<Entry> m_Entries;                  // a deque never moves them
};

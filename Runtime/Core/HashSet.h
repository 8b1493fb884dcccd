#pragma once

#include "Runtime/Core/HashTable.h"

#include <initializer_list>

namespace core
{
/// The engine's hash set: what hash_map is, without values.
///
///     core::hash_set<int> seen;
///     if (seen.insert(id).second) ...  // met for the first time
template <class Key, class Hash = hash<Key>, class Equal = equal_to<Key>>
class hash_set : public hash_table<Key, void, Hash, Equal>
{
    using Table = hash_table<Key, void, Hash, Equal>;

public:
    using typename Table::const_iterator;
    using typename Table::iterator;
    using bitwise_movable = hash_set;

    using Table::Table;
    hash_set() = default;
    hash_set(std::initializer_list<Key> keys, MemLabelId label = kMemHashMap) : Table(label)
    {
        for (const Key& key : keys)
            insert(key);
    }

    /// Tells whether the key is new.
    template <class K = Key>
    std::pair<iterator, bool> insert(K&& key)
    {
        return Table::Insert(key,
                             [&](auto* entry) { ::new (static_cast<void*>(&entry->first)) Key(std::forward<K>(key)); });
    }
    template <class K = Key>
    std::pair<iterator, bool> emplace(K&& key)
    {
        return insert(std::forward<K>(key));
    }
};
} // namespace core

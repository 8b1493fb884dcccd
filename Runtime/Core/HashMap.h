#pragma once

#include "Runtime/Core/HashTable.h"

#include <initializer_list>

namespace core
{
/// The engine's hash map. Use it as you would std::unordered_map:
///
///     core::hash_map<core::string, int> levels;
///     levels["start"] = 3;
///     for (auto& [name, index] : levels) ...
///
/// Entries lie in one block of memory: adding one, or erasing one by its key, may move all the others. In a loop, erase
/// by iterator. Maps with string keys look up any text without making a string.
template <class Key, class Value, class Hash = hash<Key>, class Equal = equal_to<Key>>
class hash_map : public hash_table<Key, Value, Hash, Equal>
{
    using Table = hash_table<Key, Value, Hash, Equal>;

public:
    using typename Table::const_iterator;
    using typename Table::iterator;
    using typename Table::value_type;
    using mapped_type = Value;
    using bitwise_movable = hash_map;

    using Table::Table;
    hash_map() = default;
    hash_map(std::initializer_list<std::pair<Key, Value>> entries, MemLabelId label = kMemHashMap) : Table(label)
    {
        for (const std::pair<Key, Value>& entry : entries)
            insert(entry.first, entry.second);
    }

    /// Finds the key's entry, or adds one whose value is made from `arguments`. Tells whether it is new.
    template <class K = Key, class... Arguments>
    std::pair<iterator, bool> try_emplace(K&& key, Arguments&&... arguments)
    {
        return Table::Insert(key,
                             [&](value_type* entry)
                             {
                                 ::new (static_cast<void*>(&entry->first)) Key(std::forward<K>(key));
                                 ::new (static_cast<void*>(&entry->second))
                                     Value(std::forward<Arguments>(arguments)...);
                             });
    }

    /// Changes nothing if the key is already there.
    template <class K = Key, class V = Value>
    std::pair<iterator, bool> insert(K&& key, V&& value)
    {
        return try_emplace(std::forward<K>(key), std::forward<V>(value));
    }
    std::pair<iterator, bool> insert(std::pair<Key, Value> entry)
    {
        return try_emplace(std::move(entry.first), std::move(entry.second));
    }
    template <class K = Key, class V = Value>
    std::pair<iterator, bool> emplace(K&& key, V&& value)
    {
        return try_emplace(std::forward<K>(key), std::forward<V>(value));
    }
    template <class K = Key, class V = Value>
    std::pair<iterator, bool> insert_or_assign(K&& key, V&& value)
    {
        const std::pair<iterator, bool> result = try_emplace(std::forward<K>(key), std::forward<V>(value));
        if (!result.second)
            result.first->second = std::forward<V>(value);
        return result;
    }

    template <class K = Key>
    Value& operator[](K&& key)
    {
        return try_emplace(std::forward<K>(key)).first->second;
    }
};
} // namespace core

// These let `auto& [key, value]` work.
template <class Key, class Value>
struct std::tuple_size<core::hash_entry<Key, Value>> : std::integral_constant<size_t, 2>
{
};
template <class Key, class Value>
struct std::tuple_element<0, core::hash_entry<Key, Value>>
{
    using type = const Key;
};
template <class Key, class Value>
struct std::tuple_element<1, core::hash_entry<Key, Value>>
{
    using type = Value;
};

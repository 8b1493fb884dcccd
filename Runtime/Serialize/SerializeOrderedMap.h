#pragma once

#include "Runtime/Serialize/SerializeTraits.h"

#include <map>

template <class Map>
struct OrderedMapSerializeTraits
{
    using Key = typename Map::key_type;
    using Value = typename Map::mapped_type;
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences =
        SerializeTraits<Key>::kMayHoldReferences || SerializeTraits<Value>::kMayHoldReferences;
    static const char* GetTypeString() { return CommonTypeTreeString("map"); }

    template <class TransferFunction>
    static void Transfer(Map& data, TransferFunction& transfer)
    {
        dynamic_array<std::pair<Key, Value>> entries(kMemTempAlloc);
        if constexpr (!TransferFunction::kIsReading)
            for (const auto& [key, value] : data)
                entries.emplace_back(key, value);
        transfer.TransferArray(entries);
        if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
        {
            data.clear();
            for (auto& [key, value] : entries)
                data.emplace(std::move(key), std::move(value));
        }
    }
};

template <class Key, class Value, class Compare>
struct SerializeTraits<std::map<Key, Value, Compare>> : OrderedMapSerializeTraits<std::map<Key, Value, Compare>>
{
};

/// Equal keys keep their order.
template <class Key, class Value, class Compare>
struct SerializeTraits<std::multimap<Key, Value, Compare>>
    : OrderedMapSerializeTraits<std::multimap<Key, Value, Compare>>
{
};

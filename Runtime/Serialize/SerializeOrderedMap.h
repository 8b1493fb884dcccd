/*
 * Lets std::map and std::multimap be serialized by handing the container, key and value types to
 * MapSerializeTraits, whose routine they inherit.
 */
#pragma once

#include "Runtime/Serialize/SerializeTraits.h"

#include <map>

template <class Key, class Value, class Compare>
struct SerializeTraits<std::map<Key, Value, Compare>> : MapSerializeTraits<std::map<Key, Value, Compare>, Key, Value>
{
};

/// Equal keys keep their order.
template <class Key, class Value, class Compare>
struct SerializeTraits<std::multimap<Key, Value, Compare>>
    : MapSerializeTraits<std::multimap<Key, Value, Compare>, Key, Value>
{
};

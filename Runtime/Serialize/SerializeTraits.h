/*
 * Gives each supported type its name in type trees and the routine that passes its value to a
 * transfer object. The routine calls back into that object: numbers and strings go as single
 * items, arrays, pairs and maps through their parts. One routine serves reading and writing, since
 * the direction is a constant of the transfer type. Composite types work out at compile time from
 * their parts whether they may hold references.
 */
#pragma once

#include "Runtime/Core/CommonTypeTreeStrings.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <cstdint>
#include <utility>

namespace core
{
// Declared here only, so that the specialization at the end can name the type without including
// its header.
template <class Key, class Value, class Hash, class Equal>
class hash_map;
}

/// How a type is stored: its name in type trees, and its routine. A class needs nothing here as long as it has
///
///     static const char* GetTypeString();
///     template <class TransferFunction> void Transfer(TransferFunction& transfer);
template <class T>
struct SerializeTraits
{
    static constexpr bool kIsBasic = false;
    // The cautious answer: nothing is known here about the fields of a class, so it counts as
    // holding references.
    static constexpr bool kMayHoldReferences = true;
    static const char* GetTypeString() { return T::GetTypeString(); }

    template <class TransferFunction>
    static void Transfer(T& data, TransferFunction& transfer)
    {
        data.Transfer(transfer);
    }
};

/// A number: its bytes, and nothing else.
template <class T>
struct BasicSerializeTraits
{
    static constexpr bool kIsBasic = true;
    static constexpr bool kMayHoldReferences = false;

    template <class TransferFunction>
    static void Transfer(T& data, TransferFunction& transfer)
    {
        transfer.TransferBasicData(data);
    }
};

// Each use derives from BasicSerializeTraits and adds nothing but the name, which becomes part of
// the type tree.
#define ENGINE_BASIC_SERIALIZE_TRAITS(type, name)                                                                      \
    template <>                                                                                                        \
    struct SerializeTraits<type> : BasicSerializeTraits<type>                                                          \
    {                                                                                                                  \
        static const char* GetTypeString() { return CommonTypeTreeString(name); }                                      \
    };
ENGINE_BASIC_SERIALIZE_TRAITS(bool, "bool")
ENGINE_BASIC_SERIALIZE_TRAITS(char, "char")
ENGINE_BASIC_SERIALIZE_TRAITS(int8_t, "SInt8")
ENGINE_BASIC_SERIALIZE_TRAITS(uint8_t, "UInt8")
ENGINE_BASIC_SERIALIZE_TRAITS(int16_t, "SInt16")
ENGINE_BASIC_SERIALIZE_TRAITS(uint16_t, "UInt16")
ENGINE_BASIC_SERIALIZE_TRAITS(int32_t, "int")
ENGINE_BASIC_SERIALIZE_TRAITS(uint32_t, "unsigned int")
ENGINE_BASIC_SERIALIZE_TRAITS(int64_t, "SInt64")
ENGINE_BASIC_SERIALIZE_TRAITS(uint64_t, "UInt64")
ENGINE_BASIC_SERIALIZE_TRAITS(float, "float")
ENGINE_BASIC_SERIALIZE_TRAITS(double, "double")
#undef ENGINE_BASIC_SERIALIZE_TRAITS

template <>
struct SerializeTraits<core::string>
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences = false;
    static const char* GetTypeString() { return CommonTypeTreeString("string"); }

    template <class TransferFunction>
    static void Transfer(core::string& data, TransferFunction& transfer)
    {
        transfer.TransferStringData(data);
    }
};

/// Whether values lie in a stream as they do in memory, so that many can be read at once. Numbers do; types of 4-byte
/// values say so by having the constant kHasStoredLayout.
template <class T>
constexpr bool kIsPlainData = SerializeTraits<T>::kIsBasic || requires
{
    T::kHasStoredLayout;
};

template <class T>
struct SerializeTraits<dynamic_array<T>>
{
    static constexpr bool kIsBasic = false;
    // An array can hold references exactly when its elements can, so an array of numbers cannot.
    static constexpr bool kMayHoldReferences = SerializeTraits<T>::kMayHoldReferences;
    static const char* GetTypeString() { return CommonTypeTreeString("vector"); }

    template <class TransferFunction>
    static void Transfer(dynamic_array<T>& data, TransferFunction& transfer)
    {
        transfer.TransferArray(data);
        // Elements smaller than the alignment, such as single bytes, may end anywhere; this brings
        // the next field back to a boundary. Maps leave it out, so the two formats differ behind
        // their last element.
        transfer.Align();
    }
};

template <class First, class Second>
struct SerializeTraits<std::pair<First, Second>>
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences =
        SerializeTraits<First>::kMayHoldReferences || SerializeTraits<Second>::kMayHoldReferences;
    static const char* GetTypeString() { return CommonTypeTreeString("pair"); }

    template <class TransferFunction>
    static void Transfer(std::pair<First, Second>& data, TransferFunction& transfer)
    {
        // The order and the names are part of the stored format: a change to either makes existing
        // data differ.
        transfer.Transfer(data.first, "first");
        transfer.Transfer(data.second, "second");
    }
};

/// Maps of every kind are stored as an array of pairs, without padding behind it.
template <class Map, class Key, class Value>
struct MapSerializeTraits
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences =
        SerializeTraits<Key>::kMayHoldReferences || SerializeTraits<Value>::kMayHoldReferences;
    static const char* GetTypeString() { return CommonTypeTreeString("map"); }

    template <class TransferFunction>
    static void Transfer(Map& data, TransferFunction& transfer)
    {
        // The key is not const here, unlike in the map's own value type, so that a transfer can
        // fill or change it.
        dynamic_array<std::pair<Key, Value>> entries(kMemTempAlloc);
        // When reading, the array starts empty and TransferArray fills it; otherwise it starts as
        // a copy of the map.
        if constexpr (!TransferFunction::kIsReading)
            for (const auto& [key, value] : data)
                entries.emplace_back(key, value);
        transfer.TransferArray(entries);
        // Remapping changes the copies in the array, keys perhaps included, so the map has to be
        // built anew from them just as after reading.
        if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
        {
            data.clear();
            // Equal keys in the data are settled by the container: std::map keeps the first,
            // std::multimap all of them.
            for (std::pair<Key, Value>& entry : entries)
                data.insert(std::move(entry));
        }
    }
};

template <class Key, class Value, class Hash, class Equal>
struct SerializeTraits<core::hash_map<Key, Value, Hash, Equal>>
    : MapSerializeTraits<core::hash_map<Key, Value, Hash, Equal>, Key, Value>
{
};

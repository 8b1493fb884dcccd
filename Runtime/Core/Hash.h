#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstdint>
#include <type_traits>

// How the engine's hash containers hash and compare their keys. A key type of your own works at once when equal objects
// have equal bytes; else give the container functors of your own, or specialise core::hash.

namespace core
{
/// Robert Jenkins' 32-bit integer hash.
constexpr uint32_t HashInteger(uint32_t value)
{
    value = (value + 0x7ed55d16) + (value << 12);
    value = (value ^ 0xc761c23c) ^ (value >> 19);
    value = (value + 0x165667b1) + (value << 5);
    value = (value + 0xd3a2646c) ^ (value << 9);
    value = (value + 0xfd7046c5) + (value << 3);
    value = (value ^ 0xb55a4f09) ^ (value >> 16);
    return value;
}

constexpr uint32_t HashInteger64(uint64_t value)
{
    return HashInteger(static_cast<uint32_t>(value)) ^ HashInteger(static_cast<uint32_t>(value >> 32));
}

/// XXH32 with the engine's seed.
uint32_t HashBytes(const void* bytes, size_t size);

/// 32-bit FNV-1a.
constexpr uint32_t HashFnv1a(string_ref text)
{
    uint32_t hash = 0x811C9DC5;
    for (const char c : text)
        hash = (hash ^ static_cast<unsigned char>(c)) * 16777619;
    return hash;
}

template <class T>
struct hash
{
    uint32_t operator()(const T& key) const
    {
        if constexpr (std::is_pointer_v<T>)
            return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(key)) * 0x5497FDB5;
        else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
            return sizeof(T) <= 4 ? HashInteger(static_cast<uint32_t>(key)) : HashInteger64(static_cast<uint64_t>(key));
        else
        {
            static_assert(std::has_unique_object_representations_v<T>, "equal keys may differ in their bytes");
            return HashBytes(&key, sizeof(T));
        }
    }
};

template <StringLike T>
struct hash<T>
{
    uint32_t operator()(string_ref key) const { return HashBytes(key.data(), key.size()); }
};

template <class T>
struct equal_to
{
    bool operator()(const T& a, const T& b) const { return a == b; }
};

template <StringLike T>
struct equal_to<T>
{
    bool operator()(string_ref a, string_ref b) const { return a == b; }
};

// C strings as keys stand for their text, which must outlive the container.
template <>
struct hash<const char*>
{
    uint32_t operator()(const char* key) const { return HashFnv1a(key); }
};
template <>
struct equal_to<const char*>
{
    bool operator()(const char* a, const char* b) const { return a == b || strcmp(a, b) == 0; }
};
} // namespace core

#pragma once

#include "Runtime/Core/Hash.h"
#include "Runtime/Core/String.h"

struct Hash128;

/// Gives 32 lower-case digits, for the bytes in memory order.
core::string Hash128ToString(const Hash128& hash, MemLabelId label = kMemTempAlloc);
/// Takes up to 32 digits; what is missing or no digit counts as 0.
Hash128 StringToHash128(core::string_ref text);

/// A hash of contents or state, and an identifier made of one. It begins empty and takes piece after piece:
///
///     Hash128 hash;
///     hash.Append(settings);
///     hash.Append(vertices.data(), vertices.size_bytes());
///
/// The pieces, their lengths and their order all count. Stored as the 16 bytes in memory order.
struct Hash128
{
    uint64_t words[2] = {};

    void Append(const void* bytes, size_t size);
    template <class T>
    requires std::has_unique_object_representations_v<T>
    void Append(const T& value) { Append(&value, sizeof(value)); }
    void Reset() { *this = Hash128(); }

    uint8_t* GetBytes() { return reinterpret_cast<uint8_t*>(words); }
    const uint8_t* GetBytes() const { return reinterpret_cast<const uint8_t*>(words); }

    bool operator==(const Hash128&) const = default;

    static const char* GetTypeString() { return "Hash128"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
};

template <>
struct core::hash<Hash128>
{
    uint32_t operator()(const Hash128& key) const { return static_cast<uint32_t>(key.words[0]); }
};

inline uint64_t Hash128ToUInt64(const Hash128& hash)
{
    return hash.words[0] ^ hash.words[1];
}

/// Takes up to 16 bytes, and zeros for the rest. A negative length means 16.
void BytesToHash128(Hash128& hash, const void* bytes, int length);

template <class TransferFunction>
void Hash128::Transfer(TransferFunction& transfer)
{
    if constexpr (TransferFunction::kIsJSON)
    {
        transfer.SetVersion(2);
        if (!transfer.IsVersionSmallerOrEqual(1))
        {
            core::string text = Hash128ToString(*this);
            transfer.Transfer(text, "Hash");
            if constexpr (TransferFunction::kIsReading)
                *this = StringToHash128(text);
            return;
        }
    }
    static constexpr const char* kNames[] = {
        "bytes[0]", "bytes[1]", "bytes[2]",  "bytes[3]",  "bytes[4]",  "bytes[5]",  "bytes[6]",  "bytes[7]",
        "bytes[8]", "bytes[9]", "bytes[10]", "bytes[11]", "bytes[12]", "bytes[13]", "bytes[14]", "bytes[15]"};
    for (size_t i = 0; i < 16; ++i)
        transfer.Transfer(GetBytes()[i], kNames[i]);
}

#pragma once

#include "Runtime/Core/Hash.h"
#include "Runtime/Core/String.h"

/// Identifies an asset or a plug-in. All zeros stand for none.
struct GUID
{
    uint32_t data[4] = {};

    bool operator==(const GUID&) const = default;

    static const char* GetTypeString() { return "GUID"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(data[0], "data[0]");
        transfer.Transfer(data[1], "data[1]");
        transfer.Transfer(data[2], "data[2]");
        transfer.Transfer(data[3], "data[3]");
    }
};

inline uint32_t HashGUID(const GUID& guid)
{
    return guid.data[0] ^ guid.data[1] ^ guid.data[2] ^ guid.data[3];
}

template <>
struct core::hash<GUID>
{
    uint32_t operator()(const GUID& key) const { return HashGUID(key); }
};

/// Makes a new identifier that nobody else has.
void CreateGUID(GUID& guid);
/// Makes the bytes of a new random UUID.
void CreateUUIDBytes(uint8_t (&bytes)[16]);

/// Writes 32 lower-case digits and no terminator. The lowest digit of each word comes first.
void GUIDToText(const GUID& guid, char* text);
core::string GUIDToString(const GUID& guid, MemLabelId label = kMemTempAlloc);
/// All zeros for anything but 32 digits.
GUID StringToGUID(core::string_ref text);

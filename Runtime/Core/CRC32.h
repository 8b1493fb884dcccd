#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstddef>
#include <cstdint>

// The CRC-32 of zlib and PNG. The engine names many things by it, in stored data too. Start with CRC32Begin and finish
// with CRC32End:
//
//     uint32_t crc = CRC32Begin();
//     UpdateCRC32(&crc, name.begin(), name.end());
//     const uint32_t id = CRC32End(crc);

constexpr uint32_t CRC32Begin()
{
    return 0xFFFFFFFF;
}
constexpr uint32_t CRC32End(uint32_t crc)
{
    return ~crc;
}
uint32_t CRC32Update(uint32_t crc, const void* bytes, size_t length);
void UpdateCRC32(uint32_t* crc, const void* begin, const void* end);

/// The number by which the engine knows a name, a path or a property. It is 0 for an empty text.
inline uint32_t HashName(core::string_ref name)
{
    return CRC32End(CRC32Update(CRC32Begin(), name.data(), name.size()));
}

/// The identifier of a property's name: the CRC-32 of its UTF-8 form. 0 for null.
namespace PropertyNameUtils
{
uint32_t PropertyNameFromString(const uint16_t* text, size_t length);
}

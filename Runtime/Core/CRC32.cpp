/*
 * Runs CRC-32 over pieces of data with zlib, and hashes UTF-16 property names by way of UTF-8, so
 * that they get the same number as HashName gives for the UTF-8 text.
 */
#include "Runtime/Core/CRC32.h"

#include "Runtime/Core/UnicodeConversion.h"

#include <zlib.h>

// Returns early for no bytes, since zlib answers a null buffer with its start value, which would
// lose the sum so far.
uint32_t CRC32Update(uint32_t crc, const void* bytes, size_t length)
{
    // zlib complements the value on its way in and out.
    return length == 0 ? crc : ~static_cast<uint32_t>(crc32_z(~crc, static_cast<const Bytef*>(bytes), length));
}

void UpdateCRC32(uint32_t* crc, const void* begin, const void* end)
{
    if (begin < end)
        *crc = CRC32Update(*crc, begin, static_cast<const char*>(end) - static_cast<const char*>(begin));
}

uint32_t PropertyNameUtils::PropertyNameFromString(const uint16_t* text, size_t length)
{
    if (!text)
        return 0;
    core::string utf8(kMemTempAlloc);
    core::ConvertUTF16ToUTF8String(text, length, utf8);
    return HashName(utf8);
}

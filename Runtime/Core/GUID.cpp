/*
 * Creates random identifiers and converts them to and from 32 hexadecimal digits. Writer and
 * reader both take the lowest four bits of a word first, so a GUID survives the round trip.
 */
#include "Runtime/Core/GUID.h"

#include "Runtime/Core/HexText.h"

#include <cstdlib>
#include <unistd.h>

void CreateUUIDBytes(uint8_t (&bytes)[16])
{
    if (getentropy(bytes, sizeof(bytes)) != 0)
        abort();
    bytes[6] = (bytes[6] & 0x0F) | 0x40; // version 4: random
    // The top two bits become 10, the standard UUID variant.
    bytes[8] = (bytes[8] & 0x3F) | 0x80;
}

void CreateGUID(GUID& guid)
{
    uint8_t bytes[16];
    CreateUUIDBytes(bytes);
    memcpy(guid.data, bytes, sizeof(bytes));
}

void GUIDToText(const GUID& guid, char* text)
{
    // The word 0x12345678 is written as "87654321".
    for (const uint32_t word : guid.data)
        for (int shift = 0; shift < 32; shift += 4)
            *text++ = "0123456789abcdef"[word >> shift & 15];
}

core::string GUIDToString(const GUID& guid, MemLabelId label)
{
    char text[32];
    GUIDToText(guid, text);
    return core::string(text, sizeof(text), label);
}

GUID StringToGUID(core::string_ref text)
{
    GUID guid;
    if (text.size() != 32)
        return guid;
    for (size_t i = 0; i < text.size(); ++i)
    {
        const int digit = core::HexDigitValue(text[i]);
        // Returns a fresh GUID, as `guid` may already hold earlier digits.
        if (digit < 0)
            return GUID();
        guid.data[i / 8] |= uint32_t(digit) << (i % 8 * 4);
    }
    return guid;
}

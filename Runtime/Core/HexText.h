#pragma once

#include "Runtime/Core/String.h"

// Bytes as hexadecimal digits, the high half of each byte first.

namespace core
{
/// Returns -1 when the character is no digit.
constexpr int HexDigitValue(char digit)
{
    if (digit >= '0' && digit <= '9')
        return digit - '0';
    const char lower = digit | 0x20;
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

/// Writes two lower-case digits a byte and no terminator.
void BytesToHex(const void* bytes, size_t count, char* digits);
/// A new string under kMemTempAlloc.
string BytesToHexString(const void* bytes, size_t count);
/// Reads two digits a byte, in either case. Other characters give any value.
void HexToBytes(const char* digits, size_t byteCount, void* bytes);
} // namespace core

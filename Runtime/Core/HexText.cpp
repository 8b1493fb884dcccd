/*
 * Converts bytes to hexadecimal text and back; the string form makes its text long enough first,
 * then has it filled in place.
 */
#include "Runtime/Core/HexText.h"

namespace core
{
void BytesToHex(const void* bytes, size_t count, char* digits)
{
    const auto* byte = static_cast<const uint8_t*>(bytes);
    for (size_t i = 0; i < count; ++i)
    {
        *digits++ = "0123456789abcdef"[byte[i] >> 4];
        *digits++ = "0123456789abcdef"[byte[i] & 15];
    }
}

string BytesToHexString(const void* bytes, size_t count)
{
    string result(kMemTempAlloc);
    result.replace(0, 0, nullptr, 2 * count);
    BytesToHex(bytes, count, result.data());
    return result;
}

void HexToBytes(const char* digits, size_t byteCount, void* bytes)
{
    // Both buffers must be large enough, as nothing is checked here. "A7" gives 10 << 4 | 7, which
    // is 167.
    auto* byte = static_cast<uint8_t*>(bytes);
    for (size_t i = 0; i < byteCount; ++i, digits += 2)
        byte[i] = HexDigitValue(digits[0]) << 4 | HexDigitValue(digits[1]);
}
} // namespace core

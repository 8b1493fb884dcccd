/*
 * Decodes Base64 in groups of four digits, with one routine that either counts or writes, so that
 * both always agree on the size.
 */
#include "Runtime/Core/Base64.h"

#include <cstdint>

namespace
{
int DigitValue(char c)
{
    if (c >= 'A' && c <= 'Z')
        return c - 'A';
    if (c >= 'a' && c <= 'z')
        return c - 'a' + 26;
    if (c >= '0' && c <= '9')
        return c - '0' + 52;
    return c == '+' ? 62 : c == '/' ? 63 : -1;
}

/// Without output, this only counts the bytes.
size_t Decode(const char* text, size_t length, uint8_t* output)
{
    size_t size = 0;
    uint32_t group = 0;
    int digits = 0;
    for (size_t i = 0; i <= length; ++i)
    {
        // The end closes the last group as a "=" does.
        const char c = i < length ? text[i] : '=';
        if (c == '\0' || c == ' ' || (c >= '\t' && c <= '\r'))
            continue;
        const int value = DigitValue(c);
        if (value >= 0)
        {
            group = group << 6 | value;
            if (++digits < 4)
                continue;
        }
        else if (c != '=')
        {
            return 0;
        }

        // Fills a short group up to 24 bits. "QQ" gives 16 << 6 | 16 = 1040, shifted by 12 bits,
        // and its top byte is 65, an "A". A single digit gives no byte, nor does a second "=".
        group <<= 6 * (4 - digits);
        for (int byte = 0; byte < digits - 1; ++byte, ++size)
            if (output)
                output[size] = group >> (16 - 8 * byte);
        group = 0;
        digits = 0;
    }
    return size;
}
} // namespace

size_t Base64Decode(const char* text, size_t length, void* output, size_t capacity)
{
    if (length == 0)
        return 0;
    const size_t upperBound = length * 3 / 4 + 3;
    if (!text)
        return upperBound;
    if (!output || capacity == 0)
        return Decode(text, length, nullptr);
    // The exact count costs a pass of its own, so it is made only when the output is below the
    // upper bound.
    if (capacity < upperBound && Decode(text, length, nullptr) > capacity)
        return 0;
    return Decode(text, length, static_cast<uint8_t*>(output));
}

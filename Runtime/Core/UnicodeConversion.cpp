#include "Runtime/Core/UnicodeConversion.h"

namespace core
{
namespace
{
constexpr uint32_t kReplacement = 0xFFFD;

bool IsHighSurrogate(uint32_t unit)
{
    return (unit & 0xFC00) == 0xD800;
}

bool IsLowSurrogate(uint32_t unit)
{
    return (unit & 0xFC00) == 0xDC00;
}

size_t SequenceLength(unsigned char lead)
{
    if ((lead & 0xE0) == 0xC0)
        return 2;
    if ((lead & 0xF0) == 0xE0)
        return 3;
    if ((lead & 0xF8) == 0xF0)
        return 4;
    return 1;
}

uint16_t* WriteUTF16(uint32_t codePoint, uint16_t* units)
{
    if (codePoint < 0x10000)
    {
        *units++ = codePoint;
        return units;
    }
    *units++ = (codePoint >> 10) + 0xD7C0;
    *units++ = 0xDC00 | (codePoint & 0x3FF);
    return units;
}

inline char* WriteUTF8(uint32_t codePoint, char* text)
{
    if (codePoint < 0x80)
    {
        *text++ = codePoint;
        return text;
    }
    if (codePoint < 0x800)
    {
        *text++ = 0xC0 | (codePoint >> 6);
    }
    else
    {
        if (codePoint <= 0xFFFF)
        {
            *text++ = 0xE0 | (codePoint >> 12);
        }
        else
        {
            *text++ = 0xF0 | (codePoint >> 18);
            *text++ = 0x80 | ((codePoint >> 12) & 0x3F);
        }
        *text++ = 0x80 | ((codePoint >> 6) & 0x3F);
    }
    *text++ = 0x80 | (codePoint & 0x3F);
    return text;
}
} // namespace

bool ConvertUTF8ToUTF16(const char* text, size_t byteCount, uint16_t* units, size_t* unitCount)
{
    const auto* byte = reinterpret_cast<const unsigned char*>(text);
    const unsigned char* end = byte + byteCount;
    uint16_t* unit = units;
    while (byte != end)
    {
        const size_t length = SequenceLength(*byte);
        if (length == 1 || length > size_t(end - byte))
        {
            *unit++ = *byte++;
            continue;
        }
        uint32_t codePoint = *byte & (0x7F >> length);
        for (size_t i = 1; i < length; ++i)
            codePoint = codePoint << 6 | (byte[i] & 0x3F);
        unit = WriteUTF16(codePoint, unit);
        byte += length;
    }
    *unitCount = unit - units;
    return true;
}

bool ConvertUTF8ToUTF16Array(const string& text, dynamic_array<uint16_t>& units)
{
    units.clear();
    units.reserve(text.size());
    units.resize_uninitialized(text.size());
    size_t count;
    ConvertUTF8ToUTF16(text.c_str(), text.size(), units.data(), &count);
    units.resize_uninitialized(count);
    return true;
}

bool ConvertUTF16ToUTF8(const uint16_t* units, size_t unitCount, char* text, size_t* byteCount)
{
    char* byte = text;
    for (size_t i = 0; i < unitCount; ++i)
    {
        const uint16_t unit = units[i];
        if (unit < 0x80) // most text, for which the rest would be slow
        {
            *byte++ = unit;
        }
        else if (!IsHighSurrogate(unit) && !IsLowSurrogate(unit))
        {
            byte = WriteUTF8(unit, byte);
        }
        else
        {
            // The unit behind a high one is used up even when the two make no pair.
            const uint32_t second = IsHighSurrogate(unit) && ++i < unitCount ? units[i] : 0;
            const bool isPair = IsLowSurrogate(second);
            byte = WriteUTF8(isPair ? 0x10000 + ((unit - 0xD800) << 10) + (second - 0xDC00) : kReplacement, byte);
        }
    }
    *byteCount = byte - text;
    return true;
}

bool ConvertUTF16ToUTF8String(const uint16_t* units, size_t unitCount, string& text)
{
    text.clear();
    text.reserve(4 * unitCount);
    text.replace(0, 0, nullptr, 3 * unitCount);
    size_t byteCount;
    ConvertUTF16ToUTF8(units, unitCount, text.data(), &byteCount);
    text.resize(byteCount);
    return true;
}

string& AppendUTF8CodePoint(uint32_t codePoint, string& text)
{
    char bytes[4];
    const char* end = WriteUTF8(codePoint, bytes);
    for (const char* byte = bytes; byte != end; ++byte)
        text.push_back(*byte);
    return text;
}
} // namespace core

/*
 * Reads numbers digit by digit. ParseInteger gathers a sign and a 64-bit magnitude, from which the
 * integer functions derive their results by negating and narrowing. StringToFloat walks its text
 * separately and relies on the terminator to stop, while the Is functions judge the whole text and
 * not just its beginning.
 */
#include "Runtime/Core/ParseNumber.h"

namespace core
{
namespace
{
bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}

bool IsSign(char c)
{
    return c == '+' || c == '-';
}

struct Integer
{
    uint64_t magnitude;
    bool isNegative;

    // Negating an unsigned value wraps, so the lowest int64_t works too: a magnitude of 2^63 stays
    // 2^63, which casts to -2^63.
    uint64_t Signed() const { return isNegative ? -magnitude : magnitude; }
    uint64_t Unsigned() const { return isNegative ? 0 : magnitude; }
};

Integer ParseInteger(string_ref text)
{
    Integer result = {};
    const char* c = text.begin();
    while (c != text.end() && (*c == ' ' || (*c >= '\t' && *c <= '\r')))
        ++c;
    if (c != text.end() && IsSign(*c))
        result.isNegative = *c++ == '-';
    for (; c != text.end() && IsDigit(*c); ++c)
        result.magnitude = result.magnitude * 10 + (*c - '0');
    return result;
}

string_ref WithoutSign(string_ref text)
{
    return !text.empty() && IsSign(text[0]) ? text.substr(1) : text;
}
} // namespace

int32_t StringToInt(string_ref text)
{
    // The cast keeps the low 32 bits: "4294967297" gives 1.
    return static_cast<int32_t>(ParseInteger(text).Signed());
}

uint32_t StringToUInt32(string_ref text)
{
    return static_cast<uint32_t>(ParseInteger(text).Unsigned());
}

int64_t StringToInt64(string_ref text)
{
    return static_cast<int64_t>(ParseInteger(text).Signed());
}

uint64_t StringToUInt64(string_ref text)
{
    return ParseInteger(text).Unsigned();
}

float StringToFloat(const char* text, size_t* length)
{
    const char* c = text;
    const bool isNegative = *c == '-';
    if (IsSign(*c))
        ++c;
    double value = 0;
    for (; IsDigit(*c); ++c)
        value = value * 10 + (*c - '0');
    if (*c == '.')
    {
        ++c;
        // Each digit weighs a tenth of the one before: "2.75" adds 0.7 and then 0.05 to 2.
        for (double unit = 0.1; IsDigit(*c); ++c, unit *= 0.1)
            value += (*c - '0') * unit;
    }
    if (length)
        *length = c - text;
    return static_cast<float>(isNegative ? -value : value);
}

bool IsNumber(string_ref text)
{
    size_t digits = 0, points = 0;
    for (const char c : WithoutSign(text))
    {
        // The point may stand at either end: ".5" and "5," pass, but "." fails for want of a
        // digit.
        if (IsDigit(c))
            ++digits;
        else if ((c != '.' && c != ',') || ++points > 1)
            return false;
    }
    return digits > 0;
}

bool IsUnsignedInteger(string_ref text)
{
    // "0" passes and "007" does not.
    if (text.empty() || (text[0] == '0' && text.size() > 1))
        return false;
    return text.find_first_not_of("0123456789") == string_ref::npos;
}

bool IsInteger(string_ref text)
{
    return IsUnsignedInteger(WithoutSign(text));
}
} // namespace core

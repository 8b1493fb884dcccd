#include "Runtime/Core/Format.h"

#include <algorithm>
#include <cstdio>

namespace core
{
namespace
{
constexpr size_t kFormatBufferSize = 10240;
constexpr int kMaximumStrings = 10;

/// Hands the pieces of the expanded format to `write(string_ref)`.
template <class Write>
void ExpandPlaceholders(const char* format, const char* const* arguments, int count, Write write)
{
    while (*format)
    {
        const char c = *format;
        if ((c == '{' || c == '}') && format[1] == c)
        {
            write(string_ref(format, 1));
            format += 2;
        }
        else if (c == '{')
        {
            const char* close = strchr(format, '}');
            const char* end = close ? close + 1 : format + strlen(format);
            const int index = format[1] - '0';
            if (index >= 0 && index < count)
                write(string_ref(arguments[index]));
            else if (index >= 0 && index <= 9)
                write(string_ref(format, end - format));
            format = end;
        }
        else
        {
            const size_t length = std::max<size_t>(1, strcspn(format, "{}"));
            write(string_ref(format, length));
            format += length;
        }
    }
}
} // namespace

string Format(const char* format, ...)
{
    char buffer[kFormatBufferSize];
    va_list arguments;
    va_start(arguments, format);
    VFormatBuffer(buffer, sizeof(buffer), format, arguments);
    va_end(arguments);
    return string(buffer, kMemTempAlloc);
}

int VFormatBuffer(char* buffer, size_t size, const char* format, va_list arguments)
{
    const int length = vsnprintf(buffer, size, format, arguments);
    if (size > 0)
        buffer[size - 1] = '\0';
    return length < 0 ? length : static_cast<int>(std::min<size_t>(length, size));
}

int FormatBuffer(char* buffer, size_t size, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = VFormatBuffer(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

string IntToString(int32_t value)
{
    return Format("%i", value);
}

string UnsignedIntToString(uint32_t value)
{
    return Format("%u", value);
}

string Int64ToString(int64_t value)
{
    return Format("%lli", static_cast<long long>(value));
}

string UInt64ToString(uint64_t value)
{
    return Format("%llu", static_cast<unsigned long long>(value));
}

string DoubleToString(double value)
{
    return Format("%f", value);
}

string FormatBytes(int64_t bytes)
{
    constexpr double kPer1024 = 1.0 / 1024.0;
    if (bytes < 0)
        return string("Unknown", kMemString);
    if (bytes < 512)
        return Format("%lld B", static_cast<long long>(bytes));
    if (bytes < 512 * 1024)
        return Format("%01.1f KB", bytes * kPer1024);
    if (bytes < 512 * 1024 * 1024)
        return Format("%01.1f MB", (bytes >> 10) * kPer1024);
    return Format("%01.2f GB", (bytes >> 20) * kPer1024);
}

string FormatIndexedStrings(const char* format, ...)
{
    const char* strings[kMaximumStrings];
    int count = 0;
    va_list arguments;
    va_start(arguments, format);
    while (count < kMaximumStrings && (strings[count] = va_arg(arguments, const char*)))
        ++count;
    va_end(arguments);
    if (count == 0)
        return string(format, kMemString);

    size_t length = 0;
    ExpandPlaceholders(format, strings, count, [&length](string_ref piece) { length += piece.size(); });
    string result(kMemTempAlloc);
    result.reserve(length);
    ExpandPlaceholders(format, strings, count, [&result](string_ref piece) { result += piece; });
    return result;
}
} // namespace core

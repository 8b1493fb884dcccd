#include "Host/ScriptingRuntime/Text.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace Scripting
{

namespace
{

constexpr char32_t kReplacement = 0xfffd;

/// Takes one code point off the front of the text.
char32_t Decode(std::string_view& text)
{
    uint8_t lead = text[0];
    size_t length = lead < 0x80 ? 1 : lead < 0xc2 ? 0 : lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : lead < 0xf5 ? 4 : 0;
    if (length == 1)
    {
        text.remove_prefix(1);
        return lead;
    }
    char32_t point = lead & (0x7f >> length);
    size_t read = 1;
    for (; read < length && read < text.size() && (text[read] & 0xc0) == 0x80; ++read)
        point = point << 6 | (text[read] & 0x3f);
    text.remove_prefix(read);
    constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
    bool valid = length && read == length && point >= kSmallest[length] && point < 0x110000 &&
                 (point < 0xd800 || point > 0xdfff);
    return valid ? point : kReplacement;
}

char32_t Decode(std::u16string_view& text)
{
    char16_t unit = text[0];
    text.remove_prefix(1);
    if (unit < 0xd800 || unit > 0xdfff)
        return unit;
    if (unit > 0xdbff || text.empty() || (text[0] & 0xfc00) != 0xdc00)
        return kReplacement;
    char32_t point = 0x10000 + ((unit & 0x3ff) << 10 | (text[0] & 0x3ff));
    text.remove_prefix(1);
    return point;
}

} // namespace

std::u16string ToUtf16(std::string_view utf8)
{
    // Most text is plain ASCII, to its end or for a while.
    const auto special = std::find_if(utf8.begin(), utf8.end(), [](char unit) { return unit & 0x80; });
    std::u16string result(utf8.begin(), special);
    utf8.remove_prefix(result.size());
    while (!utf8.empty())
    {
        char32_t point = Decode(utf8);
        if (point < 0x10000)
        {
            result += char16_t(point);
            continue;
        }
        result += char16_t(0xd7c0 + (point >> 10));
        result += char16_t(0xdc00 | (point & 0x3ff));
    }
    return result;
}

std::string ToUtf8(std::u16string_view utf16)
{
    std::string result;
    result.reserve(utf16.size());
    while (!utf16.empty())
    {
        char32_t point = Decode(utf16);
        if (point < 0x80)
        {
            result += char(point);
            continue;
        }
        int followers = point < 0x800 ? 1 : point < 0x10000 ? 2 : 3;
        result += char(0xff00 >> (followers + 1) | point >> (6 * followers));
        while (followers--)
            result += char(0x80 | (point >> (6 * followers) & 0x3f));
    }
    return result;
}

} // namespace Scripting

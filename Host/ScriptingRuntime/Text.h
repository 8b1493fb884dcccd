#pragma once

#include <string>
#include <string_view>

namespace Scripting
{

/// Returns whether all characters are ASCII, as in most texts. If so, UTF-16 has the same ones.
inline bool IsAscii(std::string_view utf8)
{
    char bits = 0;
    for (char unit : utf8)
        bits |= unit;
    return !(bits & 0x80);
}

/// These convert texts. Parts that aren't valid become U+FFFD.
std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view utf16);

} // namespace Scripting

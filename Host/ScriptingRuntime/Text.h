#pragma once

#include <string>
#include <string_view>

namespace Scripting
{

/// As most text is: its UTF-16 has the same characters.
inline bool IsAscii(std::string_view utf8)
{
    char bits = 0;
    for (char unit : utf8)
        bits |= unit;
    return !(bits & 0x80);
}

/// What is no valid text becomes U+FFFD, in either direction.
std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view utf16);

} // namespace Scripting

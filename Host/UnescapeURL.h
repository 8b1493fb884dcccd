#pragma once

#include <charconv>
#include <string>
#include <string_view>

namespace Host
{
/// Turns "%20" into a space, and so on. A "%" without a number stays. It is inline for scripts, which link no host
/// code.
inline std::string UnescapeURL(std::string_view url)
{
    std::string plain;
    while (!url.empty())
    {
        unsigned char letter = 0;
        const char* end = url.data() + 3;
        const bool isEscape = url.size() >= 3 && url[0] == '%' && std::from_chars(end - 2, end, letter, 16).ptr == end;
        plain += isEscape ? char(letter) : url[0];
        url.remove_prefix(isEscape ? 3 : 1);
    }
    return plain;
}
} // namespace Host

#include "Host/UnescapeURL.h"

#include <charconv>

std::string Host::UnescapeURL(std::string_view url)
{
    std::string result;
    while (!url.empty())
    {
        unsigned char escaped = 0;
        const char* end = url.data() + 3;
        const bool isEscape = url.size() >= 3 && url[0] == '%' && std::from_chars(end - 2, end, escaped, 16).ptr == end;
        result += isEscape ? char(escaped) : url[0];
        url.remove_prefix(isEscape ? 3 : 1);
    }
    return result;
}

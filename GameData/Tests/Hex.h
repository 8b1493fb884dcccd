#pragma once

#include <cctype>
#include <string>
#include <string_view>

/// "0a ff 'text' .." as bytes; the texts in quotes stand for their characters.
inline std::string Hex(std::string_view text)
{
    std::string bytes;
    for (size_t i = 0; i < text.size();)
    {
        if (text[i] == '\'')
        {
            const size_t end = text.find('\'', i + 1);
            bytes += text.substr(i + 1, end - i - 1);
            i = end + 1;
        }
        else if (std::isspace(text[i]))
            ++i;
        else
        {
            bytes += char(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
            i += 2;
        }
    }
    return bytes;
}

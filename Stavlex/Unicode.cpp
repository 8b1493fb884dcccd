/*
 * Turns UTF-16 into UTF-8 one code point at a time, joining surrogate pairs first.
 */
#include "Stavlex/Unicode.h"

std::string Stavlex_Utf16ToUtf8(const uint16_t* text)
{
    std::string result;
    while (*text)
    {
        uint32_t codePoint = *text++;
        if (codePoint >= 0xD800 && codePoint <= 0xDFFF)
        {
            const bool isHigh = codePoint < 0xDC00;
            // The final zero is not taken, or the loop would run past it.
            const uint32_t partner = isHigh && *text ? *text++ : 0;
            const bool isPair = partner >= 0xDC00 && partner <= 0xDFFF;
            // D83D DE00 gives 0x360F400 + 0xDE00 - 0x35FDC00 = 0x1F600.
            codePoint = isPair ? (codePoint << 10) + partner - 0x35FDC00 : 0xFFFD;
        }

        if (codePoint < 0x80)
        {
            result += char(codePoint);
            continue;
        }
        const int continuations = codePoint < 0x800 ? 1 : codePoint < 0x10000 ? 2 : 3;
        // U+20AC has two continuations: 0xE0 | 2 = 0xE2.
        result += char((0xFF00 >> (continuations + 1)) | (codePoint >> 6 * continuations));
        for (int i = continuations - 1; i >= 0; --i)
            result += char(0x80 | ((codePoint >> 6 * i) & 0x3F));
    }
    return result;
}

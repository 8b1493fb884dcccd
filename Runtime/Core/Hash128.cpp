/*
 * Builds 128-bit hashes piece by piece and converts them to and from text and raw bytes.
 */
#include "Runtime/Core/Hash128.h"

#include "Runtime/Core/HexText.h"
#include "Runtime/Core/SpookyHash.h"

#include <algorithm>

void Hash128::Append(const void* bytes, size_t size)
{
    // The words go in as seeds and come out as the result, which chains each piece to those
    // before.
    SpookyHash::Hash128(bytes, size, words[0], words[1]);
}

core::string Hash128ToString(const Hash128& hash, MemLabelId label)
{
    char digits[32];
    core::BytesToHex(hash.words, sizeof(hash.words), digits);
    return core::string(digits, sizeof(digits), label);
}

Hash128 StringToHash128(core::string_ref text)
{
    Hash128 hash;
    // An odd last digit is dropped: "abc" fills one byte, 0xAB.
    const size_t count = std::min<size_t>(text.size() / 2, 16);
    for (size_t i = 0; i < count; ++i)
        hash.GetBytes()[i] =
            std::max(core::HexDigitValue(text[2 * i]), 0) << 4 | std::max(core::HexDigitValue(text[2 * i + 1]), 0);
    return hash;
}

void BytesToHash128(Hash128& hash, const void* bytes, int length)
{
    hash.Reset();
    // With a negative length, 16 bytes must be readable.
    memcpy(hash.words, bytes, length < 0 || length > 15 ? 16 : length);
}

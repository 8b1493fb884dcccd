/*
 * Checks hashes, checksums, identifiers and encodings against known values and through round trips
 * between binary and text. The hash and CRC tests use published results, so a change to the
 * algorithms shows at once. The text conversions are also given short, overlong and malformed
 * input, to fix what they return then. Random identifiers can only be checked for being different.
 */
#include "Runtime/Core/Base64.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/CityHash.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/RandomBytes.h"

#include <gtest/gtest.h>

#include <string>

// The expected hashes are those of the published implementations for the bytes 128, 129, ... 255, 0, 1, ...
TEST(Hashes, HaveTheirPublishedValues)
{
    const struct
    {
        // Lengths 191 and 192 lie on either side of the point where SpookyHash changes from its
        // short form to its long one.
        size_t length;
        uint64_t spooky[2], city;
    } cases[] = {
        {0, {0x232706fc6bf50919, 0x8b72ee65b4e851c7}, 0x9ae16a3b2f90404f},
        {10, {0xce0a42b1c8772d36, 0xe9e73d845e994d43}, 0x648ae151f6233130},
        {191, {0x57067b56e13d9e19, 0x2f4af0dc8be304d6}, 0x5fa089dc508b814d},
        {192, {0x246ed6ee77e012bd, 0xd3aeed226839e477}, 0x6481cb0a9de0b157},
        {300, {0x5442ec1537e2b1da, 0x6df5ca2601f64e63}, 0xd8936d938a6a9c18},
    };
    uint8_t bytes[300];
    for (size_t i = 0; i < sizeof(bytes); ++i)
        bytes[i] = i + 128;
    for (const auto& [length, spooky, city] : cases)
    {
        Hash128 hash;
        hash.Append(bytes, length);
        EXPECT_EQ(hash.words[0], spooky[0]) << length;
        EXPECT_EQ(hash.words[1], spooky[1]) << length;
        EXPECT_EQ(CityHash64(bytes, length), city) << length;
    }
}

TEST(CRC32, IsTheStandardOne)
{
    const char* text = "123456789";
    uint32_t crc = CRC32Begin();
    UpdateCRC32(&crc, text, text + 4);
    // An empty range between the two parts must leave the running checksum as it was.
    UpdateCRC32(&crc, text, text);
    EXPECT_EQ(CRC32End(CRC32Update(crc, text + 4, 5)), 0xCBF43926u);

    const uint16_t ascii[] = {'a', 'b', 'c'}, accented[] = {0xE9};
    EXPECT_EQ(PropertyNameUtils::PropertyNameFromString(ascii, 3), 0x352441C2u);
    // Text in 16-bit units is hashed as its UTF-8 bytes, so the unit 0xE9 counts as C3 A9.
    EXPECT_EQ(PropertyNameUtils::PropertyNameFromString(accented, 1),
              CRC32End(CRC32Update(CRC32Begin(), "\xC3\xA9", 2)));
    EXPECT_EQ(PropertyNameUtils::PropertyNameFromString(nullptr, 0), 0u);
}

TEST(Hash128, GoesThroughText)
{
    Hash128 hash = StringToHash128("01ab");
    // Missing digits are read as zeros: 4 digits given and 28 filled in make the full 32.
    EXPECT_EQ(Hash128ToString(hash), "01ab" + std::string(28, '0'));
    EXPECT_EQ(StringToHash128("zz"), Hash128());
    // The input is the hash's own storage, so it must be read before the result is written over
    // it.
    hash.Append(hash);
    // Digits after the 32nd are ignored.
    EXPECT_EQ(StringToHash128(Hash128ToString(hash) + "ffff"), hash);

    const uint8_t bytes[16] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
    // The first byte is the lowest, so 1, 2 gives 0x0201, and the rest of the old value is
    // cleared.
    BytesToHash128(hash, bytes, 2);
    EXPECT_EQ(hash.words[0], 0x0201u);
    // A length of -1 takes all 16 bytes.
    BytesToHash128(hash, bytes, -1);
    EXPECT_EQ(hash.words[1], 0x100F0E0D0C0B0A09u);
}

TEST(GUID, GoesThroughText)
{
    const GUID guid = {{0x12345678, 0, 0, 0xFFFFFFFF}};
    // Each word is written from its lowest digit up, so 0x12345678 becomes 87654321.
    const std::string text = "87654321" + std::string(16, '0') + "ffffffff";
    EXPECT_EQ(GUIDToString(guid), text);
    EXPECT_EQ(StringToGUID(text), guid);
    // The wrong texts have 31 digits, 33 digits, a letter past f, and a byte that is negative
    // where char is signed. Each gives the empty GUID.
    for (const std::string& wrong : {text.substr(1), text + "0", "g" + text.substr(1), "\xFF" + text.substr(1)})
        EXPECT_EQ(StringToGUID(wrong), GUID()) << wrong;

    GUID first, second;
    CreateGUID(first);
    CreateGUID(second);
    EXPECT_NE(first, second);
}

TEST(Base64, Decodes)
{
    // Padding may be missing, may be followed by more data, and white space is skipped. "TW"
    // carries 12 bits: the first 8 make "M" and the other 4 are dropped. A foreign character or a
    // single digit, which has only 6 bits, gives nothing.
    const std::pair<std::string, std::string> cases[] = {
        {"TWFu", "Man"}, {"TW", "M"}, {"TW==", "M"}, {"TQ==TWFu", "MMan"}, {" T\nW\tF u ", "Man"},
        {"TW*u", ""},    {"T", ""},   {"====", ""},  {"TWE=", "Ma"},
    };
    for (const auto& [text, expected] : cases)
    {
        char output[16];
        const size_t size = Base64Decode(text.data(), text.size(), output, sizeof(output));
        EXPECT_EQ(std::string(output, size), expected) << text;
        // Without an output buffer the call returns the size that is needed.
        EXPECT_EQ(Base64Decode(text.data(), text.size(), nullptr, 0), expected.size()) << text;
        EXPECT_EQ(Base64Decode(text.data(), text.size(), output, expected.size()), expected.size()) << text;
    }
    char output[2] = {'a', 'b'};
    // Three bytes do not fit into two, so the result is 0 and the first byte stays untouched.
    EXPECT_EQ(Base64Decode("TWFu", 4, output, 2), 0u);
    EXPECT_EQ(output[0], 'a');
}

TEST(RandomBytes, Differ)
{
    uint64_t first, second;
    EXPECT_TRUE(GetRandomBytes(&first, sizeof(first)));
    EXPECT_TRUE(GetRandomBytes(&second, sizeof(second)));
    EXPECT_NE(first, second);
}

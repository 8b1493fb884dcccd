/*
 * Tests printf-like formatting, byte sizes and two kinds of patterns with numbered arguments. Most
 * cases are tables of input and expected text. They fix the edge cases too, such as missing
 * arguments, stray braces and rounding, where the two pattern functions don't always agree.
 */
#include "Runtime/Core/Format.h"
#include "Runtime/Core/FormatIndexed.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

using core::FormatBytes;
using core::FormatIndexed;
using core::FormatIndexedStrings;

TEST(Format, CutsLongTexts)
{
    const std::string text(20000, 'x');
    EXPECT_EQ(core::Format("%s", text.c_str()), text.substr(0, 10239));

    char buffer[4] = "abc";
    // Three digits and the terminator fill the buffer. The result is then its size, 4, not the 6
    // characters that snprintf would report.
    EXPECT_EQ(core::FormatBuffer(buffer, sizeof(buffer), "%d", 123456), 4);
    EXPECT_STREQ(buffer, "123");
}

TEST(Format, Bytes)
{
    // A unit takes over at half its size: 512 bytes are already 0.5 KB. One byte below the next
    // change, 524287 / 1024 rounds to 512.0 KB.
    const std::pair<int64_t, const char*> cases[] = {
        {-1, "Unknown"},      {0, "0 B"},         {511, "511 B"},          {512, "0.5 KB"},        {1536, "1.5 KB"},
        {524287, "512.0 KB"}, {524288, "0.5 MB"}, {536870911, "512.0 MB"}, {536870912, "0.50 GB"},
    };
    for (const auto& [bytes, text] : cases)
        EXPECT_EQ(FormatBytes(bytes), text);
}

TEST(Format, IndexedStrings)
{
    // Null ends the arguments, and a number without an argument stays in the text as it was.
    EXPECT_EQ(FormatIndexedStrings("{0} and {1} {{x}} {7}", "A", nullptr), "A and {1} {x} {7}");
    EXPECT_EQ(FormatIndexedStrings("{1}{0 dropped}{word}-}", "A", "B", nullptr), "BA-}");
    // Without arguments the pattern comes back unchanged, doubled braces included.
    EXPECT_EQ(FormatIndexedStrings("{{0}}", nullptr), "{{0}}");
    EXPECT_EQ(FormatIndexedStrings("{0", "A", nullptr), "A");
}

TEST(FormatIndexed, ReadsPatterns)
{
    const core::string name = "Worker";
    EXPECT_EQ(FormatIndexed("ALLOC_TEMP_{0}", name), "ALLOC_TEMP_Worker");
    EXPECT_EQ(FormatIndexed("{0}{1}.dylib {2} {3}", "lib", core::string_ref("names", 4), true, 7u),
              "libname.dylib True 7");

    // A positive width pads on the left, a negative one on the right, and a width that is too
    // small cuts nothing. Unlike in FormatIndexedStrings, an unclosed "{0" stays as it is.
    const std::pair<const char*, const char*> cases[] = {
        {"{{0}}", "{0}"},
        {"{0,5}|{0,-5}|{0,1}", "   42|42   |42"},
        {"{0:X4}", "002A"},
        {"{0,6:x}", "    2a"},
        {"{3} {} {name}", "{3} {} {name}"},
        {"{3}} }", "{3} }"},
        {"{a{{b}", "{a{b}"},
        {"{0} {0", "42 {0"},
        {"a } b", "a } b"},
        {"{0:N,4}", "  42"},
    };
    for (const auto& [pattern, expected] : cases)
        EXPECT_EQ(FormatIndexed(pattern, 42), expected) << pattern;
}

TEST(FormatIndexed, WritesIntegers)
{
    // Rounding may carry into a new digit: 9996 with E2 is 9.996, which becomes 10.00 and so
    // 1.00E+004. The count of D leaves out the sign, hence -007. Hexadecimal digits come in pairs
    // here, so 256 is 0100, and negative numbers show their two's complement.
    const struct
    {
        int64_t value;
        const char* spec;
        const char* expected;
    } cases[] = {
        {0, "", "0"},
        {0, "D3", "000"},
        {0, "X", "00"},
        {0, "F", "0.00"},
        {0, "E", "0.000000E+000"},
        {-7, "D3", "-007"},
        {-7, "X", "FFFFFFF9"},
        {12345, "E2", "1.23E+004"},
        {5, "E2", "5.00E+000"},
        {96, "E0", "1E+002"},
        {12345, "e", "1.234500e+004"},
        {1234567, "G5", "1.23457E+06"},
        {1995, "E2", "2.00E+003"},
        {9996, "E2", "1.00E+004"},
        {256, "X", "0100"},
        {10, "x4", "000a"},
        {1, "P", "0000000000000001"},
        {INT32_MIN, "", "-2147483648"},
        {-3, "F0", "-3"},
        {7, "Dxy", "7"},
    };
    for (const auto& [value, spec, expected] : cases)
    {
        const std::string pattern = std::string("{0:") + spec + "}";
        EXPECT_EQ(FormatIndexed(pattern, static_cast<int32_t>(value)), expected) << pattern;
    }
    // The width follows the type of the argument: -1 has four digits as int16_t, not eight.
    EXPECT_EQ(FormatIndexed("{0:X}", int16_t(-1)), "FFFF");
    EXPECT_EQ(FormatIndexed("{0} {0:X}", UINT64_MAX), "18446744073709551615 FFFFFFFFFFFFFFFF");
}

TEST(FormatIndexed, WritesFloats)
{
    // Without a spec, 1e-8 is written as 0, while 12345678 switches to an exponent. E gives the
    // exponent three digits, but "e1" gives it just one here. A precision of 61 yields an empty
    // text.
    const struct
    {
        float value;
        const char* spec;
        const char* expected;
    } cases[] = {
        {1.5F, "", "1.5"},      {1234.5F, "", "1234.5"}, {0.1F, "", "0.1"},
        {1e-8F, "", "0"},       {-5.25F, "", "-5.25"},   {12345678.F, "", "1.2345678e+07"},
        {100.F, "", "100"},     {3.14159F, "F", "3.14"}, {1234.5F, "E", "1.234500E+003"},
        {0.5F, "e1", "5.0e-1"}, {1.F, "F61", ""},        {-INFINITY, "", "-Infinity"},
        {NAN, "", "NaN"},
    };
    for (const auto& [value, spec, expected] : cases)
    {
        const std::string pattern = std::string("{0:") + spec + "}";
        EXPECT_EQ(FormatIndexed(pattern, value), expected) << pattern << value;
    }
}

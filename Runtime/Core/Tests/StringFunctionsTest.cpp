/*
 * Checks free functions that parse, compare, search, split and convert text. Tables and single
 * calls fix the results at the edges: input that ends early, empty patterns, limits and letter
 * case. Several cases pass a view that ends before its terminator, or an output that is also an
 * input.
 */
#include "Runtime/Core/HexText.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Core/StringSplit.h"

#include <gmock/gmock.h>

using core::string;
using core::string_ref;
using testing::ElementsAre;

TEST(ParseNumber, Integers)
{
    EXPECT_EQ(core::StringToInt("  -42abc"), -42);
    EXPECT_EQ(core::StringToInt("   "), 0);
    // The view ends after two digits, and the parser must not read on to the 3.
    EXPECT_EQ(core::StringToInt(string_ref("1234", 2)), 12);
    // The magnitude is one more than the largest int32_t, so the sign must be taken into account
    // before the range.
    EXPECT_EQ(core::StringToInt("-2147483648"), INT32_MIN);
    // A negative number becomes 0 for an unsigned result instead of wrapping round.
    EXPECT_EQ(core::StringToUInt32("-5"), 0u);
    EXPECT_EQ(core::StringToUInt64("+18446744073709551615"), UINT64_MAX);
    EXPECT_EQ(core::StringToInt64("-9223372036854775808"), INT64_MIN);
}

TEST(ParseNumber, Floats)
{
    const struct
    {
        const char* text;
        float value;
        size_t length;
    } cases[] = {{"-1.25x", -1.25F, 5}, {"5.", 5, 2}, {"1e3", 1, 1}, {" 1", 0, 0}, {"+.5", 0.5F, 3}};
    // The length tells how many characters were used. Exponents are not read, so "1e3" gives 1
    // after one character, and a leading space stops the float parser, unlike the integer one.
    for (const auto& [text, value, expectedLength] : cases)
    {
        size_t length;
        EXPECT_EQ(core::StringToFloat(text, &length), value) << text;
        EXPECT_EQ(length, expectedLength) << text;
    }
}

TEST(ParseNumber, Classifies)
{
    // A comma may stand for the decimal point, but a second separator makes the text no number.
    // Leading zeros rule out an integer, so "007" is just a number, and a sign rules out an
    // unsigned one.
    const struct
    {
        const char* text;
        bool isNumber, isInteger, isUnsigned;
    } cases[] = {{"1,5", 1, 0, 0},   {".5", 1, 0, 0}, {"+", 0, 0, 0},   {"1.2.3", 0, 0, 0},
                 {"1,2.3", 0, 0, 0}, {"0", 1, 1, 1},  {"007", 1, 0, 0}, {"-0", 1, 1, 0},
                 {"", 0, 0, 0},      {"12", 1, 1, 1}, {"1a", 0, 0, 0}};
    for (const auto& [text, isNumber, isInteger, isUnsigned] : cases)
    {
        EXPECT_EQ(core::IsNumber(text), isNumber) << text;
        EXPECT_EQ(core::IsInteger(text), isInteger) << text;
        EXPECT_EQ(core::IsUnsignedInteger(text), isUnsigned) << text;
    }
}

TEST(StringCompare, Compares)
{
    // Bytes compare as unsigned: 0x61 is below 0xC3, while a signed char would make the second one
    // negative.
    EXPECT_LT(core::StrCmp("a", "\xC3"), 0);
    EXPECT_GT(core::StrCmp("ab", "a"), 0);
    EXPECT_EQ(core::StrICmp("Zebra", "zEBRA"), 0);
    // These two differ in the same single bit as an upper and a lower case letter, but they are
    // not letters and must stay different.
    EXPECT_NE(core::StrICmp("[", "{"), 0);
    EXPECT_EQ(core::StrNICmp("abX", "ABy", 2), 0);
    // A shared beginning is not equality, whichever of the two is longer.
    EXPECT_NE(core::CompareStringRef("bat", "batchmode"), 0);
    EXPECT_NE(core::CompareStringRef("batchmode", "bat"), 0);
    EXPECT_NE(core::CompareStringRef("bat", "BAT"), 0);
    EXPECT_EQ(core::CompareStringRef("bat", "BAT", core::kCompareIgnoringCase), 0);
    EXPECT_TRUE(core::EqualsIgnoringCase("bat", "BAT"));
    EXPECT_FALSE(core::EqualsIgnoringCase("bat", "batchmode") || core::EqualsIgnoringCase("[", "{"));
    EXPECT_TRUE(core::BeginsWithCaseInsensitive("DataFolder", "data"));
    // The ending is longer than the text, so its length must be checked before counting back from
    // the end.
    EXPECT_FALSE(core::EndsWithCaseInsensitive("s", "assets"));
    EXPECT_TRUE(core::EndsWithCaseInsensitive("level0.ASSETS", ".assets"));
}

TEST(StringCompare, Finds)
{
    const char* text = "abcabc";
    // The match takes up positions 2 and 3, so it needs a limit of at least 4.
    EXPECT_EQ(core::StrNStr(text, "ca", 3), nullptr);
    EXPECT_EQ(core::StrNStr(text, "ca", 4), text + 2);
    EXPECT_EQ(core::StrNStr(text, "", 0), text);
    EXPECT_EQ(core::FindCaseInsensitive(text, "BC", 2), 4u);
    EXPECT_EQ(core::FindCaseInsensitive(text, "BC", 5), string_ref::npos);
    EXPECT_TRUE(core::HasURLScheme("file:///x"));
    EXPECT_FALSE(core::HasURLScheme("://x"));
    // A digit in the scheme is not accepted, and neither is an empty scheme.
    EXPECT_FALSE(core::HasURLScheme("f1://x"));
}

TEST(StringSplit, Splits)
{
    const auto split = [](int maximum)
    {
        dynamic_array<string> parts;
        core::Split(",a,,b,", ',', parts, maximum);
        return parts;
    };
    // Empty parts are dropped, and both -1 and 0 mean no limit.
    EXPECT_THAT(split(-1), ElementsAre("a", "b"));
    EXPECT_THAT(split(0), ElementsAre("a", "b"));
    EXPECT_THAT(split(1), ElementsAre(",a,,b,"));
    // At the limit the rest stays whole: the comma after a is used up, and ",b," is left as it
    // was.
    EXPECT_THAT(split(2), ElementsAre("a", ",b,"));

    dynamic_array<string> parts = {"old"};
    core::SplitAny(" a;b ;c", " ;", parts, 3);
    // Parts are appended, and the limit of 3 counts the one that was already there, so there is
    // room for two more.
    EXPECT_THAT(parts, ElementsAre("old", "a", "b ;c"));
    EXPECT_EQ(core::JoinStrings(parts, ", "), "old, a, b ;c");
}

TEST(StringSplit, TrimsAndReplaces)
{
    EXPECT_EQ(core::Trim("  x ", " "), "x");
    // When nothing is left the result is a null view, not an empty one inside the text.
    EXPECT_EQ(core::Trim("   ", " ").data(), nullptr);
    EXPECT_EQ(core::Trim(" x", ""), " x");

    const auto replace = [](const char* text, string_ref find, string_ref insert, size_t start)
    {
        // The text is borrowed from a literal, so a replacement must first make a copy it may
        // write to.
        string result = string::external(text);
        core::ReplaceString(result, find, insert, start);
        return result;
    };
    // The search goes on after the inserted text: the first a is skipped and the other two become
    // bb each.
    EXPECT_EQ(replace("aaa", "a", "bb", 1), "abbbb");
    EXPECT_EQ(replace("aaa", "", "bb", 0), "aaa");
    EXPECT_EQ(replace("a/b/c", "/", "\\", 2), "a/b\\c");
    EXPECT_EQ(replace("xabab", "ab", "", 0), "x");

    string joined;
    core::JoinNonEmpty("a", "/", "b", joined);
    // The output is also the first input, and an empty second part must not add a separator.
    core::JoinNonEmpty(joined, "/", "", joined);
    EXPECT_EQ(joined, "a/b");

    char buffer[4];
    // One of the four bytes is for the terminator, so three characters are copied and counted.
    EXPECT_EQ(core::CopyStringBounded(buffer, sizeof(buffer), "abcd", 4), 3u);
    EXPECT_STREQ(buffer, "abc");
}

TEST(HexText, GoesBothWays)
{
    uint8_t bytes[2];
    // The count is in bytes, so 2 reads four digits, of either case.
    core::HexToBytes("0aFf", 2, bytes);
    EXPECT_EQ(bytes[0], 0x0A);
    EXPECT_EQ(bytes[1], 0xFF);
    EXPECT_EQ(core::BytesToHexString(bytes, 2), "0aff");
}

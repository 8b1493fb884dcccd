/*
 * Tests conversion between UTF-8 and UTF-16 in both directions, and the UTF-16 string type.
 * Malformed UTF-8 is passed through byte by byte, while surrogates without a partner become the
 * replacement character. The outputs start with old contents, which the conversions must replace.
 */
#include "Runtime/Core/UnicodeConversion.h"
#include "Runtime/Core/UTF16String.h"

#include <gmock/gmock.h>

using core::string;

namespace
{
using Units = dynamic_array<uint16_t>;

string ToUTF8(const Units& units)
{
    // The output begins as borrowed text, so the conversion must give it its own storage instead
    // of writing through the pointer.
    string text = string::external("Text that belongs to someone else and stays as it is");
    core::ConvertUTF16ToUTF8String(units.data(), units.size(), text);
    return text;
}
} // namespace

TEST(UnicodeConversion, ReadsUTF8Leniently)
{
    // A byte that does not fit a sequence becomes a unit of the same value, so 80 FF gives 0x80,
    // 0xFF. The overlong form C0 80 is read as 0.
    const std::pair<string, Units> cases[] = {
        {"", {}},
        {"a\xC3\xA9", {'a', 0xE9}},
        {"\xE2\x82\xAC", {0x20AC}},
        {"\xF0\x9F\x98\x80", {0xD83D, 0xDE00}},
        {"\x80\xFF", {0x80, 0xFF}},
        {"\xC0\x80", {0}},
        {"a\xE2\x82", {'a', 0xE2, 0x82}}, // cut off
    };
    for (const auto& [text, expected] : cases)
    {
        Units units = {1, 2, 3};
        // Malformed input still counts as success.
        EXPECT_TRUE(core::ConvertUTF8ToUTF16Array(text, units));
        EXPECT_EQ(units, expected) << testing::PrintToString(text);
    }
}

TEST(UnicodeConversion, ReplacesLoneSurrogates)
{
    EXPECT_EQ(ToUTF8({}), "");
    // The literals are split because a and B are hexadecimal digits and would otherwise become
    // part of the escape before them.
    EXPECT_EQ(ToUTF8({0xD83D, 0xDE00, 'a', 0xE9, 0x20AC}), "\xF0\x9F\x98\x80"
                                                           "a\xC3\xA9\xE2\x82\xAC");
    EXPECT_EQ(ToUTF8({0xDC00, 'a'}), "\xEF\xBF\xBD"
                                     "a");
    EXPECT_EQ(ToUTF8({0xD800}), "\xEF\xBF\xBD");
    // The unit after a lone high surrogate is used up with it, so A disappears and B remains.
    // After a lone low surrogate the next unit is kept.
    EXPECT_EQ(ToUTF8({0xD800, 'A', 'B'}), "\xEF\xBF\xBD"
                                          "B");
}

TEST(UnicodeConversion, AppendsCodePoints)
{
    string text = "a";
    // The inner call runs first and returns the string it appended to, so the calls can be nested.
    core::AppendUTF8CodePoint(0x1F600, core::AppendUTF8CodePoint(0x20AC, text));
    EXPECT_EQ(text, "a\xE2\x82\xAC\xF0\x9F\x98\x80");
}

TEST(UTF16String, CopiesAndBorrows)
{
    UTF16String text("a\xC3\xA9\xF0\x9F\x98\x80");
    // Three code points give four units, as the last one needs a surrogate pair.
    EXPECT_THAT(std::vector<uint16_t>(text.GetText(), text.GetText() + text.GetLength()),
                testing::ElementsAre('a', 0xE9, 0xD83D, 0xDE00));
    UTF16String borrowed;
    borrowed.Borrow(text.GetText() + 1, 1);
    UTF16String copy(borrowed);
    // Copying a borrowed string makes a buffer of its own, so the copy no longer depends on text.
    EXPECT_NE(copy.GetText(), text.GetText() + 1);
    borrowed = borrowed;
    text = UTF16String();
    EXPECT_EQ(text.GetText(), nullptr);
    EXPECT_EQ(*borrowed.GetText(), 0xE9);
    EXPECT_EQ(*copy.GetText(), 0xE9);
}

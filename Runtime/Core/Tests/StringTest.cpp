/*
 * Tests the string class, which keeps short text inside itself, longer text in a block under a
 * memory label, or just points to external text. A long random run makes the same changes to it
 * and to a std::string and compares them after each step. Separate tests pin the inline size,
 * borrowing, and when a move may take over a block. The view's searches are compared with
 * std::string_view over a grid of texts, patterns and starts.
 */
#include "Runtime/Core/String.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

using core::string;
using core::string_ref;

// Every operation on every kind of string, with foreign text and with text from inside the string, against std::string.
TEST(String, BehavesAsTheStandardOne)
{
    const char* kWrapped = "An external text of more than 24 characters";
    std::mt19937 random(7);
    const auto below = [&random](size_t limit) { return random() % limit; };

    string text;
    std::string model;
    for (int step = 0; step < 60000; ++step)
    {
        const bool own = below(2) && !model.empty();
        const std::string foreign(below(30), 'a' + below(26));
        // The start may be the very end, and the length never goes past it, so a part of the
        // string's own text is valid and may be empty.
        const size_t start = below(model.size() + 1), length = below(model.size() - start + 1);
        const string_ref argument = own ? string_ref(std::as_const(text).data() + start, length) : string_ref(foreign);
        // Copied first, because the argument may point into the string that is about to change.
        const std::string expected(argument.data(), argument.size());
        const size_t position = below(model.size() + 1), count = below(12);
        switch (below(12))
        {
        case 0:
            text.append(argument);
            model.append(expected);
            break;
        case 1:
            text.assign(argument);
            model.assign(expected);
            break;
        case 2:
            // The position is never past the end, which would make std::string throw, but the
            // count may be and is then cut off.
            text.replace(position, count, argument);
            model.replace(position, count, expected);
            break;
        case 3:
            text.push_back('x');
            model.push_back('x');
            break;
        case 4:
            text.resize(below(60), '-');
            // The new size is read back from the string, since a second draw would give another
            // number.
            model.resize(std::as_const(text).size(), '-');
            break;
        case 5:
            text.clear();
            model.clear();
            break;
        case 6:
            // The text has 43 characters, so the offset may also reach its terminator and wrap an
            // empty text.
            text = string::external(kWrapped + below(44));
            model = std::as_const(text).c_str();
            break;
        case 7: // a wrapped part of its own characters
            // The new value points into the block that the assignment gives up, so the characters
            // must be saved before it is released.
            text = string::external(std::as_const(text).c_str() + start);
            model = model.substr(start);
            break;
        case 8:
            // The temporary has another label, but the string must keep its own, as the label
            // check after the switch requires.
            text = string(text, kMemTexture);
            break;
        case 9:
            // With the same label the block can change hands; with the other one the text must be
            // copied.
            text = string(std::move(text), below(2) ? kMemString : kMemTexture);
            break;
        case 10:
            text.reserve(below(60));
            break;
        case 11:
            text = text + argument;
            model = model + expected;
            break;
        }
        // Appending the string to itself can double it, so the length is kept within bounds for
        // the long run.
        if (model.size() > 300)
        {
            text.resize(7);
            model.resize(7);
        }
        const string& result = text;
        ASSERT_EQ(result, model) << "step " << step;
        // c_str must end in a terminator whichever way the characters are stored.
        ASSERT_EQ(result.c_str()[result.size()], '\0') << "step " << step;
        ASSERT_EQ(result.get_label(), kMemString);
    }
}

TEST(String, KeepsUpTo24CharactersInside)
{
    string text = "123456789012345678901234";
    EXPECT_EQ(text.capacity(), 24u);
    // The terminator needs its own place after the 24 characters that fit inside.
    EXPECT_EQ(strlen(text.c_str()), 24u);
    text.reserve(25);
    // One character more leaves the inline storage, and the new block has exactly the size asked
    // for.
    EXPECT_EQ(text.capacity(), 25u);
    EXPECT_EQ(text, "123456789012345678901234");
}

TEST(String, BorrowsExternalTextUntilItChanges)
{
    const char* wrapped = "A text that is longer than the inline storage";
    const string external = string::external(wrapped);
    string copy = "A heap text that is given up for the other one";
    copy = external;
    // Copying a borrowed string copies just the pointer, and the heap block that was there is
    // given up.
    EXPECT_EQ(std::as_const(copy).c_str(), wrapped);
    // A capacity of 0 marks text that the string does not own.
    EXPECT_EQ(copy.capacity(), 0u);
    // Joining gives a string with its own storage, even when nothing is added.
    EXPECT_NE(core::ConcatStringAndCString(external, "").capacity(), 0u);
    // The first change copies the text, since the literal cannot be written to.
    copy += '!';
    EXPECT_EQ(copy, std::string(wrapped) + "!");
}

TEST(String, TakesBlocksOverUnderTheSameLabelOnly)
{
    string source("A text that is longer than the inline storage", kMemTexture);
    const char* block = std::as_const(source).c_str();
    string same(kMemTexture), other(kMemShader);
    same = std::move(source);
    // Under equal labels the block itself moves, which the unchanged address shows. The source is
    // left empty and keeps its label.
    EXPECT_EQ(std::as_const(same).c_str(), block);
    EXPECT_EQ(source, "");
    EXPECT_EQ(source.get_label(), kMemTexture);
    other = std::move(same);
    // A block belongs to its label, so here the text is copied and the target's label stays.
    EXPECT_NE(std::as_const(other).c_str(), block);
    EXPECT_EQ(other.get_label(), kMemShader);

    const string temporary("x", kMemTempAlloc);
    // A copy does not take on the temporary label but falls back to the default, while an ordinary
    // label such as kMemShader is passed on.
    EXPECT_EQ(string(temporary).get_label(), kMemString);
    EXPECT_EQ(string(other).get_label(), kMemShader);
}

TEST(StringRef, SearchesAsTheStandardView)
{
    const char* texts[] = {"", "a", "abcabc", "aaaa", "xbcabcaz"};
    const char* patterns[] = {"", "a", "abc", "ca", "aaaaa", "zx"};
    // The starts lie inside, at and beyond the end of the texts, the longest of which has 8
    // characters. Some patterns are empty or longer than the text.
    for (const std::string_view text : texts)
        for (const std::string_view pattern : patterns)
            for (const size_t start : {size_t(0), size_t(1), size_t(4), size_t(8), size_t(9), string_ref::npos})
            {
                SCOPED_TRACE(testing::Message() << text << " / " << pattern << " from " << start);
                const string_ref view = text;
                EXPECT_EQ(view.find(pattern, start), text.find(pattern, start));
                EXPECT_EQ(view.rfind(pattern, start), text.rfind(pattern, start));
                EXPECT_EQ(view.find_first_of(pattern, start), text.find_first_of(pattern, start));
                EXPECT_EQ(view.find_last_of(pattern, start), text.find_last_of(pattern, start));
                EXPECT_EQ(view.find_first_not_of(pattern, start), text.find_first_not_of(pattern, start));
                EXPECT_EQ(view.find_last_not_of(pattern, start), text.find_last_not_of(pattern, start));
                // Only the sign is compared, because the standard does not fix the size of the
                // result.
                EXPECT_EQ(view.compare(pattern) < 0, text.compare(pattern) < 0);
            }
}

// The length leaves out the terminator and is known at compile time.
static_assert(core::StringLiteralLength("System Used Memory") == 18);

/*
 * Tests how boot settings are read from text, files and arguments, and how typed parameters look
 * them up. Parsing cases are compared as one bracketed text, which shows keys, values and their
 * order at once. The parameter tests work on data and a list that belong to the whole process, so
 * they use key names of their own.
 */
#include "Runtime/Core/BootConfigParameter.h"
#include "Tests/Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

namespace
{
using Arguments = std::vector<const char*>;

/// "key=value" or "key" for each of the keys, in one text.
std::string Describe(const BootConfigData& data, const std::vector<const char*>& keys)
{
    // The order is that of `keys`, not that of the data, and a missing key adds nothing. "[a=1=2]"
    // is a key with two values, "[c=]" one with an empty value and "[x]" one without a value.
    std::string text;
    for (const char* key : keys)
    {
        text += data.HasKey(key) ? std::string("[") + key : "";
        for (size_t i = 0; const char* value = data.GetValue(key, i); ++i)
            text += std::string("=") + value;
        text += data.HasKey(key) ? "]" : "";
    }
    return text;
}
} // namespace

TEST(BootConfig, MergesFileAndArguments)
{
    // Keys match in either case, and a repeated key in the text collects its values. Arguments
    // replace what the text gave: "a=1" with "-A 2 3" leaves 2 and 3. A value ahead of the first
    // key goes to the empty key, while "-5" and "-" count as values, not as keys.
    const struct
    {
        const char* text;
        Arguments arguments;
        const char* expected;
    } cases[] = {
        {" a b \t=  1 2 \t\nc=", {}, "[a b=1 2][c=]"},
        {"A=1\r\na=2\r\n\r\n", {"-x"}, "[a=1=2][x]"},
        {"=0\na=b=c", {}, "[=0][a=b=c]"},
        {"a\nx=1\nc", {}, "[a][c][x=1]"},
        {"\xEF\xBB\xBF"
         "a=1",
         {},
         "[a=1]"}, // a byte order mark
        {"a=1  \n \n", {"7", "-A", "2", "3", "-x", "-5", "-"}, "[=7][a=2=3][x=-5=-]"},
        {"", {"-a", "1", "-x", "-a", "2", nullptr}, "[a=2][x]"},
    };
    for (const auto& [text, arguments, expected] : cases)
    {
        BootConfigData data;
        // No expected text mentions "old", so parsing has to drop what the data held before.
        data.Append("old", "1");
        data.Parse(arguments.data(), arguments.size(), text);
        EXPECT_EQ(Describe(data, {"", "a", "a b", "c", "x", "old"}), expected) << text;
    }
}

TEST(BootConfig, ReadsFilesOfAnySize)
{
    for (const size_t size : {1998, 1999, 50000})
    {
        SCOPED_TRACE(size);
        const TemporaryFolder folder;
        // "a=" takes two characters, so the text written has exactly `size`.
        const std::string value(size - 2, 'v');
        const std::string path = folder.Write("boot.config", "a=" + value);
        BootConfigData data;
        EXPECT_TRUE(data.LoadFile(nullptr, 0, path.c_str()));
        EXPECT_EQ(data.GetValue("a"), value);
        remove(path.c_str());
        // A file that can't be loaded makes the call fail, but the earlier settings stay.
        EXPECT_FALSE(data.LoadFile(nullptr, 0, path.c_str()));
        EXPECT_TRUE(data.HasKey("a"));
    }
}

TEST(BootConfig, TypesItsParameters)
{
    const BootConfigParameter<int> workers("test-worker-count", -1);
    const BootConfigParameter<bool> flag("test-flag", false);
    const BootConfigParameter<const char*> text("test-text", "default");
    EXPECT_EQ(workers.Get(), -1);
    EXPECT_FALSE(flag.Get());
    EXPECT_STREQ(text.Get(), "default");

    BootConfigData* data = BootConfig::GetGlobalData();
    // A number is read up to the first character that isn't a digit, so "12abc" gives 12. A key
    // without a value turns a bool on, and gives a text parameter null in place of its default.
    const char* arguments[] = {"-TEST-worker-count", "12abc", "-test-flag", "-test-text"};
    data->AddCommandLineArgs(arguments, 4);
    EXPECT_EQ(workers.Get(), 12);
    EXPECT_TRUE(flag.Get());
    EXPECT_EQ(text.Get(), nullptr);
    EXPECT_TRUE(BootConfigValueEquals("test-worker-count", "12ABC"));
    data->AddCommandLineArgs(nullptr, 0);

    EXPECT_TRUE(BootConfigParameter<bool>::Parse("YES", false));
    EXPECT_FALSE(BootConfigParameter<bool>::Parse("Off", true));
    EXPECT_TRUE(BootConfigParameter<bool>::Parse("perhaps", true));
    EXPECT_EQ(BootConfigParameter<uint64_t>::Parse("18446744073709551615", 0), UINT64_MAX);
    EXPECT_EQ(BootConfigParameter<uint32_t>::Parse("x", 7), 7u);
    // 4294967297 is 2^32 + 1 and would become 1 if its upper bits were cut; the nearest limit of
    // the type is expected instead.
    EXPECT_EQ(BootConfigParameter<uint32_t>::Parse("4294967297", 7), UINT32_MAX);
    EXPECT_EQ(BootConfigParameter<int32_t>::Parse("4294967297", 7), INT32_MAX);
    EXPECT_EQ(BootConfigParameter<int32_t>::Parse("-99999999999999999999", 7), INT32_MIN);
}

TEST(BootConfig, ListsItsParameters)
{
    const auto list = []
    {
        std::string keys;
        // The list also holds parameters from elsewhere in the program, so the prefix picks out
        // those of this test.
        for (const auto* parameter = BootConfigParameterBase::GetFirst(); parameter; parameter = parameter->GetNext())
            if (core::string_ref(parameter->GetKey()).starts_with("listed-"))
                keys += parameter->GetKey() + strlen("listed-");
        return keys;
    };
    const BootConfigParameter<int> a("listed-a", 0);
    auto* b = new BootConfigParameter<int>("listed-b", 0);
    // Deleting b takes an element from the middle and deleting c takes one from the end. That d
    // then follows a shows that the end of the list was moved back properly.
    auto* c = new BootConfigParameter<int>("listed-c", 0);
    EXPECT_EQ(list(), "abc");
    delete b;
    EXPECT_EQ(list(), "ac");
    delete c;
    const BootConfigParameter<int> d("listed-d", 0);
    EXPECT_EQ(list(), "ad");
}

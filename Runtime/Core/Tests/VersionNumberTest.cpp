#include "Runtime/Core/VersionNumber.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

namespace
{
VersionNumber Parse(const char* text)
{
    VersionNumber version;
    ParseVersionNumber(version, text);
    return version;
}
} // namespace

TEST(VersionNumber, Parses)
{
    const std::pair<const char*, VersionNumber> cases[] = {
        {"2018.3.0a1", {2018, 3, 0, 0, 1}},
        {"2022.3", {2022, 3, 0, 2, 0}},
        {"", {0, 0, 0, 2, 0}},
        {"2022.3.10F2", {2022, 3, 10, 2, 2}},
        {"2022.3.10x7", {2022, 3, 10, 4, 0}},
        {"2022.3.10f1-beta", {2022, 3, 10, 2, 1}},
        {"5.", {5, 0, 0, 2, 0}},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(Parse(text), expected) << text;
}

TEST(VersionNumber, ReportsFaults)
{
    CapturedLog log;
    EXPECT_EQ(Parse("2022-3"), (VersionNumber{2022, 0, 0, 0, 0}));
    EXPECT_EQ(Parse("1.2.3c4"), (VersionNumber{1, 2, 3, 0, 0}));
    EXPECT_EQ(log.GetText(), "Invalid version provided - separator (.) or end of string expected, got -\n"
                             "Invalid version provided - release type(a|b|f|p|x) or end of string expected, got c\n");
}

TEST(VersionNumber, Compares)
{
    const char* ascending[] = {"2018.3.0a1", "2018.3.0b1", "2018.3.0f1", "2018.9.9f9", "2018.10.0a1"};
    for (int i = 1; i < 5; ++i)
    {
        EXPECT_TRUE(VersionNumberLess(Parse(ascending[i - 1]), Parse(ascending[i])));
        EXPECT_FALSE(VersionNumberLess(Parse(ascending[i]), Parse(ascending[i - 1])));
    }
}

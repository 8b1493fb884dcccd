/*
 * Runs language names through the fake machine: plain codes, codes with a region, the three
 * Chinese results, and names without an entry, which give 43.
 */
#include "Runtime/System/SystemLanguage.h"
#include "Tests/Support/FakeSystemInformation.h"

#include <gtest/gtest.h>

TEST(SystemLanguage, IsTheNumberThatScriptsKnow)
{
    constexpr struct
    {
        const char* name;
        int32_t number;
    } kCases[] = {{"en-GB", 10}, {"de", 15},    {"zh-TW", 41}, {"zh-Hans-CN", 40},
                  {"zh", 6},     {"sr-RS", 31}, {"tlh", 43},   {"", 43}};
    FakeSystemInformation machine;
    for (const auto& test : kCases)
    {
        machine.preferredLanguage = test.name;
        EXPECT_EQ(GetSystemLanguage(), test.number) << test.name;
    }
}

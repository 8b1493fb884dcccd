/*
 * Checks the text of stack traces: the names and numbers of frames, skipped frames, and addresses
 * that belong to no function.
 */
#include "Runtime/System/NativeStackTrace.h"

#include <gtest/gtest.h>

#include <string>

static std::string GetLines(const char* text, int count)
{
    // Ends just behind the last newline asked for, or at the end of a shorter text.
    const char* end = text;
    for (; count > 0 && *end; ++end)
        count -= *end == '\n';
    return std::string(text, end);
}

TEST(NativeStackTrace, NamesTheFunctionsFromTheCallerOn)
{
    const char* const expected = " #0 GetNativeStackTrace(unsigned int)\n"
                                 " #1 NativeStackTrace_NamesTheFunctionsFromTheCallerOn_Test::TestBody()\n";
    EXPECT_EQ(GetLines(GetNativeStackTrace(0).c_str(), 2), expected);

    InitializeNativeStackTraces();
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(GetLines(GetNativeStackTrace(0).c_str(), 2), expected);
    // A skipped frame keeps its number: the first line left is still #1.
    EXPECT_EQ(GetLines(GetNativeStackTrace(1).c_str(), 1), strchr(expected, '\n') + 1);
    EXPECT_EQ(GetNativeStackTrace(1000), "");

    core::string text = "Trace:\n";
    void* const nowhere[] = {&text, nullptr};
    // The lines are appended, so the text before them must survive.
    FormatNativeStackTrace(nowhere, 2, 0, text);
    EXPECT_EQ(text, "Trace:\n #0 ???\n #1 ???\n");
    CleanupNativeStackTraces();
}

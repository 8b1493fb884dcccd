/*
 * Takes a backtrace from a function with internal linkage and checks that addresses in it lead to
 * the right names, raw and demangled.
 */
#include "Host/NativeSymbols.h"

#include <gtest/gtest.h>

#include <cstdlib>

// The program exports none of its functions.
[[gnu::noipa]] static int CaptureHere(void** frames, int capacity)
{
    const int count = Host::CaptureBacktrace(frames, capacity);
    // Keeps the call above from becoming a tail call, which would remove this function's frame.
    asm volatile("");
    return count;
}

TEST(NativeSymbols, NameFunctionsThatNobodyExports)
{
    void* frames[16];
    ASSERT_GT(CaptureHere(frames, 16), 2);
    const char* name = Host::FindFunctionName(frames[0]);
    ASSERT_TRUE(name);
    EXPECT_EQ(Host::DemangleFunctionName(name), "CaptureHere(void**, int)");
    // Compares pointers: both addresses must lead to the very same name.
    EXPECT_EQ(Host::FindFunctionName(static_cast<char*>(frames[0]) - 1), name);
    EXPECT_EQ(Host::DemangleFunctionName(Host::FindFunctionName(frames[1])),
              "NativeSymbols_NameFunctionsThatNobodyExports_Test::TestBody()");

    EXPECT_STREQ(Host::FindFunctionName(reinterpret_cast<void*>(&setenv)), "setenv"); // the C library is stripped
    // An address on the stack belongs to no function.
    EXPECT_EQ(Host::FindFunctionName(frames), nullptr);
    EXPECT_EQ(Host::DemangleFunctionName("main"), "main");
}

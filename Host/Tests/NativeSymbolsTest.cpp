#include "Host/NativeSymbols.h"
#include "Host/OpenExternally.h"
#include "Tests/Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <sys/stat.h>

// The program exports none of its functions.
[[gnu::noipa]] static int CaptureHere(void** frames, int capacity)
{
    const int count = Host::CaptureBacktrace(frames, capacity);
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
    EXPECT_EQ(Host::FindFunctionName(static_cast<char*>(frames[0]) - 1), name);
    EXPECT_EQ(Host::DemangleFunctionName(Host::FindFunctionName(frames[1])),
              "NativeSymbols_NameFunctionsThatNobodyExports_Test::TestBody()");

    EXPECT_STREQ(Host::FindFunctionName(reinterpret_cast<void*>(&setenv)), "setenv"); // the C library is stripped
    EXPECT_EQ(Host::FindFunctionName(frames), nullptr);
    EXPECT_EQ(Host::DemangleFunctionName("main"), "main");
}

TEST(OpenExternally, HandsOverTheTextAsItIs)
{
    TemporaryFolder folder;
    const std::string answer = folder / "answer";
    ASSERT_EQ(mkfifo(answer.c_str(), 0600), 0);
    const std::string opener = folder.Write("xdg-open", "#!/bin/sh\nprintf '%s|%s' \"$#\" \"$1\" > '" + answer + "'\n");
    chmod(opener.c_str(), 0700);
    const std::string oldPath = getenv("PATH");
    setenv("PATH", folder.GetPath().c_str(), 1);

    EXPECT_FALSE(Host::OpenExternally("--help"));
    ASSERT_TRUE(Host::OpenExternally("https://example.com/?a='$(id)'&b=; c"));
    std::string text;
    std::getline(std::ifstream(answer), text, '\0');
    EXPECT_EQ(text, "1|https://example.com/?a='$(id)'&b=; c");

    setenv("PATH", "/nowhere", 1);
    EXPECT_FALSE(Host::OpenExternally("https://example.com"));
    setenv("PATH", oldPath.c_str(), 1);
}

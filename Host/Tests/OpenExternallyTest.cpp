/*
 * Puts a script named xdg-open alone on the PATH and checks that a link reaches it as one
 * unchanged argument, without a shell expanding it.
 */
#include "Host/OpenExternally.h"
#include "Tests/Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <sys/stat.h>

TEST(OpenExternally, HandsOverTheTextAsItIs)
{
    TemporaryFolder folder;
    const std::string answer = folder / "answer";
    // Opening a pipe for reading waits for a writer, so the test needs no delay.
    ASSERT_EQ(mkfifo(answer.c_str(), 0600), 0);
    const std::string opener = folder.Write("xdg-open", "#!/bin/sh\nprintf '%s|%s' \"$#\" \"$1\" > '" + answer + "'\n");
    chmod(opener.c_str(), 0700);
    const std::string oldPath = getenv("PATH");
    setenv("PATH", folder.GetPath().c_str(), 1);

    // The opener would take this for an option.
    EXPECT_FALSE(Host::OpenExternally("--help"));
    ASSERT_TRUE(Host::OpenExternally("https://example.com/?a='$(id)'&b=; c"));
    std::string text;
    std::getline(std::ifstream(answer), text, '\0');
    EXPECT_EQ(text, "1|https://example.com/?a='$(id)'&b=; c");

    setenv("PATH", "/nowhere", 1);
    EXPECT_FALSE(Host::OpenExternally("https://example.com"));
    setenv("PATH", oldPath.c_str(), 1);
}

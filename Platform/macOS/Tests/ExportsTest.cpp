#include "TestFolders.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

// Whatever else the player exported could be taken by a plug-in or a driver in place of its own.
TEST(Exports, AreTheEntryAndTheAllocationOperatorsAlone)
{
    FILE* names = popen("nm -D --defined-only --format=posix " TEST_BUILD_FOLDER "/lib/QuarnPlayer.dylib", "r");
    ASSERT_TRUE(names);
    std::vector<std::string> exported;
    char line[512];
    while (fgets(line, sizeof(line), names))
        exported.emplace_back(line, std::string(line).find(' '));
    pclose(names);
    std::sort(exported.begin(), exported.end());

    std::vector<std::string> expected = {"_Z10PlayerMainiPPKc"};
#ifndef ENGINE_SANITIZER
    expected.insert(expected.end(), {"_ZdaPv", "_ZdaPvRKSt9nothrow_t", "_ZdlPv", "_ZdlPvRKSt9nothrow_t", "_Znam",
                                     "_ZnamRKSt9nothrow_t", "_Znwm", "_ZnwmRKSt9nothrow_t"});
#endif
    EXPECT_EQ(exported, expected);
}

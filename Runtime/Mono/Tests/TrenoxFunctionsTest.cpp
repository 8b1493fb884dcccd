#include "Runtime/Mono/TrenoxFunctions.h"

#include "Runtime/Core/GlobalCallbacks.h"

#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <unistd.h>

// In a process of its own: what is missing would be missing for all other tests.
TEST(TrenoxFunctionsDeathTest, EachMissingOneIsNamed)
{
    const auto load = []
    {
        dup2(STDERR_FILENO, STDOUT_FILENO); // where the console writes
        GlobalCallbacks::Get().scriptingRuntimeLoaded.Register([] { fputs("loaded all the same", stderr); });
        const bool isLoaded = LoadTrenoxAPI("libz.so.1"); // a library, but none of scripts
        exit(isLoaded ? EXIT_FAILURE : EXIT_SUCCESS);
    };
    EXPECT_EXIT(load(), testing::ExitedWithCode(EXIT_SUCCESS),
                "trenox: function trenox_init not found\n(.|\n)*"
                "trenox: function trenox_quarn_set_android_network_up_state_func not found\n$");
}

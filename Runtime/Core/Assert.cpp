/*
 * Prints a broken promise and a stack trace, then aborts.
 */
#include "Runtime/Core/Assert.h"

#include "Runtime/System/NativeStackTrace.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

void ReportBrokenPromise(const char* promise, const char* file, int line)
{
    fprintf(stderr, "%s:%d: broken promise: %s\n", file, line, promise);
    static thread_local bool s_IsReporting; // the trace, too, stands on promises
    // A promise broken during the trace prints only its own message before it aborts.
    if (!std::exchange(s_IsReporting, true))
        fprintf(stderr, "%s", GetNativeStackTrace(1).c_str());
    abort();
}

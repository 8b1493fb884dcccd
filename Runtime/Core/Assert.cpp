#include "Runtime/Core/Assert.h"

#include <cstdio>
#include <cstdlib>

void ReportBrokenPromise(const char* promise, const char* file, int line)
{
    fprintf(stderr, "%s:%d: broken promise: %s\n", file, line, promise);
    abort();
}

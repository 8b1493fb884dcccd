#include "Runtime/Logging/Console.h"

#include <cstdarg>
#include <cstdio>

// Provisional: text goes to standard output. The player log file is missing.
void PrintfConsole(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vprintf(format, arguments);
    va_end(arguments);
    fflush(stdout);
}

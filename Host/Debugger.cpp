#include "Host/Debugger.h"

#include <csignal>
#include <cstdio>

bool Host::IsDebuggerAttached()
{
    FILE* status = fopen("/proc/self/status", "re");
    if (!status)
        return false;
    int tracer = 0;
    char line[256];
    while (fgets(line, sizeof(line), status) && sscanf(line, "TracerPid: %d", &tracer) != 1)
        ;
    fclose(status);
    return tracer != 0;
}

void Host::BreakIntoDebugger()
{
    raise(SIGTRAP);
}

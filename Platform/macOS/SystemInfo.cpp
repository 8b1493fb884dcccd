/*
 * Counts the processors online; sysconf's -1 on failure becomes 1.
 */
#include "Platform/macOS/SystemInfo.h"

#include <algorithm>
#include <unistd.h>

int SystemInfo::GetProcessorCount()
{
    return std::max(1, int(sysconf(_SC_NPROCESSORS_ONLN)));
}

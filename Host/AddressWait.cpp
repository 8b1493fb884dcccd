#include "Host/AddressWait.h"

#include <cerrno>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

bool Host::WaitOnAddress(const void* address, uint32_t value, const timespec* deadline)
{
    const long result =
        syscall(SYS_futex, address, FUTEX_WAIT_BITSET_PRIVATE, value, deadline, nullptr, FUTEX_BITSET_MATCH_ANY);
    return result != -1 || errno != ETIMEDOUT;
}

void Host::WakeByAddress(const void* address, int32_t threadCount)
{
    syscall(SYS_futex, address, FUTEX_WAKE_PRIVATE, threadCount, nullptr, nullptr, 0);
}

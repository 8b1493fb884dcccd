/*
 * Reads once from a random device and succeeds only if that single read fills the whole buffer.
 */
#include "Runtime/Core/RandomBytes.h"

#include <fcntl.h>
#include <unistd.h>

bool GetRandomBytes(void* buffer, size_t length)
{
    int device = open("/dev/urandom", O_RDONLY | O_CLOEXEC);
    // With O_NONBLOCK, a read that would have to wait fails instead.
    if (device < 0)
        device = open("/dev/random", O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (device < 0)
        return false;
    const ssize_t count = read(device, buffer, length);
    close(device);
    return count >= 0 && static_cast<size_t>(count) == length;
}

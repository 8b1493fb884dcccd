#pragma once

#include <cstdint>

enum SocketPollDirection
{
    kPollForReading,
    kPollForWriting
};

/// Waits until the descriptor is ready, or in error. Returns 1 then, 0 when the time is over, -1 with errno when it
/// cannot wait. Signals do not end the wait.
int PollSocket(int descriptor, SocketPollDirection direction, uint64_t timeoutMicroseconds);

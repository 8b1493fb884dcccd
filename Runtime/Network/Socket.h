#pragma once

#include "Runtime/Core/String.h"

struct sockaddr_in;

/// The base class of the engine's own TCP sockets. Each owns its descriptor and closes it. One thread at a time may use
/// one.
class Socket
{
public:
    Socket(const Socket&) = delete;

    /// Connects to an IPv4 address. Returns a descriptor that does not block, for a SocketStream, or -1. A time-out of
    /// UINT64_MAX does not wait at all: the connection may still be under way. `quiet` is for callers that try again
    /// and again: then nothing is logged.
    static int Connect(const char* ipv4Address, uint16_t port, uint64_t timeoutMilliseconds, bool quiet = false,
                       bool logErrors = true);
    static int Connect(const sockaddr_in& address, uint64_t timeoutMilliseconds, bool quiet = false,
                       bool logErrors = true);

    bool SetBlocking(bool blocking);

protected:
    explicit Socket(int descriptor) : m_Descriptor(descriptor) {}
    ~Socket();

    // These explain errno after a call that failed.
    static bool WouldBlock();
    static bool TimedOut();

    int m_Descriptor;
    bool m_Blocking = true;
};

/// Whether a system call failed, other than with the expected error. Stores errno, and with a context a text for the
/// log: "Socket: connect failed, error: Connection refused(111)".
bool CheckSocketError(int64_t result, const char* context = nullptr, int expectedErrno = 0, int* errnoValue = nullptr,
                      core::string* message = nullptr);

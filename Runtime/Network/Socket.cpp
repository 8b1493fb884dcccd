#include "Runtime/Network/Socket.h"

#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/FormatIndexed.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Network/SocketPoll.h"

#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace
{
bool SetDescriptorBlocking(int descriptor, bool blocking)
{
    return fcntl(descriptor, F_SETFL, blocking ? 0 : O_NONBLOCK) == 0;
}

/// Sets errno to EINPROGRESS when the time is over.
bool WaitForConnection(int descriptor, uint64_t timeoutMilliseconds)
{
    static constexpr uint64_t kShortestWait = 10; // microseconds
    const uint64_t microseconds = timeoutMilliseconds ? timeoutMilliseconds * 1000 : kShortestWait;
    const int ready = PollSocket(descriptor, kPollForWriting, microseconds);
    int pending = 0;
    socklen_t length = sizeof(pending);
    if (ready < 0 || (ready > 0 && getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &pending, &length) != 0))
        return false;
    errno = ready == 0 ? EINPROGRESS : pending;
    return errno == 0;
}

int ConnectWithMessage(const sockaddr_in& address, uint64_t timeoutMilliseconds, bool quiet, core::string& message)
{
    const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP);
    if (CheckSocketError(descriptor, "failed to create socket", 0, nullptr, &message))
        return -1;
    if (!SetDescriptorBlocking(descriptor, false) && !quiet)
        LogError("Socket: Unable to set blocking mode");

    int error = 0;
    const int result = connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof(address));
    bool failed = CheckSocketError(result, "connect failed", EINPROGRESS, nullptr, &message);
    if (!failed && result != 0 && timeoutMilliseconds != UINT64_MAX)
    {
        const bool connected = WaitForConnection(descriptor, timeoutMilliseconds);
        failed = CheckSocketError(connected ? 0 : -1, "connect failed", 0, &error, &message);
    }
    if (!failed)
        return descriptor;
    if (error == EINPROGRESS && quiet)
        message.clear();
    close(descriptor);
    return -1;
}
} // namespace

bool CheckSocketError(int64_t result, const char* context, int expectedErrno, int* errnoValue, core::string* message)
{
    if (result >= 0)
    {
        errno = 0;
        return false;
    }
    const int error = errno;
    if (errnoValue)
        *errnoValue = error;
    if (error == expectedErrno)
        return false;
    if (context && message)
        *message = core::FormatIndexed("Socket: {0}, error: {1}({2})", context, strerror(error), error);
    return true;
}

Socket::~Socket()
{
    if (m_Descriptor >= 0)
        close(m_Descriptor);
}

bool Socket::SetBlocking(bool blocking)
{
    if (!SetDescriptorBlocking(m_Descriptor, blocking))
    {
        LogError("failed to set blocking mode");
        return false;
    }
    m_Blocking = blocking;
    return true;
}

bool Socket::WouldBlock()
{
    return errno == EINTR || errno == EAGAIN || errno == EINPROGRESS;
}

bool Socket::TimedOut()
{
    return errno == ETIMEDOUT;
}

int Socket::Connect(const char* ipv4Address, uint16_t port, uint64_t timeoutMilliseconds, bool quiet, bool logErrors)
{
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = inet_addr(ipv4Address);
    return Connect(address, timeoutMilliseconds, quiet, logErrors);
}

int Socket::Connect(const sockaddr_in& address, uint64_t timeoutMilliseconds, bool quiet, bool logErrors)
{
    core::string message;
    const int descriptor = ConnectWithMessage(address, timeoutMilliseconds, quiet, message);
    if (!logErrors || quiet || message.empty())
        return descriptor;

    // The key tells the errors of one address from those of another.
    const uint32_t host[2] = {address.sin_addr.s_addr, 0};
    uint32_t key = CRC32Update(CRC32Begin(), host, sizeof(host));
    key = CRC32End(CRC32Update(key, &address.sin_port, sizeof(address.sin_port)));
    SubmitLogEntry({.message = message.c_str(), .mode = kError, .messageKey = int32_t(key)});
    return descriptor;
}

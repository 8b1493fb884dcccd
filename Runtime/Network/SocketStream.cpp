#include "Runtime/Network/SocketStream.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Network/SocketPoll.h"

#include <cerrno>
#include <sys/socket.h>

SocketStream::SocketStream(int descriptor, bool blocking) : Socket(descriptor), m_Connected(descriptor >= 0)
{
    if (!m_Connected || SetBlocking(blocking))
        return;
    LogError("Unable to set blocking mode for socket stream, shutting down socket!");
    Shutdown();
}

bool SocketStream::Shutdown()
{
    if (!m_Connected)
        return true;
    if (shutdown(m_Descriptor, SHUT_RDWR) != 0 && errno != ENOTCONN)
        return false;
    m_Connected = false;
    return true;
}

int64_t SocketStream::FinishTransfer(int64_t result)
{
    if (result >= 0)
        errno = 0;
    else if (!WouldBlock() && !TimedOut())
    {
        const int reason = errno;
        Shutdown();
        errno = reason;
    }
    return result;
}

int64_t SocketStream::Send(const void* data, size_t length)
{
    return length == 0 ? 0 : FinishTransfer(send(m_Descriptor, data, length, MSG_NOSIGNAL));
}

int64_t SocketStream::Recv(void* buffer, size_t length)
{
    if (length == 0)
        return 0;
    const int64_t received = FinishTransfer(recv(m_Descriptor, buffer, length, 0));
    if (received == 0)
        Shutdown();
    return received;
}

template <class Transfer>
bool SocketStream::TransferAll(size_t length, bool forReading, int64_t timeout, Transfer transfer)
{
    // Without a time-out this long a wait is repeated, so that the processor rests.
    static constexpr uint64_t kRest = 1000;

    while (length > 0)
    {
        if (!m_Connected || (timeout > 0 && Poll(forReading, timeout)))
            return false;
        const int64_t done = transfer(length);
        if (done >= 0)
            length -= done;
        else if (!WouldBlock() && !TimedOut())
            return false;
        else if (timeout <= 0)
            Poll(forReading, kRest);
    }
    return true;
}

bool SocketStream::SendAll(const void* data, size_t length, int64_t timeout)
{
    const char* const end = static_cast<const char*>(data) + length;
    return TransferAll(length, false, timeout, [=, this](size_t rest) { return Send(end - rest, rest); });
}

bool SocketStream::RecvAll(void* buffer, size_t length, int64_t timeout)
{
    char* const end = static_cast<char*>(buffer) + length;
    return TransferAll(length, true, timeout, [=, this](size_t rest) { return Recv(end - rest, rest); });
}

SocketStream::PollResult SocketStream::GetPollResult(bool forReading, uint64_t timeoutMilliseconds)
{
    const int ready =
        PollSocket(m_Descriptor, forReading ? kPollForReading : kPollForWriting, timeoutMilliseconds * 1000);
    if (ready < 0)
        return WouldBlock() || TimedOut() ? kNotReady : kPollError;

    // The end of the connection counts as something to read.
    char byte;
    if (ready > 0 && forReading && !m_Blocking && recv(m_Descriptor, &byte, 1, MSG_PEEK) == 0)
        return kClosedByPeer;
    return ready > 0 ? kReady : kNotReady;
}

bool SocketStream::Poll(bool forReading, uint64_t timeoutMilliseconds)
{
    const PollResult result = GetPollResult(forReading, timeoutMilliseconds);
    return result == kNotReady || result == kClosedByPeer;
}

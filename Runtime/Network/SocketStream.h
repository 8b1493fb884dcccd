#pragma once

#include "Runtime/Network/Socket.h"

/// One end of a connection.
///
///     SocketStream stream(Socket::Connect("127.0.0.1", port, 1000), false);
///     if (stream.SendAll(&header, sizeof(header), 1000) && stream.RecvAll(&answer, sizeof(answer), 1000))
class SocketStream : public Socket
{
public:
    enum PollResult
    {
        kReady = 0,
        kNotReady = 1,
        kPollError = 4,
        kClosedByPeer = 5 ///< only noticed when reading, without blocking
    };

    /// Takes over the descriptor. A descriptor of -1 makes a stream that is not connected.
    SocketStream(int descriptor, bool blocking);

    bool IsConnected() const { return m_Connected; }

    /// These return what the system's calls do: how many bytes were handled, or -1 with errno. After an error that no
    /// retry can mend, and when the other side has closed the stream, it is no longer connected.
    int64_t Send(const void* data, size_t length);
    int64_t Recv(void* buffer, size_t length);

    /// These return false unless everything has been handled. The time-out, in milliseconds, is for each wait on the
    /// way; 0 means none.
    bool SendAll(const void* data, size_t length, int64_t timeout = 0);
    bool RecvAll(void* buffer, size_t length, int64_t timeout = 0);

    PollResult GetPollResult(bool forReading, uint64_t timeoutMilliseconds);
    /// Returns true when there is nothing to be done, because the stream is not ready, or closed.
    bool Poll(bool forReading, uint64_t timeoutMilliseconds);

    /// Ends the connection in both directions.
    bool Shutdown();

private:
    int64_t FinishTransfer(int64_t result);
    template <class Transfer>
    bool TransferAll(size_t length, bool forReading, int64_t timeout, Transfer transfer);

    bool m_Connected;
};

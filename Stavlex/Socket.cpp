/*
 * Wraps non-blocking sockets in calls that report through an error state instead of errno. A
 * socket is created, then bound or connected; sending, receiving and accepting return at once, so
 * readiness comes from polling. The public calls that take an error state do nothing when it
 * already holds an error, so several calls can share one and be checked at the end. A full buffer
 * or an empty queue is no error: the result is just 0, or the invalid handle.
 */
#include "Stavlex/Socket.h"

#include "Stavlex/Timer.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace
{
constexpr int kListenBacklog = 128;

/// An address as the system takes it.
union SystemAddress
{
    sockaddr any;
    sockaddr_in ipv4;
    sockaddr_in6 ipv6;
    sockaddr_storage storage;
};

/// Returns the length; 0 for an address without a family.
socklen_t ToSystemAddress(const Stavlex_NetworkAddress& address, SystemAddress& result)
{
    result = {};
    if (address.family == kStavlex_NetworkFamily_IPv4)
    {
        result.ipv4.sin_family = AF_INET;
        // The port is copied without swapping, so its two bytes are in network order: 8080 is
        // 0x1F, then 0x90.
        memcpy(&result.ipv4.sin_port, address.port, sizeof(address.port));
        memcpy(&result.ipv4.sin_addr, address.address, sizeof(result.ipv4.sin_addr));
        return sizeof(result.ipv4);
    }
    if (address.family == kStavlex_NetworkFamily_IPv6)
    {
        result.ipv6.sin6_family = AF_INET6;
        memcpy(&result.ipv6.sin6_port, address.port, sizeof(address.port));
        memcpy(&result.ipv6.sin6_addr, address.address, sizeof(result.ipv6.sin6_addr));
        result.ipv6.sin6_scope_id = address.scopeId;
        return sizeof(result.ipv6);
    }
    return 0;
}

/// Returns false for an address of another family.
bool FromSystemAddress(const SystemAddress& address, Stavlex_NetworkAddress& result)
{
    result = {};
    if (address.any.sa_family == AF_INET)
    {
        result.family = kStavlex_NetworkFamily_IPv4;
        memcpy(result.port, &address.ipv4.sin_port, sizeof(result.port));
        memcpy(result.address, &address.ipv4.sin_addr, sizeof(address.ipv4.sin_addr));
        return true;
    }
    if (address.any.sa_family == AF_INET6)
    {
        result.family = kStavlex_NetworkFamily_IPv6;
        memcpy(result.port, &address.ipv6.sin6_port, sizeof(result.port));
        memcpy(result.address, &address.ipv6.sin6_addr, sizeof(address.ipv6.sin6_addr));
        result.scopeId = address.ipv6.sin6_scope_id;
        return true;
    }
    return false;
}

// Sorts errno values into the few codes that scripts see; RaiseErrno passes the exact number along
// as well. EAGAIN and EINPROGRESS have no case, so calls for which they are normal must filter
// them out first, or they turn into UnexpectedError.
Stavlex_ErrorCode Stavlex_Socket_ErrnoToErrorCode(int errnoValue)
{
    switch (errnoValue)
    {
    case EPERM:
    case EBADF:
    case EACCES:
    case EFAULT:
    case EINVAL:
    case EALREADY:
    case ENOTSOCK:
    case EDESTADDRREQ:
    case EPROTOTYPE:
    case EAFNOSUPPORT:
    case ENETDOWN:
    case ENETUNREACH:
    case EISCONN:
    case ENOTCONN:
    case EOPNOTSUPP:
        return Stavlex_ErrorCode::InvalidArgument;
    case ENODEV:
    case EADDRNOTAVAIL:
    case ETIMEDOUT:
    case ECONNREFUSED:
    case EHOSTDOWN:
    case EHOSTUNREACH:
        return Stavlex_ErrorCode::AddressUnreachable;
    case EPIPE:
    case ECONNRESET:
        return Stavlex_ErrorCode::Disconnected;
    case EMSGSIZE:
        return Stavlex_ErrorCode::InvalidBufferSize;
    case EADDRINUSE:
        return Stavlex_ErrorCode::AddressInUse;
    default:
        return Stavlex_ErrorCode::UnexpectedError;
    }
}

void RaiseErrno(Stavlex_ErrorState& error, int errnoValue = errno)
{
    error.Raise(Stavlex_Socket_ErrnoToErrorCode(errnoValue), errnoValue);
}

/// Returns false when the call cannot go on.
bool CheckArguments(Stavlex_Socket_Handle socket, const void* required, Stavlex_ErrorState& error)
{
    if (socket == kStavlex_Socket_Invalid || !required)
        error.RaiseInvalidArgument();
    return !error;
}

bool SetOption(Stavlex_Socket_Handle socket, int level, int option)
{
    const int on = 1;
    return setsockopt(int(socket), level, option, &on, sizeof(on)) == 0;
}

/// The common start of binding and connecting. Returns the address's length; 0 when the call cannot go on.
socklen_t PrepareAddress(Stavlex_Socket_Handle socket, const Stavlex_NetworkAddress& address, uint32_t reuseAddress,
                         SystemAddress& result, Stavlex_ErrorState& error)
{
    // The reuse options have to be set before the address is taken. A kernel that does not know
    // SO_REUSEPORT answers ENOPROTOOPT, which is let pass.
    const socklen_t length = ToSystemAddress(address, result);
    if (length == 0)
        error.RaiseInvalidArgument();
    else if (reuseAddress && (!SetOption(socket, SOL_SOCKET, SO_REUSEADDR) ||
                              (!SetOption(socket, SOL_SOCKET, SO_REUSEPORT) && errno != ENOPROTOOPT)))
        RaiseErrno(error);
    return error ? 0 : length;
}

/// Signals may interrupt the wait, but not shorten it.
int PollUntilTimeout(std::vector<pollfd>& sockets, uint32_t timeoutMilliseconds)
{
    // A tick is a nanosecond here: 1500 ms become 1500000000 ticks, later split into 1 s and
    // 500000000 ns. Without the cast the product would overflow 32 bits from 4295 ms on. No value
    // means waiting for ever; the largest is about 49.7 days.
    const uint64_t end = Stavlex_Timer_GetHighPrecisionTimerTicks() + uint64_t(timeoutMilliseconds) * 1000000;
    while (true)
    {
        const uint64_t now = Stavlex_Timer_GetHighPrecisionTimerTicks();
        // Worked out anew each round, so an interrupted wait goes on with the time that is left.
        // Past the end it is 0, not a wrapped huge number, and ppoll then just looks.
        const uint64_t ticks = end > now ? end - now : 0;
        const timespec time = {time_t(ticks / 1000000000), long(ticks % 1000000000)};
        const int ready = ppoll(sockets.data(), sockets.size(), &time, nullptr);
        if (ready >= 0 || errno != EINTR)
            return ready;
    }
}

/// Returns false when even the socket's error cannot be read.
bool StorePollResult(const pollfd& polled, Stavlex_Socket_PollFd& socket, Stavlex_ErrorState& error)
{
    // Reading SO_ERROR also clears it, so a failed connect is told once: a refused one arrives
    // here as ECONNREFUSED and becomes AddressUnreachable.
    if (polled.revents & POLLERR)
    {
        int pending = 0;
        socklen_t length = sizeof(pending);
        if (getsockopt(polled.fd, SOL_SOCKET, SO_ERROR, &pending, &length) != 0)
        {
            RaiseErrno(error);
            return false;
        }
        if (pending != 0)
            RaiseErrno(*socket.error, pending);
    }
    if (polled.revents & POLLHUP)
        socket.error->Raise(Stavlex_ErrorCode::Disconnected);
    // Just POLLIN and POLLOUT are asked for, so what remains is POLLNVAL: the descriptor is not
    // open.
    if (polled.revents & ~(POLLIN | POLLOUT | POLLERR | POLLHUP))
        socket.error->RaiseInvalidArgument();

    uint32_t events = 0;
    if (polled.revents & POLLIN)
        events |= kStavlex_Socket_Readable;
    if (polled.revents & POLLOUT)
        events |= kStavlex_Socket_Writable;
    // A connect that failed can make the socket writable too, so writable alone does not prove a
    // connection. An error left in the socket's state from before also holds this event back.
    if ((polled.revents & POLLOUT) && !*socket.error)
        events |= kStavlex_Socket_Connected;
    // POLLOUT can set two events, and the request picks the one that was meant: Writable and
    // Connected make 6, and a request of 4 leaves Connected.
    socket.resultEvents = events & socket.requestedEvents;
    return true;
}
} // namespace

// --- All sockets ---

Stavlex_Socket_Handle Stavlex_Socket_Create(uint32_t family, uint32_t protocol, Stavlex_ErrorState* error)
{
    const bool isIPv6 = family == kStavlex_NetworkFamily_IPv6;
    const bool isTCP = protocol == kStavlex_Socket_TCP;
    if ((!isIPv6 && family != kStavlex_NetworkFamily_IPv4) || (!isTCP && protocol != kStavlex_Socket_UDP))
        error->RaiseInvalidArgument();
    if (*error)
        return kStavlex_Socket_Invalid;

    // Non-blocking keeps later calls from waiting, and close-on-exec keeps child programs from
    // inheriting the descriptor.
    const int type = (isTCP ? SOCK_STREAM : SOCK_DGRAM) | SOCK_NONBLOCK | SOCK_CLOEXEC;
    const int created = socket(isIPv6 ? AF_INET6 : AF_INET, type, isTCP ? IPPROTO_TCP : IPPROTO_UDP);
    if (created < 0)
    {
        const bool isUnknownFamily = errno == EAFNOSUPPORT;
        error->Raise(
            isUnknownFamily ? Stavlex_ErrorCode::AddressFamilyNotSupported : Stavlex_ErrorCode::UnexpectedError, errno);
        return kStavlex_Socket_Invalid;
    }
    // An IPv6 socket that also took IPv4 traffic would stand in the way of an IPv4 socket on the
    // same port.
    if (isIPv6 && !SetOption(created, IPPROTO_IPV6, IPV6_V6ONLY))
    {
        // Raised before close, which may change errno.
        error->Raise(Stavlex_ErrorCode::UnexpectedError, errno);
        close(created);
        return kStavlex_Socket_Invalid;
    }
    return created;
}

void Stavlex_Socket_Close(Stavlex_Socket_Handle socket)
{
    if (socket != kStavlex_Socket_Invalid)
        close(int(socket));
}

void Stavlex_Socket_Bind(Stavlex_Socket_Handle socket, const Stavlex_NetworkAddress* address, uint32_t reuseAddress,
                         Stavlex_ErrorState* error)
{
    if (!CheckArguments(socket, address, *error))
        return;
    SystemAddress system;
    const socklen_t length = PrepareAddress(socket, *address, reuseAddress, system, *error);
    if (length != 0 && bind(int(socket), &system.any, length) != 0)
        RaiseErrno(*error);
}

void Stavlex_Socket_GetAddress(Stavlex_Socket_Handle socket, Stavlex_NetworkAddress* address, Stavlex_ErrorState* error)
{
    if (!CheckArguments(socket, address, *error))
        return;
    SystemAddress system = {};
    socklen_t length = sizeof(system);
    if (getsockname(int(socket), &system.any, &length) != 0)
        return RaiseErrno(*error);
    // A local copy, so the caller's address stays as it was on an error. A socket not yet bound
    // has port 0, which is how it is recognised.
    Stavlex_NetworkAddress own;
    if (!FromSystemAddress(system, own) || (own.port[0] == 0 && own.port[1] == 0))
        return error->RaiseInvalidArgument();
    *address = own;
}

// Checks all requests before it waits, so one bad entry fails the call with no result changed.
// With a count of 0 it just sleeps for the whole time. What went wrong with a single socket goes
// to that socket's own state.
void Stavlex_Socket_Poll(Stavlex_Socket_PollFd* sockets, uint32_t count, uint32_t timeoutMilliseconds,
                         Stavlex_ErrorState* error)
{
    if (!sockets)
        error->RaiseInvalidArgument();
    if (*error)
        return;

    std::vector<pollfd> polled(count);
    for (uint32_t i = 0; i < count; ++i)
    {
        const uint32_t requested = sockets[i].requestedEvents;
        const bool asksForOthers = requested & (kStavlex_Socket_Readable | kStavlex_Socket_Writable);
        if (sockets[i].socket == kStavlex_Socket_Invalid || ((requested & kStavlex_Socket_Connected) && asksForOthers))
            return error->RaiseInvalidArgument();
        const int input = requested & kStavlex_Socket_Readable ? POLLIN : 0;
        const int output = requested & (kStavlex_Socket_Writable | kStavlex_Socket_Connected) ? POLLOUT : 0;
        polled[i] = {int(sockets[i].socket), short(input | output), 0};
    }

    if (PollUntilTimeout(polled, timeoutMilliseconds) < 0)
        return RaiseErrno(*error);
    for (uint32_t i = 0; i < count; ++i)
        if (!StorePollResult(polled[i], sockets[i], *error))
            return;
}

// --- TCP ---

void Stavlex_Socket_TCP_Connect(Stavlex_Socket_Handle socket, const Stavlex_NetworkAddress* address,
                                uint32_t reuseAddress, Stavlex_ErrorState* error)
{
    if (!CheckArguments(socket, address, *error))
        return;
    // The system would also connect a datagram socket, merely setting its peer, so the type is
    // asked for first.
    int type = 0;
    socklen_t typeLength = sizeof(type);
    if (getsockopt(int(socket), SOL_SOCKET, SO_TYPE, &type, &typeLength) != 0)
        return RaiseErrno(*error);
    if (type != SOCK_STREAM)
        return error->RaiseInvalidArgument();

    SystemAddress system;
    const socklen_t length = PrepareAddress(socket, *address, reuseAddress, system, *error);
    // EINPROGRESS is the usual answer of a non-blocking socket: the outcome comes from polling for
    // kStavlex_Socket_Connected.
    if (length != 0 && connect(int(socket), &system.any, length) != 0 && errno != EINPROGRESS)
        RaiseErrno(*error);
}

void Stavlex_Socket_TCP_Listen(Stavlex_Socket_Handle socket, Stavlex_ErrorState* error)
{
    if (CheckArguments(socket, error, *error) && listen(int(socket), kListenBacklog) != 0)
        RaiseErrno(*error);
}

Stavlex_Socket_Handle Stavlex_Socket_TCP_Accept(Stavlex_Socket_Handle socket, Stavlex_ErrorState* error)
{
    if (!CheckArguments(socket, error, *error))
        return kStavlex_Socket_Invalid;
    // On Linux an accepted socket does not inherit the listener's non-blocking mode, so both flags
    // are given again.
    const int accepted = accept4(int(socket), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (accepted >= 0)
        return accepted;
    if (errno != EAGAIN)
        RaiseErrno(*error);
    return kStavlex_Socket_Invalid;
}

uint32_t Stavlex_Socket_TCP_Send(Stavlex_Socket_Handle socket, const void* data, uint32_t length,
                                 Stavlex_ErrorState* error)
{
    if (!CheckArguments(socket, data, *error) || length == 0)
        return 0;
    // Without MSG_NOSIGNAL a closed connection would raise SIGPIPE, which ends the process by
    // default; now it is EPIPE and becomes Disconnected. The system may take just part of the
    // data, so the caller goes on from the returned count.
    const ssize_t sent = send(int(socket), data, length, MSG_NOSIGNAL);
    if (sent >= 0)
        return uint32_t(sent);
    if (errno != EAGAIN && errno != ENOBUFS)
        RaiseErrno(*error);
    return 0;
}

uint32_t Stavlex_Socket_TCP_Recv(Stavlex_Socket_Handle socket, void* buffer, uint32_t length, Stavlex_ErrorState* error)
{
    if (!CheckArguments(socket, buffer, *error))
        return 0;
    const ssize_t received = recv(int(socket), buffer, length, 0);
    if (received > 0)
        return uint32_t(received);
    // A stream gives 0 when the other side has finished sending, but also when no bytes were asked
    // for, so an empty buffer must not count as a disconnect.
    if (received == 0 && length > 0)
        error->Raise(Stavlex_ErrorCode::Disconnected);
    else if (received < 0 && errno != EAGAIN)
        RaiseErrno(*error);
    return 0;
}

// --- UDP ---

uint32_t Stavlex_Socket_UDP_Send(Stavlex_Socket_Handle socket, const Stavlex_Socket_Message* messages, uint32_t count,
                                 Stavlex_ErrorState* error)
{
    if (!CheckArguments(socket, messages, *error))
        return 0;
    uint32_t done = 0;
    for (; done < count; ++done)
    {
        const Stavlex_Socket_Message& message = messages[done];
        SystemAddress receiver;
        const socklen_t receiverLength = message.address ? ToSystemAddress(*message.address, receiver) : 0;
        if (receiverLength == 0)
        {
            error->RaiseInvalidArgument();
            break;
        }
        // EPERM, EAGAIN and ENOBUFS end the batch without an error. If the third of 5 messages
        // meets one of them, the result is 2 and the caller can go on from index 2.
        const ssize_t sent =
            sendto(int(socket), message.data, message.length, MSG_NOSIGNAL, &receiver.any, receiverLength);
        if (sent == ssize_t(message.length))
            continue;
        if (sent >= 0)
            error->Raise(Stavlex_ErrorCode::UnexpectedError);
        else if (errno != EPERM && errno != EAGAIN && errno != ENOBUFS)
            RaiseErrno(*error);
        break;
    }
    return done;
}

uint32_t Stavlex_Socket_UDP_Recv(Stavlex_Socket_Handle socket, Stavlex_Socket_Message* messages, uint32_t count,
                                 Stavlex_ErrorState* error)
{
    if (!CheckArguments(socket, messages, *error))
        return 0;
    uint32_t done = 0;
    for (; done < count; ++done)
    {
        Stavlex_Socket_Message& message = messages[done];
        SystemAddress sender = {};
        // The call overwrites this with the sender's length, so it is set again for each message.
        socklen_t senderLength = sizeof(sender);
        const ssize_t received = recvfrom(int(socket), message.data, message.length, 0, &sender.any, &senderLength);
        if (received < 0)
        {
            if (errno != EAGAIN)
                RaiseErrno(*error);
            break;
        }
        // No room was given and no sender named, so this was no datagram. An empty datagram from a
        // known sender still counts as a message.
        if (received == 0 && (!message.data || message.length == 0) && senderLength == 0)
            break;
        // A datagram longer than the buffer is cut and the rest is lost. The caller has to set the
        // buffer's size again before the next call.
        message.length = uint32_t(received);
        if (message.address && senderLength != 0 && !FromSystemAddress(sender, *message.address))
        {
            error->Raise(Stavlex_ErrorCode::UnexpectedError);
            break;
        }
    }
    return done;
}

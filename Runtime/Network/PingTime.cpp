#include "Runtime/Network/PingTime.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <cstdio>
#include <cstring>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace
{
// These stand in place of a time or a descriptor.
constexpr int32_t kNoAnswer = -1;
constexpr int32_t kNeverDone = -2;

struct EchoRequest
{
    uint8_t type;
    uint8_t code;
    uint16_t checksum;
    uint16_t identifier; // the system fills in this one and, for IPv6, the checksum
    uint16_t sequence;
    char payload[56];
};
static_assert(sizeof(EchoRequest) == 64);

EchoRequest MakeEchoRequest(bool isIPv6)
{
    EchoRequest request = {};
    request.type = isIPv6 ? 128 : 8;
    memset(request.payload, 'X', sizeof(request.payload) - 1);
    if (isIPv6)
        return request;

    // The Internet checksum: the complement of the sum of all words, with the carries added back in.
    uint16_t words[sizeof(request) / 2];
    memcpy(words, &request, sizeof(request));
    uint32_t sum = 0;
    for (const uint16_t word : words)
        sum += word;
    sum = (sum & 0xFFFF) + (sum >> 16);
    request.checksum = uint16_t(~(sum + (sum >> 16)));
    return request;
}

int OpenSocket(const sockaddr* address, uint32_t addressLength)
{
    static constexpr int kReceiveBufferSize = 61440;
    static constexpr timeval kTimeout = {1, 0};

    const int protocol = address->sa_family == AF_INET6 ? int(IPPROTO_ICMPV6) : int(IPPROTO_ICMP);
    const int descriptor = socket(address->sa_family, SOCK_DGRAM | SOCK_CLOEXEC, protocol);
    if (descriptor < 0)
    {
        LogError("Cannot open socket");
        return kNoAnswer;
    }
    setsockopt(descriptor, SOL_SOCKET, SO_RCVBUF, &kReceiveBufferSize, sizeof(kReceiveBufferSize));
    if (setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &kTimeout, sizeof(kTimeout)) != 0)
        LogError("Ping: Error setting socket options");
    else if (connect(descriptor, address, addressLength) != 0)
        perror("Ping: Error during connect");
    else
        return descriptor;
    close(descriptor);
    return kNoAnswer;
}

int (*s_OpenSocket)(const sockaddr*, uint32_t) = &OpenSocket;

/// The milliseconds until the answer.
int32_t MeasureRoundTrip(int descriptor, bool isIPv6)
{
    const EchoRequest request = MakeEchoRequest(isIPv6);
    const double start = GetTimeSinceStartup();
    if (send(descriptor, &request, sizeof(request), MSG_NOSIGNAL) != sizeof(request))
    {
        perror("Ping: Error sending ICMP packet");
        return kNoAnswer;
    }
    char answer[sizeof(request)];
    const ssize_t received = recv(descriptor, answer, sizeof(answer), 0);
    if (received < 0)
    {
        perror("Ping: Error receiving ICMP packet response. Possibly a timeout.");
        return kNoAnswer;
    }
    if (received == 0)
    {
        PrintfConsole("Ping: Nothing to receive\n");
        return kNoAnswer;
    }
    return int32_t((GetTimeSinceStartup() - start) * 1000);
}

int32_t Ping(const addrinfo& host)
{
    const bool isIPv6 = host.ai_family == AF_INET6;
    if (isIPv6 && IN6_IS_ADDR_V4MAPPED(&reinterpret_cast<const sockaddr_in6*>(host.ai_addr)->sin6_addr))
    {
        LogError("Ping address is IPv4 mapped to IPv6, but we do not handle mapped addresses.");
        return kNeverDone;
    }
    const int descriptor = s_OpenSocket(host.ai_addr, host.ai_addrlen);
    if (descriptor < 0)
        return descriptor;
    const int32_t time = MeasureRoundTrip(descriptor, isIPv6);
    if (close(descriptor) != 0)
        perror("Ping: Error closing socket");
    return time;
}

int32_t Ping(const core::string& ip)
{
    if (ip.empty())
    {
        LogError("No IP present in PingTime structure.");
        return kNeverDone;
    }
    addrinfo hints = {};
    hints.ai_flags = AI_CANONNAME;
    addrinfo* host = nullptr;
    if (getaddrinfo(ip.c_str(), nullptr, &hints, &host) != 0)
    {
        LogError("Incorrectly formatted IP address.");
        return kNoAnswer;
    }
    const int32_t time = Ping(*host);
    freeaddrinfo(host);
    return time;
}
} // namespace

PingTime* PingTime::Create(core::string_ref ip)
{
    return NewWithLabel<PingTime>(kMemNetwork, ip);
}

void PingTime::Release()
{
    if (m_ReferenceCount.fetch_sub(1) == 1)
        DeleteWithLabel(this, kMemNetwork);
}

int32_t PingTime::GetTime() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Time;
}

bool PingTime::IsDone() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Done;
}

core::string PingTime::GetIP() const
{
    return m_IP;
}

void PingTime::Finish(int32_t time)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Time = time;
    m_Done = true;
}

void PingJob(void* pingTime)
{
    PingTime* ping = static_cast<PingTime*>(pingTime);
    if (const int32_t time = Ping(ping->m_IP); time != kNeverDone)
        ping->Finish(time);
    ping->Release();
}

void SetPingSocketOpener(int (*opener)(const sockaddr* address, uint32_t addressLength))
{
    s_OpenSocket = opener ? opener : &OpenSocket;
}

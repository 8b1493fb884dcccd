#include "Runtime/Network/ServerSocket.h"

#include "Runtime/Logging/LogEntry.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

static constexpr int kBacklog = 5;

ServerSocket::ServerSocket(int domain, int type, int protocol) : Socket(socket(domain, type | SOCK_CLOEXEC, protocol))
{
    const int on = 1;
    setsockopt(m_Descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    setsockopt(m_Descriptor, SOL_SOCKET, SO_REUSEPORT, &on, sizeof(on));
}

ServerSocket::Result ServerSocket::StartListening(const char* ipv4Address, uint16_t port, bool blocking)
{
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = inet_addr(ipv4Address);
    return StartListening(reinterpret_cast<const sockaddr*>(&address), sizeof(address), blocking);
}

ServerSocket::Result ServerSocket::StartListening(const sockaddr* address, uint32_t addressLength, bool blocking)
{
    if (m_Listening)
    {
        LogError("already listening");
        return kAlreadyListening;
    }
    if (!SetBlocking(blocking))
        return kCannotSetBlockingMode;
    if (bind(m_Descriptor, address, addressLength) != 0)
        return kCannotBind;
    if (listen(m_Descriptor, kBacklog) != 0)
        return kCannotListen;
    m_Listening = true;
    return kListening;
}

int ServerSocket::GetPort() const
{
    sockaddr_in address = {};
    socklen_t length = sizeof(address);
    if (getsockname(m_Descriptor, reinterpret_cast<sockaddr*>(&address), &length) != 0)
        return -1;
    return ntohs(address.sin_port);
}

int ServerSocket::Accept()
{
    return accept4(m_Descriptor, nullptr, nullptr, SOCK_CLOEXEC);
}

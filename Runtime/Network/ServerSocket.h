#pragma once

#include "Runtime/Network/Socket.h"

struct sockaddr;

/// Waits for others to connect:
///
///     ServerSocket server(AF_INET, SOCK_STREAM, IPPROTO_TCP);
///     server.StartListening("127.0.0.1", 0, false);
///     SocketStream client(server.Accept(), false);
class ServerSocket : public Socket
{
public:
    enum Result
    {
        kListening = 0,
        kCannotSetBlockingMode = 4,
        kCannotBind = 6,
        kCannotListen = 7,
        kAlreadyListening = 8
    };

    ServerSocket(int domain, int type, int protocol);

    Result StartListening(const sockaddr* address, uint32_t addressLength, bool blocking);
    Result StartListening(const char* ipv4Address, uint16_t port, bool blocking);
    bool IsListening() const { return m_Listening; }

    /// Port 0 lets the system choose one: this tells which. -1 on failure.
    int GetPort() const;

    /// A descriptor, or -1.
    int Accept();

private:
    bool m_Listening = false;
};

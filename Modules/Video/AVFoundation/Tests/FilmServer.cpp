/*
 * Serves one film from memory over HTTP on the loopback interface, with a line that can break or
 * fall silent partway. The constructor opens the socket and starts the thread. Serve then takes
 * one connection at a time, and Answer reads one request and sends the film from the wanted byte
 * up to m_Reach.
 */
#include "Modules/Video/AVFoundation/Tests/FilmServer.h"

#include <algorithm>
#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

FilmServer::FilmServer(std::string film) : m_Film(std::move(film)), m_Socket(socket(AF_INET, SOCK_STREAM, 0))
{
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // The port is still zero here, so the system picks a free one, which getsockname reads back
    // for m_Address.
    bind(m_Socket, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(m_Socket, reinterpret_cast<sockaddr*>(&address), &size);
    listen(m_Socket, 10);
    m_Address = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/";
    m_Thread = std::thread(&FilmServer::Serve, this);
}

FilmServer::~FilmServer()
{
    // The thread may be waiting in accept or recv, so both sockets are shut down before the join.
    // m_Socket is closed last because Serve uses it until then.
    shutdown(m_Socket, SHUT_RDWR);
    shutdown(m_Connection, SHUT_RDWR);
    m_Thread.join();
    close(m_Socket);
}

void FilmServer::Serve()
{
    for (; (m_Connection = accept(m_Socket, nullptr, nullptr)) >= 0; close(m_Connection))
        Answer();
}

void FilmServer::Answer()
{
    std::string request;
    char buffer[4096];
    while (request.find("\r\n\r\n") == std::string::npos)
    {
        const ssize_t size = recv(m_Connection, buffer, sizeof buffer, 0);
        if (size <= 0)
            return;
        request.append(buffer, size_t(size));
    }
    {
        const std::lock_guard lock(m_Mutex);
        m_LastPath = request.substr(4, request.find(' ', 4) - 4);
    }
    const size_t range = request.find("Range: bytes=");
    // Only the start of the range counts: for "bytes=100-199", stoul stops at the dash and gives
    // 100.
    const size_t first = range != std::string::npos ? std::stoul(request.substr(range + 13)) : 0;
    const std::string last = std::to_string(m_Film.size() - 1), size = std::to_string(m_Film.size());
    std::string answer =
        "HTTP/1.1 206 Partial Content\r\nAccept-Ranges: bytes\r\nConnection: close\r\nContent-Range: bytes " +
        std::to_string(first) + "-" + last + "/" + size +
        "\r\nContent-Length: " + std::to_string(m_Film.size() - first) + "\r\n\r\n";
    // With a film of 1000 bytes, a reach of 600 and a start at 100, the header promises 900 bytes
    // but only 500 follow.
    const size_t end = std::min<size_t>(m_Reach, m_Film.size());
    if (end > first)
        answer.append(m_Film, first, end - first);
    send(m_Connection, answer.data(), answer.size(), MSG_NOSIGNAL);
    if (end < m_Film.size() && !m_Breaks)
        recv(m_Connection, buffer, sizeof buffer, 0); // until the other side gives up
}

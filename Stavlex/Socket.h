#pragma once

#include "Stavlex/NetworkAddress.h"

// Sockets for scripts. None of them ever waits: Stavlex_Socket_Poll does.

using Stavlex_Socket_Handle = uint64_t; // the descriptor
constexpr Stavlex_Socket_Handle kStavlex_Socket_Invalid = UINT64_MAX;

enum Stavlex_Socket_Protocol : uint32_t
{
    kStavlex_Socket_UDP = 1,
    kStavlex_Socket_TCP = 2,
};

enum Stavlex_Socket_PollEvents : uint32_t
{
    kStavlex_Socket_Readable = 1,
    kStavlex_Socket_Writable = 2,
    kStavlex_Socket_Connected = 4, ///< cannot be asked for together with others
};

struct Stavlex_Socket_PollFd
{
    Stavlex_Socket_Handle socket;
    uint32_t requestedEvents;
    uint32_t resultEvents;
    Stavlex_ErrorState* error; ///< takes what went wrong with this socket
};

struct Stavlex_Socket_Message
{
    Stavlex_NetworkAddress* address; ///< receiver or sender; may be null when receiving
    void* data;
    uint32_t length; ///< when receiving, the buffer's size becomes the length of what came
};

Stavlex_Socket_Handle Stavlex_Socket_Create(uint32_t family, uint32_t protocol, Stavlex_ErrorState* error);
void Stavlex_Socket_Close(Stavlex_Socket_Handle socket);

/// With `reuseAddress` others may have the address too.
void Stavlex_Socket_Bind(Stavlex_Socket_Handle socket, const Stavlex_NetworkAddress* address, uint32_t reuseAddress,
                         Stavlex_ErrorState* error);
/// Finds the socket's own address. An error when it has none yet.
void Stavlex_Socket_GetAddress(Stavlex_Socket_Handle socket, Stavlex_NetworkAddress* address,
                               Stavlex_ErrorState* error);

/// Waits until one of the sockets is ready, or the time is over.
void Stavlex_Socket_Poll(Stavlex_Socket_PollFd* sockets, uint32_t count, uint32_t timeoutMilliseconds,
                         Stavlex_ErrorState* error);

/// Begins to connect; polling tells when that is done.
void Stavlex_Socket_TCP_Connect(Stavlex_Socket_Handle socket, const Stavlex_NetworkAddress* address,
                                uint32_t reuseAddress, Stavlex_ErrorState* error);
void Stavlex_Socket_TCP_Listen(Stavlex_Socket_Handle socket, Stavlex_ErrorState* error);
/// The invalid handle without an error: nobody is waiting.
Stavlex_Socket_Handle Stavlex_Socket_TCP_Accept(Stavlex_Socket_Handle socket, Stavlex_ErrorState* error);

/// These return the bytes done: 0 without an error when the call would have to wait.
uint32_t Stavlex_Socket_TCP_Send(Stavlex_Socket_Handle socket, const void* data, uint32_t length,
                                 Stavlex_ErrorState* error);
uint32_t Stavlex_Socket_TCP_Recv(Stavlex_Socket_Handle socket, void* buffer, uint32_t length,
                                 Stavlex_ErrorState* error);

/// These return the number of messages done before the first that would have to wait, or fails.
uint32_t Stavlex_Socket_UDP_Send(Stavlex_Socket_Handle socket, const Stavlex_Socket_Message* messages, uint32_t count,
                                 Stavlex_ErrorState* error);
uint32_t Stavlex_Socket_UDP_Recv(Stavlex_Socket_Handle socket, Stavlex_Socket_Message* messages, uint32_t count,
                                 Stavlex_ErrorState* error);

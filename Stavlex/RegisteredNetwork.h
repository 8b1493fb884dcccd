#pragma once

#include "Stavlex/Memory.h"
#include "Stavlex/Socket.h"

// Datagrams for scripts, in three steps that may each run on threads of their own: schedule requests, process them,
// take what has been completed. Requests name slices of registered buffers.
//
//     socket = Stavlex_RegisteredNetwork_Socket_UDP_Create(&address, 0, 64, 64, &error);
//     Stavlex_RegisteredNetwork_Socket_UDP_ScheduleRecv(socket, requests, 64, &error);
//     while (Stavlex_RegisteredNetwork_Socket_UDP_ProcessRecv(socket, &error))
//         ;
//     count = Stavlex_RegisteredNetwork_Socket_UDP_DequeueRecv(socket, results, 64, &error);

struct Stavlex_RegisteredNetwork_Buffer
{
    uint64_t id; ///< 0: none
    Stavlex_PageAllocation allocation;
};

struct Stavlex_RegisteredNetwork_BufferSlice
{
    uint64_t bufferId;
    uint8_t* data;
    uint32_t size;
    uint32_t offset;
};

/// A slice that holds a Stavlex_NetworkAddress.
struct Stavlex_RegisteredNetwork_Endpoint
{
    Stavlex_RegisteredNetwork_BufferSlice slice;
};

struct Stavlex_RegisteredNetwork_Request
{
    Stavlex_RegisteredNetwork_BufferSlice payload;
    Stavlex_RegisteredNetwork_Endpoint remote; ///< the receiver, or the place for the sender
    uint64_t userdata;
};

struct Stavlex_RegisteredNetwork_CompletionResult
{
    uint32_t status; ///< 1 when it succeeded
    uint32_t bytesTransferred;
    uint64_t userdata;
};

// Scripts have the same records.
static_assert(sizeof(Stavlex_RegisteredNetwork_Buffer) == 32);
static_assert(sizeof(Stavlex_RegisteredNetwork_BufferSlice) == 24);
static_assert(sizeof(Stavlex_RegisteredNetwork_Request) == 56);
static_assert(sizeof(Stavlex_RegisteredNetwork_CompletionResult) == 16);

struct Stavlex_RegisteredNetwork_Socket_UDP;

Stavlex_RegisteredNetwork_Buffer Stavlex_RegisteredNetwork_Buffer_Register(Stavlex_PageAllocation allocation,
                                                                           Stavlex_ErrorState* error);
void Stavlex_RegisteredNetwork_Buffer_Deregister(Stavlex_RegisteredNetwork_Buffer buffer);

/// Whether the slice lies in the buffer is the caller's business.
Stavlex_RegisteredNetwork_BufferSlice
Stavlex_RegisteredNetwork_BufferSlice_Create(Stavlex_RegisteredNetwork_Buffer buffer, uint32_t offset, uint32_t size);
Stavlex_RegisteredNetwork_BufferSlice Stavlex_RegisteredNetwork_BufferSlice_Empty();

/// Writes the address into the slice, which needs 28 bytes; without an address, zeros.
Stavlex_RegisteredNetwork_Endpoint
Stavlex_RegisteredNetwork_Endpoint_Create(const Stavlex_NetworkAddress* address,
                                          Stavlex_RegisteredNetwork_BufferSlice slice, Stavlex_ErrorState* error);
Stavlex_RegisteredNetwork_Endpoint Stavlex_RegisteredNetwork_Endpoint_Empty();
void Stavlex_RegisteredNetwork_Endpoint_GetNetworkAddress(Stavlex_RegisteredNetwork_Endpoint endpoint,
                                                          Stavlex_NetworkAddress* address, Stavlex_ErrorState* error);

/// The queue sizes say how many requests of a kind may be under way at once, until their results have been taken.
Stavlex_RegisteredNetwork_Socket_UDP*
Stavlex_RegisteredNetwork_Socket_UDP_Create(const Stavlex_NetworkAddress* bindAddress, uint32_t reuseAddress,
                                            uint32_t sendQueueSize, uint32_t receiveQueueSize,
                                            Stavlex_ErrorState* error);
/// Nobody may use the socket any more.
void Stavlex_RegisteredNetwork_Socket_UDP_Close(Stavlex_RegisteredNetwork_Socket_UDP* socket);
void Stavlex_RegisteredNetwork_Socket_UDP_GetNetworkAddress(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                            Stavlex_NetworkAddress* address, Stavlex_ErrorState* error);

/// Returns how many requests were accepted.
uint32_t Stavlex_RegisteredNetwork_Socket_UDP_ScheduleSend(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                           const Stavlex_RegisteredNetwork_Request* requests,
                                                           uint32_t count, Stavlex_ErrorState* error);
uint32_t Stavlex_RegisteredNetwork_Socket_UDP_ScheduleRecv(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                           const Stavlex_RegisteredNetwork_Request* requests,
                                                           uint32_t count, Stavlex_ErrorState* error);

/// Performs a request. Returns 0 when there is none, or when it would have to wait: it then comes first the next time.
uint32_t Stavlex_RegisteredNetwork_Socket_UDP_ProcessSend(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                          Stavlex_ErrorState* error);
uint32_t Stavlex_RegisteredNetwork_Socket_UDP_ProcessRecv(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                          Stavlex_ErrorState* error);

/// Waits until there are results to take. Returns false after the time-out.
bool Stavlex_RegisteredNetwork_Socket_UDP_WaitForCompletedSend(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                               uint32_t timeoutMilliseconds, Stavlex_ErrorState* error);
bool Stavlex_RegisteredNetwork_Socket_UDP_WaitForCompletedRecv(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                               uint32_t timeoutMilliseconds, Stavlex_ErrorState* error);

/// Returns how many results were taken.
uint32_t Stavlex_RegisteredNetwork_Socket_UDP_DequeueSend(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                          Stavlex_RegisteredNetwork_CompletionResult* results,
                                                          uint32_t count, Stavlex_ErrorState* error);
uint32_t Stavlex_RegisteredNetwork_Socket_UDP_DequeueRecv(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                          Stavlex_RegisteredNetwork_CompletionResult* results,
                                                          uint32_t count, Stavlex_ErrorState* error);

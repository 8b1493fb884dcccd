/*
 * Sends and receives UDP datagrams through bounded queues, with a separate set for each direction.
 * A request takes a free place in Schedule, waits in `scheduled`, is carried out by the thread
 * that calls Process, and leaves a result in `completed`; Dequeue hands that over and frees the
 * place. A transfer that would have to wait goes to `postponed` and is tried again first. Its
 * failure travels in the result, not in the error argument of the Process functions. Payloads are
 * not copied into the queues, so their memory must stay valid until the request has completed.
 */
#include "Stavlex/RegisteredNetwork.h"

#include "Stavlex/BoundedQueue.h"

#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <sched.h>

using Request = Stavlex_RegisteredNetwork_Request;
using Result = Stavlex_RegisteredNetwork_CompletionResult;

namespace
{
/// What is sent, or what is received. No queue can overflow: each request keeps its place until its result is taken.
struct Traffic
{
    explicit Traffic(uint32_t queueSize)
        : freePlaces(queueSize), scheduled(queueSize), postponed(queueSize), completed(queueSize)
    {
    }

    bool HasMemory() const { return scheduled.HasMemory() && postponed.HasMemory() && completed.HasMemory(); }

    uint32_t Schedule(const Request* requests, uint32_t count, Stavlex_ErrorState& error);
    template <class Transfer>
    uint32_t Process(Transfer transfer);
    bool WaitForCompleted(uint32_t timeoutMilliseconds);
    uint32_t Dequeue(Result* results, uint32_t count, Stavlex_ErrorState& error);

    // Places not held by a request, whether it is queued, in transfer, or done with its result
    // still to be taken. This count is what bounds all three queues.
    std::atomic<uint32_t> freePlaces;
    Stavlex_BoundedQueue<Request> scheduled;
    Stavlex_BoundedQueue<Request> postponed; // these would have had to wait; they come first
    Stavlex_BoundedQueue<Result> completed;

    std::mutex completionMutex; // held between adding a result and waking those who wait for one
    std::condition_variable completion;
};

/// The results' queue may be full for a moment while another thread finishes with a slot.
template <class T>
void Add(Stavlex_BoundedQueue<T>& queue, const T& entry)
{
    while (!queue.TryAdd(entry))
        sched_yield();
}

uint32_t Traffic::Schedule(const Request* requests, uint32_t count, Stavlex_ErrorState& error)
{
    if (!requests)
        error.RaiseInvalidArgument();
    if (error)
        return 0;
    for (uint32_t i = 0; i < count; ++i)
    {
        // A loop, since a plain subtraction at 0 would wrap the unsigned count. A failed exchange
        // loads the current number into `places`, so the body can stay empty.
        uint32_t places = freePlaces.load();
        while (places > 0 && !freePlaces.compare_exchange_weak(places, places - 1))
            ;
        // With 3 places free and 5 requests, the first 3 are accepted and 3 is returned; the
        // caller has to offer the rest again.
        if (places == 0)
            return i;
        Add(scheduled, requests[i]);
    }
    return count;
}

template <class Transfer>
uint32_t Traffic::Process(Transfer transfer)
{
    Request request;
    if (!postponed.TryTake(request) && !scheduled.TryTake(request))
        return 0;

    Stavlex_ErrorState error = {};
    Stavlex_NetworkAddress remote = {}; // a copy, since the slice may not be aligned
    // A slice too small for an address counts as none, and the transfer then gets a null address.
    const bool hasRemote = request.remote.slice.data && request.remote.slice.size >= sizeof(remote);
    if (hasRemote)
        memcpy(&remote, request.remote.slice.data, sizeof(remote));
    Stavlex_Socket_Message message = {hasRemote ? &remote : nullptr, request.payload.data, request.payload.size};
    // Nothing transferred and no error means that it would have had to wait. The request keeps its
    // place, and the 0 returned ends a caller's loop.
    if (transfer(message, error) == 0 && !error)
    {
        Add(postponed, request);
        return 0;
    }
    // For a receive, this is how the sender's address reaches the caller's slice. It must come
    // before the result is added, as the caller may read or reuse the slice from then on.
    if (hasRemote)
        memcpy(request.remote.slice.data, &remote, sizeof(remote));

    Add(completed, Result{!error, message.length, request.userdata});
    {
        // The empty lock closes a gap: a waiter that has found `completed` empty holds the mutex
        // until it sleeps, so the wake-up cannot fall between its check and its sleep. Without the
        // lock, that waiter could sleep until the time-out with a result at hand.
        const std::lock_guard lock(completionMutex);
    }
    completion.notify_all();
    return 1;
}

bool Traffic::WaitForCompleted(uint32_t timeoutMilliseconds)
{
    std::unique_lock lock(completionMutex);
    // The condition is also tested before sleeping, so a time-out of 0 just asks. With several
    // threads taking results, true does not promise that Dequeue still finds one.
    return completion.wait_for(lock, std::chrono::milliseconds(timeoutMilliseconds),
                               [this] { return !completed.IsEmpty(); });
}

uint32_t Traffic::Dequeue(Result* results, uint32_t count, Stavlex_ErrorState& error)
{
    if (!results)
        error.RaiseInvalidArgument();
    if (error)
        return 0;
    uint32_t taken = 0;
    while (taken < count && completed.TryTake(results[taken]))
        ++taken;
    // Places are freed only after the results have left the queue. The other way round, new
    // requests could bring in more results than `completed` has room for.
    freePlaces.fetch_add(taken);
    return taken;
}
} // namespace

struct Stavlex_RegisteredNetwork_Socket_UDP
{
    Stavlex_RegisteredNetwork_Socket_UDP(Stavlex_Socket_Handle handle, uint32_t sendQueueSize,
                                         uint32_t receiveQueueSize)
        : handle(handle), sent(sendQueueSize), received(receiveQueueSize)
    {
    }
    // The socket owns the handle, so nothing else may close it once this object exists.
    ~Stavlex_RegisteredNetwork_Socket_UDP() { Stavlex_Socket_Close(handle); }

    const Stavlex_Socket_Handle handle;
    Traffic sent;
    Traffic received;
};

// Also false for an error that was already set, which makes the functions built on it do nothing
// in that case.
static bool CheckSocket(const Stavlex_RegisteredNetwork_Socket_UDP* socket, Stavlex_ErrorState& error)
{
    if (!socket)
        error.RaiseInvalidArgument();
    return !error;
}

Stavlex_RegisteredNetwork_Buffer Stavlex_RegisteredNetwork_Buffer_Register(Stavlex_PageAllocation allocation,
                                                                           Stavlex_ErrorState* error)
{
    if (!allocation.address)
        error->RaiseInvalidArgument();
    if (*error)
        return {};
    // The address serves as the id; it is not null, so it cannot be mistaken for 0, which means
    // none. Nothing else is recorded, which is why deregistering has nothing to undo.
    return {reinterpret_cast<uint64_t>(allocation.address), allocation};
}

void Stavlex_RegisteredNetwork_Buffer_Deregister(Stavlex_RegisteredNetwork_Buffer) {}

Stavlex_RegisteredNetwork_BufferSlice
Stavlex_RegisteredNetwork_BufferSlice_Create(Stavlex_RegisteredNetwork_Buffer buffer, uint32_t offset, uint32_t size)
{
    return {buffer.id, static_cast<uint8_t*>(buffer.allocation.address) + offset, size, offset};
}

Stavlex_RegisteredNetwork_BufferSlice Stavlex_RegisteredNetwork_BufferSlice_Empty()
{
    return {};
}

Stavlex_RegisteredNetwork_Endpoint
Stavlex_RegisteredNetwork_Endpoint_Create(const Stavlex_NetworkAddress* address,
                                          Stavlex_RegisteredNetwork_BufferSlice slice, Stavlex_ErrorState* error)
{
    static constexpr uint32_t kSmallestSlice = 28;
    if (slice.bufferId == 0)
        error->RaiseInvalidArgument();
    if (slice.size < kSmallestSlice)
        error->Raise(Stavlex_ErrorCode::InvalidBufferSize);
    if (*error)
        return {};
    const Stavlex_NetworkAddress none = {};
    memcpy(slice.data, address ? address : &none, sizeof(none));
    // Only the 24 bytes of the address count from here on, though 28 are demanded above; Process
    // accepts that size. The slice was passed by value, so the caller's own keeps its size.
    slice.size = sizeof(none);
    return {slice};
}

Stavlex_RegisteredNetwork_Endpoint Stavlex_RegisteredNetwork_Endpoint_Empty()
{
    return {};
}

void Stavlex_RegisteredNetwork_Endpoint_GetNetworkAddress(Stavlex_RegisteredNetwork_Endpoint endpoint,
                                                          Stavlex_NetworkAddress* address, Stavlex_ErrorState* error)
{
    const Stavlex_RegisteredNetwork_BufferSlice& slice = endpoint.slice;
    // An empty endpoint is refused here. After a successful receive, the slice holds the sender.
    if (slice.bufferId == 0 || !slice.data || slice.size == 0 || !address)
        error->RaiseInvalidArgument();
    if (!*error)
        memcpy(address, slice.data, sizeof(*address));
}

Stavlex_RegisteredNetwork_Socket_UDP*
Stavlex_RegisteredNetwork_Socket_UDP_Create(const Stavlex_NetworkAddress* bindAddress, uint32_t reuseAddress,
                                            uint32_t sendQueueSize, uint32_t receiveQueueSize,
                                            Stavlex_ErrorState* error)
{
    // One of the queues may have size 0: scheduling in that direction then accepts nothing.
    if (!bindAddress || (sendQueueSize == 0 && receiveQueueSize == 0))
        error->RaiseInvalidArgument();
    if (*error)
        return nullptr;

    const Stavlex_Socket_Handle handle = Stavlex_Socket_Create(bindAddress->family, kStavlex_Socket_UDP, error);
    Stavlex_Socket_Bind(handle, bindAddress, reuseAddress, error);
    if (*error)
    {
        Stavlex_Socket_Close(handle);
        return nullptr;
    }
    auto* socket =
        NewWithLabel<Stavlex_RegisteredNetwork_Socket_UDP>(kMemStavlex, handle, sendQueueSize, receiveQueueSize);
    if (socket->sent.HasMemory() && socket->received.HasMemory())
        return socket;
    error->Raise(Stavlex_ErrorCode::OutOfMemory);
    // This closes the handle as well, through the destructor.
    Stavlex_RegisteredNetwork_Socket_UDP_Close(socket);
    return nullptr;
}

void Stavlex_RegisteredNetwork_Socket_UDP_Close(Stavlex_RegisteredNetwork_Socket_UDP* socket)
{
    DeleteWithLabel(socket, kMemStavlex);
}

void Stavlex_RegisteredNetwork_Socket_UDP_GetNetworkAddress(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                            Stavlex_NetworkAddress* address, Stavlex_ErrorState* error)
{
    if (CheckSocket(socket, *error))
        Stavlex_Socket_GetAddress(socket->handle, address, error);
}

uint32_t Stavlex_RegisteredNetwork_Socket_UDP_ScheduleSend(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                           const Request* requests, uint32_t count,
                                                           Stavlex_ErrorState* error)
{
    return CheckSocket(socket, *error) ? socket->sent.Schedule(requests, count, *error) : 0;
}

uint32_t Stavlex_RegisteredNetwork_Socket_UDP_ScheduleRecv(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                           const Request* requests, uint32_t count,
                                                           Stavlex_ErrorState* error)
{
    return CheckSocket(socket, *error) ? socket->received.Schedule(requests, count, *error) : 0;
}

uint32_t Stavlex_RegisteredNetwork_Socket_UDP_ProcessSend(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                          Stavlex_ErrorState* error)
{
    if (!CheckSocket(socket, *error))
        return 0;
    const auto send = [=](Stavlex_Socket_Message& message, Stavlex_ErrorState& failure)
    { return Stavlex_Socket_UDP_Send(socket->handle, &message, 1, &failure); };
    return socket->sent.Process(send);
}

uint32_t Stavlex_RegisteredNetwork_Socket_UDP_ProcessRecv(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                          Stavlex_ErrorState* error)
{
    if (!CheckSocket(socket, *error))
        return 0;
    const auto receive = [=](Stavlex_Socket_Message& message, Stavlex_ErrorState& failure)
    {
        const uint32_t done = Stavlex_Socket_UDP_Recv(socket->handle, &message, 1, &failure);
        // `message` comes in with the payload's size; when nothing was received, the result must
        // report 0 bytes instead.
        message.length = done ? message.length : 0;
        return done;
    };
    return socket->received.Process(receive);
}

bool Stavlex_RegisteredNetwork_Socket_UDP_WaitForCompletedSend(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                               uint32_t timeoutMilliseconds, Stavlex_ErrorState* error)
{
    return CheckSocket(socket, *error) && socket->sent.WaitForCompleted(timeoutMilliseconds);
}

bool Stavlex_RegisteredNetwork_Socket_UDP_WaitForCompletedRecv(Stavlex_RegisteredNetwork_Socket_UDP* socket,
                                                               uint32_t timeoutMilliseconds, Stavlex_ErrorState* error)
{
    return CheckSocket(socket, *error) && socket->received.WaitForCompleted(timeoutMilliseconds);
}

uint32_t Stavlex_RegisteredNetwork_Socket_UDP_DequeueSend(Stavlex_RegisteredNetwork_Socket_UDP* socket, Result* results,
                                                          uint32_t count, Stavlex_ErrorState* error)
{
    return CheckSocket(socket, *error) ? socket->sent.Dequeue(results, count, *error) : 0;
}

// Until results are taken here, their requests hold places: ScheduleRecv returns 0 once
// receiveQueueSize of them are outstanding.
uint32_t Stavlex_RegisteredNetwork_Socket_UDP_DequeueRecv(Stavlex_RegisteredNetwork_Socket_UDP* socket, Result* results,
                                                          uint32_t count, Stavlex_ErrorState* error)
{
    return CheckSocket(socket, *error) ? socket->received.Dequeue(results, count, *error) : 0;
}

/*
 * Turns file requests into work for the threads that take results. A request goes into one of
 * three lists, together with a result that carries a function and the queue. Whoever dequeues that
 * result and calls the function performs a request and posts its outcome as a further result. The
 * semaphore counts results, so appending one must come before the release. A file lives by its
 * reference count: dropping the last reference queues the close, which reports and then deletes
 * the file.
 */
#include "Stavlex/FileEventQueue.h"

#include "Stavlex/AtomicList.h"
#include "Stavlex/Semaphore.h"

#include <string>

namespace
{
struct EventQueue;
}

struct Stavlex_FileIO_AsyncFile
{
    EventQueue& queue;
    const uint64_t userdata;
    const std::string path;
    // With one read the count goes from 2 to 3. The caller's close, the open and the read drop one
    // each, and whichever comes last queues the real close.
    std::atomic<int32_t> references{2}; // the caller's until it closes the file, and one for each request
    std::atomic<bool> isClosing{false};
    std::atomic<bool> isOpened{false}; // or has failed to
    // Written before isOpened is set, which is what lets other threads read it.
    Stavlex_FileIO_Handle handle = kStavlex_FileIO_Invalid;
};

namespace
{
struct Request
{
    enum Kind
    {
        kOpen,
        kRead,
        kClose
    };

    Kind kind;
    Stavlex_FileIO_AsyncFile* file;
    Stavlex_FileIO_ReadRequest read;
    uint64_t userdata;
};
using RequestList = Stavlex_AtomicList<Request>;

/// With each request goes a result that says that there is work. The thread that takes that performs a request, perhaps
/// another one: there are never fewer requests than such results.
struct EventQueue final : Stavlex_FileIO_EventQueue
{
    ~EventQueue() override;

    void PostRequest(RequestList& list, const Request& request);
    void PostResult(const Stavlex_FileIO_EventQueue_Result& result);
    void DropReference(Stavlex_FileIO_AsyncFile* file);

    void PerformRequest();
    void Open(const Request& request);
    void Read(RequestList& list, const Request& request);
    void Close(const Request& request);

    Stavlex_AtomicList<Stavlex_FileIO_EventQueue_Result> results;
    Stavlex_Semaphore64 resultCount;
    std::atomic<bool> isShutDown{false};

    // In the order in which they are looked through.
    RequestList opens;
    RequestList urgentReads;
    RequestList others;
};

// Dropping references can queue closes. They land in the list that is emptied last, so they are
// still carried out here.
EventQueue::~EventQueue()
{
    for (RequestList* list : {&opens, &urgentReads, &others})
        for (Request request; list->Take(request);)
            if (request.kind == Request::kClose)
                Close(request);
            else
                DropReference(request.file);
}

void EventQueue::PostResult(const Stavlex_FileIO_EventQueue_Result& result)
{
    results.Append(result);
    resultCount.Release();
}

void EventQueue::PostRequest(RequestList& list, const Request& request)
{
    // Must be in its list before the result is out, or a thread could take the result and find
    // nothing to do.
    list.Append(request);
    const Stavlex_FileIO_EventQueue_Result::Work work = [](uint64_t queue)
    { reinterpret_cast<EventQueue*>(queue)->PerformRequest(); };
    PostResult({kStavlex_FileIO_WorkToPerform, reinterpret_cast<uint64_t>(this), {}, reinterpret_cast<uint64_t>(work)});
}

void EventQueue::DropReference(Stavlex_FileIO_AsyncFile* file)
{
    // fetch_sub returns the count before, so 1 means that this was the last reference. The close
    // is queued, so a caller of AsyncClose does not wait for it.
    if (file->references.fetch_sub(1) == 1)
        PostRequest(others, {.kind = Request::kClose, .file = file});
}

void EventQueue::PerformRequest()
{
    // Opens come first, as a read whose file is not open yet just goes round again.
    for (RequestList* list : {&opens, &urgentReads, &others})
    {
        Request request;
        if (!list->Take(request))
            continue;
        if (request.kind == Request::kOpen)
            Open(request);
        else if (request.kind == Request::kRead)
            Read(*list, request);
        else
            Close(request);
        return;
    }
}

void EventQueue::Open(const Request& request)
{
    Stavlex_FileIO_AsyncFile* file = request.file;
    Stavlex_ErrorState error = {};
    file->handle = Stavlex_FileIO_SyncOpen(file->path.c_str(), kStavlex_FileIO_Read, &error);
    // After a failed open this returns 0 and leaves the error as it is, so the result tells why
    // the open failed.
    const uint64_t size = Stavlex_FileIO_SyncGetFileSize(file->handle, &error);

    // Reads may begin as soon as the file counts as opened, and their results must not overtake this one.
    PostResult({kStavlex_FileIO_OpenFinished, file->userdata, error, size});
    file->isOpened = true;
    DropReference(file);
}

void EventQueue::Read(RequestList& list, const Request& request)
{
    // Posting again also brings a new result, in place of the one that led here. The request keeps
    // its reference.
    if (!request.file->isOpened)
        return PostRequest(list, request); // another thread is about to open it

    const Stavlex_FileIO_ReadRequest& read = request.read;
    Stavlex_ErrorState error = {};
    // If the open failed, the handle is invalid and the read is reported with an invalid argument.
    const uint64_t done = Stavlex_FileIO_SyncRead(request.file->handle, read.offset, read.buffer, read.size, &error);
    PostResult({kStavlex_FileIO_ReadFinished, request.userdata, error, done});
    // Follows the result, so that the close cannot be reported before it.
    DropReference(request.file);
}

void EventQueue::Close(const Request& request)
{
    Stavlex_ErrorState error = {};
    Stavlex_FileIO_SyncClose(request.file->handle, &error);
    PostResult({kStavlex_FileIO_CloseFinished, request.file->userdata, error, 0});
    DeleteWithLabel(request.file, kMemStavlex);
}
} // namespace

Stavlex_FileIO_EventQueue* Stavlex_FileIO_EventQueue_Create()
{
    return NewWithLabel<EventQueue>(kMemStavlex);
}

void Stavlex_FileIO_EventQueue_Free(Stavlex_FileIO_EventQueue* queue)
{
    DeleteWithLabel(static_cast<EventQueue*>(queue), kMemStavlex);
}

Stavlex_FileIO_AsyncFile* Stavlex_FileIO_AsyncOpen(Stavlex_FileIO_EventQueue* queue, const char* path,
                                                   uint64_t userdata, uint32_t)
{
    if (!queue || !path)
        return nullptr;
    EventQueue& events = static_cast<EventQueue&>(*queue);
    void* memory = AllocateWithLabel(sizeof(Stavlex_FileIO_AsyncFile), alignof(Stavlex_FileIO_AsyncFile), kMemStavlex);
    auto* file = new (memory) Stavlex_FileIO_AsyncFile{events, userdata, path};
    events.PostRequest(events.opens, {.kind = Request::kOpen, .file = file});
    return file;
}

void Stavlex_FileIO_AsyncRead(Stavlex_FileIO_AsyncFile* file, const Stavlex_FileIO_ReadRequest* requests,
                              uint32_t count, uint64_t userdata, uint32_t priority)
{
    if (!file || !requests)
        return;
    EventQueue& queue = file->queue;
    // Counted before the first request is out. Otherwise the open and a quick read could drop the
    // count from 2 to 0 and have the file closed during the loop.
    file->references.fetch_add(count);
    for (uint32_t i = 0; i < count; ++i)
        queue.PostRequest(priority ? queue.urgentReads : queue.others, {Request::kRead, file, requests[i], userdata});
}

void Stavlex_FileIO_AsyncClose(Stavlex_FileIO_AsyncFile* file)
{
    // The exchange lets just the first call drop the caller's reference.
    if (file && !file->isClosing.exchange(true))
        file->queue.DropReference(file);
}

uint32_t Stavlex_FileIO_EventQueue_Dequeue(Stavlex_FileIO_EventQueue* queue, Stavlex_FileIO_EventQueue_Result* results,
                                           uint32_t count, uint32_t timeoutMilliseconds)
{
    if (!queue || !results || count == 0)
        return 0;
    EventQueue& events = static_cast<EventQueue&>(*queue);
    // The second look at the flag is for waiters that the shutdown itself has woken.
    if (events.isShutDown || !events.resultCount.TryTimedAcquire(timeoutMilliseconds) || events.isShutDown)
        return 0;

    uint32_t taken = 0;
    do
    {
        if (!events.results.Take(results[taken]))
        {
            events.resultCount.Release(); // it came from the shutdown, for a thread that still waits
            break;
        }
        ++taken;
    } while (taken < count && events.resultCount.TryAcquire());
    return taken;
}

void Stavlex_FileIO_EventQueue_Shutdown(Stavlex_FileIO_EventQueue* queue, uint32_t waiterCount)
{
    if (!queue)
        return;
    EventQueue& events = static_cast<EventQueue&>(*queue);
    events.isShutDown = true;
    // These units have no result behind them. They end the wait in Dequeue, which then sees the
    // flag.
    events.resultCount.Release(waiterCount);
}

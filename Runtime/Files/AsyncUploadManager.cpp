/*
 * Takes each upload from its file to the graphics device. A request waits in the pending queue for
 * room, is read, may be processed by jobs, waits in the ready queue for the device thread, and
 * then goes to the unused ones to be taken again. StartRequests moves the pending queue on; it
 * runs after a new upload, a completed read and each update, which may all have made room. Because
 * requests are reused, a handle pairs the pointer with a version. One mutex guards the queues, the
 * counts and the buffer, and is released before an owner's callback is called.
 */
#include "Runtime/Files/AsyncUploadManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>

struct AsyncUploadRequest
{
    explicit AsyncUploadRequest(AsyncUploadManager& owner) : manager(owner) {}

    AsyncUploadManager& manager;
    std::atomic<uint32_t> version{1}; // grows when the request is done
    AsyncUploadCallbacks callbacks;
    AsyncUploadInfo info;
    AsyncReadCommand command;
    // Set when the source brought no buffer. The memory then comes from the ring buffer, and
    // Finish gives it back.
    bool ownsBuffer;
    // True from StartRead until ReadCompleted. CloseFile refuses a path while this is set.
    bool isReading = false;
    // There is one link, so a request can be in only one queue at a time.
    AsyncUploadRequest* nextInQueue = nullptr;
};

namespace
{
AsyncUploadManager* s_Manager;
}

void InitializeAsyncUploadManager()
{
    s_Manager = NewWithLabel<AsyncUploadManager>(kMemManager);
}

void CleanupAsyncUploadManager()
{
    DeleteWithLabel(s_Manager, kMemManager);
    s_Manager = nullptr;
}

AsyncUploadManager& GetAsyncUploadManager()
{
    return *s_Manager;
}

AsyncUploadManager* GetAsyncUploadManagerPtr()
{
    return s_Manager;
}

AsyncUploadManager::~AsyncUploadManager()
{
    const auto isBusy = [&]
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Settings.reset(); // nothing starts any more
        return m_CallbackCount > 0;
    };
    // The lock is released between two looks, since ReadCompleted and ProcessingCompleted need it
    // to count down.
    while (isBusy())
        Thread::YieldProcessor();
    for (Queue* queue : {&m_Pending, &m_Ready, &m_NextUpdate})
        while (const AsyncUploadRequest* request = queue->Pop())
            if (request->callbacks.dropped)
                request->callbacks.dropped(request->callbacks.userData);
    // This list holds the requests from all queues, so each is deleted once, wherever it stood.
    for (AsyncUploadRequest* request : m_Requests)
        DeleteWithLabel(request, kMemManager);
}

/// The caller holds the lock.
AsyncUploadRequest& AsyncUploadManager::TakeRequest()
{
    if (AsyncUploadRequest* request = m_Unused.Pop())
        return *request;
    m_Requests.push_back(NewWithLabel<AsyncUploadRequest>(kMemManager, *this));
    return *m_Requests.back();
}

AsyncUploadHandle AsyncUploadManager::QueueUpload(const AsyncUploadSource& source,
                                                  const AsyncUploadCallbacks& callbacks)
{
    AsyncUploadHandle handle;
    {
        Mutex::AutoLock lock(m_Mutex);
        AsyncUploadRequest& request = TakeRequest();
        request.callbacks = callbacks;
        request.info = {callbacks.userData, source.buffer, source.size, nullptr, source.extraSize};
        request.ownsBuffer = !source.buffer;
        request.command.path = source.path;
        request.command.offset = source.offset;
        request.command.readFlags = source.readFlags;
        m_Pending.Push(request);
        // The version must be taken before StartRequests. If the read can't start, the request is
        // finished at once: its version goes from 1 to 2, and the handle with 1 rightly counts as
        // done.
        handle = {&request, request.version};
    }
    StartRequests();
    return handle;
}

bool AsyncUploadManager::IsDone(const AsyncUploadHandle& handle) const
{
    // Needs no lock: the version is atomic, and requests live as long as the manager. An old
    // handle still counts as done when another upload has taken over the request.
    return !handle.request || handle.request->version != handle.version;
}

bool AsyncUploadManager::IsBusy()
{
    Mutex::AutoLock lock(m_Mutex);
    return m_CallbackCount > 0 || !m_Pending.IsEmpty() || !m_Ready.IsEmpty();
}

void AsyncUploadManager::StartRequests()
{
    while (true)
    {
        AsyncUploadRequest* request;
        StartResult result = kStarted;
        {
            Mutex::AutoLock lock(m_Mutex);
            request = m_Pending.GetFirst();
            if (!m_Settings)
                return;
            if (request && request->info.size > 0)
                result = StartRead(*request);
            if (!request || result == kMustWait)
                return FitBuffer();
            m_Pending.Pop();
            if (result == kStarted && request->info.size > 0)
            {
                // Handed over under the lock, so that two threads that start requests at the same
                // time keep the order of the queue.
                GetAsyncReadManager().Request(request->command);
                continue;
            }
        }
        // Comes here with nothing to read, or with a read that can't start, which the owner sees
        // as a failed one.
        Process(*request, result == kStarted);
    }
}

// The caller holds the lock. Nothing is counted unless the read really starts, so a request that
// must wait can be tried again as it is.
AsyncUploadManager::StartResult AsyncUploadManager::StartRead(AsyncUploadRequest& request)
{
    if (m_ReadCount == kMostReads)
        return kMustWait;
    const StartResult result = request.ownsBuffer ? AllocateBuffer(request) : kStarted;
    if (result != kStarted)
        return result;

    AsyncUploadInfo& info = request.info;
    // With 100 bytes to read and 20 extra, this is buffer + 100. A buffer that the caller brings
    // must have room for all 120.
    info.extra = info.extraSize > 0 ? static_cast<char*>(info.buffer) + info.size : nullptr;
    request.command.buffer = info.buffer;
    request.command.size = info.size;
    request.command.callback = &ReadCompleted;
    request.command.userData = &request;
    request.isReading = true;
    ++m_ReadCount;
    ++m_CallbackCount;
    return kStarted;
}

AsyncUploadManager::StartResult AsyncUploadManager::AllocateBuffer(AsyncUploadRequest& request)
{
    const AsyncUploadInfo& info = request.info;
    // Each size is checked by itself first, because the sum of two huge ones could wrap round to a
    // small number and pass.
    if (std::max(info.size, info.extraSize) > UINT32_MAX || info.size + info.extraSize > UINT32_MAX)
        return kCannotStart;
    const uint64_t size = info.size + info.extraSize;
    const uint64_t capacity = RingAllocator::CapacityFor(size);
    // A buffer in use can't be replaced, since requests point into it. If it is too small, the
    // request waits until it is empty and gets a larger one here.
    if (!m_Buffer || (m_Buffer->IsEmpty() && m_Buffer->GetCapacity() < capacity))
    {
        // A large buffer is made only for bytes that are there.
        const uint64_t length = capacity > GetBufferSize() ? GetFileLength(request.command.path) : UINT64_MAX;
        // Subtracting avoids an overflow with a huge offset. In a file of 1000 bytes, a read of
        // 300 may begin at 700 at the latest.
        if (length < info.size || length - info.size < request.command.offset)
            return kCannotStart;
        // The old buffer goes first, so that the two never take up memory together.
        m_Buffer.reset();
        m_Buffer = std::make_unique<RingAllocator>(std::max(capacity, GetBufferSize()), kMemManager);
    }
    request.info.buffer = m_Buffer->Allocate(size);
    if (request.info.buffer)
        return kStarted;
    // Waiting helps only while others hold parts of the buffer. If an empty one has no room, it
    // never will.
    return m_Buffer->IsEmpty() ? kCannotStart : kMustWait;
}

/// Gives back what an idle manager does not keep. The next read makes the buffer again.
void AsyncUploadManager::FitBuffer()
{
    const bool isRight = m_Settings->persistentBuffer && m_Buffer && m_Buffer->GetCapacity() == GetBufferSize();
    if (m_Buffer && m_Buffer->IsEmpty() && !isRight)
        m_Buffer.reset();
}

void AsyncUploadManager::ReadCompleted(AsyncReadCommand& command, ReadStatus status)
{
    AsyncUploadRequest& request = *static_cast<AsyncUploadRequest*>(command.userData);
    AsyncUploadManager& manager = request.manager;
    {
        Mutex::AutoLock lock(manager.m_Mutex);
        // Must come before Process, which may finish the request and so let another upload take
        // it.
        request.isReading = false;
        --manager.m_ReadCount;
    }
    manager.Process(request, status == kReadComplete);
    manager.StartRequests();

    // Counted down last: the destructor waits for this, so the manager is still there for Process
    // and StartRequests.
    Mutex::AutoLock lock(manager.m_Mutex);
    --manager.m_CallbackCount;
}

void AsyncUploadManager::Process(AsyncUploadRequest& request, bool isRead)
{
    JobFence processing;
    if (request.callbacks.readComplete)
        processing = request.callbacks.readComplete(isRead, request.info);
    if (!isRead)
        return Finish(request);
    if (IsFenceDone(processing))
        return MakeReady(request);

    {
        Mutex::AutoLock lock(m_Mutex);
        // Counted before the job is scheduled, because it may run and count down right away.
        ++m_CallbackCount;
    }
    JobFence fence;
    ScheduleJobDepends(fence, &ProcessingCompleted, &request, processing);
}

void AsyncUploadManager::ProcessingCompleted(void* userData)
{
    AsyncUploadRequest& request = *static_cast<AsyncUploadRequest*>(userData);
    AsyncUploadManager& manager = request.manager;
    manager.MakeReady(request);

    Mutex::AutoLock lock(manager.m_Mutex);
    --manager.m_CallbackCount;
}

void AsyncUploadManager::MakeReady(AsyncUploadRequest& request)
{
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Ready.Push(request);
    }
    SignalUploadSemaphore();
}

void AsyncUploadManager::Finish(AsyncUploadRequest& request)
{
    {
        Mutex::AutoLock lock(m_Mutex);
        // The buffer is null if none could be allocated, or if there was nothing to read.
        if (request.ownsBuffer && request.info.buffer)
            m_Buffer->Free(request.info.buffer);
        // From here on the handle counts as done, and once the lock is released the request may
        // belong to another upload. Callers must not touch it after Finish.
        ++request.version;
        m_Unused.Push(request);
    }
    // Failed uploads never become ready, so WaitForUpload has to be woken here too.
    SignalUploadSemaphore();
}

void AsyncUploadManager::ProcessUploads(GfxDevice& device, uint32_t milliseconds, const AsyncUploadSettings& settings)
{
    // At 10.000 s, a slice of 4 ms ends at 10.004, or at 10.010 if the spare time lasts until
    // then. The clock is read only between uploads, so a long one can overrun.
    const double end = std::max(GetTimeSinceStartup() + milliseconds * 0.001, m_SpareTimeEnd.load());

    const auto takeReady = [&]
    {
        Mutex::AutoLock lock(m_Mutex);
        return m_Ready.Pop();
    };
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Settings = settings;
    }
    while (GetTimeSinceStartup() < end)
    {
        AsyncUploadRequest* request = takeReady();
        if (!request)
            break;
        const AsyncUploadResult result = request->callbacks.upload(device, request->info);
        if (result == kUploadFinished)
        {
            Finish(*request);
        }
        else if (result == kUploadAgain)
        {
            MakeReady(*request);
        }
        else
        {
            Mutex::AutoLock lock(m_Mutex);
            // Kept apart, since the loop would otherwise take it from the ready queue again in
            // this same update.
            m_NextUpdate.Push(*request);
        }
    }
    {
        Mutex::AutoLock lock(m_Mutex);
        while (AsyncUploadRequest* request = m_NextUpdate.Pop())
            m_Ready.Push(*request);
    }
    // Finished uploads have given back their part of the buffer, and the settings may be new, so
    // waiting reads get another chance.
    StartRequests();
}

void AsyncUploadManager::WaitForUpload(GfxDevice& device, const AsyncUploadHandle& handle,
                                       const AsyncUploadSettings& settings)
{
    constexpr uint32_t kMillisecondsAtOnce = 2;

    const auto isIdle = [&]
    {
        Mutex::AutoLock lock(m_Mutex);
        return m_Ready.IsEmpty();
    };
    while (!IsDone(handle))
    {
        ProcessUploads(device, kMillisecondsAtOnce, settings);
        if (!IsDone(handle) && isIdle())
        {
            beforeWaiting.Invoke();
            // A signal that comes after isIdle has looked stays in the semaphore, so this returns
            // at once instead of missing it.
            m_UploadsReady.Acquire();
        }
    }
}

void AsyncUploadManager::CloseFile(core::string_ref path)
{
    {
        Mutex::AutoLock lock(m_Mutex);
        // Paths are compared as text, so the caller must spell the path as the upload's source
        // did.
        const bool isReading =
            std::any_of(m_Requests.begin(), m_Requests.end(),
                        [&](const AsyncUploadRequest* r) { return r->isReading && r->command.path == path; });
        if (isReading)
        {
            LogError("AsyncUploadManager: Failed to close file %s. Ensure all async operations are complete before "
                     "unloading bundles.",
                     core::string(path).c_str());
            return;
        }
    }
    GetAsyncReadManager().CloseCachedFile(path);
}

#pragma once

#include "Runtime/Allocator/RingAllocator.h"
#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Core/IntrusiveQueue.h"
#include "Runtime/Files/AsyncReadCommand.h"
#include "Runtime/Files/AsyncUploadHandle.h"
#include "Runtime/Threads/Mutex.h"
#include "Stavlex/Semaphore.h"

#include <atomic>
#include <memory>
#include <optional>

class GfxDevice;

/// The arguments of an upload's callbacks.
struct AsyncUploadInfo
{
    void* userData;
    void* buffer; ///< the bytes read
    uint64_t size;
    void* extra; ///< behind them, for the caller's own use; null without an extra size
    uint64_t extraSize;
};

enum AsyncUploadResult : uint32_t
{
    kUploadFinished = 0,
    kUploadAgain = 1,           ///< in this update
    kUploadAgainNextUpdate = 2, ///< not before the next one
};

struct AsyncUploadCallbacks
{
    /// Called on the reading thread after the read. Returns the jobs that process the data; the upload waits for them.
    /// After a failed read nothing else is called, so that the owner cleans up here. May be null.
    JobFence (*readComplete)(bool success, const AsyncUploadInfo& info);

    /// Called on the thread that owns the graphics device, until it is finished.
    AsyncUploadResult (*upload)(GfxDevice& device, const AsyncUploadInfo& info);

    void* userData;

    /// Called when the manager goes before the upload, so that the owner can clean up. May be null.
    void (*dropped)(void* userData) = nullptr;
};

/// The data to read, and the place for them. Without a buffer the manager has one, which it takes back after the
/// upload. Reads of 4 GiB or more fail.
struct AsyncUploadSource
{
    core::string_ref path;
    uint64_t offset = 0;
    uint64_t size = 0; ///< 0: nothing is read, and the callbacks run all the same
    uint64_t extraSize = 0;
    void* buffer = nullptr;
    uint32_t readFlags = 0;
};

struct AsyncUploadSettings
{
    uint32_t bufferSizeInMegabytes;
    bool persistentBuffer; ///< kept while nothing is uploaded
};

/// Brings the bulk data of textures and meshes from their files to the graphics device without holding up the main
/// thread. The reading thread reads, jobs process, and the thread that owns the device uploads, a time slice each
/// frame:
///
///     m_Upload = GetAsyncUploadManager().QueueUpload({.path = path, .size = size}, {&ReadComplete, &Upload, this});
///     ...
///     if (GetAsyncUploadManager().IsDone(m_Upload))
///
/// Requests start in the order in which they were queued; one that finds no room holds up those behind it.
class AsyncUploadManager
{
public:
    AsyncUploadManager() = default;
    /// Waits for reads and jobs that are under way, and drops the rest. The reading thread and the jobs still run.
    ~AsyncUploadManager();

    // Any thread may call these.
    AsyncUploadHandle QueueUpload(const AsyncUploadSource& source, const AsyncUploadCallbacks& callbacks);
    bool IsDone(const AsyncUploadHandle& handle) const;
    /// Call it before a file is replaced or its archive goes. A file that is being read stays open, which is an error.
    void CloseFile(core::string_ref path);
    /// Whether anything is on its way.
    bool IsBusy();
    /// Lets uploads take longer than their time slice, until that time since startup: nobody needs the device before.
    void SetSpareTime(double end) { m_SpareTimeEnd = end; }

    // Call these on the thread that owns the graphics device.
    void ProcessUploads(GfxDevice& device, uint32_t milliseconds, const AsyncUploadSettings& settings);
    void WaitForUpload(GfxDevice& device, const AsyncUploadHandle& handle, const AsyncUploadSettings& settings);

    /// Called before that thread falls asleep in WaitForUpload, so that it can do other work which somebody waits for.
    CallbackArray<> beforeWaiting{};
    /// Wakes that thread when there is such work.
    void SignalUploadSemaphore() { m_UploadsReady.Release(); }

private:
    static constexpr int kMostReads = 32;
    using Queue = IntrusiveQueue<AsyncUploadRequest>;

    AsyncUploadRequest& TakeRequest();
    void StartRequests();
    enum StartResult
    {
        kStarted,
        kMustWait,
        kCannotStart
    };
    StartResult StartRead(AsyncUploadRequest& request);
    StartResult AllocateBuffer(AsyncUploadRequest& request);
    uint64_t GetBufferSize() const { return uint64_t(m_Settings->bufferSizeInMegabytes) << 20; }
    void FitBuffer();
    static void ReadCompleted(AsyncReadCommand& command, ReadStatus status);
    void Process(AsyncUploadRequest& request, bool isRead);
    static void ProcessingCompleted(void* request);
    void MakeReady(AsyncUploadRequest& request);
    void Finish(AsyncUploadRequest& request);

    Mutex m_Mutex; // guards what follows; never held while a callback runs
    std::unique_ptr<RingAllocator> m_Buffer;
    std::optional<AsyncUploadSettings> m_Settings; // from the last update: nothing starts before the first
    dynamic_array<AsyncUploadRequest*> m_Requests{kMemManager};
    Queue m_Unused;
    Queue m_Pending;    // waiting for their read
    Queue m_Ready;      // for the graphics device
    Queue m_NextUpdate; // go on in the next update
    int m_ReadCount = 0;
    int m_CallbackCount = 0; // reads and jobs that have not said their last word yet

    std::atomic<double> m_SpareTimeEnd{0};
    Stavlex_CappedSemaphore m_UploadsReady{1};
};

void InitializeAsyncUploadManager();
void CleanupAsyncUploadManager();
AsyncUploadManager& GetAsyncUploadManager();
AsyncUploadManager* GetAsyncUploadManagerPtr(); ///< null before it is there

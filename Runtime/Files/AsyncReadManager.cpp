/*
 * Performs file requests on one reading thread. Request puts a command into one of two queues and
 * signals the semaphore; the thread pops it, performs it by its kind and reports through Complete.
 * A command whose dependency is unfinished leaves the queues, and a job scheduled behind that
 * dependency puts it back. SyncRequest goes around all this and reads on the calling thread, with
 * a cache and a mutex of its own, so it does not wait for queued reads.
 */
#include "Runtime/Files/AsyncReadManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

namespace
{
ProfilerMarker s_SyncRequest("AsyncReadManager.SyncRequest", kProfilerLoading);
ProfilerMarker s_ReadFile("AsyncReadManager.ReadFile", kProfilerLoading);
ProfilerMarker s_OpenAsync("AsyncReadManager.OpenAsync", kProfilerLoading);
ProfilerMarker s_CloseFileAsync("AsyncReadManager.CloseFileAsync", kProfilerLoading);
ProfilerMarker s_CloseHandleAsync("AsyncReadManager.CloseHandleAsync", kProfilerLoading);
ProfilerMarker s_GetFileInfo("AsyncReadManager.GetFileInfo", kProfilerLoading);
ProfilerMarker s_BeginRequest("AsyncReadManager.BeginRequest", kProfilerLoading);

// Known to profilers. This player measures no reads, so that they never begin.
const ProfilerMarker s_Metrics[] = {{"AsyncReadManager.GetMetricsSummary", kProfilerLoading},
                                    {"AsyncReadManager.UpdateMetrics", kProfilerLoading},
                                    {"AsyncReadManager.ClearMetrics", kProfilerLoading}};

AsyncReadManager* s_Manager;

// Jobs that commands depend on may end after the manager: then s_RequeueTarget is null. Held while a job gives its
// command back.
Mutex s_RequeueMutex;
AsyncReadManager* s_RequeueTarget;

// The last access to a command: once the status is set or the callback is called, its owner may
// reuse or free it.
void Complete(AsyncReadCommand& command, ReadStatus status)
{
    if (command.callback)
        command.callback(command, status);
    else
        command.status = status;
}

// With a size of 100, a ReadAt that returns 100 is complete, 60 is truncated and 0 is failed. With
// a size of 0, a return of 0 counts as complete.
ReadStatus ReadFrom(FileWrapper& file, const ReadCommand& read, uint32_t flags, uint64_t& bytesRead)
{
    if (read.offset < 0 || read.size < 0) // a script's numbers; no buffer is as large as they would be unsigned
        return kReadFailed;
    bytesRead = file.ReadAt(read.offset, read.buffer, read.size, flags);
    if (bytesRead == uint64_t(read.size))
        return kReadComplete;
    return bytesRead > 0 ? kReadTruncated : kReadFailed;
}

ReadStatus ReadSingle(FileWrapper* file, AsyncReadCommand& command)
{
    // A size or offset too large for int64_t turns negative in the cast, and ReadFrom then refuses
    // it.
    const ReadCommand read = {command.buffer, int64_t(command.offset), int64_t(command.size)};
    return file ? ReadFrom(*file, read, command.readFlags, command.bytesRead) : kReadFailed;
}

/// The worse one of a request's results.
ReadStatus Combine(ReadStatus a, ReadStatus b)
{
    // Read folds its stretches through this, starting from kReadComplete: complete, truncated,
    // complete gives truncated.
    if (a == kReadFailed || b == kReadFailed)
        return kReadFailed;
    return a == kReadTruncated ? a : b;
}
} // namespace

void InitializeAsyncReadManager()
{
    s_Manager = NewWithLabel<AsyncReadManager>(kMemFile);
}

void CleanupAsyncReadManager()
{
    // The pointer is cleared only after the destructor, so callbacks that run while it empties the
    // queues can still call GetAsyncReadManager.
    DeleteWithLabel(s_Manager, kMemFile);
    s_Manager = nullptr;
}

AsyncReadManager& GetAsyncReadManager()
{
    return *s_Manager;
}

AsyncReadManager::AsyncReadManager()
{
    {
        // Set before the thread runs, because its first command may already schedule a
        // RequeueCommand job.
        Mutex::AutoLock lock(s_RequeueMutex);
        s_RequeueTarget = this;
    }
    m_Thread.SetName("Loading.AsyncRead");
    m_Thread.Run(&ThreadLoop, this);
}

AsyncReadManager::~AsyncReadManager()
{
    // The quit flag has to be up before the semaphore is signalled. A thread that woke first could
    // miss the flag and then wait for a signal that does not come.
    m_Thread.SignalQuit();
    m_CommandsQueued.Signal();
    m_Thread.WaitForExit(Thread::kSignalQuit);
    {
        // Waits for a job that is giving its command back, so the loop below finds that command.
        // Later jobs see null and cancel theirs.
        Mutex::AutoLock lock(s_RequeueMutex);
        s_RequeueTarget = nullptr;
    }
    while (ProcessNextCommand()) // given back while the thread ended
        ;
    for (auto& [id, file] : m_OpenFiles)
        DeleteWithLabel(file, kMemFile);
}

void AsyncReadManager::Request(AsyncReadCommand& command)
{
    ProfilerMarker::AutoSample sample(s_BeginRequest);
    // Set before queueing, since the thread may finish the command before Enqueue returns; set
    // afterwards, this would overwrite the result.
    command.status = kReadInProgress;
    Enqueue(command);
}

void AsyncReadManager::Enqueue(AsyncReadCommand& command)
{
    {
        Mutex::AutoLock lock(m_QueueMutex);
        (command.priority != 0 ? m_High : m_Normal).Push(command);
    }
    m_CommandsQueued.Signal();
}

/// The job behind a command's dependency.
void AsyncReadManager::RequeueCommand(void* userData)
{
    AsyncReadCommand& command = *static_cast<AsyncReadCommand*>(userData);
    {
        // Held across Enqueue, so that the destructor cannot go on while a job still uses the
        // manager. The order is s_RequeueMutex first, then m_QueueMutex.
        Mutex::AutoLock lock(s_RequeueMutex);
        if (s_RequeueTarget)
            return s_RequeueTarget->Enqueue(command);
    }
    Complete(command, kReadCancelled);
}

void* AsyncReadManager::ThreadLoop(void* userData)
{
    AsyncReadManager& manager = *static_cast<AsyncReadManager*>(userData);
    do
    {
        // Each command gives one signal, but one wake-up empties both queues. The signals left
        // over cause passes that find nothing.
        manager.m_CommandsQueued.WaitForSignal();
        while (manager.ProcessNextCommand())
            ;
    } while (!manager.m_Thread.ShouldQuit());
    return nullptr;
}

/// Returns false when no command waits.
bool AsyncReadManager::ProcessNextCommand()
{
    AsyncReadCommand* command;
    {
        Mutex::AutoLock lock(m_QueueMutex);
        // The choice is made anew for each command, so a steady flow of requests in m_High holds
        // back those in m_Normal.
        command = m_High.Pop();
        if (!command)
            command = m_Normal.Pop();
    }
    if (!command)
        return false;

    // Cancelling counts only up to this point, before the work starts. It is checked ahead of the
    // dependency, so a cancelled command does not wait for its job.
    if (command->cancelRequested)
        command->kind = AsyncReadCommand::kCancelled;
    else if (!command->dependency.IsEmpty() && !IsFenceDone(command->dependency))
    {
        // The command is in neither queue now; the job holds it by its pointer. Returning true
        // lets the thread go on with the commands behind it.
        JobFence fence;
        ScheduleJobDepends(fence, &RequeueCommand, command, command->dependency);
        return true;
    }
    Complete(*command, Perform(*command));
    return true;
}

ReadStatus AsyncReadManager::Perform(AsyncReadCommand& command)
{
    switch (command.kind)
    {
    case AsyncReadCommand::kRead:
        return Read(command);
    case AsyncReadCommand::kFileInfo:
        return GetFileInfo(command);
    case AsyncReadCommand::kCancelled:
        return kReadCancelled;
    case AsyncReadCommand::kOpenFile:
        return OpenFile(command);
    case AsyncReadCommand::kCloseFile:
        return CloseFile(command);
    case AsyncReadCommand::kCloseCachedFile:
    {
        ProfilerMarker::AutoSample sample(s_CloseFileAsync);
        CloseCachedFile(command.path);
        return kReadComplete;
    }
    }
    return kReadFailed;
}

ReadStatus AsyncReadManager::Read(AsyncReadCommand& command)
{
    ProfilerMarker::AutoSample sample(s_ReadFile);
    // Keeps CloseCachedFile and CloseAllCachedFiles from closing the file in the middle of the
    // read.
    Mutex::AutoLock lock(m_ReaderMutex);
    FileWrapper* file = nullptr;
    if (command.fileHandleId == 0)
        file = m_ReaderCache.GetOrOpen(command.path, command.readCommands); // only scripts' reads have those
    else if (const auto found = m_OpenFiles.find(command.fileHandleId); found != m_OpenFiles.end())
        file = found->second;

    if (!command.readCommands)
        return ReadSingle(file, command);

    const ReadCommandArray reads = *command.readCommands;
    command.bytesReadPerCommand.clear();
    // A script may pass a negative count. Like 0, it reads nothing and ends as complete.
    command.bytesReadPerCommand.resize(std::max(reads.count, 0));
    ReadStatus status = kReadComplete;
    for (int32_t i = 0; i < reads.count; ++i)
    {
        uint64_t& bytesRead = command.bytesReadPerCommand[i];
        status = Combine(status, file ? ReadFrom(*file, reads.commands[i], command.readFlags, bytesRead) : kReadFailed);
        command.bytesRead += bytesRead;
    }
    return status;
}

ReadStatus AsyncReadManager::GetFileInfo(AsyncReadCommand& command)
{
    ProfilerMarker::AutoSample sample(s_GetFileInfo);
    // A missing file is a result, not a failure: the request completes with a size of 0.
    command.exists = IsFileCreated(command.path);
    command.fileSize = command.exists ? GetFileLength(command.path) : 0;
    if (command.fileInfo)
        *command.fileInfo = {int64_t(command.fileSize), command.exists};
    return kReadComplete;
}

ReadStatus AsyncReadManager::OpenFile(AsyncReadCommand& command)
{
    ProfilerMarker::AutoSample sample(s_OpenAsync);
    FileWrapper* file = NewWithLabel<FileWrapper>(kMemFile);
    if (file->Open(command.path, kFileModeRead))
    {
        // Needs no lock, since the destructor touches the map only after the thread has ended. A
        // read by this id must be performed later than this command, and one in m_High overtakes
        // an open in m_Normal.
        m_OpenFiles.insert(command.fileHandleId, file);
        return kReadComplete;
    }
    LogError("Could not open file %s for read", command.path.c_str());
    DeleteWithLabel(file, kMemFile);
    return kReadFailed;
}

// An unknown id counts as closed. When closing fails, the file stays in the map under its id, and
// the destructor deletes it.
ReadStatus AsyncReadManager::CloseFile(AsyncReadCommand& command)
{
    ProfilerMarker::AutoSample sample(s_CloseHandleAsync);
    const auto found = m_OpenFiles.find(command.fileHandleId);
    if (found == m_OpenFiles.end())
        return kReadComplete;
    FileWrapper* file = found->second;
    if (!file->Close())
    {
        LogError("Could not close file at file handle id %u", unsigned(command.fileHandleId));
        return kReadFailed;
    }
    m_OpenFiles.erase(command.fileHandleId);
    DeleteWithLabel(file, kMemFile);
    return kReadComplete;
}

void AsyncReadManager::SyncRequest(AsyncReadCommand& command)
{
    // Kind, dependency, fileHandleId and readCommands are not looked at here.
    ProfilerMarker::AutoSample sample(s_SyncRequest);
    Mutex::AutoLock lock(m_SyncMutex);
    Complete(command, ReadSingle(m_SyncCache.GetOrOpen(command.path), command));
}

// The locks are taken one after the other, not nested, and each waits for the read in progress on
// its cache. Files opened through kOpenFile stay open.
void AsyncReadManager::CloseCachedFile(core::string_ref path)
{
    {
        Mutex::AutoLock lock(m_ReaderMutex);
        m_ReaderCache.CloseFile(path);
    }
    Mutex::AutoLock lock(m_SyncMutex);
    m_SyncCache.CloseFile(path);
}

void AsyncReadManager::CloseAllCachedFiles()
{
    {
        Mutex::AutoLock lock(m_ReaderMutex);
        m_ReaderCache.CloseAll();
    }
    Mutex::AutoLock lock(m_SyncMutex);
    m_SyncCache.CloseAll();
}

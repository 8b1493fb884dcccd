#pragma once

#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/IntrusiveQueue.h"
#include "Runtime/Files/AsyncReadCommand.h"
#include "Runtime/Files/AsyncReadFileCache.h"
#include "Runtime/Threads/Mutex.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Threads/Thread.h"

/// Reads files for the whole engine: queued requests one after the other on a thread of its own, synchronous ones on
/// the caller's. Files that were read lately stay open. Any thread may ask. See AsyncReadCommand.
class AsyncReadManager
{
public:
    AsyncReadManager();
    /// Finishes what is queued. What still waits for a job then ends as cancelled.
    ~AsyncReadManager();

    void Request(AsyncReadCommand& command);

    /// Reads the command's one stretch by its path before it returns.
    void SyncRequest(AsyncReadCommand& command);

    /// Call it before a file is replaced or deleted.
    void CloseCachedFile(core::string_ref path);
    void CloseAllCachedFiles();

private:
    static void* ThreadLoop(void* manager);
    void Enqueue(AsyncReadCommand& command);
    static void RequeueCommand(void* command);
    bool ProcessNextCommand();

    ReadStatus Perform(AsyncReadCommand& command);
    ReadStatus Read(AsyncReadCommand& command);
    ReadStatus GetFileInfo(AsyncReadCommand& command);
    ReadStatus OpenFile(AsyncReadCommand& command);
    ReadStatus CloseFile(AsyncReadCommand& command);

    Mutex m_QueueMutex; // guards the two queues
    IntrusiveQueue<AsyncReadCommand> m_High;
    IntrusiveQueue<AsyncReadCommand> m_Normal;
    Semaphore m_CommandsQueued;

    Mutex m_ReaderMutex; // held for a whole request, as is m_SyncMutex
    AsyncReadFileCache m_ReaderCache;
    Mutex m_SyncMutex;
    AsyncReadFileCache m_SyncCache;

    core::hash_map<uint64_t, FileWrapper*> m_OpenFiles{kMemFile}; // the reading thread's own

    Thread m_Thread;
};

void InitializeAsyncReadManager();
void CleanupAsyncReadManager();
AsyncReadManager& GetAsyncReadManager();

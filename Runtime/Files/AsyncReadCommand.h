#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Jobs/JobFence.h"

#include <atomic>

// The numbers in this file are known to scripts.

enum ReadStatus : uint32_t
{
    kReadComplete = 0,
    kReadInProgress = 1,
    kReadFailed = 2,
    kReadNotQueued = 3,
    kReadTruncated = 4, ///< the file had fewer bytes
    kReadCancelled = 5,
};

/// One stretch of a file. Scripts lay it out in the same way.
struct ReadCommand
{
    void* buffer;
    int64_t offset;
    int64_t size;
};

struct ReadCommandArray
{
    const ReadCommand* commands;
    int32_t count;
};

struct FileInfoResult
{
    int64_t fileSize;
    uint32_t fileState; ///< 1 when the file exists, else 0
};

/// A request to the AsyncReadManager. The caller owns it, and keeps it alive and untouched until it is done:
///
///     m_Command.path = path;
///     m_Command.buffer = m_Buffer;
///     m_Command.size = size;
///     m_Command.offset = offset;
///     GetAsyncReadManager().Request(m_Command);
///     ...
///     if (m_Command.status != kReadInProgress)
struct AsyncReadCommand
{
    enum Kind : uint32_t
    {
        kRead = 0,
        kFileInfo = 1,
        kCancelled = 3,
        kOpenFile = 4,
        kCloseFile = 5,
        kCloseCachedFile = 6,
    };
    using Callback = void (*)(AsyncReadCommand& command, ReadStatus status);

    core::string path;
    std::atomic<ReadStatus> status{kReadNotQueued};
    Kind kind = kRead;
    uint32_t priority = 0; ///< requests with 0 are read after all others
    uint32_t readFlags = 0;

    /// Runs on the reading thread instead of setting the status. The command may be used again at once.
    Callback callback = nullptr;
    void* userData = nullptr;

    /// A request waits for this job before it is read.
    JobFence dependency;
    std::atomic<bool> cancelRequested{false};

    // One stretch: buffer, size and offset. Or several: readCommands.
    void* buffer = nullptr;
    uint64_t size = 0;
    uint64_t offset = 0;
    const ReadCommandArray* readCommands = nullptr;

    /// The file to read instead of the path: one that kOpenFile opened under this number.
    uint64_t fileHandleId = 0;

    uint64_t bytesRead = 0;
    dynamic_array<uint64_t> bytesReadPerCommand;

    // Results of kFileInfo.
    FileInfoResult* fileInfo = nullptr;
    uint64_t fileSize = 0;
    bool exists = false;

    AsyncReadCommand* nextInQueue = nullptr; ///< the manager's
};

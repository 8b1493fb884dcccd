#pragma once

#include "Runtime/Files/AsyncReadCommand.h"
#include "Runtime/Threads/AtomicNode.h"

#include <span>

struct ReadHandleData;
struct FileHandleData;

/// Names the record of a request or of an open file, for as long as it is the script's. Scripts know this layout.
template <class Data>
struct RecordHandle
{
    Data* data = nullptr;
    uint32_t version = 0;

    bool IsValid() const { return data && data->version == version; }
};
using ReadHandle = RecordHandle<ReadHandleData>;
using FileHandle = RecordHandle<FileHandleData>;

/// How scripts use the AsyncReadManager. They wait for the fences in the records, or ask now and then:
///
///     const FileHandle file = FileReads::OpenFileAsync("terrain.dat");
///     const ReadHandle read = FileReads::ReadWithHandles(file, {{buffer, offset, size}});
///     FileReads::CloseFileAsync(file, read.data->completed);
///     ...
///     if (read.data->command.status == kReadComplete)
///         ...
///     FileReads::Release(read);
///
/// The records are used again and again, so that reading allocates nothing in the long run. From any thread.
struct FileReads
{
    static ReadHandle Read(core::string_ref path, std::span<const ReadCommand> commands);
    /// `result` may be null.
    static ReadHandle GetFileInfo(core::string_ref path, FileInfoResult* result);
    static void Release(const ReadHandle& handle);

    /// Returns 0, with an error in the log, when there is no such command.
    static uint64_t GetBytesReadForCommand(const ReadHandle& handle, uint32_t index);

    static FileHandle OpenFileAsync(core::string_ref path);
    static ReadHandle ReadWithHandles(const FileHandle& file, std::span<const ReadCommand> commands);
    /// The caller keeps the commands until they are done. They may still change until the dependency is done.
    static ReadHandle ReadWithHandles(const FileHandle& file, const ReadCommandArray& commands,
                                      const JobFence& dependency);
    /// The handle is invalid from here on.
    static JobFence CloseFileAsync(const FileHandle& file, const JobFence& dependency);

    /// Closes a file that the manager itself keeps open.
    static JobFence CloseCachedFileAsync(core::string_ref path, const JobFence& dependency);
};

struct ReadHandleData : AtomicNode
{
    std::atomic<uint32_t> version{0};
    std::atomic<int32_t> holderCount{0}; ///< the script and the reading thread: the last one gives the record back
    AsyncReadCommand command;
    JobFence completed; ///< done once the results are in the command

    // Empty when the commands are the caller's.
    dynamic_array<ReadCommand> commands;
    ReadCommandArray commandArray;
};

enum FileStatus : uint32_t
{
    kFileClosed = 0,
    kFilePending = 1,
    kFileOpen = 2,
    kFileOpenFailed = 3,
};

struct FileHandleData : AtomicNode
{
    std::atomic<uint32_t> version{0};
    std::atomic<FileStatus> status{kFileClosed};
    AsyncReadCommand openCommand;
    AsyncReadCommand closeCommand;
    JobFence opened; ///< done when the file is open, or has failed to be
    JobFence closed;
};

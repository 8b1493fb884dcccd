/*
 * Turns requests for asynchronous file work into commands for the AsyncReadManager and hands out
 * versioned handles to pooled records. A request takes a record, gives it a new manual fence,
 * fills in the command and queues it; the callback later stores the status and completes the
 * fence. A read record returns to its pool when both the script and the callback have let go, a
 * file record when its close command has run. Raising the version makes old handles invalid, so
 * pooled records stay allocated until the final Clear.
 */
#include "Runtime/Files/FileReadHandles.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/AtomicStack.h"

using core::string_ref;

namespace
{
/// Records that nobody uses. They keep their memory: another thread may still look at a handle's version.
template <class Data>
class RecordPool
{
public:
    // Allocates only when the stack is empty, so the number of records settles at the most that
    // were ever in use at once. A reused record still has its old contents, and its version must
    // go on counting, never restart.
    Data& Take()
    {
        AtomicNode* record = m_Free.Pop();
        return record ? *static_cast<Data*>(record) : *NewWithLabel<Data>(kMemFile);
    }
    void GiveBack(Data& record) { m_Free.Push(&record); }
    void Clear()
    {
        // Reaches only records that have been given back. Handles to them must not be tested
        // afterwards, since IsValid reads the version inside the record.
        while (AtomicNode* record = m_Free.Pop())
            DeleteWithLabel(static_cast<Data*>(record), kMemFile);
    }

private:
    AtomicStack m_Free;
};
RecordPool<ReadHandleData> s_Reads;
RecordPool<FileHandleData> s_Files;
const InitializeCleanupRecord s_Record(nullptr,
                                       [](void*)
                                       {
                                           s_Reads.Clear();
                                           s_Files.Clear();
                                       });

// Known to configurations. There is nothing to measure in this player.
const BootConfigParameter<bool> s_Metrics("enable-file-read-metrics", false);

std::atomic<uint64_t> s_LastFileID{0};

/// 0 stands for no file.
uint64_t TakeFileID()
{
    // The atomic increment gives each caller its own number. After 18446744073709551615 the
    // counter wraps to 0, which is skipped, and the caller gets the next one, normally 1.
    const uint64_t id = ++s_LastFileID;
    return id != 0 ? id : ++s_LastFileID;
}

/// Texts and arrays keep their memory.
void Prepare(AsyncReadCommand& command, AsyncReadCommand::Kind kind, string_ref path,
             AsyncReadCommand::Callback callback, void* userData)
{
    command.path = path;
    command.status = kReadNotQueued;
    command.kind = kind;
    command.priority = 0;
    command.callback = callback;
    command.userData = userData;
    // From here on these are mostly defaults that request functions overwrite, so Prepare has to
    // run before they set their fields. A dependency or file id left from the record's last use
    // would otherwise steer the new command.
    command.dependency = JobFence();
    command.cancelRequested = false;
    command.readCommands = nullptr;
    command.fileHandleId = 0;
    command.bytesRead = 0;
    command.bytesReadPerCommand.clear();
    command.fileInfo = nullptr;
}

void LetGo(ReadHandleData& record)
{
    // Decrement and test are one atomic step. When both holders let go at the same time, one sees
    // 1 and the other 0, so the record is given back exactly once.
    if (--record.holderCount == 0)
        s_Reads.GiveBack(record);
}

/// The script may give the record back as soon as the status is there.
void ReadCompleted(AsyncReadCommand& command, ReadStatus status)
{
    auto& record = *static_cast<ReadHandleData*>(command.userData);
    // The fence is copied while the record is still held. After LetGo another request may take the
    // record and put a new fence in it, and completing that one would wake the wrong waiters.
    JobFence completed = record.completed;
    command.status = status;
    LetGo(record);
    CompleteManualJobFence(completed);
}

ReadHandleData& TakeRead(AsyncReadCommand::Kind kind, string_ref path)
{
    ReadHandleData& record = s_Reads.Take();
    // One share belongs to the script's handle and one to ReadCompleted. A script that releases
    // early thus cannot pull the record away from a running read.
    record.holderCount = 2;
    record.completed = CreateManualJobFence();
    Prepare(record.command, kind, path, &ReadCompleted, &record);
    return record;
}

ReadHandle Queue(ReadHandleData& record)
{
    const ReadHandle handle = {&record, record.version};
    // The record must be fully set up by now, since from this call on another thread may be
    // working on it.
    GetAsyncReadManager().Request(record.command);
    return handle;
}

void CopyCommands(ReadHandleData& record, std::span<const ReadCommand> commands)
{
    record.commands.assign(commands.begin(), commands.end());
    // The pointer is taken after the assignment, which may move the array to new memory. The
    // command in turn points to commandArray inside the same record, so both live as long as the
    // request.
    record.commandArray = {record.commands.data(), int32_t(commands.size())};
    record.command.readCommands = &record.commandArray;
}

/// Operations on a file wait until it is open.
JobFence AfterOpening(const FileHandleData& file, const JobFence& dependency)
{
    // A finished fence adds nothing to wait for. A failed opening completes it too, so commands on
    // such a file are still queued.
    if (IsFenceDone(file.opened))
        return dependency;
    const JobFence fences[] = {file.opened, dependency};
    JobFence both;
    CombineDependencies(both, fences, std::size(fences));
    return both;
}
} // namespace

// --- Requests ---

ReadHandle FileReads::Read(string_ref path, std::span<const ReadCommand> commands)
{
    ReadHandleData& record = TakeRead(AsyncReadCommand::kRead, path);
    CopyCommands(record, commands);
    return Queue(record);
}

ReadHandle FileReads::GetFileInfo(string_ref path, FileInfoResult* result)
{
    ReadHandleData& record = TakeRead(AsyncReadCommand::kFileInfo, path);
    record.command.fileInfo = result;
    // Cleared before queuing, because afterwards the manager may already be filling it in.
    if (result)
        *result = {};
    return Queue(record);
}

void FileReads::Release(const ReadHandle& handle)
{
    // The exchange overwrites its first argument on failure, hence the local copy. With handle and
    // record both at version 5, the record moves to 6 and the script's share is dropped; another
    // copy of the handle still says 5, fails to match and changes nothing. A pending read is
    // neither cancelled nor awaited, so its buffers must stay valid.
    uint32_t version = handle.version;
    if (handle.data && handle.data->version.compare_exchange_strong(version, version + 1))
        LetGo(*handle.data);
}

// Needs a valid handle. With three entries the indices 0 to 2 are answered and 3 is logged. A
// returned 0 may also be the true result of a command that read nothing.
uint64_t FileReads::GetBytesReadForCommand(const ReadHandle& handle, uint32_t index)
{
    const dynamic_array<uint64_t>& bytesRead = handle.data->command.bytesReadPerCommand;
    if (index < bytesRead.size())
        return bytesRead[index];
    LogError("Cannot get bytes read for read command at index %d. Only %d read commands were submitted.", int(index),
             int(bytesRead.size()));
    return 0;
}

JobFence FileReads::CloseCachedFileAsync(string_ref path, const JobFence& dependency)
{
    ReadHandleData& record = TakeRead(AsyncReadCommand::kCloseCachedFile, path);
    record.command.dependency = dependency;
    // The script gets no handle, so its share is released at once. The fence is copied before
    // that, since the record may return to the pool and be reused right after.
    const JobFence completed = record.completed;
    Release(Queue(record));
    return completed;
}

// --- Open files ---

FileHandle FileReads::OpenFileAsync(string_ref path)
{
    FileHandleData& file = s_Files.Take();
    Prepare(
        file.openCommand, AsyncReadCommand::kOpenFile, path,
        [](AsyncReadCommand& command, ReadStatus status)
        {
            auto& opened = *static_cast<FileHandleData*>(command.userData);
            // Copied first, because a close that waits for this fence may run and recycle the
            // record as soon as it completes. Any status other than kReadComplete counts as a
            // failed opening.
            JobFence fence = opened.opened;
            opened.status = status == kReadComplete ? kFileOpen : kFileOpenFailed;
            CompleteManualJobFence(fence);
        },
        &file);
    // Set after Prepare, which resets the id to 0. Later reads and the close find the file by this
    // id, not by its path.
    file.openCommand.fileHandleId = TakeFileID();
    file.openCommand.priority = 1;
    file.status = kFilePending;
    file.opened = CreateManualJobFence();
    const FileHandle handle = {&file, file.version};
    GetAsyncReadManager().Request(file.openCommand);
    return handle;
}

ReadHandle FileReads::ReadWithHandles(const FileHandle& file, std::span<const ReadCommand> commands)
{
    ReadHandleData& record = TakeRead(AsyncReadCommand::kRead, "");
    CopyCommands(record, commands);
    record.command.fileHandleId = file.data->openCommand.fileHandleId;
    record.command.dependency = file.data->opened;
    return Queue(record);
}

ReadHandle FileReads::ReadWithHandles(const FileHandle& file, const ReadCommandArray& commands,
                                      const JobFence& dependency)
{
    ReadHandleData& record = TakeRead(AsyncReadCommand::kRead, "");
    record.command.readCommands = &commands;
    record.command.fileHandleId = file.data->openCommand.fileHandleId;
    record.command.dependency = AfterOpening(*file.data, dependency);
    return Queue(record);
}

JobFence FileReads::CloseFileAsync(const FileHandle& handle, const JobFence& dependency)
{
    uint32_t version = handle.version;
    // Only the caller that raises the version gets to queue the close. The command waits for the
    // opening and for the given dependency, so fences of reads still under way belong in that
    // dependency.
    if (!handle.data || !handle.data->version.compare_exchange_strong(version, version + 1))
        return {};
    FileHandleData& file = *handle.data;
    Prepare(
        file.closeCommand, AsyncReadCommand::kCloseFile, "",
        [](AsyncReadCommand& command, ReadStatus)
        {
            auto& closed = *static_cast<FileHandleData*>(command.userData);
            closed.status = kFileClosed;
            CompleteManualJobFence(closed.closed);
            // Giving the record back comes last, since another thread may take it and prepare it
            // anew from then on.
            s_Files.GiveBack(closed);
        },
        &file);
    file.closeCommand.fileHandleId = file.openCommand.fileHandleId;
    file.closeCommand.dependency = AfterOpening(file, dependency);
    // The fence exists before the request because the callback completes it. The local copy is
    // returned since the record may already serve another file by then.
    const JobFence closed = file.closed = CreateManualJobFence();
    GetAsyncReadManager().Request(file.closeCommand);
    return closed;
}

/*
 * Does blocking file work on descriptors that are handed out as numbers. Calls that take an error
 * state check their arguments first, do nothing if it holds an error already, and turn a failing
 * errno into an error of this library. Reads and writes share one loop that splits large transfers
 * and goes on after short ones. They name their offset each time and leave the descriptor's own
 * position alone, so threads can share a handle.
 */
#include "Stavlex/FileIO.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{
constexpr uint64_t kLargestTransfer = 0x7FFFF000;
constexpr char kIsDirectory[] = "The pathname points to a directory";

template <class Call>
auto RetryWhileInterrupted(Call call)
{
    // errno counts only after a negative result; after a success it may be left over from an
    // earlier call.
    auto result = call();
    while (result < 0 && errno == EINTR)
        result = call();
    return result;
}

/// Returns false when the call cannot go on.
bool CheckHandle(Stavlex_FileIO_Handle file, Stavlex_ErrorState& error)
{
    // An earlier error also ends in false, whatever the handle.
    if (file == kStavlex_FileIO_Invalid)
        error.RaiseInvalidArgument();
    return !error;
}

void RaiseOpenError(Stavlex_ErrorState& error)
{
    switch (errno)
    {
    case EPERM:
    case EACCES:
        return error.Raise(Stavlex_ErrorCode::RequestedAccessIsNotAllowed, errno);
    case ENOENT:
        return error.Raise(Stavlex_ErrorCode::InvalidPathname, errno);
    // Comes from a directory when writing or creation is asked for. A plain open for reading
    // succeeds, which is why SyncOpen looks at the type afterwards.
    case EISDIR:
        return error.Raise(Stavlex_ErrorCode::InvalidPathname, errno, kIsDirectory);
    default:
        return error.Raise(Stavlex_ErrorCode::IOError, errno);
    }
}

/// Repeats `transfer(offset, bytesDone, pieceSize)` until all is done, nothing more comes, or it fails.
template <class Transfer>
uint64_t TransferAll(uint64_t offset, uint64_t size, Stavlex_ErrorState& error, Transfer transfer)
{
    // Reading 100 bytes at offset 50 from a file of 120 gives 70, then asks for 30 at 120, gets 0
    // and returns 70 without an error. A failure midway also returns what was done, but with the
    // error set.
    uint64_t done = 0;
    while (done < size)
    {
        // A size of 0x80000000 goes in two pieces at least: 0x7FFFF000 and 0x1000.
        const size_t piece = std::min(size - done, kLargestTransfer);
        const ssize_t result = RetryWhileInterrupted([&] { return transfer(offset + done, done, piece); });
        if (result < 0)
            error.Raise(Stavlex_ErrorCode::IOError, errno);
        if (result <= 0)
            break;
        done += result;
    }
    return done;
}
} // namespace

Stavlex_FileIO_Handle Stavlex_FileIO_SyncOpen(const char* path, uint32_t openFlags, Stavlex_ErrorState* error)
{
    constexpr uint32_t kAccess = kStavlex_FileIO_Read | kStavlex_FileIO_Write;
    constexpr uint32_t kCreation = kStavlex_FileIO_OpenOrCreate | kStavlex_FileIO_CreateAlways;
    // Reading, writing or both must be asked for, and the two ways of creating exclude each other.
    if (!path || (openFlags & kAccess) == 0 || (openFlags & kCreation) == kCreation)
        error->RaiseInvalidArgument();
    if (*error)
        return kStavlex_FileIO_Invalid;

    int flags = O_CLOEXEC;
    if ((openFlags & kAccess) == kAccess)
        flags |= O_RDWR;
    else
        flags |= openFlags & kStavlex_FileIO_Write ? O_WRONLY : O_RDONLY;
    // Both ways create a missing file, but CreateAlways alone empties one that exists.
    if (openFlags & kCreation)
        flags |= O_CREAT;
    if (openFlags & kStavlex_FileIO_CreateAlways)
        flags |= O_TRUNC;

    // The mode matters just for a file that is created here, and the process's umask takes bits
    // away from it.
    const int file = RetryWhileInterrupted([&] { return open(path, flags, 0777); });
    if (file < 0)
    {
        RaiseOpenError(*error);
        return kStavlex_FileIO_Invalid;
    }
    struct stat status;
    if (fstat(file, &status) != 0)
        error->Raise(Stavlex_ErrorCode::IOError, errno);
    else if (S_ISDIR(status.st_mode))
        error->Raise(Stavlex_ErrorCode::InvalidPathname, 0, kIsDirectory);
    if (!*error)
        return file;
    // The caller gets no handle, so the descriptor has to be closed here. The error is raised
    // already, so this close cannot disturb the errno in it.
    close(file);
    return kStavlex_FileIO_Invalid;
}

Stavlex_FileIO_Handle Stavlex_FileIO_SyncFileFromNativeHandle(uint32_t nativeHandle, uint32_t nativeHandleType)
{
    // 0xFFFFFFFF turns into -1 and is refused. No error is raised: the invalid handle is the
    // answer.
    const bool isDescriptor = nativeHandleType == kStavlex_FileIO_Descriptor && int32_t(nativeHandle) >= 0;
    return isDescriptor ? nativeHandle : kStavlex_FileIO_Invalid;
}

uint64_t Stavlex_FileIO_SyncRead(Stavlex_FileIO_Handle file, uint64_t offset, void* buffer, uint64_t size,
                                 Stavlex_ErrorState* error)
{
    // Refused even for a size of 0.
    if (!buffer)
        error->RaiseInvalidArgument();
    if (!CheckHandle(file, *error))
        return 0;
    char* const bytes = static_cast<char*>(buffer);
    const auto read = [=](uint64_t position, uint64_t done, size_t piece)
    { return pread(int(file), bytes + done, piece, position); };
    return TransferAll(offset, size, *error, read);
}

uint64_t Stavlex_FileIO_SyncWrite(Stavlex_FileIO_Handle file, uint64_t offset, const void* buffer, uint64_t size,
                                  Stavlex_ErrorState* error)
{
    if (!buffer)
        error->RaiseInvalidArgument();
    if (!CheckHandle(file, *error))
        return 0;
    const char* const bytes = static_cast<const char*>(buffer);
    const auto write = [=](uint64_t position, uint64_t done, size_t piece)
    { return pwrite(int(file), bytes + done, piece, position); };
    return TransferAll(offset, size, *error, write);
}

void Stavlex_FileIO_SyncFlush(Stavlex_FileIO_Handle file, Stavlex_ErrorState* error)
{
    if (CheckHandle(file, *error) && fsync(int(file)) != 0)
        error->Raise(Stavlex_ErrorCode::IOError, errno);
}

void Stavlex_FileIO_SyncSetFileSize(Stavlex_FileIO_Handle file, uint64_t size, Stavlex_ErrorState* error)
{
    // Growing fills the new part with zeros; shrinking cuts off the end.
    if (CheckHandle(file, *error) && RetryWhileInterrupted([=] { return ftruncate(int(file), size); }) != 0)
        error->Raise(Stavlex_ErrorCode::IOError, errno);
}

uint64_t Stavlex_FileIO_SyncGetFileSize(Stavlex_FileIO_Handle file, Stavlex_ErrorState* error)
{
    struct stat status;
    if (!CheckHandle(file, *error))
        return 0;
    if (fstat(int(file), &status) == 0)
        return status.st_size;
    error->Raise(Stavlex_ErrorCode::IOError, errno);
    // An empty file gives 0 as well; the error state tells the two apart.
    return 0;
}

void Stavlex_FileIO_SyncClose(Stavlex_FileIO_Handle file, Stavlex_ErrorState* error)
{
    // An interrupted close has closed the descriptor: another try could hit a file that has just been opened.
    if (CheckHandle(file, *error) && close(int(file)) != 0 && errno != EINTR)
        error->Raise(Stavlex_ErrorCode::IOError, errno);
}

/*
 * Serves files and folders with POSIX calls. An open file is nothing more than a descriptor kept
 * in the entry's openHandle, so Open has to come before Read, Write and Seek, and Close empties
 * the handle. Size and date come from that descriptor while the file is open; questions such as
 * IsFile or Exists go by the path. Methods that go through Succeeded also leave the reason of a
 * failure in the entry's error. Listing walks the folder tree depth first with one shared path
 * string, and recursive deletion and the lock check of a folder are built on it.
 */
#include "Runtime/Files/LocalFileSystem.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/File.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/Console.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <utime.h>

namespace
{
/// One write call of the system takes at most this much.
constexpr uint64_t kLargestWrite = 0x7FFFFFFF;

FileSystemError ErrorFromErrno(int number)
{
    switch (number)
    {
    case 0:
        return kFileErrorNone;
    case EPERM:
    case EACCES:
    case EROFS:
        return kFileErrorAccessDenied;
    case ENOENT:
        return kFileErrorNotFound;
    case EEXIST:
        return kFileErrorAlreadyExists;
    case EXDEV:
        return kFileErrorCrossDevice;
    default:
        return kFileErrorUnknown;
    }
}

bool Succeeded(FileSystemEntry& entry, bool success)
{
    // Reads errno, so no other call may come between the system call and this one. Success clears
    // an older error.
    entry.error = success ? kFileErrorNone : ErrorFromErrno(errno);
    return success;
}

/// Repeats a system call for as long as a signal interrupts it.
template <class Call>
auto Uninterrupted(Call call)
{
    // Fits only calls that return -1 on failure. errno counts only then, since a successful call
    // may leave an old value in it.
    decltype(call()) result;
    do
        result = call();
    while (result == -1 && errno == EINTR);
    return result;
}

// The open record is the descriptor itself, raised by one so that none is null.
int GetDescriptor(const FileSystemEntry& entry)
{
    // A null handle gives -1, which the system refuses as a descriptor. Descriptor 0 is stored as
    // 1 and comes back as 0.
    return int(reinterpret_cast<intptr_t>(entry.openHandle)) - 1;
}

void SetDescriptor(FileSystemEntry& entry, int descriptor)
{
    // A failed open passes -1, which becomes null, so the entry counts as closed.
    entry.openHandle = reinterpret_cast<void*>(intptr_t(descriptor) + 1);
}

bool GetStatus(const char* path, struct stat& status)
{
    return stat(path, &status) == 0;
}

/// The status of an open file is its own, whatever lies at its path by now.
bool GetStatus(const FileSystemEntry& entry, struct stat& status)
{
    return entry.openHandle ? fstat(GetDescriptor(entry), &status) == 0 : GetStatus(entry.Path(), status);
}
} // namespace

// --- Open files ---

bool LocalFileSystem::Open(FileSystemEntry& entry, FileMode mode, uint32_t)
{
    // Indexed by mode, so the order must match the values of FileMode. Only the second set empties
    // an existing file. The check against kFileModeAppend keeps the index in range.
    constexpr int kFlags[] = {O_RDONLY, O_WRONLY | O_CREAT | O_TRUNC, O_RDWR, O_WRONLY | O_CREAT | O_APPEND};
    const auto open = [&](int flags)
    { return Uninterrupted([&] { return ::open(entry.Path(), flags | O_CLOEXEC, 0666); }); };

    Register(entry);
    if (mode > kFileModeAppend)
        return NotSupported(entry);
    // Read-write keeps the contents of a file that exists; only when nothing is there does a
    // second call create one.
    int descriptor = open(kFlags[mode]);
    if (descriptor == -1 && mode == kFileModeReadWrite && errno == ENOENT)
        descriptor = open(O_RDWR | O_CREAT);
    SetDescriptor(entry, descriptor);
    if (!Succeeded(entry, descriptor != -1))
        return false;
    // O_APPEND sends each write to the end by itself. The seek is for GetPosition, which would
    // otherwise report 0 until the first write.
    if (mode == kFileModeAppend)
        Seek(entry, 0, kSeekEnd);
    return true;
}

bool LocalFileSystem::Close(FileSystemEntry& entry)
{
    const int descriptor = GetDescriptor(entry);
    // Cleared whatever close returns, so a second Close finds -1, does nothing and succeeds.
    entry.openHandle = nullptr;
    // After an interrupted close the descriptor is gone, and may belong to another thread already.
    return descriptor == -1 || Succeeded(entry, close(descriptor) == 0 || errno == EINTR);
}

bool LocalFileSystem::Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t)
{
    const ssize_t count = Uninterrupted([&] { return read(GetDescriptor(entry), buffer, size); });
    bytesRead = std::max<ssize_t>(count, 0);
    // At the end of the file the result is false but the error is none, which tells it apart from
    // a failed read.
    return Succeeded(entry, count >= 0) && count > 0;
}

bool LocalFileSystem::ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer,
                             uint64_t& bytesRead, uint32_t flags)
{
    // Moves the descriptor's one position and leaves it behind the bytes read, so two threads must
    // not read through the same entry at once.
    return Seek(entry, position, kSeekBegin) && Read(entry, size, buffer, bytesRead, flags);
}

bool LocalFileSystem::Write(FileSystemEntry& entry, uint64_t size, const void* data, uint64_t& bytesWritten)
{
    bytesWritten = 0;
    const char* next = static_cast<const char*>(data);
    do
    {
        // A disk that is nearly full takes a part, and refuses the rest.
        const uint64_t wanted = std::min(size, kLargestWrite);
        // The call may take less than it was offered, and the loop goes on after that part.
        // 5368709120 bytes need at least three calls: 2147483647 twice, then 1073741826.
        const ssize_t count = Uninterrupted([&] { return write(GetDescriptor(entry), next, wanted); });
        if (!Succeeded(entry, count >= 0))
        {
            // A failure reports nothing written, even if earlier rounds have already put bytes
            // into the file.
            bytesWritten = 0;
            return false;
        }
        bytesWritten += count;
        next += count;
        size -= count;
    } while (size > 0);
    return true;
}

bool LocalFileSystem::Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin)
{
    const int whence = origin == kSeekEnd ? SEEK_END : origin == kSeekCurrent ? SEEK_CUR : SEEK_SET;
    return lseek(GetDescriptor(entry), offset, whence) >= 0;
}

uint64_t LocalFileSystem::GetPosition(FileSystemEntry& entry)
{
    return entry.openHandle ? lseek(GetDescriptor(entry), 0, SEEK_CUR) : 0;
}

bool LocalFileSystem::SetLength(FileSystemEntry& entry, uint64_t length)
{
    // Goes by the path, so the file need not be open. Growing it adds zero bytes.
    return truncate(entry.Path(), length) == 0;
}

uint64_t LocalFileSystem::GetSize(FileSystemEntry& entry)
{
    struct stat status;
    // An empty file and one that can't be examined both give 0.
    return GetStatus(entry, status) ? status.st_size : 0;
}

// --- What lies at a path ---

core::string LocalFileSystem::ToAbsolutePath(core::string_ref path)
{
    if (IsAbsolutePath(path))
        return core::string(path);
    if (!path.starts_with("~"))
        return AppendPathName(GetFileSystem()->GetCurrentDirectory(), path);

    // HOME goes before the user database. Only the tilde is dropped: with HOME at /Users/me,
    // ~/Levels becomes /Users/me/Levels.
    const char* home = getenv("HOME");
    if (!home)
        if (const passwd* user = getpwuid(getuid()))
            home = user->pw_dir;
    return core::string(home ? home : "") + path.substr(1);
}

bool LocalFileSystem::IsAbsolutePath(core::string_ref path)
{
    return path.starts_with("/");
}

bool LocalFileSystem::IsDirectory(FileSystemEntry& entry)
{
    struct stat status;
    // stat follows links, so a link to a folder is a folder here. Delete has to ask IsSymLink as
    // well for that reason.
    return GetStatus(entry.Path(), status) && S_ISDIR(status.st_mode);
}

bool LocalFileSystem::IsFile(FileSystemEntry& entry)
{
    struct stat status;
    // Whatever exists and is no folder counts, pipes and devices too.
    return GetStatus(entry.Path(), status) && !S_ISDIR(status.st_mode);
}

bool LocalFileSystem::IsSymLink(FileSystemEntry& entry)
{
    struct stat status;
    return lstat(entry.Path(), &status) == 0 && S_ISLNK(status.st_mode);
}

bool LocalFileSystem::IsReadOnly(FileSystemEntry& entry)
{
    struct stat status;
    // Only the owner's write bit matters. A missing path is not read-only.
    return lstat(entry.Path(), &status) == 0 && !(status.st_mode & S_IWUSR);
}

bool LocalFileSystem::IsReplaced(const FileSystemEntry& openFile)
{
    // Device and inode together identify a file, as inode numbers repeat between volumes. After a
    // rename over the path, the path has another inode while the descriptor keeps the old one. If
    // either can't be examined, the file counts as replaced.
    struct stat own, found;
    return !GetStatus(openFile, own) || !GetStatus(openFile.Path(), found) || own.st_dev != found.st_dev ||
           own.st_ino != found.st_ino;
}

DateTime LocalFileSystem::GetLastModified(FileSystemEntry& entry)
{
    struct stat status;
    return GetStatus(entry, status) ? DateTime::FromUnixSeconds(status.st_mtime) : DateTime();
}

bool LocalFileSystem::Exists(FileSystemEntry& entry)
{
    return access(entry.Path(), F_OK) == 0;
}

bool LocalFileSystem::IsLocked(FileSystemEntry& entry)
{
    if (IsDirectory(entry))
    {
        dynamic_array<FileEntryInfo> found;
        uint64_t totalSize = 0;
        // A folder is locked as soon as one file at any depth is. The listing goes down by itself,
        // so the folders in it are passed over.
        Enumerate(entry.Path(), found, true, totalSize, 0);
        return std::any_of(found.begin(), found.end(),
                           [](const FileEntryInfo& info)
                           { return !info.isDirectory && FileSystemEntry(info.path).IsLocked(); });
    }
    if (!Exists(entry))
        return false;

    File file;
    // A file that exists but can't be opened for reading counts as locked.
    if (!file.Open(entry, kFileModeRead))
        return true;
    // The lock is tried through a descriptor of its own, so that one held by this process shows as well.
    const int descriptor = GetDescriptor(file.GetEntry());
    // An exclusive request fails against a shared lock too, and LOCK_NB makes it answer at once
    // instead of waiting.
    return Uninterrupted([&] { return flock(descriptor, LOCK_EX | LOCK_NB); }) != 0;
}

bool LocalFileSystem::Lock(FileSystemEntry& entry, FileLockOperation operation)
{
    // Looks up the descriptor at each call, because the Open below may only just have set it.
    const auto lock = [&](int how) { return Uninterrupted([&] { return flock(GetDescriptor(entry), how); }) == 0; };

    // Unlocking closes the entry, and so does a failed attempt below. A lock that is granted
    // leaves it open, since closing the descriptor would give the lock up.
    if (operation == kFileUnlock)
        return entry.openHandle && lock(LOCK_UN) && Close(entry);

    // Read-write mode creates a missing file, so a lock file need not be there beforehand.
    if (!entry.openHandle && !Open(entry, kFileModeReadWrite, 1))
    {
        Close(entry);
        return false;
    }
    if (lock((operation == kFileLockShared ? LOCK_SH : LOCK_EX) | LOCK_NB))
        return true;
    Close(entry);
    return false;
}

// --- Changing it ---

bool LocalFileSystem::CreateFile(FileSystemEntry& entry)
{
    // O_EXCL makes this fail when anything lies at the path already, so an existing file is
    // neither opened nor emptied.
    const int descriptor = open(entry.Path(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    return descriptor != -1 && close(descriptor) == 0;
}

bool LocalFileSystem::CreateDirectory(FileSystemEntry& entry)
{
    // Makes one level only, so the parent must exist. A folder that is there already gives false
    // with kFileErrorAlreadyExists.
    return Succeeded(entry, mkdir(entry.Path(), 0755) == 0);
}

bool LocalFileSystem::Delete(FileSystemEntry& entry, bool recursive)
{
    // A link to a folder is removed itself. Going into it would delete files that lie elsewhere.
    if (!IsDirectory(entry) || IsSymLink(entry))
        return unlink(entry.Path()) == 0;

    if (recursive)
    {
        dynamic_array<FileEntryInfo> found;
        uint64_t totalSize = 0;
        // Lists one level, and each child clears its own contents, because rmdir takes only an
        // empty folder. A child that could not be deleted makes the rmdir below fail, so its own
        // result isn't needed.
        Enumerate(entry.Path(), found, false, totalSize, 0);
        for (const FileEntryInfo& info : found)
            FileSystemEntry(info.path).Delete(kRecursive);
    }
    return rmdir(entry.Path()) == 0;
}

bool LocalFileSystem::ResolveRealPath(FileSystemEntry& entry, FileSystemEntry& resolved)
{
    // Fails unless the whole path exists. Without a buffer realpath allocates the result, which
    // has to be freed here.
    char* path = realpath(entry.Path(), nullptr);
    if (!path)
        return false;
    resolved.Set(path);
    free(path);
    return true;
}

bool LocalFileSystem::SetReadOnly(FileSystemEntry& entry, bool readOnly)
{
    constexpr mode_t kWriteBits = S_IWUSR | S_IWGRP | S_IWOTH;
    struct stat status;
    if (lstat(entry.Path(), &status) != 0)
        return false;
    // The two directions don't mirror each other: 0664 becomes 0444, and going back gives 0644,
    // since only the owner regains the write bit.
    const mode_t mode = status.st_mode & 0777;
    return chmod(entry.Path(), readOnly ? mode & ~kWriteBits : mode | S_IWUSR) == 0;
}

bool LocalFileSystem::Touch(FileSystemEntry& entry)
{
    return utime(entry.Path(), nullptr) == 0;
}

bool LocalFileSystem::SetLastModified(FileSystemEntry& entry, DateTime time)
{
    const time_t seconds = time.ToUnixSeconds();
    // The access time is set along with the modification time.
    const utimbuf times = {seconds, seconds};
    return utime(entry.Path(), &times) == 0;
}

bool LocalFileSystem::Copy(FileSystemEntry& source, FileSystemEntry& destination)
{
    constexpr uint64_t kChunkSize = 65536;

    struct stat status, old;
    const bool isOnDisk = GetStatus(source.Path(), status);
    if (isOnDisk && !S_ISREG(status.st_mode))
        return false; // a pipe would wait for somebody to write
    // Two names may lead to the same file, which opening it as the destination would empty.
    if (isOnDisk && GetStatus(destination.Path(), old) && status.st_dev == old.st_dev && status.st_ino == old.st_ino)
        return false;

    File from, to;
    if (!from.Open(source, kFileModeRead) || !to.Open(destination, kFileModeWrite))
        return false;

    // The length is taken once: a source that grows meanwhile is copied up to its old length, and
    // one that shrinks gives a count of 0 and fails the copy. 150000 bytes go over as 65536, 65536
    // and 18928; an empty file skips the loop.
    uint64_t left = from.GetSize(), count, written;
    dynamic_array<char> chunk(kMemFile);
    chunk.resize_uninitialized(std::min(left, kChunkSize));
    bool isWhole = true;
    for (; isWhole && left > 0; left -= count)
        isWhole = from.Read(std::min<uint64_t>(left, chunk.size()), chunk.data(), count) && count > 0 &&
                  to.Write(count, chunk.data(), written) && written == count;
    // Closed by hand before the result is judged, because a failed write may show only at closing.
    if (!to.Close() || !isWhole)
    {
        destination.Delete(); // others would take the piece for the whole
        return false;
    }

    // Files from the player data archive have no permissions.
    return !isOnDisk || Succeeded(destination, chmod(destination.Path(), status.st_mode & 07777) == 0);
}

bool LocalFileSystem::Move(FileSystemEntry& source, FileSystemEntry& destination)
{
    const core::string from = ToAbsolutePath(source.Path());
    const core::string to = ToAbsolutePath(destination.Path());
    // rename replaces a file at the destination in one step. It can't cross volumes: then nothing
    // moves, and the source's error is kFileErrorCrossDevice.
    return Succeeded(source, rename(from.c_str(), to.c_str()) == 0);
}

// --- Listing a folder ---

namespace
{
/// A directory whose contents are being listed, and the one that it was found in.
struct OpenDirectory
{
    dev_t device;
    ino_t number;
    // Null for the folder where the listing began. Each record lives on the stack of its List
    // call, so the chain holds just the folders that are open now.
    const OpenDirectory* parent;

    bool IsInside(const struct stat& directory) const
    {
        // With /a/b being listed, a link in it that leads to /a matches the second record, so it
        // is listed but not entered.
        for (const OpenDirectory* open = this; open; open = open->parent)
            if (open->device == directory.st_dev && open->number == directory.st_ino)
                return true;
        return false;
    }
};

// What one whole walk shares. List opens a folder and hands each name to Add, which records it and
// calls List again for a subfolder.
struct Enumeration
{
    dynamic_array<FileEntryInfo>& found;
    uint64_t& totalSize;
    const bool isRecursive;
    const uint32_t filterFlags;

    bool List(core::string& path, const OpenDirectory* parent) const;
    void Add(core::string& path, core::string_ref name, const OpenDirectory& directory) const;
};

/// Leaves the path as it was, except for a slash at its end.
bool Enumeration::List(core::string& path, const OpenDirectory* parent) const
{
    DIR* stream = opendir(path.c_str());
    if (!stream)
        return false;
    struct stat status = {};
    // Asks the opened stream, not the path, so the identity is that of the folder being read.
    fstat(dirfd(stream), &status);
    const OpenDirectory directory = {status.st_dev, status.st_ino, parent};

    if (!path.ends_with("/"))
        path += '/';
    const size_t length = path.size();
    while (const dirent* item = readdir(stream))
    {
        const core::string_ref name = item->d_name;
        if (name != "." && name != "..")
            Add(path += name, name, directory);
        // Cuts off the name and the slash that a nested List leaves: /a/ grows to /a/b, comes back
        // as /a/b/ and is /a/ again for the next name.
        path.resize(length);
    }
    closedir(stream);
    return true;
}

void Enumeration::Add(core::string& path, core::string_ref name, const OpenDirectory& directory) const
{
    struct stat link = {}, status = {};
    // lstat sees the link itself, stat its target. A link without a target leaves status at zeros,
    // so it is listed as a file with a default date.
    lstat(path.c_str(), &link);
    const bool isKnown = GetStatus(path.c_str(), status);
    const bool isDirectory = S_ISDIR(status.st_mode), isHidden = name[0] == '.';
    // Returning here also keeps the walk out of a folder that is filtered.
    if (IsFilteredFromEnumeration(name, isDirectory, isHidden, filterFlags))
        return;

    if (filterFlags & kSumFileSizes)
        totalSize += isDirectory ? 0 : status.st_size;
    else
        found.push_back({path, isKnown ? DateTime::FromUnixSeconds(status.st_mtime) : DateTime(), isDirectory,
                         S_ISLNK(link.st_mode), isHidden});

    // A link may lead back to where it was found. What must not be read is left out.
    if (isRecursive && isDirectory && !directory.IsInside(status))
        List(path, &directory);
}
} // namespace

bool LocalFileSystem::Enumerate(const char* directory, dynamic_array<FileEntryInfo>& found, bool recursive,
                                uint64_t& totalSize, uint32_t filterFlags)
{
    core::string path = directory;
    // Adds to found and totalSize without clearing them, so the caller sets their start. False
    // means that the top folder could not be opened; a subfolder that can't be opened doesn't
    // change the result.
    return Enumeration{found, totalSize, recursive, filterFlags}.List(path, nullptr);
}

// --- Known folders, and room on the disk ---

core::string LocalFileSystem::GetApplicationFolder()
{
    return core::string(DeleteLastPathNameComponent(GetApplicationPath()));
}

core::string LocalFileSystem::GetApplicationDataFolder()
{
    return AppendPathName(GetApplicationFolder(), "Data");
}

core::string LocalFileSystem::GetManagedFolder()
{
    return AppendPathName(GetApplicationDataFolder(), "Managed");
}

core::string LocalFileSystem::GetCachesFolder()
{
    core::string folder = GetUserDataFolder();
    if (folder.empty())
        return folder;
    folder = AppendPathName(folder, "Caches");
    ::CreateDirectoryRecursive(folder);
    return folder;
}

core::string LocalFileSystem::GetUserConfigFolder()
{
    const char* home = getenv("HOME");
    if (!home || !*home)
        return core::string();
    core::string folder = AppendPathName(home, ".config/quarn3d");
    struct stat status;
    // The path comes back even if the folder can't be made; only a missing home gives an empty
    // one. Mode 0700 keeps the folder to its user.
    if (!GetStatus(folder.c_str(), status) || !S_ISDIR(status.st_mode))
    {
        PrintfConsole("Creating user config folder: %s\n", folder.c_str());
        mkdir(folder.c_str(), 0700);
    }
    return folder;
}

bool LocalFileSystem::GetAvailableDiskSpace(const char* path, uint64_t& bytes)
{
    struct statvfs volume;
    if (statvfs(path, &volume) != 0)
    {
        PrintfConsole("statvfs failed with errno=%d; path was %s\n", errno, path);
        return false;
    }
    // f_bavail counts the blocks open to ordinary users, in units of f_frsize. It is widened
    // before the product: 262144000 blocks of 4096 bytes make 1073741824000, which is past 32
    // bits.
    bytes = uint64_t(volume.f_bavail) * volume.f_frsize;
    return true;
}

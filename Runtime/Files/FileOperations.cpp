/*
 * Does file work by path: most functions resolve the path, build a short-lived FileSystemEntry
 * from it and ask that entry, or a File opened on it. Nothing is remembered between calls; the
 * file system is fetched anew through GetFileSystem. Both moves end in MoveWithRetries and differ
 * in what they check before. Reading and writing whole files discard a partial result, so that
 * callers get all or nothing. RaiseOpenFileLimit stands apart, as it changes a limit of the
 * process and touches no path.
 */
#include "Runtime/Files/FileOperations.h"

#include "Runtime/Core/GUID.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/File.h"
#include "Runtime/Files/LocalFileSystem.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/Thread.h"

#include <algorithm>
#include <cerrno>
#include <sys/resource.h>

using core::string;
using core::string_ref;

namespace
{
// With a pause between attempts but none after the last, 20 attempts wait 19 times 0.1 seconds,
// 1.9 in all, besides the time the moves take.
constexpr int kMoveAttempts = 20;
constexpr double kSecondsBetweenMoves = 0.1;

constexpr rlim_t kOpenFiles = 10240;

bool MoveWithRetries(string_ref from, string_ref to)
{
    if (from.empty() || to.empty())
        return false;
    FileSystemEntry source(ResolvePath(from)), destination(ResolvePath(to));
    for (int attempt = 1;; ++attempt)
    {
        // The handler leaves the reason for a failure in source.error, which decides below whether
        // another attempt is worthwhile.
        if (source.handler && source.handler->Move(source, destination))
            return true;
        // Rights and missing files don't come by waiting.
        if (attempt == kMoveAttempts || source.error != kFileErrorUnknown)
            return false;
        Thread::Sleep(kSecondsBetweenMoves);
    }
}
} // namespace

string ResolvePath(string_ref path)
{
    VirtualFileSystem* fileSystem = GetFileSystem();
    // Without a file system the path comes back as it was given, so callers need no check of their
    // own.
    return fileSystem ? fileSystem->ToAbsolutePath(path) : string(path, kMemTempAlloc);
}

string MakeAbsolutePath(string_ref path)
{
    string converted(path, kMemTempAlloc);
    // Changes the copy in place, before it is resolved, so that the file system sees one kind of
    // separator.
    ConvertBackslashes(converted.data());
    return converted.empty() ? converted : ResolvePath(converted);
}

string ResolveSymbolicLink(string_ref path)
{
    FileSystemEntry link(ResolvePath(path)), target;
    const bool isResolved = link.IsSymLink() && link.ResolveRealPath(target);
    // When the path is no link, or the link leads nowhere, the path is returned as given, not in
    // its resolved form.
    return string(isResolved ? target.Path() : path, kMemTempAlloc);
}

string GetApplicationPath()
{
    // The file system must exist already; there is no fallback here as there is in ResolvePath.
    return GetFileSystem()->GetLocalFileSystem().GetApplicationPath();
}

string GetApplicationFolder()
{
    return GetFileSystem()->GetLocalFileSystem().GetApplicationFolder();
}

bool IsPathHandled(string_ref path)
{
    VirtualFileSystem* fileSystem = GetFileSystem();
    FileSystemHandler* handler = fileSystem ? fileSystem->GetHandlerForPath(path) : nullptr;
    // Being chosen for the path is not enough: the handler must also claim it as its own.
    return handler && handler->OwnsPath(path);
}

bool IsAbsoluteFilePath(string_ref path)
{
    return GetFileSystem() && GetFileSystem()->IsAbsolutePath(path);
}

bool IsFileOrDirectoryCreated(string_ref path)
{
    // The empty path is ruled out before resolving, so that it counts as missing whatever it would
    // resolve to.
    return !path.empty() && FileSystemEntry(ResolvePath(path)).Exists();
}

bool IsFileCreated(string_ref path)
{
    return !path.empty() && FileSystemEntry(ResolvePath(path)).IsFile();
}

bool IsDirectoryCreated(string_ref path)
{
    return FileSystemEntry(ResolvePath(path)).IsDirectoryCreated();
}

bool IsParentDirectoryCreated(string_ref path)
{
    const string resolved = ResolvePath(path);
    const string_ref parent = DeleteLastPathNameComponent(resolved);
    // An empty parent means that no folder stands above the path, so none can be missing.
    return parent.empty() || IsDirectoryCreated(parent);
}

bool IsFileLocked(string_ref path)
{
    return FileSystemEntry(path).IsLocked();
}

uint64_t GetFileLength(string_ref path)
{
    return FileSystemEntry(ResolvePath(path)).GetSize();
}

bool CreateDirectory(string_ref path)
{
    const string resolved = ResolvePath(path);
    if (resolved.empty())
        return true;
    FileSystemEntry entry(resolved);
    // Whatever stands there decides: a folder is a success, a file of that name a failure.
    if (entry.Exists())
        return entry.IsDirectory();
    if (entry.CreateDirectory())
        return true;
    // Another thread or process may have been quicker.
    if (entry.error == kFileErrorAlreadyExists && entry.IsDirectory())
        return true;

    VirtualFileSystem* fileSystem = GetFileSystem();
    const string reason = fileSystem ? fileSystem->GetLocalFileSystem().GetLastErrorText() : string();
    const string currentFolder(fileSystem ? fileSystem->GetCurrentDirectory() : string_ref());
    PrintfConsole("CreateDirectory '%s' failed: %s (current dir: %s)\n", resolved.c_str(), reason.c_str(),
                  currentFolder.c_str());
    return false;
}

bool CreateDirectoryRecursive(string_ref path)
{
    const string_ref parent = DeleteLastPathNameComponent(path);
    // Climbs to the nearest folder that exists and creates on the way back. For "a/b/c" with only
    // "a" present, the call for "a/b" finds its parent and creates "a/b"; then "a/b/c" follows.
    // The first failure ends it all.
    if (!parent.empty() && !IsDirectoryCreated(parent) && !CreateDirectoryRecursive(parent))
        return false;
    return CreateDirectory(path);
}

bool EnsureDirectoryExists(string_ref path, bool recursive)
{
    // A file of that name gives false, and no attempt is made to create the folder.
    if (IsFileOrDirectoryCreated(path))
        return IsDirectoryCreated(path);
    return recursive ? CreateDirectoryRecursive(path) : CreateDirectory(path);
}

bool EnsureFileExists(string_ref path)
{
    FileSystemEntry entry(ResolvePath(path));
    // A file that exists is left as it is, with its contents.
    return entry.Exists() ? !entry.IsDirectory() : entry.CreateFile();
}

bool DeleteFileOrDirectory(string_ref path)
{
    return FileSystemEntry(ResolvePath(path)).Delete(kRecursive);
}

bool DeleteIfExists(string_ref path, bool recursive)
{
    FileSystemEntry entry(ResolvePath(path));
    // False also when there was nothing to delete, so it does not by itself mean that something is
    // still there.
    return entry.Exists() && entry.Delete(recursive);
}

bool MoveFileOrDirectory(string_ref from, string_ref to)
{
    if (!IsParentDirectoryCreated(to))
        return false;
    // On some disks a folder exists under its new name already when only the case of letters changes.
    const bool isRenamedInCase = core::ToLower(from) == core::ToLower(to);
    // "Assets" to "assets" goes through even if the new name is reported as a folder, because that
    // is the source itself. "Assets" to "Backup" is refused when Backup is a folder.
    if (!isRenamedInCase && IsDirectoryCreated(to))
        return false;
    return MoveWithRetries(from, to);
}

bool MoveFileReplacing(string_ref from, string_ref to)
{
    // Just the source is checked here; the destination and its parent are left to the move itself.
    if (IsDirectoryCreated(from))
    {
        LogError("Path %s is a directory", string(from, kMemTempAlloc).c_str());
        return false;
    }
    return MoveWithRetries(from, to);
}

bool ReadTextFile(string& text, string_ref path)
{
    text.clear();
    File file;
    if (!file.Open(ResolvePath(path), kFileModeRead))
        return false;
    const uint64_t size = file.GetSize();
    uint64_t bytesRead = 0;
    // An empty file needs no read and is a success with an empty text, as 0 bytes were wanted and
    // 0 were read.
    if (size != 0)
    {
        text.replace(0, 0, nullptr, size);
        file.Read(size, text.data(), bytesRead);
    }
    // A partial text is dropped, so that it cannot pass for the whole file.
    if (bytesRead != size)
        text.clear();
    return bytesRead == size;
}

bool ReadFileRange(string_ref path, void* destination, uint64_t position, uint64_t size)
{
    File file;
    uint64_t bytesRead;
    return file.Open(ResolvePath(path), kFileModeRead) && file.ReadAt(position, size, destination, bytesRead) &&
           bytesRead == size;
}

bool WriteBytesToFile(const void* bytes, size_t size, string_ref path)
{
    File file;
    if (!file.Open(ResolvePath(path), kFileModeWrite))
        return false;
    uint64_t written;
    const bool isWhole = file.Write(size, bytes, written) && written == size;
    // Close is called first, whatever became of the write: it can fail too, and the file must be
    // closed before it is deleted.
    if (file.Close() && isWhole)
        return true;
    DeleteIfExists(path); // on a full disk: others would take the piece for the whole
    return false;
}

bool SetFileFlags(string_ref path, uint32_t mask, uint32_t values)
{
    return FileSystemEntry(ResolvePath(path)).SetAttributes(mask, values);
}

void GetFolderContentsAtPath(string_ref folder, std::set<string>& contents, FolderContentsNames names, string_ref base,
                             bool recursive)
{
    VirtualFileSystem* fileSystem = GetFileSystem();
    dynamic_array<FileEntryInfo> found(kMemTempAlloc);
    if (fileSystem)
        fileSystem->Enumerate(ResolvePath(folder), found, recursive, 0);
    // With kFullNames the prefix goes unused. The other two choices differ just in the folder
    // whose path is cut off the front.
    const string_ref prefix = names == kNamesFromBase ? base : fileSystem ? fileSystem->GetCurrentDirectory() : "";
    for (const FileEntryInfo& info : found)
        contents.emplace(names == kFullNames ? string_ref(info.path)
                                             : SkipPathPrefix(info.path, prefix, kPrefixAtStart, false));
}

string CreateUniqueTemporaryDirectory(string_ref base, int attempts)
{
    for (; attempts > 0; --attempts)
    {
        GUID guid;
        CreateGUID(guid);
        // The name is joined to `base` without a separator: "/tmp/cache-" gives a folder in "/tmp"
        // whose name begins with "cache-". To create it inside a folder, `base` must end with a
        // slash.
        const string path = string(base, kMemTempAlloc) + GUIDToString(guid);
        if (IsFileOrDirectoryCreated(path))
            LogWarning("Temporary cache directory '%s' exists", path.c_str());
        else if (GetFileSystem() && GetFileSystem()->CreateDirectoryRecursive(ResolvePath(path)))
            return path;
        else
            LogWarning("Failed to create temporary cache directory '%s'", path.c_str());
    }
    // Also reached at once when `attempts` is zero or negative.
    return string(kMemTempAlloc);
}

void RaiseOpenFileLimit()
{
    // The hard limit cannot be raised again once it is lowered, so it stays.
    rlimit limit;
    bool success = getrlimit(RLIMIT_NOFILE, &limit) == 0;
    // The hard limit caps the wish: with a hard limit of 4096 and a current one of 256, the new
    // value is 4096, not 10240. A current limit that is higher already is left alone.
    const rlim_t wanted = std::min(kOpenFiles, limit.rlim_max);
    if (success && limit.rlim_cur < wanted)
    {
        limit.rlim_cur = wanted;
        success = setrlimit(RLIMIT_NOFILE, &limit) == 0;
    }
    if (!success)
        PrintfConsole("setrlimit() failed with errno=%d\n", errno);
}

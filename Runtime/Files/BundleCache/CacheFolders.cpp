/*
 * Makes, cleans, moves and deletes the folders in which bundles are written before they join a
 * cache. A writer gets a folder of its own under "Temp" from GetCachingTempFolder, and
 * MoveCacheFolderReplacing later clears the destination and leaves the move itself to
 * MoveCacheFile. CleanCachingTempFolder removes what earlier writers left behind, but spares
 * folders that are still being written. The functions share no state but the disk, where other
 * players may work on the same folders at the same time.
 */
#include "Runtime/Files/BundleCache/CacheFolders.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/BundleCache/CacheLayout.h"
#include "Runtime/Files/CopyAndMove.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/System/UserHomeFolder.h"

#include <algorithm>

using core::string;
using core::string_ref;

namespace
{
constexpr int kUniqueNameAttempts = 100;
constexpr int64_t kSecondsToTakeLock = 60;

/// Another player may have made the folder a moment ago, and be about to lock it.
bool IsBeingWritten(FileSystemEntry& folder)
{
    if (FileSystemEntry(AppendPathName(folder.Path(), kCacheLockFile)).Exists())
        return folder.IsLocked();
    // A negative age means that the clock was set back; such a folder does not count as new.
    // Without a lock file, a folder changed 10 seconds ago is spared, one changed 60 seconds ago
    // is not.
    const int64_t age = (DateTime::Now().ticks - folder.GetLastModified().ticks) / DateTime::kTicksPerSecond;
    return folder.IsDirectory() && age >= 0 && age < kSecondsToTakeLock;
}
} // namespace

string GetCachesFolder(string_ref name)
{
    const string home = GetUserHomeFolder();
    return home.empty() ? home : AppendPathName(AppendPathName(home, "Library/Caches"), name);
}

string GetCachingTempFolder()
{
    const string base = CreateFolderIfMissing(GetCachesFolder("Temp"));
    if (!base.empty())
        return CreateUniqueTemporaryDirectory(base + "/", kUniqueNameAttempts);
    LogError("Failed to get Caching Temp directory!");
    return base;
}

void CleanCachingTempFolder()
{
    const string folder = GetCachesFolder("Temp");
    dynamic_array<FileEntryInfo> found(kMemTempAlloc);
    // Without a home folder nothing is enumerated, and the loop below has nothing to do.
    if (!folder.empty())
        GetFileSystem()->Enumerate(folder, found);
    for (const FileEntryInfo& info : found)
    {
        FileSystemEntry entry(info.path);
        if (!IsBeingWritten(entry))
            entry.Delete(kRecursive);
    }
}

string CreateFolderIfMissing(string_ref path)
{
    const bool isThere = !path.empty() && (IsDirectoryCreated(path) || CreateDirectoryRecursive(path));
    return string(isThere ? path : string_ref(), kMemTempAlloc);
}

bool DeleteFolderIfNoSubfolders(string_ref folder)
{
    FileSystemEntry entry(ResolvePath(folder));
    dynamic_array<FileEntryInfo> found(kMemTempAlloc);
    // Subfolders are looked for before the first file is deleted, so a folder that has one keeps
    // its files too.
    if (!GetFileSystem()->Enumerate(entry.Path(), found) ||
        std::any_of(found.begin(), found.end(), [](const FileEntryInfo& info) { return info.isDirectory; }))
        return false;
    for (const FileEntryInfo& info : found)
        FileSystemEntry(info.path).Delete();
    return entry.Delete(); // fails when another player has added a folder since
}

bool MoveCacheFile(string_ref from, string_ref to)
{
    FileSystemEntry source(ResolvePath(from)), destination(ResolvePath(to));
    if (destination.Exists())
    {
        LogError("Unable to move cache file '%s' to '%s': destination exists", source.Path(), destination.Path());
        return false;
    }
    if (MoveFileOrDirectory(source, destination)) // caches may lie on another disk
        return true;
    LogError("Unable to move cache file '%s' to '%s': error code - %d", source.Path(), destination.Path(),
             source.error);
    return false;
}

bool MoveCacheFolderReplacing(string_ref from, string_ref to)
{
    FileSystemEntry destination(ResolvePath(to));
    // The lock is tested first, so that a folder in use loses none of its files. A plain file at
    // the new place is not deleted here; MoveCacheFile finds it and refuses.
    if (destination.IsDirectoryCreated() && (destination.IsLocked() || !destination.Delete(kRecursive)))
        return false;
    CreateFolderIfMissing(DeleteLastPathNameComponent(to));
    return MoveCacheFile(from, to);
}

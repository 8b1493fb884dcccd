/*
 * Copies and moves entries, also between different handlers. A copy compares the real paths first,
 * then descends folder by folder; files go through their handler when both sides share it, and
 * through a buffer otherwise. A move tries a plain rename first. If that fails, it may build a
 * copy beside the destination, swap it in with MoveIntoPlace, and set the source aside. Until the
 * last step the old data exists under a backup name, so that each step can be undone.
 */
#include "Runtime/Files/CopyAndMove.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/File.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

static bool IsSameOrInside(const core::string& path, const core::string& folder)
{
    // The added slash stops at whole names: "/a/database" begins with "/a/data", but does not lie
    // inside it. Both paths must be normalized alike.
    return path == folder || core::BeginsWith(path, folder + "/");
}

// --- Copying ---

/// Follows the links. If the path does not exist yet, its nearest folder decides.
static core::string GetRealPath(const FileSystemEntry& entry)
{
    const core::string path = NormalizePath(ResolvePath(entry.Path()));
    FileSystemEntry real;
    // Climbs until a folder resolves, then puts the rest back on. For "/link/new/file", where only
    // "/link" exists and leads to "/disk", the result is "/disk/new/file".
    for (core::string_ref there = path; !there.empty(); there = DeleteLastPathNameComponent(there))
        if (FileSystemEntry(there).ResolveRealPath(real))
            return NormalizePath(real.Path() + core::string(path.substr(there.size())));
    return path;
}

static bool CopyBytes(FileSystemEntry& source, FileSystemEntry& destination)
{
    constexpr uint64_t kLargestStep = 64 * 1024;
    File input, output;
    if (!input.Open(source, kFileModeRead) || !output.Open(destination, kFileModeWrite))
        return false;
    const uint64_t size = input.GetSize();
    dynamic_array<uint8_t> buffer(kMemTempAlloc);
    // The buffer is no larger than the file: 150000 bytes go in steps of 65536, 65536 and 18928.
    // An empty file skips the loop and still counts as copied, since 0 equals 0.
    buffer.resize_uninitialized(std::min(size, kLargestStep));
    uint64_t copied = 0, bytesRead, written;
    while (copied < size && input.Read(buffer.size(), buffer.data(), bytesRead) && bytesRead > 0 &&
           output.Write(bytesRead, buffer.data(), written) && written == bytesRead)
        copied += bytesRead;
    // Close comes first in the test, so that it runs after a failed copy too and the file is
    // closed before it is deleted.
    if (output.Close() && copied == size)
        return true;
    destination.Delete(); // others would take the piece for the whole
    return false;
}

/// `parents`: the real paths of the folders that are being copied.
static bool CopyEntry(FileSystemEntry& source, FileSystemEntry& destination, dynamic_array<core::string>& parents)
{
    if (!source.IsDirectory())
        return source.handler == destination.handler ? source.handler->Copy(source, destination)
                                                     : CopyBytes(source, destination);
    const core::string realPath = GetRealPath(source);
    dynamic_array<FileEntryInfo> found(kMemTempAlloc);
    uint64_t totalSize = 0;
    // The list is read before the destination is created, so a folder that cannot be listed leaves
    // no empty one behind. It covers one level; deeper ones come through the recursion, which
    // checks each folder for loops.
    if (std::ranges::count(parents, realPath) || // a link leads back
        !source.handler->Enumerate(source.Path(), found, false, totalSize, 0))
        return false;
    // A failed creation is fine when a folder is there already: the contents are then merged into
    // it.
    if (!destination.CreateDirectory() && !destination.IsDirectory())
        return false; // a file stands there
    parents.push_back(realPath);
    const auto copyChild = [&](const FileEntryInfo& info)
    {
        FileSystemEntry from(info.path);
        FileSystemEntry to(AppendPathName(destination.Path(), GetLastPathNameComponent(info.path)));
        return from.handler && to.handler && CopyEntry(from, to, parents);
    };
    const bool isCopied = std::ranges::all_of(found, copyChild);
    // Leaves just the folders above the current one in the list. Two links side by side to the
    // same folder are therefore both copied, while a link to a folder above is refused.
    parents.pop_back();
    return isCopied;
}

bool CopyFileOrDirectory(FileSystemEntry& source, FileSystemEntry& destination, ExistingDestination existing)
{
    const core::string from = GetRealPath(source), to = GetRealPath(destination);
    // Copying "/a" into "/a/b" would keep feeding itself. The reverse matters when the destination
    // is deleted first: replacing "/a" with "/a/b" would delete the source along with it.
    if (!source.handler || !destination.handler || IsSameOrInside(to, from) ||
        (existing == kReplaceAnyway && IsSameOrInside(from, to)))
        return false;
    if (existing == kReplaceAnyway)
        destination.Delete(kRecursive);
    dynamic_array<core::string> parents(kMemTempAlloc);
    return CopyEntry(source, destination, parents);
}

// --- Moving ---

/// A name beside the entry that nobody else has.
static core::string MakeNameBeside(const FileSystemEntry& entry)
{
    GUID guid;
    CreateGUID(guid);
    return core::string(entry.Path()) + "." + GUIDToString(guid);
}

/// Puts a complete copy, or the source itself, in the place of what stands there.
static bool MoveIntoPlace(FileSystemEntry& copy, FileSystemEntry& destination, FileSystemEntry& backup)
{
    // Remembered before the move, because afterwards nothing stands there. On success the backup
    // stays for the caller to delete.
    const bool isThere = destination.Exists();
    if (isThere && !destination.Move(backup))
        return false;
    if (copy.Move(destination))
        return true;
    if (isThere && !backup.Move(destination))
        LogError("Error while rolling data back after failed file move operation from '%s' to '%s'. Backup is located "
                 "at '%s'",
                 copy.Path(), destination.Path(), backup.Path());
    return false;
}

bool MoveFileOrDirectory(FileSystemEntry& source, FileSystemEntry& destination, ExistingDestination existing)
{
    const core::string from = NormalizePath(ResolvePath(source.Path()));
    const core::string to = NormalizePath(ResolvePath(destination.Path()));
    // Both directions are refused, as setting the destination aside would carry off a source that
    // lies inside it.
    if (!source.Exists() || !destination.handler || IsSameOrInside(to, from) || IsSameOrInside(from, to))
        return false;
    if (source.Move(destination))
        return true;
    const bool isElsewhere = source.error == kFileErrorCrossDevice || source.error == kFileErrorNotSupported;
    const bool mayReplace = existing == kReplaceAnyway || !destination.IsDirectoryCreated();
    // If both are on the same disk and nothing stands at the destination, a swap would only repeat
    // the rename that has just failed.
    if (!mayReplace || (!isElsewhere && !destination.Exists()))
        return false;

    // Without a need to copy, this entry is the source itself, and MoveIntoPlace renames it
    // directly.
    FileSystemEntry copy(isElsewhere ? MakeNameBeside(destination) : core::string(source.Path()));
    FileSystemEntry backup(MakeNameBeside(destination));
    FileSystemEntry oldSource(MakeNameBeside(source)); // renamed first: what can be renamed can also be deleted
    bool isMoved = (!isElsewhere || CopyFileOrDirectory(source, copy)) && MoveIntoPlace(copy, destination, backup);
    // The new data is in place by now. If the source cannot be renamed, the destination goes back
    // to the copy's name and the backup, if there is one, returns.
    if (isMoved && isElsewhere && !source.Move(oldSource))
    {
        isMoved = false;
        if (!destination.Move(copy) || (backup.Exists() && !backup.Move(destination)))
            LogError("Error while rolling data back after failed file move operation from '%s' to '%s'. Backup is "
                     "located at '%s'",
                     source.Path(), destination.Path(), backup.Path());
    }
    if (!isMoved)
    {
        // The test for isElsewhere protects the source: on the same disk `copy` names it, and it
        // would be deleted here.
        if (isElsewhere && copy.Exists() && !copy.Delete(kRecursive))
            LogError("Unable to cleanup copied data after failed file move operation from '%s' to '%s'.", source.Path(),
                     destination.Path());
        return false;
    }
    // The move is complete by now, so a leftover that cannot be deleted is logged and does not
    // make it fail.
    for (FileSystemEntry* leftover : {&backup, &oldSource})
        if (leftover->Exists() && !leftover->Delete(kRecursive))
            LogError("Unable to delete backup after file move operation from '%s' to '%s'.", source.Path(),
                     destination.Path());
    return true;
}

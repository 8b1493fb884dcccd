#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Files/FileSystemEntry.h"

#include <set>

// The everyday operations on files and folders, by path and through the virtual file system. Relative paths start at
// its current directory. Failures are answered with false, 0 or nothing; moves wait for a file that another process
// holds for a moment.

/// The path in the file system that serves it.
core::string ResolvePath(core::string_ref path);
/// Makes the path absolute, with '/' for '\'. The empty path stays empty.
core::string MakeAbsolutePath(core::string_ref path);
/// The target of a symbolic link, or the path.
core::string ResolveSymbolicLink(core::string_ref path);
core::string GetApplicationPath();
core::string GetApplicationFolder();

/// Whether any file system takes the path.
bool IsPathHandled(core::string_ref path);
/// Whether the path is complete, in whatever file system.
bool IsAbsoluteFilePath(core::string_ref path);
bool IsFileOrDirectoryCreated(core::string_ref path);
bool IsFileCreated(core::string_ref path);
bool IsDirectoryCreated(core::string_ref path);
bool IsParentDirectoryCreated(core::string_ref path);
/// Whether another process holds a lock on the file.
bool IsFileLocked(core::string_ref path);
uint64_t GetFileLength(core::string_ref path);

/// Makes the last folder of the path only. A folder that is there already is a success.
bool CreateDirectory(core::string_ref path);
bool CreateDirectoryRecursive(core::string_ref path);
bool EnsureDirectoryExists(core::string_ref path, bool recursive);
bool EnsureFileExists(core::string_ref path);

/// Deletes a folder with all that it holds.
bool DeleteFileOrDirectory(core::string_ref path);
bool DeleteIfExists(core::string_ref path, bool recursive = false);

/// Replaces a file at the destination, never a folder. Tries for two seconds.
bool MoveFileOrDirectory(core::string_ref from, core::string_ref to);
bool MoveFileReplacing(core::string_ref from, core::string_ref to);

/// Leaves the text empty when it fails.
bool ReadTextFile(core::string& text, core::string_ref path);
/// Returns false when the file ends before the range does.
bool ReadFileRange(core::string_ref path, void* destination, uint64_t position, uint64_t size);
bool WriteBytesToFile(const void* bytes, size_t size, core::string_ref path);
bool SetFileFlags(core::string_ref path, uint32_t mask, uint32_t values);

enum FolderContentsNames
{
    kNamesFromCurrentFolder,
    kNamesFromBase,
    kFullNames,
};
/// Adds the paths of what lies in the folder.
void GetFolderContentsAtPath(core::string_ref folder, std::set<core::string>& contents, FolderContentsNames names,
                             core::string_ref base, bool recursive = false);

/// Creates a folder with a name that nobody else has, which begins with `base`. Returns an empty text when all attempts
/// fail.
core::string CreateUniqueTemporaryDirectory(core::string_ref base, int attempts);

/// Lets the process keep 10240 files open, where the system allows it.
void RaiseOpenFileLimit();

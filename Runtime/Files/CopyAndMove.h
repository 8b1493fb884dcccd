#pragma once

#include "Runtime/Files/FileSystemEntry.h"

// Copies and moves of files, and of folders with all they hold, between any two places of the virtual file system: the
// disks, memory, archives.

enum ExistingDestination
{
    kKeepFolder,    ///< files are replaced; a folder is copied into the one that is there, and not moved at all
    kReplaceAnyway, ///< folders, too
};

/// False when something could not be copied; what was copied until then stays. Nothing can be copied onto or into
/// itself.
bool CopyFileOrDirectory(FileSystemEntry& source, FileSystemEntry& destination,
                         ExistingDestination existing = kKeepFolder);

/// On one disk this is one step. Otherwise the copy stands beside the destination until it is complete, and the source
/// goes last: when it fails, both are as they were. What cannot be cleaned up is told in the log.
bool MoveFileOrDirectory(FileSystemEntry& source, FileSystemEntry& destination,
                         ExistingDestination existing = kKeepFolder);

#pragma once

#include "Runtime/Files/FileSystemEntry.h"

// These copy and move files, and folders with all they hold, between any two places of the virtual file system: the
// disks, memory, archives.

enum ExistingDestination
{
    kKeepFolder,    ///< files are replaced; a folder is copied into the one that is there, and not moved at all
    kReplaceAnyway, ///< folders, too
};

/// Returns false when something could not be copied; what was copied until then stays. Nothing can be copied onto or
/// into itself.
bool CopyFileOrDirectory(FileSystemEntry& source, FileSystemEntry& destination,
                         ExistingDestination existing = kKeepFolder);

/// On one disk this is a single step. Otherwise the copy stands beside the destination until it is complete, and the
/// source goes last, so that both are as they were if it fails. The log names what cannot be cleaned up.
bool MoveFileOrDirectory(FileSystemEntry& source, FileSystemEntry& destination,
                         ExistingDestination existing = kKeepFolder);

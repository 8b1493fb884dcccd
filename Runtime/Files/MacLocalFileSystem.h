#pragma once

#include "Runtime/Files/LocalFileSystem.h"

/// Knows where the application's bundle lies, and where the user keeps files.
///
/// All else is as POSIX has it, which this host shares with the target except for one thing: files have no hidden flag
/// here. Names that begin with '.' are hidden, and no others can be. A copy replaces the file that is there; a link is
/// deleted, not what it leads to; a folder that can't be read is no empty one.
class MacLocalFileSystem : public LocalFileSystem
{
public:
    // These find what the bundle holds wherever the user has moved it since the game began.
    bool Open(FileSystemEntry& entry, FileMode mode, uint32_t options) override;
    bool Exists(FileSystemEntry& entry) override;
    bool IsFile(FileSystemEntry& entry) override;
    uint64_t GetSize(FileSystemEntry& entry) override;

    /// Returns false for a file that is not there, or that is to be hidden.
    bool SetAttributes(FileSystemEntry& entry, uint32_t mask, uint32_t values) override;
    /// If the path does not exist, the part of it that does is resolved.
    bool ResolveRealPath(FileSystemEntry& entry, FileSystemEntry& resolved) override;

    core::string GetApplicationPath() override; ///< the bundle: "/Applications/Lantern.app"
    core::string GetApplicationFolder() override;
    core::string GetApplicationDataFolder() override; ///< the bundle's "Contents"
    core::string GetManagedFolder() override;
    core::string GetExecutablePath() override;
    core::string GetCachesFolder() override;
    core::string GetUserDataFolder() override;
    core::string GetSharedDataFolder() override;
    core::string GetLastErrorText() override; ///< of the calling thread's last failed system call
};

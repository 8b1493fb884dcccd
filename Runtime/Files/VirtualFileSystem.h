#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Files/FileSystemHandler.h"
#include "Runtime/Threads/Mutex.h"
#include "Runtime/Threads/ReadWriteLock.h"

#include <memory>

class ArchiveFileSystem;
class ChainFileSystem;
class LocalFileSystem;
class MemoryFileSystem;

/// Finds the backend of every path that the engine touches. Backends are mounted and asked from the last to the first;
/// what none of them owns belongs to the default one, the local disk or the player data archive in front of it.
///
/// The engine scope creates the one file system and destroys it (GetFileSystem). Any thread may use it.
class VirtualFileSystem
{
public:
    /// Takes over the local file system that the platform supplies.
    explicit VirtualFileSystem(LocalFileSystem* local);
    ~VirtualFileSystem();

    FileSystemHandler* GetHandlerForPath(core::string_ref path);
    bool AddHandler(FileSystemHandler* handler);    ///< false when mounted already
    bool RemoveHandler(FileSystemHandler* handler); ///< false when not mounted

    core::string ToAbsolutePath(core::string_ref path);
    bool IsAbsolutePath(core::string_ref path);
    core::string ToPhysicalPath(core::string_ref path);
    core::string ToLogicalPath(core::string_ref path);
    bool GetLocalFileSystemName(core::string_ref path, core::string& localPath, uint64_t& offset, uint64_t& size);

    bool Delete(core::string_ref path, bool recursive = false);
    bool Enumerate(core::string_ref path, dynamic_array<FileEntryInfo>& found, bool recursive = false,
                   uint32_t filterFlags = 0);
    bool CreateDirectoryRecursive(core::string_ref path);

    /// Paths that begin with "mem:/" lie in memory, as long as anybody uses them.
    MemoryFileSystem& AcquireMemoryFileSystem();
    void ReleaseMemoryFileSystem();

    /// Relative paths start here: the data folder, once the player has found it. Not the process's working directory.
    /// Set at start-up, before other threads use relative paths.
    core::string SetCurrentDirectory(core::string_ref path); ///< returns the previous one
    core::string_ref GetCurrentDirectory() const { return m_CurrentDirectory; }

    LocalFileSystem& GetLocalFileSystem() { return *m_Local; }

    /// From now on, files of the archive are found in the data folder, before what lies there itself. Returns false
    /// when there is no such archive, or it cannot be read.
    bool MountPlayerData(core::string_ref dataFolder, core::string_ref archivePath);

private:
    template <class Question>
    FileSystemHandler* FindMounted(Question question);

    FileSystemHandler* m_Default;
    LocalFileSystem* m_Local;
    std::unique_ptr<ArchiveFileSystem> m_PlayerData;
    std::unique_ptr<ChainFileSystem> m_Chain; // the player data in front of the local disk

    ReadWriteLock m_HandlersLock; // guards m_Handlers and m_Default; never held while a file is touched
    dynamic_array<FileSystemHandler*> m_Handlers;

    Mutex m_MemoryMutex; // guards the count, and mounting
    std::unique_ptr<MemoryFileSystem> m_Memory;
    int32_t m_MemoryUserCount = 0;

    core::string m_CurrentDirectory;
};

/// Returns null while the engine does not run.
VirtualFileSystem* GetFileSystem();
void SetFileSystem(VirtualFileSystem* fileSystem);

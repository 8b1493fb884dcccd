/*
 * Ties the file system interface to the local disk. The class has no data of its own: what belongs
 * to an open file sits in the FileSystemEntry that callers pass in. Several folder getters build
 * on others through virtual calls, so a derived class that overrides GetApplicationPath or
 * GetUserDataFolder also moves the inherited folders that are built on them.
 */
#pragma once

#include "Runtime/Files/FileSystemHandler.h"

/// The operating system's files, by POSIX calls. Owns every path that no mounted backend claims. The platform derives
/// its own from it, which knows the folders of the application and of the user.
class LocalFileSystem : public FileSystemHandler
{
public:
    bool Open(FileSystemEntry& entry, FileMode mode, uint32_t options) override;
    // True may come with fewer bytes than asked for; false covers the end of the file as well as a
    // failure.
    bool Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags) override;
    bool ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead,
                uint32_t flags) override;
    // True only once all the bytes are written, however many system calls that takes.
    bool Write(FileSystemEntry& entry, uint64_t size, const void* data, uint64_t& bytesWritten) override;
    bool Close(FileSystemEntry& entry) override;
    bool Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin) override;
    uint64_t GetPosition(FileSystemEntry& entry) override;
    bool SetLength(FileSystemEntry& entry, uint64_t length) override;
    uint64_t GetSize(FileSystemEntry& entry) override;

    // Claims any path, so a search for the owner has to ask the other backends first.
    bool OwnsPath(core::string_ref path) override { return true; }
    core::string ToAbsolutePath(core::string_ref path) override;
    bool IsAbsolutePath(core::string_ref path) override;
    const char* GetName() override { return "Local"; }

    bool IsDirectory(FileSystemEntry& entry) override;
    bool IsFile(FileSystemEntry& entry) override;
    bool IsSymLink(FileSystemEntry& entry) override;
    bool IsReadOnly(FileSystemEntry& entry) override;
    DateTime GetLastModified(FileSystemEntry& entry) override;
    bool IsLocked(FileSystemEntry& entry) override;
    // Changes nothing and reports success, even for a path where nothing lies.
    bool SetAttributes(FileSystemEntry& entry, uint32_t mask, uint32_t values) override { return true; }

    bool CreateFile(FileSystemEntry& entry) override;
    bool CreateDirectory(FileSystemEntry& entry) override;
    // Without recursive, a folder goes only if it is empty.
    bool Delete(FileSystemEntry& entry, bool recursive) override;
    bool ResolveRealPath(FileSystemEntry& entry, FileSystemEntry& resolved) override;
    bool Lock(FileSystemEntry& entry, FileLockOperation operation) override;
    bool SetReadOnly(FileSystemEntry& entry, bool readOnly) override;
    bool Copy(FileSystemEntry& source, FileSystemEntry& destination) override;
    bool Move(FileSystemEntry& source, FileSystemEntry& destination) override;
    // Each path found begins with directory as it was given, so a relative one stays relative.
    bool Enumerate(const char* directory, dynamic_array<FileEntryInfo>& found, bool recursive, uint64_t& totalSize,
                   uint32_t filterFlags) override;
    bool Touch(FileSystemEntry& entry) override;
    bool SetLastModified(FileSystemEntry& entry, DateTime time) override;
    bool Exists(FileSystemEntry& entry) override;
    bool ResolvesRelativePath(core::string_ref path) override { return true; }

    /// Whether the path of an open file leads elsewhere by now, or nowhere.
    static bool IsReplaced(const FileSystemEntry& openFile);

    // Empty here. The application folder is its parent, and the data and managed folders follow
    // from that.
    virtual core::string GetApplicationPath() { return core::string(); }
    virtual core::string GetApplicationFolder();
    virtual core::string GetManagedFolder();
    virtual core::string GetApplicationDataFolder();
    virtual core::string GetExecutablePath() { return GetApplicationPath(); }
    virtual core::string GetCachesFolder();
    virtual core::string GetUserDataFolder() { return GetUserConfigFolder(); }
    virtual core::string GetUserConfigFolder();
    virtual core::string GetSharedDataFolder() { return core::string(); }
    virtual core::string GetLastErrorText() { return core::string(); }
    // Leaves bytes untouched when it returns false.
    virtual bool GetAvailableDiskSpace(const char* path, uint64_t& bytes);
};

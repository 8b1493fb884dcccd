#pragma once

#include "Runtime/Core/DateTime.h"
#include "Runtime/Core/String.h"
#include "Runtime/Core/StringRef.h"

#include <cstdint>

class File;
class FileAccessor;
class FileSystemHandler;

/// Why the last operation on an entry failed.
enum FileSystemError : uint32_t
{
    kFileErrorNone = 0,
    kFileErrorNotFound = 1,
    kFileErrorAlreadyExists = 7,
    kFileErrorAccessDenied = 9,
    kFileErrorCrossDevice = 10,
    kFileErrorUnknown = 14,
    kFileErrorNotSupported = 15,
};

constexpr bool kRecursive = true; ///< with all that a folder holds

enum FileLockOperation : uint32_t
{
    kFileLockShared = 1,
    kFileLockExclusive = 2,
    kFileUnlock = 8,
};

/// A path in the virtual file system, bound to the backend that owns it. Lives on the stack and allocates nothing:
///
///     FileSystemEntry entry("level0");
///     if (entry.IsFile())
///         size = entry.GetSize();
///
/// Used by one thread at a time. Every question is answered with false, 0 or nothing while no backend is bound.
class FileSystemEntry
{
public:
    static constexpr size_t kPathCapacity = 1040;

    FileSystemEntry() = default;
    explicit FileSystemEntry(core::string_ref path) { Set(path); }
    FileSystemEntry(const FileSystemEntry& other) { *this = other; }
    FileSystemEntry& operator=(const FileSystemEntry& other); ///< an open file stays with `other`
    ~FileSystemEntry();

    /// Binds the entry to another path. Backslashes become slashes. A path of more than 1039 bytes, or with a zero in
    /// it, is cut, and bound to nothing. A relative path is one of the file system's current directory when it exists
    /// there; else it is the process's.
    void Set(core::string_ref path);

    /// Binds to a given handler instead of asking the file system for the owner of the path.
    void Set(core::string_ref path, FileSystemHandler* handler);

    /// Makes this the entry of a stream: it can be opened and read, and has no place in any file system.
    void SetAccessor(FileAccessor* accessorOfStream);

    const char* Path() const { return m_Path; }

    bool Exists();
    bool IsDirectory();
    bool IsFile();
    bool IsDirectoryCreated() { return IsDirectory() && Exists(); }
    bool IsSymLink();
    bool IsLocked();
    uint64_t GetSize();
    DateTime GetLastModified();

    bool CreateFile();
    bool CreateDirectory();
    bool Delete(bool recursive = false);
    bool Move(FileSystemEntry& destination); ///< within one backend; replaces a file, never a folder that holds any
    bool SetAttributes(uint32_t mask, uint32_t values);
    bool ResolveRealPath(FileSystemEntry& resolved);

    /// The local file that holds the entry's bytes, and where in it they lie.
    bool GetLocalFileSystemName(core::string& path, uint64_t& offset, uint64_t& size);

    /// An advisory lock, which is tried without waiting. `lockedFile` takes over the open file, which ends the lock
    /// when it closes.
    bool Lock(FileLockOperation operation, File* lockedFile = nullptr);

    // The file system that holds the file fills these in.
    FileSystemHandler* handler = nullptr;
    FileAccessor* accessor = nullptr;
    void* openHandle = nullptr;
    FileSystemError error = kFileErrorNone;

private:
    void Release();

    char m_Path[kPathCapacity] = {};
};

/// An entry that the enumeration of a directory has found.
struct FileEntryInfo
{
    core::string path;
    DateTime lastModified;
    bool isDirectory = false;
    bool isSymLink = false;
    bool isHidden = false;
};

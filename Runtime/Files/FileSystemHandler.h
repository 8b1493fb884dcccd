#pragma once

#include "Runtime/Files/FileSystemEntry.h"

template <class T>
class dynamic_array;

enum FileMode : uint32_t
{
    kFileModeRead = 0,
    kFileModeWrite = 1, ///< creates or truncates
    kFileModeReadWrite = 2,
    kFileModeAppend = 3, ///< creates when missing, and starts at the end
};

enum FileSeekOrigin : uint32_t
{
    kSeekBegin = 1,
    kSeekCurrent = 2,
    kSeekEnd = 3,
};

/// When reading from an archive, a decoded block is kept, since the reader will come back for other parts of it.
constexpr uint32_t kReadKeepsBlocks = 1;

/// Opens, reads and writes for an entry. `openHandle` of the entry is the accessor's own record of the open file.
class FileAccessor
{
public:
    virtual ~FileAccessor() = default;

    virtual bool Open(FileSystemEntry& entry, FileMode mode, uint32_t options) = 0;
    virtual bool ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead,
                        uint32_t flags);
    virtual bool Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags) = 0;
    virtual bool WriteAt(FileSystemEntry& entry, uint64_t position, uint64_t size, const void* data,
                         uint64_t& bytesWritten);
    virtual bool Write(FileSystemEntry& entry, uint64_t size, const void* data, uint64_t& bytesWritten) = 0;
    virtual bool Close(FileSystemEntry& entry) = 0;
    virtual bool Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin) = 0;
    virtual uint64_t GetPosition(FileSystemEntry& entry) = 0;
    virtual bool SetLength(FileSystemEntry& entry, uint64_t length) = 0;
    virtual uint64_t GetSize(FileSystemEntry& entry) = 0;
};

/// The entries that an enumeration leaves out.
enum FileEnumerationFilter : uint32_t
{
    kSkipHiddenFiles = 2,
    kSkipHiddenDirectories = 4,
    kSkipVisibleFiles = 8,
    kSkipVisibleDirectories = 16,
    kSkipWorkingFiles = 32, ///< names that begin with '.' or end in '~', and "cvs"
    kSkipTemporaryFiles = 64,
    kSumFileSizes = 128, ///< adds up sizes in place of listing
};

/// Whether an enumeration with these flags leaves out a name.
bool IsFilteredFromEnumeration(core::string_ref name, bool isDirectory, bool isHidden, uint32_t flags);

constexpr uint32_t kFileAttributeHidden = 4;

/// A backend of the virtual file system: the local disk, memory, an archive. An operation answers false, 0 or nothing
/// when it fails, and leaves the reason in the entry where it knows one. What a backend does not offer fails with
/// kFileErrorNotSupported.
class FileSystemHandler : public FileAccessor
{
public:
    /// Whether this backend serves the path. The backend mounted last is asked first.
    virtual bool OwnsPath(core::string_ref path) = 0;
    virtual core::string ToAbsolutePath(core::string_ref path) = 0;
    virtual bool IsAbsolutePath(core::string_ref path) = 0;

    virtual void Register(FileSystemEntry& entry);
    virtual void Release(FileSystemEntry& entry) {}

    virtual const char* GetName() = 0;
    virtual bool GetParentDirectory(const char* path, core::string& parent);
    virtual const char* GetFileName(const char* path);

    virtual bool IsDirectory(FileSystemEntry& entry) = 0;
    virtual bool IsFile(FileSystemEntry& entry) = 0;
    virtual bool IsHidden(FileSystemEntry& entry) { return false; }
    virtual bool IsSymLink(FileSystemEntry& entry) { return false; }
    virtual bool IsReadOnly(FileSystemEntry& entry) { return NotSupported(entry); }
    virtual DateTime GetLastModified(FileSystemEntry& entry) = 0;
    virtual bool IsLocked(FileSystemEntry& entry) = 0;
    virtual bool SetAttributes(FileSystemEntry& entry, uint32_t mask, uint32_t values) = 0;

    virtual bool CreateFile(FileSystemEntry& entry) = 0;
    virtual bool CreateDirectory(FileSystemEntry& entry) = 0; ///< one level
    virtual bool Delete(FileSystemEntry& entry, bool recursive) = 0;
    virtual bool DeleteAll(FileSystemEntry& entry);
    virtual bool ResolveRealPath(FileSystemEntry& entry, FileSystemEntry& resolved) = 0;
    virtual bool Lock(FileSystemEntry& entry, FileLockOperation operation) = 0;
    virtual bool SetReadOnly(FileSystemEntry& entry, bool readOnly) { return NotSupported(entry); }
    virtual bool Copy(FileSystemEntry& source, FileSystemEntry& destination) = 0; ///< both of this backend
    virtual bool Move(FileSystemEntry& source, FileSystemEntry& destination) { return NotSupported(source); }
    virtual bool ExistsOfKind(FileSystemEntry& entry, uint32_t kind) { return kind == 0 && Exists(entry); }
    virtual bool GetLocalFileSystemName(FileSystemEntry& entry, core::string& path, uint64_t& offset, uint64_t& size);

    /// Appends what lies in the directory, in no order. With kSumFileSizes it adds to `totalSize` alone.
    virtual bool Enumerate(const char* directory, dynamic_array<FileEntryInfo>& found, bool recursive,
                           uint64_t& totalSize, uint32_t filterFlags) = 0;
    virtual bool Touch(FileSystemEntry& entry) = 0;
    virtual bool SetLastModified(FileSystemEntry& entry, DateTime time) { return NotSupported(entry); }
    virtual bool Exists(FileSystemEntry& entry) = 0;

    /// Whether this backend turns a relative path into one of its own.
    virtual bool ResolvesRelativePath(core::string_ref path) { return false; }
    virtual core::string ToPhysicalPath(core::string_ref path) { return core::string(); }
    virtual core::string ToLogicalPath(core::string_ref path) { return core::string(); }

protected:
    static bool NotSupported(FileSystemEntry& entry)
    {
        entry.error = kFileErrorNotSupported;
        return false;
    }
};

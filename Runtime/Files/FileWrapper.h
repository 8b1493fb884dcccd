#pragma once

#include "Runtime/Files/File.h"

/// A file with a position of its own and a name that its owner gives it. Closes itself. One thread at a time.
class FileWrapper
{
public:
    /// Waits for a file that another process holds for a moment: up to four times 0.2 seconds.
    static constexpr uint32_t kRetryOpen = 2;

    FileWrapper() = default;
    ~FileWrapper() { Close(); }
    FileWrapper(const FileWrapper&) = delete;
    FileWrapper& operator=(const FileWrapper&) = delete;

    bool Open(core::string_ref path, FileMode mode, uint32_t options = 0);
    bool Open(const FileSystemEntry& entry, FileMode mode, uint32_t options = 0);
    /// Returns false, with an error in the log, when the file could not be closed in order.
    bool Close();
    bool IsOpen() const { return m_File.IsOpen(); }
    /// Whether another file lies at its path by now, or none. Always false for files in archives.
    bool IsReplaced();

    /// Makes a single attempt to read. Returns the number of bytes.
    uint64_t Read(void* destination, uint64_t size, uint32_t flags = 0);
    /// Reads on until all is there or the file ends.
    uint64_t ReadAt(uint64_t position, void* destination, uint64_t size, uint32_t flags = 0);
    bool Write(const void* bytes, uint64_t size);
    bool Seek(int64_t offset, FileSeekOrigin origin);

    uint64_t GetPosition() const { return m_Position; }
    uint64_t GetLength() { return m_File.GetSize(); }
    bool Lock(FileLockOperation operation) { return m_File.GetEntry().Lock(operation); }

    core::string name;

private:
    File m_File;
    uint64_t m_Position = 0;
    bool m_IsInPlace = false; // the system has the file there, too, as after a read: it needn't be told
};

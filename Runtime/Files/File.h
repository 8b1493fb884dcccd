#pragma once

#include "Runtime/Files/FileSystemHandler.h"

/// An open file of the virtual file system; closes itself. One thread at a time.
///
///     File file;
///     if (file.Open("level0", kFileModeRead))
///         file.Read(size, buffer, bytesRead);
class File
{
public:
    File() = default;
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File();

    bool Open(const FileSystemEntry& entry, FileMode mode, uint32_t options = 0);
    bool Open(core::string_ref path, FileMode mode, uint32_t options = 0);
    bool Close();
    bool IsOpen() const { return m_IsOpen; }

    /// Returns false at the end of a local file, with 0 bytes read.
    bool Read(uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags = 0);
    bool ReadAt(uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags = 0);
    bool Write(uint64_t size, const void* data, uint64_t& bytesWritten);
    bool WriteAt(uint64_t position, uint64_t size, const void* data, uint64_t& bytesWritten);
    bool Seek(int64_t offset, FileSeekOrigin origin);
    uint64_t GetPosition();
    uint64_t GetSize();
    bool SetLength(uint64_t length);

    FileSystemEntry& GetEntry() { return m_Entry; }

private:
    friend class FileSystemEntry;

    FileSystemEntry m_Entry;
    bool m_Opened = false; // an open was attempted: the accessor may hold a record
    bool m_IsOpen = false;
};

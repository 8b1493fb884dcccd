#pragma once

#include "Runtime/Files/Archives/ArchiveStorage.h"
#include "Runtime/Files/FileSystemHandler.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

/// Reads a stream of a script's own as a file:
///
///     ManagedStreamFile stream(scriptObject, 0);
///     FileSystemEntry entry;
///     entry.SetAccessor(&stream);
///
/// Any thread may read, one at a time, through an array of the scripts. Errors are logged, and end the read.
class ManagedStreamFile final : public FileAccessor, public ArchiveSource
{
public:
    /// A `bufferSize` of 0 means 32 KiB.
    ManagedStreamFile(ScriptingObjectPtr stream, uint32_t bufferSize);
    ManagedStreamFile(const ManagedStreamFile&) = delete;
    ~ManagedStreamFile() override;

    bool Open(FileSystemEntry&, FileMode mode, uint32_t) override { return mode == kFileModeRead; }
    bool ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead,
                uint32_t flags) override;
    bool Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags) override;
    bool Write(FileSystemEntry&, uint64_t, const void*, uint64_t&) override { return false; }
    bool Close(FileSystemEntry&) override { return true; }
    bool Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin) override;
    uint64_t GetPosition(FileSystemEntry&) override { return m_Position; }
    bool SetLength(FileSystemEntry&, uint64_t) override { return false; }
    uint64_t GetSize(FileSystemEntry&) override;

private:
    bool FillBuffer(uint64_t position);
    bool SeekStream(uint64_t position);
    int32_t ReadStream();

    ScriptingGCHandle m_Stream;
    ScriptingGCHandle m_Buffer; // made when first needed
    const uint32_t m_BufferSize;
    uint64_t m_BufferStart = 0; // where the buffer begins in the stream
    uint64_t m_BufferLength = 0;
    uint64_t m_StreamPosition = 0; // where the script's stream stands
    uint64_t m_Position = 0;
    uint64_t m_Size = 0; // 0 while it isn't known
};

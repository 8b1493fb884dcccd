/*
 * Keeps a position beside the File it wraps, so that reads in a row can go on without a seek. Open
 * and Seek take the position from the file; Read and Write move it on by the bytes that got
 * through. A flag tells whether the system's own position still agrees: a read that returned bytes
 * sets it, while a write, a seek or a close clears it.
 */
#include "Runtime/Files/FileWrapper.h"

#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/LocalFileSystem.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/Thread.h"

namespace
{
constexpr int kOpenAttempts = 5;
constexpr double kSecondsBetweenOpens = 0.2;
} // namespace

bool FileWrapper::Open(core::string_ref path, FileMode mode, uint32_t options)
{
    return Open(FileSystemEntry(ResolvePath(path)), mode, options);
}

bool FileWrapper::Open(const FileSystemEntry& entry, FileMode mode, uint32_t options)
{
    Close();
    // Counts up to kOpenAttempts: from 1 with kRetryOpen, so five tries with four waits between
    // them, and from 5 without it, so that the first failure is final.
    for (int attempt = options & kRetryOpen ? 1 : kOpenAttempts;; ++attempt)
    {
        if (m_File.Open(entry, mode, options))
            break;
        if (attempt == kOpenAttempts)
        {
            m_File.Close();
            return false;
        }
        Thread::Sleep(kSecondsBetweenOpens);
    }
    m_Position = m_File.GetPosition();
    return true;
}

bool FileWrapper::Close()
{
    m_Position = 0;
    m_IsInPlace = false;
    if (!IsOpen() || m_File.Close())
        return true;
    LogError("Closing file %s", m_File.GetEntry().Path());
    return false;
}

bool FileWrapper::IsReplaced()
{
    const FileSystemEntry& entry = m_File.GetEntry();
    return entry.handler == &GetFileSystem()->GetLocalFileSystem() && LocalFileSystem::IsReplaced(entry);
}

uint64_t FileWrapper::Read(void* destination, uint64_t size, uint32_t flags)
{
    uint64_t bytesRead;
    if (m_IsInPlace)
        m_File.Read(size, destination, bytesRead, flags);
    else
        m_File.ReadAt(m_Position, size, destination, bytesRead, flags);
    m_Position += bytesRead;
    m_IsInPlace = bytesRead > 0;
    return bytesRead;
}

uint64_t FileWrapper::ReadAt(uint64_t position, void* destination, uint64_t size, uint32_t flags)
{
    // A jump makes the first Read go by position; later rounds continue in place. If 100 bytes are
    // wanted and 60 come, a second Read asks for the other 40.
    m_IsInPlace &= position == m_Position;
    m_Position = position;
    uint64_t total = 0;
    while (total < size)
    {
        const uint64_t bytesRead = Read(static_cast<char*>(destination) + total, size - total, flags);
        if (bytesRead == 0)
            break;
        total += bytesRead;
    }
    return total;
}

bool FileWrapper::Write(const void* bytes, uint64_t size)
{
    uint64_t written;
    m_File.WriteAt(m_Position, size, bytes, written);
    m_Position += written;
    m_IsInPlace = false;
    return written == size;
}

bool FileWrapper::Seek(int64_t offset, FileSeekOrigin origin)
{
    const bool success = m_File.Seek(offset, origin);
    // Asking the file, not adding up offsets, gives the right position for each origin and after a
    // failed seek.
    m_Position = m_File.GetPosition();
    m_IsInPlace = false;
    return success;
}

/*
 * Reads upload bodies piece by piece, from memory or from a file, and answers kCannotRead when
 * there is nothing to give.
 */
#include "Modules/WebRequest/Handlers/UploadHandlerFile.h"

#include <algorithm>
#include <cstring>

uint64_t UploadHandlerRaw::Read(void* buffer, uint64_t size)
{
    Mutex::AutoLock lock(m_Mutex);
    if (m_Data.empty())
        return kCannotRead;
    const std::span<const uint8_t> bytes = m_Data.subspan(m_Position, std::min(size, GetRemainingSize()));
    std::memcpy(buffer, bytes.data(), bytes.size());
    m_Position += bytes.size();
    return bytes.size();
}

void UploadHandlerRaw::KeepData()
{
    Mutex::AutoLock lock(m_Mutex);
    // A second call finds m_Data on the copy already, and must not assign the copy from itself.
    if (m_Data.data() == m_Copy.data())
        return;
    m_Copy.assign(m_Data.begin(), m_Data.end());
    m_Data = m_Copy;
}

bool UploadHandlerFile::Open(core::string_ref path)
{
    if (path.empty() || !m_File.Open(path, kFileModeRead))
        return false;
    m_Size = m_File.GetSize();
    return true;
}

void UploadHandlerFile::Rewind()
{
    m_File.Seek(0, kSeekBegin);
    m_Position = 0;
}

uint64_t UploadHandlerFile::Read(void* buffer, uint64_t size)
{
    size = std::min(size, GetRemainingSize()); // the file may have grown
    uint64_t done = 0;
    while (done < size)
    {
        uint64_t read = 0;
        if (!m_File.Read(size - done, static_cast<char*>(buffer) + done, read) || read == 0)
            break;
        done += read;
    }
    m_Position += done;
    // Bytes read before a failure still count: if 100 are wanted and the file stops after 60, the
    // answer is 60. The next call reports kCannotRead if it gets none.
    return done == 0 && size > 0 ? kCannotRead : done;
}

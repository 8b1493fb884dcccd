/*
 * Hands out a request's body in order, from memory or from a file, with m_Position as the border
 * between what has been read and what remains.
 */
#include "Modules/WebRequest/Handlers/UploadHandlerFile.h"

#include <algorithm>
#include <cstring>

uint64_t UploadHandlerRaw::Read(void* buffer, uint64_t size)
{
    // KeepData may exchange the pointer on another thread while this one copies from it.
    Mutex::AutoLock lock(m_Mutex);
    if (m_Size == 0)
        return kCannotRead;
    size = std::min(size, GetRemainingSize());
    std::memcpy(buffer, m_Data + m_Position, size);
    m_Position += size;
    return size;
}

void UploadHandlerRaw::KeepData()
{
    Mutex::AutoLock lock(m_Mutex);
    // The copy is already in use, and assigning it to itself must not happen.
    if (m_Data == m_Copy.data())
        return;
    m_Copy.assign(m_Data, m_Data + m_Size);
    m_Data = m_Copy.data();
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
    // A short read still counts with what it got. It is an error only if nothing came although
    // bytes were due.
    return done == 0 && size > 0 ? kCannotRead : done;
}

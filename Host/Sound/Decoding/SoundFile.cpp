/*
 * Gives decoders one range of bytes to read and seek in, be it memory, a seekable file or a file
 * that is still arriving. Positions count from the start of that range. For an arriving file, Read
 * and HasPartAt append to one store, and Seek moves only within what it holds. The other two kinds
 * go without the store and count as ready at once.
 */
#include "Host/Sound/Decoding/SoundFile.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <thread>

namespace SoundKit
{
Result SoundFile::Open(const FileFunctions& functions, const char* name, uint64_t offset, uint32_t length,
                       std::unique_ptr<SoundFile>& file)
{
    uint64_t size = 0;
    void* handle = nullptr;
    if (!functions.open)
        return kFileNotFound;
    if (const Result result = functions.open(name, &size, &handle))
        return result;
    // From here on the object owns the handle, so the failures below close it, too.
    file.reset(new SoundFile(functions, handle));
    if (offset > size)
        return kBadFile;
    file->m_Offset = offset;
    // Of 1000 bytes with offset 200, length 0 gives 800, and length 900 is cut to 800.
    file->m_Size = length == 0 ? size - offset : std::min<uint64_t>(length, size - offset);
    const Result result = functions.seek(handle, offset);
    file->m_IsArriving = result == kCannotSeek;
    // A file that can't seek is accepted only from its first byte, as there is no way to skip to
    // an offset.
    return result == kOk || (file->m_IsArriving && offset == 0) ? kOk : kBadFile;
}

SoundFile::~SoundFile()
{
    if (m_Handle)
        m_Functions.close(m_Handle);
}

bool SoundFile::Seek(int64_t position)
{
    // The sign is tested before the cast, which would turn -1 into a huge position. The end itself
    // is allowed.
    if (position < 0 || size_t(position) > m_Size)
        return false;
    if (m_IsArriving && size_t(position) > m_Arrived.size())
        return false;
    if (m_Handle && !m_IsArriving && size_t(position) != m_Position &&
        m_Functions.seek(m_Handle, m_Offset + size_t(position)) != kOk)
        return false;
    m_Position = size_t(position);
    return true;
}

size_t SoundFile::Read(void* buffer, size_t size)
{
    size = std::min(size, m_Size - m_Position);
    size_t read = size;
    if (m_Data)
    {
        std::memcpy(buffer, m_Data + m_Position, size);
    }
    else if (!m_IsArriving)
    {
        read = ReadFunction(buffer, size);
    }
    else
    {
        if (const size_t known = m_Arrived.size(); m_Position + size > known)
        {
            m_Arrived.resize(m_Position + size);
            // With 100 bytes known, position 90 and size 30, 20 more are requested. If only 5
            // come, the store shrinks to 105 and the caller gets 15.
            m_Arrived.resize(known + ReadFunction(m_Arrived.data() + known, m_Position + size - known));
        }
        read = std::min(size, m_Arrived.size() - m_Position);
        std::memcpy(buffer, m_Arrived.data() + m_Position, read);
    }
    m_Position += read;
    return read;
}

bool SoundFile::HasPartAt(size_t position)
{
    if (!m_IsArriving)
        return true;
    constexpr size_t kPart = 64 << 10;
    const size_t wanted = std::min(m_Size, position + (m_IsRefilling ? kPart : kPart / 2));
    m_IsRefilling = false;
    while (m_Arrived.size() < wanted)
    {
        const size_t known = m_Arrived.size(), missing = std::min(wanted - known, kPart);
        m_Arrived.resize(known + missing);
        uint32_t read = 0;
        const Result result = m_Functions.read(m_Handle, m_Arrived.data() + known, uint32_t(missing), &read);
        m_Arrived.resize(known + read);
        // An end or an error counts as ready, so that the decoder reads on and meets it by itself.
        if (result != kOk && result != kNotReady)
            return true; // there will be no more
        if (read == 0)
        {
            m_IsRefilling = true;
            return false;
        }
    }
    return true;
}

size_t SoundFile::ReadFunction(void* buffer, size_t size)
{
    size_t total = 0;
    while (total < size && !m_IsAborted)
    {
        uint32_t read = 0;
        const Result result =
            m_Functions.read(m_Handle, static_cast<uint8_t*>(buffer) + total, uint32_t(size - total), &read);
        // Bytes that come together with an end or an error still count, so they are added before
        // the result is judged.
        total += read;
        m_HasFailed |= result == kBadFile;
        if (result != kOk && result != kNotReady)
            break;
        // No bytes and no error means that they are still on their way. The short sleep keeps the
        // wait from using up a processor core.
        if (read == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return total;
}
} // namespace SoundKit

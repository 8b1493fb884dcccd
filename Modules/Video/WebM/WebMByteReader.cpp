/*
 * Passes the source's bytes on through a small buffer, so that a run of tiny reads reaches the
 * source only once. Read and Skip move the same position, and both stop at the end that SetEnd may
 * have drawn in.
 */
#include "Modules/Video/WebM/WebMByteReader.h"

#include <algorithm>
#include <cstring>

WebMByteReader::WebMByteReader(std::unique_ptr<VideoDataProvider> source)
    : m_Source(std::move(source)), m_Size(m_Source->GetSize()), m_End(m_Size)
{
}

webm::Status WebMByteReader::Read(size_t size, uint8_t* buffer, uint64_t* sizeRead)
{
    // The inner minimum keeps the difference from wrapping when a seek went past the end: position
    // 1200 and end 1000 leave 0.
    const uint64_t wanted = std::min<uint64_t>(size, m_End - std::min(m_Position, m_End));
    uint64_t done = 0;
    while (done < wanted)
    {
        const uint64_t left = wanted - done;
        const uint64_t offset = m_Position - m_BufferPosition;
        uint64_t count;
        if (m_Position >= m_BufferPosition && offset < m_BufferedSize)
        {
            count = std::min(left, m_BufferedSize - offset);
            std::memcpy(buffer + done, m_Buffer + offset, count);
        }
        else if (left >= sizeof m_Buffer)
        {
            // Large reads go past the buffer, which saves a copy.
            count = m_Source->ReadAt(m_Position, left, buffer + done);
        }
        else
        {
            m_BufferPosition = m_Position;
            m_BufferedSize = m_Source->ReadAt(m_Position, sizeof m_Buffer, m_Buffer);
            if (m_BufferedSize == 0)
                break;
            continue;
        }
        if (count == 0)
            break;
        done += count;
        m_Position += count;
    }
    *sizeRead = done;
    return GetStatus(size, done);
}

webm::Status WebMByteReader::Skip(uint64_t size, uint64_t* sizeSkipped)
{
    *sizeSkipped = std::min(size, m_End - std::min(m_Position, m_End));
    m_Position += *sizeSkipped;
    return GetStatus(size, *sizeSkipped);
}

// Asking for 0 bytes counts as completed, even at the end.
webm::Status WebMByteReader::GetStatus(uint64_t size, uint64_t done)
{
    return webm::Status(done == size ? webm::Status::kOkCompleted
                        : done > 0   ? webm::Status::kOkPartial
                                     : webm::Status::kEndOfFile);
}

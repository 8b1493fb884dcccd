#pragma once

#include "Modules/Video/Playback/VideoDataProvider.h"

#include <memory>
#include <webm/reader.h>

/// Gives a film's bytes to its parser, which asks for most of them one by one.
class WebMByteReader final : public webm::Reader
{
public:
    explicit WebMByteReader(std::unique_ptr<VideoDataProvider> source);

    uint64_t GetSize() const { return m_Size; }
    void Seek(uint64_t position) { m_Position = position; }
    /// Makes the film end here from now on.
    void SetEnd(uint64_t position) { m_End = position < m_Size ? position : m_Size; }

    webm::Status Read(size_t size, uint8_t* buffer, uint64_t* sizeRead) override;
    webm::Status Skip(uint64_t size, uint64_t* sizeSkipped) override;
    uint64_t Position() const override { return m_Position; }

private:
    static webm::Status GetStatus(uint64_t size, uint64_t done);

    const std::unique_ptr<VideoDataProvider> m_Source;
    const uint64_t m_Size;
    uint64_t m_End;
    uint64_t m_Position = 0;

    uint64_t m_BufferPosition = 0;
    uint64_t m_BufferedSize = 0;
    uint8_t m_Buffer[4096];
};

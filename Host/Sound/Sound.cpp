/*
 * Answers questions about a sound, gives access to its samples and takes it down. A Sound is a
 * thin handle: format, samples, loop points and stream belong to a SoundContent, which a bank
 * shares with its sub-sound, so that both give the same answers. The content may still be filled
 * on the loading thread, so callers wait for kOpened before they ask for more.
 */
#include "Host/Sound/Sound.h"

#include "Host/Sound/Channel.h"
#include "Host/Sound/Decoding/SoundContent.h"
#include "Host/Sound/Decoding/Stream.h"
#include "Host/Sound/Mixer.h"
#include "Host/Sound/Threads.h"

#include <algorithm>

namespace SoundKit
{
Sound::~Sound()
{
    delete m_SubSound;
}

// The order matters. The loading function has a pointer to this sound, so it is waited for first.
// Then whatever plays the sound or records into it stops, the stream leaves its thread, and the
// object is deleted last.
void Sound::Release()
{
    if (m_System.m_Loading)
        m_System.m_Loading->WaitFor(*this);
    // Channels that play a bank hold its sub-sound, so that one is stopped as well. For a plain
    // sound both calls mean the same object.
    m_System.StopSound(GetPlayable());
    m_System.StopSound(*this);
    m_System.StopRecordingInto(*m_Content);
    if (m_Content->m_Stream)
    {
        m_Content->m_Stream->Abort();
        if (m_System.m_Streams)
            m_System.m_Streams->Remove(*m_Content->m_Stream);
    }
    --m_System.m_ObjectCount;
    delete this;
}

Sound::OpenState Sound::GetOpenState() const
{
    // Goes with the release store in CreateSound: whoever sees kOpened here also sees the content
    // and the sub-sound that were written before it.
    return m_Content->m_State.load(std::memory_order_acquire);
}

Result Sound::GetSubSound(int32_t index, Sound** sound) const
{
    *sound = index == 0 ? m_SubSound : nullptr;
    return *sound ? kOk : kInvalidParameter;
}

SampleFormat Sound::GetFormat(int32_t* channels, int32_t* bitsPerSample) const
{
    if (channels)
        *channels = m_Content->m_Channels;
    if (bitsPerSample)
        *bitsPerSample = int32_t(GetBytesPerSample(m_Content->m_Format)) * 8;
    return m_Content->m_Format;
}

float Sound::GetDefaultFrequency() const
{
    return float(m_Content->m_Frequency);
}

uint32_t Sound::GetLength() const
{
    return m_Content->m_Frames;
}

void Sound::SetLoopPoints(uint32_t first, uint32_t last)
{
    // The end is set first because it limits the start. In a sound of 1000 frames, 1500 and 2000
    // both become 1000.
    m_Content->m_LoopEnd = std::min(last, m_Content->m_Frames);
    m_Content->m_LoopStart = std::min(first, m_Content->m_LoopEnd.load());
}

Result Sound::Lock(uint32_t offset, uint32_t length, void** first, void** second, uint32_t* firstLength,
                   uint32_t* secondLength)
{
    *first = *second = nullptr;
    *firstLength = *secondLength = 0;
    // With 1000 bytes, an offset of 900 and a length of 300, the first part has 100 bytes and the
    // second has 200, from the beginning. A sound without samples in memory is refused.
    const size_t size = size_t(m_Content->m_Frames) * m_Content->GetFrameSize();
    uint8_t* data = m_Content->m_Samples.Data();
    if (!data || offset >= size || length > size)
        return kInvalidParameter;
    *first = data + offset;
    *firstLength = uint32_t(std::min<size_t>(length, size - offset));
    *secondLength = length - *firstLength;
    *second = *secondLength > 0 ? data : nullptr;
    return kOk;
}

Result Sound::ReadData(void* samples, uint32_t size, uint32_t* bytesRead)
{
    *bytesRead = 0;
    if (!m_Content->m_Stream)
        return kUnsupported;
    // Compressed data is handed out as 16-bit samples. The size is rounded down to whole frames:
    // 1002 bytes of 16-bit stereo ask for 250 frames, and at most 1000 bytes are written.
    const SampleFormat format = m_Content->m_Format == kCompressed ? kPCM16 : m_Content->m_Format;
    const uint32_t frameSize = GetBytesPerSample(format) * uint32_t(m_Content->m_Channels);
    const uint32_t frames = size / frameSize;
    const uint32_t read = m_Content->m_Stream->Pull(samples, frames, format);
    *bytesRead = read * frameSize;
    return read == frames ? kOk : kEndOfFile;
}

Result Sound::SeekData(uint32_t frame)
{
    if (!m_Content->m_Stream)
        return kUnsupported;
    return m_Content->m_Stream->PullFrom(frame) ? kOk : kCannotSeek;
}
} // namespace SoundKit

/*
 * Decodes ahead into a ring of float frames, so that playing doesn't wait for the file. Decode
 * fills the ring piece by piece under a lock, while Read empties it without one; the two meet in
 * atomic counters of frames and ends. Each recorded end tells Read where to stop or go back to the
 * loop start. Seek resets both sides, so it must not run during Read. Pull goes around the ring
 * and halts Decode until the next Seek.
 */
#include "Host/Sound/Decoding/Stream.h"

#include "Host/Sound/Decoding/SoundContent.h"

#include <algorithm>
#include <cstring>
#include <thread>

namespace SoundKit
{
Stream::Stream(SoundContent& content, std::unique_ptr<Decoder> decoder)
    : m_Content(content), m_Decoder(std::move(decoder))
{
    // Nearly half a second, as a power of 2: the counters may wrap.
    m_Capacity = 4 * kPiece;
    // A power of 2 divides 2^32, so the place in the ring runs on without a jump when a counter
    // wraps. At 44100 Hz there is room for at least 14700 frames.
    while (m_Capacity < uint32_t(m_Content.m_Frequency) / 3)
        m_Capacity *= 2;
    m_Ring.Resize(size_t(m_Capacity) * size_t(m_Content.m_Channels));
}

void Stream::AddEnd()
{
    const uint32_t end = m_EndsWritten.load(std::memory_order_relaxed);
    m_Ends[end % kMaxEnds] = m_Written.load(std::memory_order_relaxed);
    // Published after the entry is written, so a reader that sees the new count also sees the
    // position. Decode makes sure that a slot is free.
    m_EndsWritten.store(end + 1, std::memory_order_release);
}

bool Stream::Decode()
{
    std::lock_guard lock(m_DecoderLock);
    const bool hasRoom = m_Capacity - GetFilled() >= kPiece && m_EndsWritten - m_EndsRead < kMaxEnds;
    if (m_IsPulled || !hasRoom)
        return false;
    // Tested before any state changes, so a call that would have to wait can simply be repeated
    // later.
    if (!(m_SeekTo == m_DecodedFrame ? m_Decoder->IsReady() : m_Decoder->IsReadyAt(m_SeekTo)))
        return false;
    if (m_IsAtEnd)
    {
        if (!m_Loops || m_IsEmpty)
            return false;
        m_IsAtEnd = false;
        m_SeekTo = m_Content.m_LoopStart;
    }
    const bool isThere = m_SeekTo == m_DecodedFrame || m_Decoder->Seek(m_SeekTo);
    constexpr uint32_t kNowhere = UINT32_MAX; // no frame, so that the next request has to seek, too
    m_DecodedFrame = isThere ? m_SeekTo : kNowhere;

    const uint32_t written = m_Written.load(std::memory_order_relaxed);
    const uint32_t place = written % m_Capacity;
    // A read can't run over the edge of the ring: at place 16000 of 16384, at most 384 frames are
    // decoded.
    uint32_t wanted = std::min(kPiece, m_Capacity - place);
    const uint32_t loopEnd = m_Content.m_LoopEnd;
    if (m_Loops && loopEnd > m_DecodedFrame)
        wanted = std::min(wanted, loopEnd - m_DecodedFrame);
    float* const frames = m_Ring.Data() + size_t(place) * size_t(m_Content.m_Channels);
    const uint32_t got = isThere ? m_Decoder->Read(frames, wanted, kPCMFloat) : 0;
    m_DecodedFrame += got;
    m_SeekTo = m_DecodedFrame;
    m_EmptyReads = got > 0 ? 0 : m_EmptyReads + 1;
    // One empty read is normal when the last piece ended exactly with the sound. A second in a row
    // means that looping yields nothing, and it would otherwise go on forever.
    m_IsEmpty = m_EmptyReads > 1;
    m_Written.store(written + got, std::memory_order_release);
    if (got < wanted || (m_Loops && m_DecodedFrame == loopEnd))
    {
        AddEnd();
        m_IsAtEnd = true;
    }
    return true;
}

void Stream::Prepare()
{
    for (int i = 0; i < 3 && Decode(); ++i)
    {
    }
}

bool Stream::IsAtBeginning()
{
    // A sound shorter than a piece never fills one, so a recorded end counts as ready, too.
    const auto isReady = [&] { return GetFilled() >= kPiece || m_EndsWritten != m_EndsRead; };
    if (m_Frame == 0 && !m_HasEnded)
        return isReady();
    constexpr int kPatience = 1000;
    for (int i = 0; i < kPatience && !Seek(0); ++i)
        std::this_thread::yield(); // the decoder is seldom busy for long
    if (m_Frame == 0)
        Prepare();
    return m_Frame == 0 && isReady();
}

bool Stream::Seek(uint32_t frame)
{
    // Gives up at once instead of waiting for a decoder that may be busy with a file. Nothing has
    // changed then, and the caller may try again.
    std::unique_lock lock(m_DecoderLock, std::try_to_lock);
    if (!lock)
        return false;
    // Only notes the target; the next Decode moves the decoder.
    m_SeekTo = frame;
    m_IsAtEnd = m_IsPulled = false;
    m_EmptyReads = 0;
    m_IsEmpty = false;
    m_Written = m_Read = 0;
    m_EndsWritten = m_EndsRead = 0;
    m_HasEnded = false;
    m_Frame = frame;
    return true;
}

uint32_t Stream::Read(float* frames, uint32_t count)
{
    const auto channels = size_t(m_Content.m_Channels);
    uint32_t done = 0;
    while (done < count && !m_HasEnded)
    {
        const uint32_t read = m_Read.load(std::memory_order_relaxed);
        // Loaded before m_EndsWritten: if these frames include some from behind an end, that end
        // is then sure to be seen, and they aren't played too early.
        uint32_t available = m_Written.load(std::memory_order_acquire) - read;
        const uint32_t nextEnd = m_EndsRead.load(std::memory_order_relaxed);
        if (nextEnd != m_EndsWritten.load(std::memory_order_acquire))
        {
            // With an end at 5000 and 4900 frames read, 100 are left. Only when these are gone
            // does the position jump or the stream end.
            available = m_Ends[nextEnd % kMaxEnds] - read;
            if (available == 0)
            {
                m_HasEnded = !m_Loops || m_IsEmpty;
                m_Frame = m_HasEnded ? m_Frame.load() : m_Content.m_LoopStart.load();
                m_EndsRead.store(nextEnd + 1, std::memory_order_release);
                continue;
            }
        }
        const uint32_t place = read % m_Capacity;
        const uint32_t piece = std::min({count - done, available, m_Capacity - place});
        if (piece == 0)
            break; // late
        std::memcpy(frames + done * channels, m_Ring.Data() + place * channels, piece * channels * sizeof(float));
        // Released after the copy, because Decode may overwrite the place from then on.
        m_Read.store(read + piece, std::memory_order_release);
        m_Frame += piece;
        done += piece;
    }
    return done;
}

uint32_t Stream::Pull(void* samples, uint32_t frames, SampleFormat format)
{
    std::lock_guard lock(m_DecoderLock);
    if (!m_IsPulled) // what was decoded ahead has to come again
    {
        m_Decoder->Seek(0);
        m_DecodedFrame = 0;
        m_IsPulled = true;
    }
    const uint32_t read = m_Decoder->Read(samples, frames, format);
    m_DecodedFrame += read;
    return read;
}

bool Stream::PullFrom(uint32_t frame)
{
    std::lock_guard lock(m_DecoderLock);
    // Set here so that the next Pull goes on from this frame instead of starting over at 0.
    m_IsPulled = true;
    m_DecodedFrame = frame;
    return m_Decoder->Seek(frame);
}
} // namespace SoundKit

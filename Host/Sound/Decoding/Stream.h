#pragma once

#include "Host/Sound/Decoding/Decoder.h"
#include "Host/Sound/Memory.h"

#include <atomic>
#include <mutex>

namespace SoundKit
{
class SoundContent;

/// Decodes a sound ahead of the mixer, which only takes what is there.
///
/// The stream thread calls Decode, as may any thread that can wait for it; the mixer thread calls Read. Functions that
/// change the position must keep both away: their caller holds the mixer's lock. They give up when the decoder is busy,
/// since it may be waiting for a file.
class Stream
{
public:
    Stream(SoundContent& content, std::unique_ptr<Decoder> decoder);

    /// Decodes a piece, if there is room. Returns whether there is more to do.
    bool Decode();
    /// Decodes enough to begin, on the thread that opens the sound.
    void Prepare();

    /// Whether the stream can start from its first frame. If not, it prepares for that.
    bool IsAtBeginning();
    bool Seek(uint32_t frame); ///< false: the decoder is busy
    void SetLoop(bool loops) { m_Loops.store(loops, std::memory_order_relaxed); }
    uint32_t Read(float* frames, uint32_t count);
    bool HasEnded() const { return m_HasEnded; }
    uint32_t GetPosition() const { return m_Frame; } ///< of what Read gives next

    // Reads without a channel, straight from the decoder.
    uint32_t Pull(void* samples, uint32_t frames, SampleFormat format);
    bool PullFrom(uint32_t frame);

    void Abort() { m_Decoder->Abort(); }

private:
    uint32_t GetFilled() const { return m_Written.load(std::memory_order_acquire) - m_Read; }
    void AddEnd();

    static constexpr uint32_t kPiece = 4096; // frames
    static constexpr uint32_t kMaxEnds = 64;

    SoundContent& m_Content;
    std::mutex m_DecoderLock;
    std::unique_ptr<Decoder> m_Decoder;
    uint32_t m_DecodedFrame = 0; // the decoder's place
    uint32_t m_SeekTo = 0;       // where decoding goes on
    bool m_IsAtEnd = false;      // the decoder, until the loop is wanted
    bool m_IsPulled = false;     // nobody plays it: there is nothing to decode ahead
    uint32_t m_EmptyReads = 0;   // in a row

    // The ring. Both counters run on; the mixer owns m_Read, and the stream thread m_Written.
    Buffer<float> m_Ring{kDecodeMemory};
    uint32_t m_Capacity; // in frames
    std::atomic<uint32_t> m_Written{0};
    std::atomic<uint32_t> m_Read{0};

    // Places in the ring where the sound ends, and, if it loops, begins again
    uint32_t m_Ends[kMaxEnds];
    std::atomic<uint32_t> m_EndsWritten{0};
    std::atomic<uint32_t> m_EndsRead{0};

    std::atomic<bool> m_Loops{false};
    std::atomic<bool> m_IsEmpty{false}; // a whole loop without a frame, as of a file that is gone: it ends
    std::atomic<bool> m_HasEnded{false};
    std::atomic<uint32_t> m_Frame{0};
};
} // namespace SoundKit

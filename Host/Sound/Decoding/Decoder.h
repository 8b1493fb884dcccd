#pragma once

#include "Host/Sound/SoundKit.h"

#include <cstddef>
#include <memory>

namespace SoundKit
{
class SoundFile;
struct SoundDescription;

constexpr int32_t kMaxFrequency = 768000; ///< streams make room for a part of a second

/// Decodes a sound file. Only one thread may use it at a time.
class Decoder
{
public:
    /// Opens a file, whose type it finds out by itself. The decoder owns the file.
    static Result Open(std::unique_ptr<SoundFile> file, std::unique_ptr<Decoder>& decoder);
    /// Opens a file that has nothing but samples.
    static std::unique_ptr<Decoder> OpenRaw(std::unique_ptr<SoundFile> file, const SoundDescription& description);
    virtual ~Decoder() = default;

    /// Reads frames in one of the PCM formats. When there are fewer than wanted, the sound ends there.
    virtual uint32_t Read(void* samples, uint32_t frames, SampleFormat as) = 0;
    virtual bool Seek(uint32_t frame) = 0;
    /// Whether it can go on without waiting for the file.
    virtual bool IsReady() { return true; }
    virtual bool IsReadyAt(uint32_t frame) { return true; } ///< from that frame on
    /// Ends every wait for data. Called from another thread.
    virtual void Abort() {}

    SoundType m_Type = kUnknownType;
    SampleFormat m_Format = kNoFormat; ///< that the file has; kCompressed: decoded, it has 16 bits
    int32_t m_Channels = 0;
    int32_t m_Frequency = 0;
    uint32_t m_Frames = 0; ///< 0: nobody knows before the end. MPEG files have fewer than they say
};

/// Converts PCM samples to floats.
void ConvertToFloat(const void* samples, SampleFormat format, size_t count, float* out);
} // namespace SoundKit

/*
 * Turns the source of a sound into one of three playable things: a stream that decodes ahead,
 * compressed bytes in memory with a pool of decoders, or one block of PCM samples. Open chooses a
 * decoder from the mode bits, copies its properties and then takes one of these ways. In the last
 * way the decoder and any copied file are dropped as soon as the samples are there. In the second,
 * all decoders read the same file bytes, so these must outlive them, and the idle ones are shared
 * under a lock.
 */
#include "Host/Sound/Decoding/SoundContent.h"

#include "Host/Sound/Decoding/SoundFile.h"
#include "Host/Sound/Decoding/Stream.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace SoundKit
{
/// Samples that the game's own functions make. They are told where to begin, since they may have made others before.
class UserDecoder final : public Decoder
{
public:
    UserDecoder(Sound& sound, const SoundDescription& description) : m_Sound(sound), m_Description(description)
    {
        m_Type = kUserType;
        m_Format = description.format;
        m_Channels = description.channels;
        m_Frequency = description.frequency;
        // The length is in bytes: 176400 bytes of 16-bit stereo make 176400 / (2 * 2) = 44100
        // frames. OpenDecoder has checked the format and the channels before, so the divisor isn't
        // built from a missing description.
        m_Frames = description.length / (GetBytesPerSample(m_Format) * uint32_t(m_Channels));
    }

    uint32_t Read(void* samples, uint32_t frames, SampleFormat as) override
    {
        if (!m_IsPlaced)
            Seek(0);
        // Seek keeps m_Frame within m_Frames, so the subtraction can't wrap. At frame 900 of 1000,
        // a request for 256 frames gives 100.
        frames = std::min(frames, m_Frames - m_Frame);
        m_Frame += frames;
        const size_t count = size_t(frames) * size_t(m_Channels);
        if (as == m_Format)
        {
            Make(samples, count);
            return frames;
        }
        // Another format than the sound's own has to be kPCMFloat, since the samples go through
        // this buffer and come out as floats.
        m_Data.Reserve(count * GetBytesPerSample(m_Format));
        Make(m_Data.Data(), count);
        ConvertToFloat(m_Data.Data(), m_Format, count, static_cast<float*>(samples));
        return frames;
    }
    bool Seek(uint32_t frame) override
    {
        // A frame behind the end becomes the end, and the game's function is told this limited
        // position, not the one asked for.
        m_Frame = std::min(frame, m_Frames);
        m_IsPlaced = true;
        if (m_Description.setSamplePosition)
            m_Description.setSamplePosition(m_Sound, m_Frame);
        return true;
    }

private:
    void Make(void* samples, size_t count)
    {
        const auto size = uint32_t(count * GetBytesPerSample(m_Format));
        // Zeros come first, so whatever the function leaves unwritten, or everything when there is
        // no function, has a defined value.
        std::memset(samples, 0, size);
        if (m_Description.readSamples && size > 0)
            m_Description.readSamples(m_Sound, samples, size);
    }

    Sound& m_Sound;
    // Refers to the description inside SoundContent, which therefore has to outlive this decoder.
    const SoundDescription& m_Description;
    uint32_t m_Frame = 0;
    bool m_IsPlaced = false;
    Buffer<uint8_t> m_Data{kDecodeMemory};
};

SoundContent::SoundContent(uint32_t mode, const SoundDescription& description)
    : m_Mode(mode), m_Description(description)
{
}
// Defined here because Stream is only declared in the header, and unique_ptr needs the whole type
// to delete it.
SoundContent::~SoundContent() = default;

Result SoundContent::Open(System& system, Sound& sound, const char* nameOrData)
{
    std::unique_ptr<Decoder> decoder;
    if (const Result result = OpenDecoder(system, sound, nameOrData, decoder))
        return result;
    // Copied before the decoder is moved away or destroyed below. The stream sizes its ring from
    // the channels and the frequency.
    m_Type = decoder->m_Type;
    m_Format = decoder->m_Format;
    m_Channels = decoder->m_Channels;
    m_Frequency = decoder->m_Frequency;
    m_Frames = decoder->m_Frames;

    if (m_Mode & kCreateStream)
    {
        // Set before Prepare, which already cuts its reads at the loop end. With an unknown length
        // it is 0, and the loop then turns where the decoder runs out.
        m_LoopEnd = m_Frames;
        m_Stream = std::make_unique<Stream>(*this, std::move(decoder));
        m_Stream->Prepare();
    }
    else if (m_Mode & kCreateCompressedSample && m_Format == kCompressed && m_Frames > 0)
    {
        m_LoopEnd = m_Frames;
        // The decoder that opened the file becomes the first idle one, so the first TakeDecoder
        // need not open it again.
        ReturnDecoder(std::move(decoder));
    }
    else
    {
        const Result result = ReadSamples(*decoder);
        decoder.reset(); // before the file that it reads
        m_FileCopy.Reset();
        return result;
    }
    return kOk;
}

Result SoundContent::OpenDecoder(System& system, Sound& sound, const char* nameOrData,
                                 std::unique_ptr<Decoder>& decoder)
{
    // Only user and raw sounds depend on these values. For other files the decoder finds them out,
    // so an incomplete description is no error there.
    const bool isDescribed = m_Description.format >= kPCM8 && m_Description.format <= kPCMFloat &&
                             m_Description.channels > 0 && m_Description.channels <= kMaxChannels &&
                             m_Description.frequency > 0 && m_Description.frequency <= kMaxFrequency;
    if (m_Mode & (kOpenUser | kOpenRaw) && !isDescribed)
        return kInvalidParameter;
    if (m_Mode & kOpenUser)
    {
        decoder = std::make_unique<UserDecoder>(sound, m_Description);
        return kOk;
    }

    std::unique_ptr<SoundFile> file;
    if (const Result result = OpenFile(system, nameOrData, file))
        return result;
    if (m_Mode & kOpenRaw)
    {
        decoder = Decoder::OpenRaw(std::move(file), m_Description);
        return kOk;
    }
    if (m_Mode & kCreateCompressedSample && !(m_Mode & kCreateStream))
    {
        // Streams read their file directly. A compressed sample needs its bytes to stay, so the
        // decoder is opened on the kept bytes, and replacing the pointer closes the original file.
        KeepFile(*file);
        file = std::make_unique<SoundFile>(m_File, m_FileSize);
    }
    if (const Result result = Decoder::Open(std::move(file), decoder))
        return result;

    const SoundType type = decoder->m_Type;
    const SoundType suggested = m_Description.suggestedType;
    // A bank may also come as a plain WAV, FLAC or Ogg file. Other types must match the suggestion
    // exactly, unless none was given.
    const bool isBank = suggested == kBank && (type == kWAV || type == kFLAC || type == kOgg);
    return suggested == kUnknownType || suggested == type || isBank ? kOk : kWrongFormat;
}

Result SoundContent::OpenFile(System& system, const char* nameOrData, std::unique_ptr<SoundFile>& file) const
{
    if (m_Mode & kOpenMemoryPoint)
    {
        // Nothing is copied here: the game's memory has to stay valid for as long as a decoder
        // reads from it.
        file = std::make_unique<SoundFile>(nameOrData + m_Description.fileOffset, m_Description.length);
        return kOk;
    }
    const FileFunctions& functions = m_Description.files ? *m_Description.files : system.m_Files;
    return SoundFile::Open(functions, nameOrData, m_Description.fileOffset, m_Description.length, file);
}

/// Keeps the file, so that every channel can have a decoder of its own.
void SoundContent::KeepFile(SoundFile& file)
{
    if (m_Mode & kOpenMemoryPoint)
    {
        m_File = static_cast<const uint8_t*>(file.GetMemory());
        m_FileSize = size_t(file.GetSize());
        return;
    }
    m_FileCopy.Reserve(size_t(file.GetSize()));
    // The size is what really came, which may be less than the file promised.
    m_FileSize = file.Read(m_FileCopy.Data(), m_FileCopy.Size());
    m_File = m_FileCopy.Data();
}

/// Decodes all there is.
Result SoundContent::ReadSamples(Decoder& decoder)
{
    // Has to happen before GetFrameSize, which depends on the format: decoded stereo takes 2 * 2 =
    // 4 bytes a frame.
    if (m_Format == kCompressed)
        m_Format = kPCM16;
    const size_t frameSize = GetFrameSize();
    constexpr uint32_t kStep = 1 << 16;     // frames, of sounds that don't know their length
    constexpr uint32_t kBelieved = 1 << 24; // a damaged file may claim any length: room for more comes with the frames
    // An unknown length starts with 65536 frames and doubles. A claimed length of 40000000 gets
    // room for 16777216, then 33554432, then 40000000 frames, and only while the decoder keeps
    // filling it.
    uint32_t capacity = m_Frames == 0 ? kStep : std::min(m_Frames, kBelieved);
    m_Samples.Resize(capacity * frameSize);
    uint32_t frames = 0;
    while (m_Samples.Data())
    {
        const uint32_t read = decoder.Read(m_Samples.Data() + frames * frameSize, capacity - frames, m_Format);
        frames += read;
        // An unfilled buffer means the sound has ended; a full one ends the loop only if the
        // claimed length is reached.
        if (frames < capacity || frames == m_Frames)
            break;
        capacity = m_Frames == 0 ? capacity * 2 : uint32_t(std::min<uint64_t>(m_Frames, uint64_t(capacity) * 2));
        m_Samples.Grow(capacity * frameSize);
    }
    // The counted frames replace the claimed ones, so nobody plays past the real end.
    m_Frames = m_LoopEnd = frames;
    return frames > 0 ? kOk : kBadFile;
}

std::unique_ptr<Decoder> SoundContent::TakeDecoder()
{
    {
        std::lock_guard lock(m_DecodersLock);
        if (!m_IdleDecoders.empty())
        {
            std::unique_ptr<Decoder> decoder = std::move(m_IdleDecoders.back());
            m_IdleDecoders.pop_back();
            // A returned decoder still stands where its last channel stopped.
            decoder->Seek(0);
            return decoder;
        }
    }
    std::unique_ptr<Decoder> decoder;
    // Opened outside the lock, so that other channels needn't wait while the file's headers are
    // read.
    Decoder::Open(std::make_unique<SoundFile>(m_File, m_FileSize), decoder);
    return decoder;
}

void SoundContent::ReturnDecoder(std::unique_ptr<Decoder> decoder)
{
    // The position is left as it is, and the pool never shrinks: it keeps each returned decoder
    // until it is taken again or the content goes.
    std::lock_guard lock(m_DecodersLock);
    m_IdleDecoders.push_back(std::move(decoder));
}
} // namespace SoundKit

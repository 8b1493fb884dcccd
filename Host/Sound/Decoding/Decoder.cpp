#include "Host/Sound/Decoding/Decoder.h"

#include "Host/Sound/Decoding/SoundFile.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>
#include <libopenmpt/libopenmpt.h>
#include <sndfile.h>
#include <utility>
#include <vector>
#include <vorbis/vorbisfile.h>

namespace SoundKit
{
using Float4 = float __attribute__((vector_size(16)));
using Short4 = int16_t __attribute__((vector_size(8)));

void ConvertToFloat(const void* samples, SampleFormat format, size_t count, float* out)
{
    const auto* bytes = static_cast<const uint8_t*>(samples);
    size_t i = 0;
    switch (format)
    {
    case kPCM8:
        for (; i < count; ++i)
            out[i] = float(int8_t(bytes[i])) * (1.0F / 128);
        break;
    case kPCM16:
        for (; i + 4 <= count; i += 4)
        {
            Short4 source;
            std::memcpy(&source, bytes + 2 * i, sizeof source);
            const Float4 converted = __builtin_convertvector(source, Float4) * (1.0F / 32768);
            std::memcpy(out + i, &converted, sizeof converted);
        }
        for (; i < count; ++i)
            out[i] = float(static_cast<const int16_t*>(samples)[i]) * (1.0F / 32768);
        break;
    case kPCM24:
        for (; i < count; ++i)
            out[i] = float(int32_t(uint32_t(bytes[3 * i] << 8 | bytes[3 * i + 1] << 16) | uint32_t(bytes[3 * i + 2])
                                                                                              << 24) >>
                           8) *
                     (1.0F / 8388608);
        break;
    case kPCM32:
        for (; i < count; ++i)
            out[i] = float(static_cast<const int32_t*>(samples)[i]) * (1.0F / 2147483648.0F);
        break;
    default:
        std::memcpy(out, samples, count * sizeof(float));
    }
}

namespace
{
/// WAV, AIFF, FLAC, Ogg and MPEG. The library finds no place exactly in Vorbis and MPEG data: Vorbis has a library of
/// its own, and MPEG decoders need what comes before.
class SndFileDecoder final : public Decoder
{
public:
    explicit SndFileDecoder(std::unique_ptr<SoundFile> file) : m_File(std::move(file)) {}
    ~SndFileDecoder() override
    {
        if (m_Handle)
            sf_close(m_Handle);
        ov_clear(&m_Vorbis);
    }

    bool Open()
    {
        if (OpenVorbis())
            return true;
        SF_VIRTUAL_IO io = {&GetLength, &SeekFile, &ReadFile, nullptr, &Tell};
        SF_INFO info = {};
        m_Handle = sf_open_virtual(&io, SFM_READ, &info, m_File.get());
        if (!m_Handle || !SetRate(info.channels, info.samplerate))
            return false;
        m_Type = GetSoundType(info.format & SF_FORMAT_TYPEMASK);
        m_Format = GetFormat(info.format & SF_FORMAT_SUBMASK);
        if (m_Type == kFLAC || m_Type == kOgg || m_Type == kMPEG)
            m_Format = kCompressed;
        SetFrameCount(info.frames);
        if ((info.format & SF_FORMAT_SUBMASK) == SF_FORMAT_VORBIS)
            OpenVorbis(); // if the end has arrived by now
        return m_Type != kUnknownType;
    }

    uint32_t Read(void* samples, uint32_t frames, SampleFormat as) override
    {
        switch (as)
        {
        case kPCM16:
            if (m_Type == kOgg || m_Type == kMPEG)
                return ReadClipped(static_cast<int16_t*>(samples), frames);
            return uint32_t(sf_readf_short(m_Handle, static_cast<short*>(samples), frames));
        case kPCM32:
            return uint32_t(sf_readf_int(m_Handle, static_cast<int*>(samples), frames));
        case kPCMFloat:
            return ReadFloats(static_cast<float*>(samples), frames);
        default:
            return ReadNarrowed(static_cast<uint8_t*>(samples), frames, GetBytesPerSample(as));
        }
    }
    bool Seek(uint32_t frame) override
    {
        if (!m_Handle)
            return ov_pcm_seek(&m_Vorbis, frame) == 0;
        constexpr uint32_t kMPEGLead = 8192;
        const uint32_t lead = m_Type == kMPEG ? std::min(frame, kMPEGLead) : 0;
        if (sf_seek(m_Handle, frame - lead, SEEK_SET) != frame - lead)
            return false;
        std::vector<float> skipped(size_t(lead) * size_t(m_Channels));
        return lead == 0 || sf_readf_float(m_Handle, skipped.data(), lead) == lead;
    }
    bool IsReady() override { return m_File->HasNextPart(); }
    /// An estimate: all formats spread their frames more or less evenly.
    bool IsReadyAt(uint32_t frame) override
    {
        const double part = m_Frames > 0 ? std::min(double(frame) / m_Frames, 1.0) : 1;
        return m_File->HasPartAt(size_t(part * double(m_File->GetSize())));
    }
    void Abort() override { m_File->Abort(); }

private:
    void SetFrameCount(int64_t count) { m_Frames = count > 0 && count < UINT32_MAX ? uint32_t(count) : 0; }
    bool SetRate(int channels, long frequency)
    {
        m_Channels = channels;
        m_Frequency = int32_t(frequency);
        return channels <= kMaxChannels && frequency > 0 && frequency <= kMaxFrequency;
    }

    /// Opens a Vorbis file with the library of its own, which is faster and finds the exact frame. Returns false for
    /// all other sounds, and while the file's end, where the library looks first, has yet to arrive.
    bool OpenVorbis()
    {
        constexpr char kOggHead[] = {'O', 'g', 'g', 'S'};
        const ov_callbacks functions = {
            [](void* buffer, size_t size, size_t count, void* file) -> size_t
            { return size == 0 ? 0 : size_t(ReadFile(buffer, sf_count_t(size * count), file)) / size; },
            [](void* file, ogg_int64_t offset, int whence) { return SeekFile(offset, whence, file) < 0 ? -1 : 0; },
            nullptr, [](void* file) { return long(Tell(file)); }};
        const int64_t position = m_File->GetPosition();
        char head[sizeof kOggHead] = {};
        if (!m_File->Seek(m_File->GetSize()) || !m_File->Seek(0) || m_File->Read(head, sizeof head) != sizeof head ||
            std::memcmp(head, kOggHead, sizeof head) != 0 || !m_File->Seek(0) ||
            ov_open_callbacks(m_File.get(), &m_Vorbis, nullptr, 0, functions) != 0)
        {
            m_File->Seek(position);
            return false;
        }
        if (m_Handle)
            sf_close(std::exchange(m_Handle, nullptr));
        const vorbis_info& info = *ov_info(&m_Vorbis, -1);
        m_Type = kOgg;
        m_Format = kCompressed;
        SetFrameCount(ov_pcm_total(&m_Vorbis, -1));
        return SetRate(info.channels, info.rate);
    }

    uint32_t ReadVorbis(float* out, uint32_t frames)
    {
        uint32_t read = 0;
        while (read < frames)
        {
            float** samples = nullptr;
            int section = 0;
            const long got = ov_read_float(&m_Vorbis, &samples, int(frames - read), &section);
            if (got == OV_HOLE)
                continue;
            if (got <= 0 || ov_info(&m_Vorbis, section)->channels != m_Channels)
                break;
            for (long frame = 0; frame < got; ++frame)
                for (int32_t channel = 0; channel < m_Channels; ++channel)
                    *out++ = samples[channel][frame];
            read += uint32_t(got);
        }
        return read;
    }

    uint32_t ReadFloats(float* out, uint32_t frames)
    {
        const uint32_t read = m_Handle ? uint32_t(sf_readf_float(m_Handle, out, frames)) : ReadVorbis(out, frames);
        if (m_Type == kOgg && m_Channels > 2)
            SortOggChannels(out, read);
        return read;
    }

    /// Ogg files have the centre between left and right, and the bass last.
    void SortOggChannels(float* samples, uint32_t frames) const
    {
        // clang-format off
        constexpr uint8_t kPlaces[][kMaxChannels] = {{0, 2, 1},
                                                     {0, 1, 2, 3},
                                                     {0, 2, 1, 3, 4},
                                                     {0, 2, 1, 5, 3, 4},
                                                     {0, 2, 1, 6, 5, 3, 4},
                                                     {0, 2, 1, 7, 5, 6, 3, 4}};
        // clang-format on
        for (float* const end = samples + size_t(frames) * size_t(m_Channels); samples < end; samples += m_Channels)
        {
            float frame[kMaxChannels];
            std::copy_n(samples, m_Channels, frame);
            for (int32_t i = 0; i < m_Channels; ++i)
                samples[i] = frame[kPlaces[m_Channels - 3][i]];
        }
    }

    /// Loud music leaves the range between -1 and 1 when it is decoded; the library would let it wrap around.
    uint32_t ReadClipped(int16_t* out, uint32_t frames)
    {
        float wide[1024];
        uint32_t read = 0;
        while (read < frames)
        {
            const uint32_t wanted = std::min(frames - read, uint32_t(std::size(wide)) / uint32_t(m_Channels));
            const uint32_t got = ReadFloats(wide, wanted);
            for (uint32_t i = 0; i < got * uint32_t(m_Channels); ++i)
                *out++ = int16_t(_mm_cvtss_si32(_mm_set_ss(std::clamp(wide[i], -1.0F, 1.0F) * 32767)));
            read += got;
            if (got < wanted)
                break;
        }
        return read;
    }

    /// The upper bytes of each sample.
    uint32_t ReadNarrowed(uint8_t* out, uint32_t frames, uint32_t bytes)
    {
        int32_t wide[1024];
        uint32_t read = 0;
        while (read < frames)
        {
            const uint32_t wanted = std::min(frames - read, uint32_t(std::size(wide)) / uint32_t(m_Channels));
            const auto got = uint32_t(sf_readf_int(m_Handle, wide, wanted));
            for (uint32_t i = 0; i < got * uint32_t(m_Channels); ++i, out += bytes)
                std::memcpy(out, reinterpret_cast<uint8_t*>(wide + i) + 4 - bytes, bytes);
            read += got;
            if (got < wanted)
                break;
        }
        return read;
    }

    static SoundType GetSoundType(int format)
    {
        switch (format)
        {
        case SF_FORMAT_WAV:
        case SF_FORMAT_WAVEX:
            return kWAV;
        case SF_FORMAT_AIFF:
            return kAIFF;
        case SF_FORMAT_FLAC:
            return kFLAC;
        case SF_FORMAT_OGG:
            return kOgg;
        case SF_FORMAT_MPEG:
            return kMPEG;
        default:
            return kUnknownType;
        }
    }
    static SampleFormat GetFormat(int format)
    {
        switch (format)
        {
        case SF_FORMAT_PCM_S8:
        case SF_FORMAT_PCM_U8:
            return kPCM8;
        case SF_FORMAT_PCM_16:
            return kPCM16;
        case SF_FORMAT_PCM_24:
            return kPCM24;
        case SF_FORMAT_PCM_32:
            return kPCM32;
        case SF_FORMAT_FLOAT:
        case SF_FORMAT_DOUBLE:
            return kPCMFloat;
        default:
            return kCompressed;
        }
    }

    static sf_count_t GetLength(void* file) { return static_cast<SoundFile*>(file)->GetSize(); }
    static sf_count_t Tell(void* file) { return static_cast<SoundFile*>(file)->GetPosition(); }
    static sf_count_t ReadFile(void* buffer, sf_count_t size, void* file)
    {
        return sf_count_t(static_cast<SoundFile*>(file)->Read(buffer, size_t(size)));
    }
    static sf_count_t SeekFile(sf_count_t offset, int whence, void* userData)
    {
        auto& file = *static_cast<SoundFile*>(userData);
        const int64_t position = whence == SEEK_SET   ? offset
                                 : whence == SEEK_CUR ? file.GetPosition() + offset
                                                      : file.GetSize() + offset;
        return file.Seek(position) ? position : -1;
    }

    std::unique_ptr<SoundFile> m_File;
    SNDFILE* m_Handle = nullptr; // null: m_Vorbis has the file
    OggVorbis_File m_Vorbis = {};
};

/// Music that its file describes by notes and instruments.
class TrackerDecoder final : public Decoder
{
public:
    ~TrackerDecoder() override
    {
        if (m_Module)
            openmpt_module_destroy(m_Module);
    }

    bool Open(SoundFile& file, SoundType type)
    {
        std::vector<uint8_t> data(size_t(file.GetSize()));
        if (!file.Seek(0) || file.Read(data.data(), data.size()) != data.size())
            return false;
        m_Module = openmpt_module_create_from_memory2(data.data(), data.size(), openmpt_log_func_silent, nullptr,
                                                      nullptr, nullptr, nullptr, nullptr, nullptr);
        if (!m_Module)
            return false;
        openmpt_module_ctl_set_boolean(m_Module, "seek.sync_samples", true); // notes that began before are heard
        m_Type = type;
        m_Format = kCompressed;
        m_Channels = 2;
        m_Frequency = 48000;
        m_Frames = uint32_t(openmpt_module_get_duration_seconds(m_Module) * m_Frequency);
        return true;
    }

    uint32_t Read(void* samples, uint32_t frames, SampleFormat as) override
    {
        if (as == kPCMFloat)
            return uint32_t(openmpt_module_read_interleaved_float_stereo(m_Module, m_Frequency, frames,
                                                                         static_cast<float*>(samples)));
        return uint32_t(
            openmpt_module_read_interleaved_stereo(m_Module, m_Frequency, frames, static_cast<int16_t*>(samples)));
    }
    bool Seek(uint32_t frame) override
    {
        // The library goes to the beginning of a row, which may be the next one.
        const double seconds = double(frame) / m_Frequency;
        double row = openmpt_module_set_position_seconds(m_Module, seconds);
        for (double back = 0.02; row > seconds; back *= 2)
            row = openmpt_module_set_position_seconds(m_Module, std::max(seconds - back, 0.0));
        const auto lead = uint32_t(std::max(seconds - row, 0.0) * m_Frequency + 0.5);
        std::vector<float> skipped(size_t(lead) * 2);
        return Read(skipped.data(), lead, kPCMFloat) == lead;
    }

private:
    openmpt_module* m_Module = nullptr;
};

class RawDecoder final : public Decoder
{
public:
    RawDecoder(std::unique_ptr<SoundFile> file, const SoundDescription& description) : m_File(std::move(file))
    {
        m_Type = kRaw;
        m_Format = description.format;
        m_Channels = description.channels;
        m_Frequency = description.frequency;
        m_Frames = uint32_t(m_File->GetSize() / GetFrameSize());
    }

    uint32_t Read(void* samples, uint32_t frames, SampleFormat as) override
    {
        if (as == m_Format)
            return uint32_t(m_File->Read(samples, size_t(frames) * GetFrameSize()) / GetFrameSize());
        std::vector<uint8_t> data(size_t(frames) * GetFrameSize());
        const size_t read = m_File->Read(data.data(), data.size()) / GetFrameSize();
        ConvertToFloat(data.data(), m_Format, read * size_t(m_Channels), static_cast<float*>(samples));
        return uint32_t(read);
    }
    bool Seek(uint32_t frame) override { return m_File->Seek(int64_t(frame) * GetFrameSize()); }
    bool IsReady() override { return m_File->HasNextPart(); }
    bool IsReadyAt(uint32_t frame) override { return m_File->HasPartAt(size_t(frame) * GetFrameSize()); }
    void Abort() override { m_File->Abort(); }

private:
    uint32_t GetFrameSize() const { return GetBytesPerSample(m_Format) * uint32_t(m_Channels); }

    std::unique_ptr<SoundFile> m_File;
};

SoundType FindTrackerType(SoundFile& file)
{
    constexpr size_t kMODTag = 1080;
    char head[kMODTag + 4] = {};
    file.Seek(0);
    const size_t size = file.Read(head, std::min(sizeof head, size_t(file.GetSize())));
    const auto has = [&](size_t offset, const char* text)
    { return size >= offset + std::strlen(text) && std::memcmp(head + offset, text, std::strlen(text)) == 0; };
    if (has(0, "IMPM"))
        return kIT;
    if (has(0, "Extended Module: "))
        return kXM;
    if (has(44, "SCRM"))
        return kS3M;
    for (const char* tag : {"M.K.", "M!K!", "FLT4", "4CHN", "6CHN", "8CHN"})
        if (has(kMODTag, tag))
            return kMOD;
    return kUnknownType;
}
} // namespace

Result Decoder::Open(std::unique_ptr<SoundFile> file, std::unique_ptr<Decoder>& decoder)
{
    if (const SoundType type = FindTrackerType(*file); type != kUnknownType)
    {
        auto tracker = std::make_unique<TrackerDecoder>();
        if (!tracker->Open(*file, type))
            return kBadFile;
        decoder = std::move(tracker);
        return kOk;
    }
    if (!file->Seek(0))
        return kBadFile;
    const SoundFile& source = *file;
    auto sound = std::make_unique<SndFileDecoder>(std::move(file));
    const bool isOpen = sound->Open();
    if (source.HasFailed()) // the rest may pass for another kind of sound, which is noise
        return kBadFile;
    if (!isOpen)
        return kWrongFormat;
    decoder = std::move(sound);
    return kOk;
}

std::unique_ptr<Decoder> Decoder::OpenRaw(std::unique_ptr<SoundFile> file, const SoundDescription& description)
{
    return std::make_unique<RawDecoder>(std::move(file), description);
}
} // namespace SoundKit

#include "Tests/Support/SoundFiles.h"

#include "GameData/Sound.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sndfile.h>
#include <stdexcept>

TestSamples MakeTone(float hertz, uint32_t frames, int32_t channels, int32_t frequency, float level)
{
    TestSamples tone{channels, frequency, {}};
    for (uint32_t frame = 0; frame < frames; ++frame)
        for (int32_t channel = 0; channel < channels; ++channel)
            tone.samples.push_back(level * float(std::sin(2 * M_PI * hertz * frame / frequency)));
    return tone;
}

std::string WriteWAV(const TestSamples& samples, int32_t bits)
{
    return GameData::WriteWAV(samples.samples, samples.channels, samples.frequency, bits);
}

std::string WriteSoundFile(const TestSamples& samples, const std::string& type)
{
    struct File
    {
        std::string bytes;
        size_t position = 0;
    } file;
    SF_VIRTUAL_IO io = {
        [](void* f) { return sf_count_t(static_cast<File*>(f)->bytes.size()); },
        [](sf_count_t offset, int whence, void* f)
        {
            auto& file = *static_cast<File*>(f);
            const auto base = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? file.position : file.bytes.size();
            return sf_count_t(file.position = size_t(sf_count_t(base) + offset));
        },
        [](void* out, sf_count_t size, void* f)
        {
            auto& file = *static_cast<File*>(f);
            const size_t read = std::min(size_t(size), file.bytes.size() - file.position);
            std::memcpy(out, file.bytes.data() + file.position, read);
            file.position += read;
            return sf_count_t(read);
        },
        [](const void* data, sf_count_t size, void* f)
        {
            auto& file = *static_cast<File*>(f);
            file.bytes.resize(std::max(file.bytes.size(), file.position + size_t(size)));
            std::memcpy(file.bytes.data() + file.position, data, size_t(size));
            file.position += size_t(size);
            return size;
        },
        [](void* f) { return sf_count_t(static_cast<File*>(f)->position); }};

    SF_INFO info = {};
    info.channels = samples.channels;
    info.samplerate = samples.frequency;
    info.format = type == "ogg"    ? SF_FORMAT_OGG | SF_FORMAT_VORBIS
                  : type == "flac" ? SF_FORMAT_FLAC | SF_FORMAT_PCM_16
                  : type == "aiff" ? SF_FORMAT_AIFF | SF_FORMAT_PCM_16
                                   : SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III;
    SNDFILE* out = sf_open_virtual(&io, SFM_WRITE, &info, &file);
    if (!out)
        throw std::runtime_error("cannot write " + type);
    constexpr size_t kPiece = 4096; // the Ogg writer has its data on the stack
    for (size_t done = 0; done < samples.samples.size(); done += kPiece * size_t(samples.channels))
        sf_write_float(out, samples.samples.data() + done,
                       sf_count_t(std::min(kPiece * size_t(samples.channels), samples.samples.size() - done)));
    sf_close(out);
    return file.bytes;
}

SoundDeviceRecorder::SoundDeviceRecorder(const std::string& file) : m_File(file)
{
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", file.c_str(), 1);
}

SoundDeviceRecorder::~SoundDeviceRecorder()
{
    unsetenv("SDL_AUDIODRIVER");
    unsetenv("SDL_DISKAUDIOFILE");
}

std::vector<float> SoundDeviceRecorder::ReadFromFirstSound() const
{
    std::ifstream stream(m_File, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(stream), {}};
    std::vector<float> heard(bytes.size() / sizeof(float));
    std::memcpy(heard.data(), bytes.data(), heard.size() * sizeof(float));
    const auto findSound = [&](auto from) { return std::find_if(from, heard.end(), [](float x) { return x != 0; }); };
    heard.erase(heard.begin(), findSound(heard.begin()));

    constexpr int kShortestGap = 64;
    auto gap = heard.begin();
    while ((gap = std::search_n(gap, heard.end(), kShortestGap, 0.0F)) != heard.end())
    {
        const auto end = findSound(gap);
        if (end == heard.end())
            break;
        const auto length = (end - gap) / 2 * 2; // left stays left
        gap = heard.erase(gap, gap + length);
    }
    return heard;
}

float MeasureTone(const std::vector<float>& samples, int32_t channels, int32_t channel, float hertz, int32_t frequency)
{
    double sine = 0, cosine = 0;
    const size_t frames = samples.size() / size_t(channels);
    for (size_t frame = 0; frame < frames; ++frame)
    {
        const double angle = 2 * M_PI * hertz * double(frame) / frequency;
        const double sample = samples[frame * size_t(channels) + size_t(channel)];
        sine += sample * std::sin(angle);
        cosine += sample * std::cos(angle);
    }
    return float(2 * std::hypot(sine, cosine) / double(frames));
}

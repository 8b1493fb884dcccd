/*
 * Compares the engine's sound system with OpenAL for mixing and with libsndfile for decoding Ogg
 * clips. Both mixers render on demand into a buffer of the benchmark, a block of stereo float
 * frames per iteration, so no sound hardware sets the pace. Both decoders get their clip from
 * MakeClip and read it from memory, so no disk access is timed.
 */
#include "Host/Sound/Channel.h"
#include "Host/Sound/Sound.h"
#include "Host/Sound/System.h"
#include "Tests/Support/SoundFiles.h"

#define AL_ALEXT_PROTOTYPES
#include <AL/alext.h>
#include <benchmark/benchmark.h>
#include <sndfile.h>

// At 48,000 frames a second, 1024 frames last 21.3 ms. An iteration that takes less than that
// mixes faster than the sound would play.
static constexpr int kFrames = 1024;
static constexpr int kRate = 48000;

// --- Sounds of another sample rate than the mix has, each to two loudspeakers ---

static void MixSounds(benchmark::State& state)
{
    SoundKit::System system;
    system.SetOutput(SoundKit::kNoSound);
    system.SetSampleRate(kRate);
    system.SetDSPBufferSize(kFrames, 4);
    system.Init(64);
    system.StartCapture();
    // One second at 44,100 Hz, so the mixer must resample: 1024 output frames use up about 941
    // frames of the tone. Looping keeps it sounding however many blocks are rendered. The string
    // outlives the sound, whose creation is given its address.
    const std::string file = WriteWAV(MakeTone(440, 44100, 1, 44100));
    SoundKit::Sound* sound = nullptr;
    system.CreateSound(file.data(), SoundKit::kOpenMemoryPoint | SoundKit::kCreateSample | SoundKit::kLoopNormal,
                       {.length = uint32_t(file.size())}, &sound);
    for (int64_t i = 0; i < state.range(); ++i)
    {
        SoundKit::Channel* channel = nullptr;
        system.PlaySound(*sound, false, &channel);
        channel->SetVolume(0.1F);
    }
    std::vector<float> mix(kFrames * 2);
    for (auto _ : state)
        system.Render(mix.data());
    benchmark::DoNotOptimize(mix[0]);
    sound->Release();
}
BENCHMARK(MixSounds)->Arg(1)->Arg(32);

static void MixSounds_OpenAL(benchmark::State& state)
{
    // A loopback device plays nothing and mixes only when alcRenderSamplesSOFT is called.
    ALCdevice* device = alcLoopbackOpenDeviceSOFT(nullptr);
    // Pairs of a key and a value, ended by 0. They must agree with the buffer that is rendered
    // into: two floats for each frame.
    const ALCint format[] = {
        ALC_FORMAT_CHANNELS_SOFT, ALC_STEREO_SOFT, ALC_FORMAT_TYPE_SOFT, ALC_FLOAT_SOFT, ALC_FREQUENCY, kRate, 0};
    ALCcontext* context = alcCreateContext(device, format);
    alcMakeContextCurrent(context);
    const TestSamples tone = MakeTone(440, 44100, 1, 44100);
    // Only the length of the tone is used here; each sample is the constant 1000.
    const std::vector<int16_t> samples(tone.samples.size(), 1000);
    ALuint buffer;
    alGenBuffers(1, &buffer);
    alBufferData(buffer, AL_FORMAT_MONO16, samples.data(), ALsizei(samples.size() * 2), 44100);
    std::vector<ALuint> sources(size_t(state.range()));
    alGenSources(ALsizei(sources.size()), sources.data());
    for (const ALuint source : sources)
    {
        alSourcei(source, AL_BUFFER, ALint(buffer));
        alSourcei(source, AL_LOOPING, AL_TRUE);
        alSourcef(source, AL_GAIN, 0.1F);
        alSourcei(source, AL_SOURCE_RESAMPLER_SOFT, 2); // cubic, as ours
        alSourcePlay(source);
    }
    std::vector<float> mix(kFrames * 2);
    for (auto _ : state)
        alcRenderSamplesSOFT(device, mix.data(), kFrames);
    benchmark::DoNotOptimize(mix[0]);
    // The order matters: a buffer cannot be deleted while a source still uses it, and the device
    // can be closed only once its context is gone.
    alDeleteSources(ALsizei(sources.size()), sources.data());
    alDeleteBuffers(1, &buffer);
    alcMakeContextCurrent(nullptr);
    alcDestroyContext(context);
    alcCloseDevice(device);
}
BENCHMARK(MixSounds_OpenAL)->Arg(1)->Arg(32);

// --- What loading a clip costs: a third of a second, and ten ---

static std::string MakeClip(const benchmark::State& state)
{
    // The argument is a number of frames, so kRate / 3 gives 16,000 frames of two channels.
    return WriteSoundFile(MakeTone(440, uint32_t(state.range()), 2), "ogg");
}

static void DecodeClip(benchmark::State& state)
{
    const std::string file = MakeClip(state);
    SoundKit::System system;
    system.SetOutput(SoundKit::kNoSound);
    system.Init(8);
    for (auto _ : state)
    {
        SoundKit::Sound* sound = nullptr;
        system.CreateSound(file.data(), SoundKit::kOpenMemoryPoint | SoundKit::kCreateSample,
                           {.length = uint32_t(file.size())}, &sound);
        sound->Release();
    }
}
BENCHMARK(DecodeClip)->Arg(kRate / 3)->Arg(kRate * 10)->Unit(benchmark::kMicrosecond);

static void DecodeClip_SndFile(benchmark::State& state)
{
    // A read position over a file in memory. It only refers to the string, which must outlive it.
    struct Memory
    {
        const std::string& file;
        sf_count_t position = 0;
    };
    // The callbacks stand in the order length, seek, read, write, tell. Write is null because the
    // file is opened for reading only.
    SF_VIRTUAL_IO functions = {
        [](void* data) { return sf_count_t(static_cast<Memory*>(data)->file.size()); },
        [](sf_count_t offset, int whence, void* data)
        {
            auto& memory = *static_cast<Memory*>(data);
            const auto size = sf_count_t(memory.file.size());
            // The new position is both stored and returned: with 1000 bytes, an offset of -4 from
            // SEEK_END gives 996.
            return memory.position = offset + (whence == SEEK_SET ? 0 : whence == SEEK_CUR ? memory.position : size);
        },
        [](void* buffer, sf_count_t count, void* data)
        {
            auto& memory = *static_cast<Memory*>(data);
            // copy stops at the end of the string, so a request for 64 bytes at position 990 of
            // 1000 returns 10, and one at 1000 returns 0.
            const auto read =
                sf_count_t(memory.file.copy(static_cast<char*>(buffer), size_t(count), size_t(memory.position)));
            memory.position += read;
            return read;
        },
        nullptr, [](void* data) { return static_cast<Memory*>(data)->position; }};
    const std::string clip = MakeClip(state);
    for (auto _ : state)
    {
        Memory memory{clip};
        // libsndfile expects a zeroed format when it opens a file for reading, and fills in the
        // rest.
        SF_INFO info = {};
        SNDFILE* file = sf_open_virtual(&functions, SFM_READ, &info, &memory);
        // Room for each channel of each frame, since sf_readf_short counts frames and not single
        // samples.
        std::vector<int16_t> samples(size_t(info.frames * info.channels));
        sf_readf_short(file, samples.data(), info.frames);
        benchmark::DoNotOptimize(samples[0]);
        sf_close(file);
    }
}
BENCHMARK(DecodeClip_SndFile)->Arg(kRate / 3)->Arg(kRate * 10)->Unit(benchmark::kMicrosecond);

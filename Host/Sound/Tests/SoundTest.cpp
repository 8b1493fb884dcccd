/*
 * Checks the sound library by what it mixes. Tests build tones, ramps or a tune, write them as
 * files in memory, play them and compare the rendered blocks with the samples they came from. A
 * mono sound reaches each side with a factor of sqrt(0.5), which is why that factor stands in so
 * many expected values. Later tests read through callbacks that hold bytes back or fail, and pause
 * between blocks so that the streaming thread can catch up. A sound is released before the bytes
 * it reads from go away.
 */
#include "Host/Sound/Decoding/SoundContent.h"
#include "Host/Sound/Decoding/SoundFile.h"
#include "Host/Sound/Decoding/Stream.h"
#include "Host/Sound/Tests/SoundKitTest.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

using namespace SoundKit;

/// Whatever a file is, and however it is opened, the mix has its samples.
struct FileCase
{
    // Either "wav" with its bits behind it or a type for WriteSoundFile: the 24 of "wav24" goes to
    // the writer and is also the number of bits expected back.
    const char* type;
    int32_t channels;
    // The largest difference allowed for a sample. It follows the precision of the format: 8 bits
    // have steps of 1/128, about 0.008, so wav8 gets 0.01, while ogg loses more and gets 0.03.
    float error;
    bool isPCM;
};

class SoundFileTest : public SoundKitTest, public testing::WithParamInterface<FileCase>
{
};

TEST_P(SoundFileTest, PlaysItsSamples)
{
    const FileCase& file = GetParam();
    TestSamples tone = MakeTone(600, 9000, file.channels);
    // Swapped sides show only if they differ. A mono file has a stride of one, so there each
    // sample is halved.
    for (size_t i = 0; i < tone.samples.size(); i += size_t(file.channels))
        tone.samples[i] *= 0.5F; // the left side is softer
    const std::string type = file.type;
    const std::string bytes =
        type.starts_with("wav") ? WriteWAV(tone, std::stoi(type.substr(3))) : WriteSoundFile(tone, type);

    for (const uint32_t mode : std::initializer_list<uint32_t>{kCreateSample, kCreateCompressedSample, kCreateStream,
                                                               kCreateSample | kNonBlocking})
    {
        SCOPED_TRACE(mode);
        Sound* sound = Open(bytes, mode);
        // With kNonBlocking the sound may still be opening here, and its format and length are
        // asked for only after that.
        while (sound->GetOpenState() == Sound::kOpening)
            std::this_thread::yield();
        int32_t channels, bits;
        const SampleFormat format = sound->GetFormat(&channels, &bits);
        // Compressed data stays compressed only in a compressed sample or a stream; kCreateSample
        // has it decoded, and PCM is never reported as compressed.
        EXPECT_EQ(format == kCompressed, !file.isPCM && mode & (kCreateCompressedSample | kCreateStream));
        EXPECT_EQ(channels, file.channels);
        EXPECT_EQ(bits, file.isPCM ? std::stoi(type.substr(3)) : 16);
        EXPECT_EQ(sound->GetLength(), 9000u);

        Channel* channel = Play(*sound, true);
        // The channel is still paused, so the mode holds from the very first sample.
        channel->SetMode(k2D);
        channel->SetPaused(false);
        // 37 blocks are 9,472 frames, 472 more than the sound has: the rest must be silent, and
        // the channel must have ended by itself.
        const std::vector<float> mix = Render(37);
        for (size_t frame = 0; frame < 37 * kBlock; ++frame)
            for (size_t side = 0; side < 2; ++side)
            {
                const size_t stride = size_t(file.channels);
                // For mono, min(side, 0) takes the one channel for both sides; for stereo each
                // side has its own.
                const float single = frame < 9000 ? tone.samples[frame * stride + std::min(side, stride - 1)] : 0;
                ASSERT_NEAR(mix[2 * frame + side], file.channels == 1 ? single * std::sqrt(0.5F) : single, file.error)
                    << frame;
            }
        EXPECT_FALSE(channel->IsPlaying());
        system.Update();
        sound->Release();
    }
}

INSTANTIATE_TEST_SUITE_P(All, SoundFileTest,
                         testing::Values(FileCase{"wav8", 1, 0.01F, true}, FileCase{"wav16", 2, 1e-4F, true},
                                         FileCase{"wav24", 2, 1e-6F, true}, FileCase{"wav32", 1, 1e-7F, true},
                                         FileCase{"flac", 2, 1e-4F, false}, FileCase{"ogg", 2, 0.03F, false}),
                         [](const auto& info) { return info.param.type; });

TEST_F(SoundKitTest, KnowsWhatFilesAre)
{
    const TestSamples tone = MakeTone(600, 20000);
    const std::string wav = WriteWAV(tone), ogg = WriteSoundFile(tone, "ogg"), aiff = WriteSoundFile(tone, "aiff"),
                      mp3 = WriteSoundFile(tone, "mp3");
    struct
    {
        // Refers to the strings above rather than copying them, so that the length check below can
        // tell the mp3 by its address.
        const std::string& file;
        SoundType suggested;
        Result result;
        // Asked for as a bank, a wav or an ogg opens as a container with one sound in it, while
        // aiff is refused. Opened as what they are, files have no sounds inside.
        int32_t subSounds;
    } const cases[] = {{wav, kUnknownType, kOk, 0}, {wav, kWAV, kOk, 0},         {wav, kOgg, kWrongFormat, 0},
                       {wav, kBank, kOk, 1},        {ogg, kBank, kOk, 1},        {aiff, kBank, kWrongFormat, 0},
                       {mp3, kMPEG, kOk, 0},        {mp3, kWAV, kWrongFormat, 0}};
    for (const auto& c : cases)
    {
        SCOPED_TRACE(&c - cases);
        Sound* sound = nullptr;
        EXPECT_EQ(system.CreateSound(c.file.data(), kCreateSample | kOpenMemoryPoint,
                                     {.length = uint32_t(c.file.size()), .suggestedType = c.suggested}, &sound),
                  c.result);
        // Nothing was opened, so there is nothing to measure or release.
        if (!sound)
            continue;
        EXPECT_EQ(sound->GetNumSubSounds(), c.subSounds);
        // An mp3 consists of whole frames of samples and gets padding from its encoder, so its
        // length is only near the original. The others must match exactly.
        EXPECT_NEAR(sound->GetLength(), 20000, &c.file == &mp3 ? 3000 : 0);
        sound->Release();
    }
    const std::string rubbish = "This is not a sound, however long one looks at it.";
    Sound* sound = nullptr;
    // Any error will do here: which one depends on the decoder that gives up last.
    EXPECT_NE(system.CreateSound(rubbish.data(), kCreateSample | kOpenMemoryPoint, {.length = uint32_t(rubbish.size())},
                                 &sound),
              kOk);
    EXPECT_EQ(system.CreateSound("nowhere.wav", kCreateSample, {}, &sound), kFileNotFound);
}

/// Against a walk through the samples, one by one.
TEST_F(SoundKitTest, LoopsTurnsAndSeeks)
{
    TestSamples ramp;
    // Each sample tells its own place, and a division by 1024 is exact in a float: frame 512 is
    // 0.5.
    for (int i = 0; i < 1000; ++i)
        ramp.samples.push_back(float(i) / 1024);
    const std::string file = WriteWAV(ramp, 32);
    std::mt19937 random(5);
    for (int round = 0; round < 40; ++round)
    {
        const bool isStream = round % 4 == 3;
        Sound* sound = Open(file, isStream ? kCreateStream : kCreateSample);
        // The end is exclusive and at least one frame after the start. It is 999 at most, so a
        // loop always lies within the 1,000 frames.
        const auto loopStart = uint32_t(random() % 500), loopEnd = loopStart + 1 + uint32_t(random() % 500);
        sound->SetLoopPoints(loopStart, loopEnd);
        Channel* channel = Play(*sound, true);
        // Streams are only played forwards. The generator has a fixed seed, so a round that fails
        // does so again with the same numbers.
        const bool loops = random() % 2, isBackwards = !isStream && random() % 2;
        // Never 0, since a channel that runs backwards reads the frame before its position and
        // would have none left.
        const auto start = 1 + uint32_t(random() % 999);
        channel->SetMode(k2D | (loops ? kLoopNormal : kLoopOff));
        channel->SetFrequency(isBackwards ? -48000 : 48000);
        while (channel->SetPosition(start) == kNotReady)
            std::this_thread::yield();
        channel->SetPaused(false);

        // 2,048 frames are more than twice the ramp, so sounds without a loop reach their end and
        // the others come round at least twice.
        const std::vector<float> mix = Render(8);
        int64_t frame = start;
        bool hasEnded = false;
        for (size_t i = 0; i < 8 * kBlock; ++i)
        {
            float expected = 0;
            if (!hasEnded && isBackwards)
            {
                // The bound is chosen before the step, as a frame that has just reached the loop's
                // start would otherwise count as outside it. With a loop from 100 to 103 and a
                // start at 102, the frames are 101, 100, 102, 101, 100. Whoever starts at or
                // before the loop's start runs down to 0 first and enters the loop from its end.
                const int64_t first = loops && frame > loopStart ? loopStart : 0;
                expected = frame > first ? ramp.samples[size_t(--frame)] : 0;
                if (frame == first)
                    loops ? void(frame = loopEnd) : void(hasEnded = true);
            }
            else if (!hasEnded)
            {
                // The same forwards: a loop from 100 to 103 entered at 101 gives 101, 102, 100,
                // 101, 102. A start at or behind the loop's end plays on to frame 1,000 and only
                // then jumps to the loop's start.
                const int64_t last = loops && frame < loopEnd ? loopEnd : 1000;
                expected = ramp.samples[size_t(frame++)];
                if (frame == last)
                    loops ? void(frame = loopStart) : void(hasEnded = true);
            }
            ASSERT_NEAR(mix[2 * i], expected * std::sqrt(0.5F), 1e-6) << round << ", " << i;
        }
        sound->Release();
        Render(1); // it fades
    }
}

/// Music goes on where it is put, to the sample, however it is compressed.
TEST_F(SoundKitTest, SeeksInCompressedSounds)
{
    TestSamples sweep = MakeTone(440, 10 * kRate);
    // The pitch rises from about 153 to 300 Hz over the ten seconds.
    for (size_t i = 0; i < sweep.samples.size(); ++i) // no two places sound alike
        sweep.samples[i] = 0.5F * float(std::sin((0.02 + double(i) * 2e-8) * double(i)));
    std::mt19937 random(1);
    for (const char* type : {"ogg", "mp3", "flac"})
    {
        const std::string file = WriteSoundFile(sweep, type);
        Sound* sound = Open(file, kCreateCompressedSample | k2D);
        for (int i = 0; i < 30; ++i)
        {
            // At least one of the ten seconds is left behind each start, far more than the 1,024
            // frames compared below.
            const auto start = uint32_t(random() % (9 * kRate));
            Channel* channel = Play(*sound, true);
            // Unlike a stream, a compressed sample must take its new position at the first call.
            EXPECT_EQ(channel->SetPosition(start), kOk);
            channel->SetPaused(false);
            const std::vector<float> mix = Render(4);
            float difference = 0;
            for (size_t frame = 0; frame < 4 * kBlock; ++frame)
                difference =
                    std::max(difference, std::abs(mix[2 * frame] - sweep.samples[start + frame] * std::sqrt(0.5F)));
            EXPECT_LT(difference, 0.05F) << type << " " << start;
            channel->Stop();
            Render(1); // it fades
        }
        sound->Release();
    }
}

/// A square wave in the tracker's own format, whose notes begin with every eighth row: each lasts 0.96 seconds.
static std::string WriteTune()
{
    // A title of 20 bytes and 31 instruments of 30 bytes each. Only the first instrument is filled
    // in, and its numbers begin behind its name of 22 bytes.
    std::string tune(20 + 31 * 30, '\0');
    const size_t sample = 20 + 22;
    // Lengths count words of two bytes, high byte first, so 16 in the low byte means 32 bytes.
    tune[sample + 1] = tune[sample + 7] = 16; // it is 32 bytes long, and loops
    tune[sample + 3] = 64;                    // its volume
    tune += "\1\x7F" + std::string(128, '\0') + "M.K.";
    // One pattern: 64 rows with four channels of four bytes. Only the first channel gets notes.
    std::string rows(64 * 16, '\0');
    for (size_t row = 0; row < 64; row += 8)
    {
        // Each note has a period of its own, from 200 in row 0 to 480 in row 56, so a wrong place
        // sounds wrong too. It takes two bytes, high one first: 480 becomes 1 and 224.
        const auto period = uint32_t(200 + 5 * row);
        rows[row * 16] = char(period >> 8);
        rows[row * 16 + 1] = char(period);
        rows[row * 16 + 2] = 0x10;
    }
    // 16 samples of 100 and 16 of -100 are one wave of the square.
    return tune + rows + std::string(16, 'd') + std::string(16, char(-100));
}

TEST_F(SoundKitTest, TunesGoOnWhereTheyArePut)
{
    const std::string tune = WriteTune();
    Sound* sound = Open(tune, kCreateCompressedSample | k2D);
    ASSERT_TRUE(sound);
    Channel* first = Play(*sound);
    // 230,400 frames, enough for the last start: 199,999 and the 10,240 frames after it end at
    // 210,239.
    const std::vector<float> whole = Render(900);
    first->Stop();
    Render(1); // it fades
    // The very beginning, and three places in the middle of notes, which are 46,080 frames long:
    // 50,000 lies in the second note, 160,000 in the fourth.
    for (const uint32_t start : {0u, 50000u, 160000u, 199999u})
    {
        Channel* channel = Play(*sound, true);
        EXPECT_EQ(channel->SetPosition(start), kOk);
        channel->SetPaused(false);
        const std::vector<float> mix = Render(40);
        float difference = 0;
        // The index counts floats, so this skips one block of 256 frames. For the same reason the
        // start is doubled where the whole tune is read.
        for (size_t i = 2 * kBlock; i < mix.size(); ++i) // at first the library fades in
            difference = std::max(difference, std::abs(mix[i] - whole[2 * start + i]));
        EXPECT_LT(difference, 0.01F) << start;
        channel->Stop();
        Render(1); // it fades
    }
    sound->Release();
}

/// Music in bars has no seams, whatever rate it has.
TEST_F(SoundKitTest, BarsFollowEachOther)
{
    constexpr float kHertz = 500;
    for (const int32_t rate : {48000, 44100, 22050})
    {
        TestSamples bar{1, rate, {}};
        // A tenth of a second holds 50 waves at each of the three rates, so the next bar begins at
        // the peak where this one stops.
        for (int32_t i = 0; i < rate / 10; ++i) // whole waves, from peak to peak
            bar.samples.push_back(std::cos(2 * 3.14159265F * kHertz * float(i) / float(rate)));
        const std::string file = WriteWAV(bar, 32);
        Sound* sound = Open(file, kCreateSample | k2D);
        // Taken once, so that all four bars count from the same moment: they begin 0, 4,800, 9,600
        // and 14,400 frames after it.
        const uint64_t now = system.GetDSPClock();
        for (uint64_t i = 0; i < 4; ++i)
            Play(*sound)->SetDelay(kDSPClockStart, now + i * kRate / 10);
        // 17,920 frames cover the three seams but stop before the last bar ends at 19,200, where
        // the wave would break off rightly.
        const std::vector<float> mix = Render(70);
        // For an even wave, next = 2 * cos(step) * current - previous, whatever its phase and
        // volume. The sides alternate, so the two samples before mix[i] are mix[i - 2] and mix[i -
        // 4]. A gap or a doubled frame at a seam breaks the rule and shows in jump.
        const float factor = 2 * std::cos(2 * 3.14159265F * kHertz / kRate);
        float jump = 0; // each sample follows from the two before it
        for (size_t i = 4; i < mix.size(); ++i)
            jump = std::max(jump, std::abs(mix[i] - factor * mix[i - 2] + mix[i - 4]));
        EXPECT_LT(jump, 0.02F) << rate;
        sound->Release();
        Render(1);
    }
}

TEST_F(SoundKitTest, PlaysAtAnySpeed)
{
    struct
    {
        int32_t fileRate;
        float speed;
        int32_t channels;
    } const cases[] = {{44100, 1, 1}, {44100, 1, 2}, {48000, 0.5F, 1}, {22050, 1.7F, 2}, {44100, 1, 3}, {96000, 2, 1}};
    for (const auto& c : cases)
        for (const Mode mode : {kCreateSample, kCreateStream})
        {
            // One second of sound. The fastest case, 96,000 at double speed, uses 40,960 of its
            // 96,000 frames, so no sound ends while it is measured.
            const std::string file = WriteWAV(MakeTone(440, uint32_t(c.fileRate), c.channels, c.fileRate), 32);
            Sound* sound = Open(file, mode);
            Channel* channel = Play(*sound, true);
            channel->SetMode(k2D);
            channel->SetFrequency(float(c.fileRate) * c.speed);
            channel->SetPaused(false);
            const std::vector<float> mix = Render(40); // a stream has as much in advance
            // Played at another speed, the tone moves with it: 440 Hz at 1.7 is heard at 748 Hz.
            const float level = MeasureTone(mix, 2, 0, 440 * c.speed, kRate);
            // Each channel carries the same tone. Mono gives 0.5 * 0.7071 = 0.354 on a side and
            // stereo its full 0.5. With three channels the third goes to both sides, and 0.5 * (1
            // + 0.7071) = 0.854.
            EXPECT_NEAR(level,
                        c.channels == 1   ? 0.5F * std::sqrt(0.5F)
                        : c.channels == 2 ? 0.5F
                                          : 0.5F * 1.7071F,
                        0.01)
                << c.fileRate << " " << c.speed << " " << mode;
            // Counted in frames of the file, not of the mix: 10,240 mixed frames of the 48,000 Hz
            // file at half speed are 5,120 of its own.
            EXPECT_NEAR(channel->GetPosition(), 40 * kBlock * float(c.fileRate) * c.speed / kRate, 2);
            sound->Release();
        }
}

TEST_F(SoundKitTest, GivesSamplesToTheCaller)
{
    const TestSamples tone = MakeTone(600, 5000, 2);
    const std::string file = WriteWAV(tone);
    Sound* sound = Open(file, kCreateSample);
    void *first, *second;
    uint32_t firstLength, secondLength;
    // A frame has 4 bytes, so the sound has 20,000. The range starts 40 bytes before the end and
    // is 80 long: it comes back in two parts, the second from the start of the sound.
    ASSERT_EQ(sound->Lock(4990 * 4, 20 * 4, &first, &second, &firstLength, &secondLength), kOk);
    EXPECT_EQ(firstLength, 40u);
    EXPECT_EQ(secondLength, 40u);
    // 44 is the size of the WAV header that stands before the samples.
    EXPECT_EQ(std::memcmp(first, file.data() + 44 + 4990 * 4, 40), 0);
    EXPECT_EQ(std::memcmp(second, file.data() + 44, 40), 0);
    // The first byte behind the end is no valid start, although a range may run over the end.
    EXPECT_EQ(sound->Lock(20000, 4, &first, &second, &firstLength, &secondLength), kInvalidParameter);
    sound->Release();

    sound = Open(file, kCreateStream);
    std::vector<char> data(5000 * 4 + 100);
    uint32_t read;
    EXPECT_EQ(sound->ReadData(data.data(), 400, &read), kOk);
    // Positions are frames here: 100 of them are the 400 bytes just read, so the next read goes on
    // without a gap.
    EXPECT_EQ(sound->SeekData(100), kOk);
    // 19,700 bytes are asked for and 19,600 are left. A short read reports the end, but still
    // delivers what there was.
    EXPECT_EQ(sound->ReadData(data.data() + 400, uint32_t(data.size()) - 400, &read), kEndOfFile);
    EXPECT_EQ(read, 4900u * 4);
    EXPECT_EQ(std::memcmp(data.data(), file.data() + 44, 20000), 0);
    sound->Release();
}

// --- Samples that the caller makes ---

TEST_F(SoundKitTest, AsksTheCallerForSamples)
{
    // Static, because the callbacks capture nothing, and atomic, because a stream may call them
    // from another thread.
    static std::atomic<uint32_t> s_Next;
    const auto readSamples = [](Sound& sound, void* data, uint32_t size)
    {
        EXPECT_STREQ(static_cast<const char*>(sound.GetUserData()), "owner");
        for (uint32_t i = 0; i < size / 4; ++i)
            static_cast<float*>(data)[i] = float(s_Next++) / 65536;
        return kOk;
    };
    const auto setPosition = [](Sound&, uint32_t frame)
    {
        s_Next = frame;
        return kOk;
    };
    // The length is in bytes: 20,000 frames of one float each.
    SoundDescription description{.length = 4 * 20000,
                                 .format = kPCMFloat,
                                 .channels = 1,
                                 .frequency = kRate,
                                 .readSamples = readSamples,
                                 .setSamplePosition = setPosition,
                                 .userData = const_cast<char*>("owner")};
    for (const Mode mode : {kCreateSample, kCreateStream})
    {
        // The mix must begin with value 0 all the same, which it does only if the library sets the
        // position before it reads.
        s_Next = 1234; // of a sound before it
        Sound* sound = nullptr;
        ASSERT_EQ(system.CreateSound("tone", mode | kOpenUser | k2D, description, &sound), kOk);
        EXPECT_EQ(sound->GetLength(), 20000u);
        Play(*sound);
        const std::vector<float> mix = Render(30);
        for (size_t i = 0; i < 30 * kBlock; ++i)
            ASSERT_NEAR(mix[2 * i], float(i) / 65536 * std::sqrt(0.5F), 1e-6) << mode;
        sound->Release();
        Render(1); // it fades
    }
    Sound* sound = nullptr;
    // Without a format, channels and a rate, the length alone describes no sound.
    EXPECT_EQ(system.CreateSound("tone", kOpenUser, {.length = 100}, &sound), kInvalidParameter);
    description.frequency = INT32_MAX;
    EXPECT_EQ(system.CreateSound("tone", kCreateStream | kOpenUser, description, &sound), kInvalidParameter);
}

// --- Files that still arrive ---

namespace
{
// A file of which only the first bytes can be read so far. The test or its network thread raises
// arrived, and the reader moves position. The count must never fall below the position, as their
// difference is unsigned. The object must stay where it is and outlive its sound, because its name
// is its address.
struct Download
{
    std::string bytes;
    std::atomic<size_t> arrived{0};
    size_t position = 0;

    /// The name by which the file functions find this file.
    std::string GetName()
    {
        char name[32];
        std::snprintf(name, sizeof name, "%p", static_cast<void*>(this));
        return name;
    }
    Sound* CreateSound(System& system)
    {
        Sound* sound = nullptr;
        const Result result =
            system.CreateSound(GetName().c_str(), kCreateStream | k2D, {.files = &kFunctions}, &sound);
        EXPECT_EQ(result, kOk);
        return sound;
    }

    static constexpr FileFunctions kFunctions = {[](const char* name, uint64_t* size, void** handle)
                                                 {
                                                     // Turns the name back into the object; stoull in
                                                     // base 16 also takes a leading 0x. The size reported
                                                     // is that of the whole file, however little of it is
                                                     // there.
                                                     auto* download =
                                                         reinterpret_cast<Download*>(std::stoull(name, nullptr, 16));
                                                     *size = uint32_t(download->bytes.size());
                                                     *handle = download;
                                                     return kOk;
                                                 },
                                                 [](void*) { return kOk; },
                                                 [](void* handle, void* buffer, uint32_t size, uint32_t* read)
                                                 {
                                                     auto& self = *static_cast<Download*>(handle);
                                                     // The end comes only after the last byte of the
                                                     // whole file. Before it, a read gets what has
                                                     // arrived, perhaps less than it asked for, and
                                                     // kNotReady if that is nothing.
                                                     if (self.position == self.bytes.size())
                                                         return kEndOfFile;
                                                     *read =
                                                         uint32_t(std::min<size_t>(size, self.arrived - self.position));
                                                     std::memcpy(buffer, self.bytes.data() + self.position, *read);
                                                     self.position += *read;
                                                     return *read > 0 ? kOk : kNotReady;
                                                 },
                                                 [](void*, uint64_t) { return kCannotSeek; }};
};
} // namespace

TEST_F(SoundKitTest, PlaysWhatStillArrives)
{
    constexpr uint32_t kFrames = 3 * kRate;
    for (const char* type : {"wav", "flac", "ogg", "mp3"})
    {
        SCOPED_TRACE(type);
        Download download;
        const TestSamples tone = MakeTone(440, kFrames);
        download.bytes = type == std::string("wav") ? WriteWAV(tone) : WriteSoundFile(tone, type);
        std::atomic<bool> isOver{false};
        std::thread network(
            [&]
            {
                // The flag lets the thread stop early when the sound has ended or the loop below
                // has given up, so that join returns.
                while (download.arrived < download.bytes.size() && !isOver)
                {
                    download.arrived = std::min(download.arrived + 3000, download.bytes.size());
                    std::this_thread::sleep_for(std::chrono::microseconds(500));
                }
            });
        Sound* const sound = download.CreateSound(system);
        Channel* channel = Play(*sound);
        double sum = 0;
        // The bound turns a sound that never ends into a failed test instead of one that hangs.
        for (int i = 0; i < 100000 && channel->IsPlaying(); ++i)
        {
            // Silent blocks add nothing, so pauses do not count. Each side has a power of 0.354 *
            // 0.354 / 2 = 0.0625, and both together make the 0.125 expected for a frame.
            for (const float sample : Render(1))
                sum += sample * sample;
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
        EXPECT_FALSE(channel->IsPlaying());
        // All of it was heard, whatever waited in between: a tone has a power of its own.
        EXPECT_NEAR(sum / kFrames, 0.5 * 0.5 / 2, 0.005);
        isOver = true;
        // The thread uses the download and must be gone before this round's object is.
        network.join();
        sound->Release();
    }

    // Nobody waits for a download that has stopped.
    Download download;
    download.bytes = WriteWAV(MakeTone(440, kFrames));
    // Enough for about 100,000 of the 144,000 frames. 500 blocks ask for 128,000, so the sound
    // runs dry, and Release must still return.
    download.arrived = 200000;
    Sound* const sound = download.CreateSound(system);
    Play(*sound);
    Render(500);
    sound->Release();
}

TEST_F(SoundKitTest, BreaksWithoutClicks)
{
    Download download;
    download.bytes = WriteWAV(MakeTone(440, 5 * kRate, 1, 44100), 32);
    download.arrived = download.bytes.size() / 2;
    Sound* const sound = download.CreateSound(system);
    const Channel* const channel = Play(*sound);
    float last = 0, jump = 0;
    for (int i = 0, silences = 0; i < 100000 && silences < 20; ++i)
    {
        const std::vector<float> mix = Render(1);
        // The greatest step between neighbours on the left side, also across blocks, as last is
        // kept from one to the next. A tone cut off at its peak would jump by about 0.35.
        for (size_t frame = 0; frame < mix.size(); frame += 2)
            jump = std::max(jump, std::abs(mix[frame] - std::exchange(last, mix[frame])));
        // Counts blocks in a row that end in exact silence. After ten of them more bytes arrive,
        // and the count starts again once the tone is back; twenty end the test.
        silences = last == 0 ? silences + 1 : 0;
        if (silences == 10)
            download.arrived = download.bytes.size() - 1000; // it never ends
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    // The last 1,000 bytes are still missing, so the channel has to wait for them rather than end.
    EXPECT_TRUE(channel->IsPlaying());
    EXPECT_LT(jump, 0.03F) << "the tone's own is 0.022";
    sound->Release();
}

TEST_F(SoundKitTest, BreaksSeldomOnASlowLine)
{
    Download download;
    download.bytes.resize(1 << 20);
    std::unique_ptr<SoundFile> file;
    ASSERT_EQ(SoundFile::Open(Download::kFunctions, download.GetName().c_str(), 0, 0, file), kOk);
    int breaks = 0;
    for (bool isReady = false; file->GetPosition() < file->GetSize();)
    {
        // In each round 700 bytes arrive and up to 1,000 are read, so pauses cannot be avoided. A
        // file that went on as soon as it had the next 1,000 bytes would stop again and again over
        // the roughly 1,500 rounds. Few breaks mean that it gathers a reserve first.
        download.arrived = std::min(download.arrived + 700, download.bytes.size());
        const bool wasReady = std::exchange(isReady, file->HasNextPart());
        // Counts only the change from ready to not ready, not the rounds spent waiting.
        breaks += wasReady && !isReady;
        char second[1000];
        if (isReady)
            file->Read(second, sizeof second);
    }
    EXPECT_LE(breaks, 10);
}

/// Whoever moves a radio's slider ahead of the download hears that place once it is there.
TEST_F(SoundKitTest, GoesToWhatIsStillToArrive)
{
    constexpr uint32_t kPlace = 39.7 * kRate; // of 40 seconds
    for (const char* type : {"wav", "flac", "ogg", "mp3"})
    {
        SCOPED_TRACE(type);
        TestSamples song = MakeTone(440, 20 * kRate);
        // The second half has another pitch, so the mix tells which part of the song was played.
        const TestSamples refrain = MakeTone(1000, 20 * kRate);
        song.samples.insert(song.samples.end(), refrain.samples.begin(), refrain.samples.end());
        Download download;
        download.bytes = type == std::string("wav") ? WriteWAV(song) : WriteSoundFile(song, type);
        // All but the end is there. In the wav some 27,800 bytes behind the chosen place have
        // arrived by now, and yet silence is expected until the last 1,000 come.
        download.arrived = download.bytes.size() - 1000;
        Sound* const sound = download.CreateSound(system);
        Channel* channel = Play(*sound);
        Render(5);
        while (channel->SetPosition(kPlace) != kOk)
            std::this_thread::yield();
        Render(1); // what sounded fades
        for (const float sample : Render(20))
            ASSERT_EQ(sample, 0);
        // Waiting does not move the position, although 21 blocks have passed.
        EXPECT_EQ(channel->GetPosition(), kPlace);

        download.arrived = download.bytes.size();
        std::vector<float> mix;
        for (int i = 0; i < 100000 && channel->IsPlaying(); ++i)
        {
            const std::vector<float> block = Render(1);
            // Leaves out blocks that are silent throughout, so the time spent waiting does not
            // count towards the length.
            if (std::ranges::any_of(block, [](float sample) { return sample != 0; }))
                mix.insert(mix.end(), block.begin(), block.end());
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
        // 0.3 seconds are left behind the place, or 14,400 frames.
        EXPECT_NEAR(double(mix.size()) / 2, 0.3 * kRate, 4000);
        EXPECT_GT(MeasureTone(mix, 2, 0, 1000, kRate), 0.2F);
        EXPECT_LT(MeasureTone(mix, 2, 0, 440, kRate), 0.02F);
        sound->Release();
    }
}

TEST_F(SoundKitTest, LateSoundsBeginWithNothingOfOthers)
{
    const std::string loud = WriteWAV({1, 44100, std::vector<float>(100, 0.9F)});
    Sound* const other = Open(loud, kCreateSample | k2D | kLoopNormal);
    // It plays on unheard, so 0.9 goes into the mixer but must never come out of it.
    Play(*other)->SetVolume(0);
    Download download;
    download.bytes = WriteWAV({1, 44100, std::vector<float>(400000)});
    download.arrived = download.bytes.size() - 1000;
    Sound* const silence = download.CreateSound(system);
    Channel* const channel = Play(*silence);
    // 200 frames are left, less than one block even at 48,000 Hz. The rest of that block must be
    // as silent as the sound itself.
    while (channel->SetPosition(399800) != kOk)
        std::this_thread::yield();
    Render(5);
    download.arrived = download.bytes.size();
    for (int i = 0; i < 100000 && channel->IsPlaying(); ++i)
    {
        for (const float sample : Render(1))
            ASSERT_EQ(sample, 0);
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    silence->Release();
    other->Release();
}

/// Whoever holds a radio's slider there asks again in each frame.
TEST_F(SoundKitTest, StreamsAreSilentWhereTheyCannotGo)
{
    struct Radio : Decoder
    {
        // Claims as many frames as it is asked for, so only the refused Seek can keep the stream
        // silent.
        uint32_t Read(void*, uint32_t frames, SampleFormat) override { return frames; }
        bool Seek(uint32_t) override { return false; }
    };
    SoundContent content(kCreateStream, {});
    content.m_Channels = 1;
    content.m_Frequency = kRate;
    Stream stream(content, std::make_unique<Radio>());
    for (int frame = 0; frame < 3; ++frame)
    {
        float sample = 0;
        // The stream accepts the wish although the decoder will refuse it in Decode. A second and
        // a third try must fare no better than the first.
        EXPECT_TRUE(stream.Seek(kRate));
        stream.Decode();
        EXPECT_EQ(stream.Read(&sample, 1), 0u) << frame;
    }
}

TEST_F(SoundKitTest, EndsLoopsOfFilesThatAreGone)
{
    static std::string s_File;
    static size_t s_Position;
    static std::atomic<bool> s_IsGone;
    // The number of the read that fails, counted from 1. It starts at 0, which no read has, so at
    // first only s_IsGone makes them fail.
    static std::atomic<int> s_Reads, s_FailingRead;
    s_File = WriteWAV(MakeTone(440, kRate));
    s_IsGone = false;
    constexpr FileFunctions kDisk = {[](const char*, uint64_t* size, void** handle)
                                     {
                                         *size = uint32_t(s_File.size());
                                         *handle = &s_File;
                                         return kOk;
                                     },
                                     [](void*) { return kOk; },
                                     [](void*, void* buffer, uint32_t size, uint32_t* read)
                                     {
                                         if (++s_Reads == s_FailingRead || s_IsGone)
                                             return kBadFile;
                                         *read = uint32_t(s_File.copy(static_cast<char*>(buffer), size, s_Position));
                                         s_Position += *read;
                                         // A short read at the end still hands over its bytes,
                                         // together with kEndOfFile.
                                         return *read == size ? kOk : kEndOfFile;
                                     },
                                     [](void*, uint64_t position)
                                     {
                                         s_Position = position;
                                         return kOk;
                                     }};
    Sound* sound = nullptr;
    ASSERT_EQ(system.CreateSound("disk", kCreateStream | k2D | kLoopNormal, {.files = &kDisk}, &sound), kOk);
    Channel* channel = Play(*sound);
    // The short sleep after each block leaves the streaming thread time to read on.
    const auto render = [&](int blocks)
    {
        for (int i = 0; i < blocks && channel->IsPlaying(); ++i)
        {
            Render(1);
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    };
    // 375 blocks are two seconds, twice the length of the file, so it must have looped by then.
    render(2 * kRate / int(kBlock));
    EXPECT_TRUE(channel->IsPlaying());
    s_IsGone = true;
    // A loop that cannot be read any more has to end, and not to try for ever; the bound is there
    // in case it does.
    render(10000);
    EXPECT_FALSE(channel->IsPlaying());
    sound->Release();
    EXPECT_EQ(system.CreateSound("disk", kCreateStream, {.files = &kDisk}, &sound), kBadFile);

    s_IsGone = false;
    for (s_FailingRead = 1; s_FailingRead < 5; ++s_FailingRead) // the kind would be guessed from the rest
    {
        // Starts the count anew, so that it is the first, second, third or fourth read of this
        // very opening that fails.
        s_Reads = 0;
        EXPECT_EQ(system.CreateSound("disk", kCreateSample, {.files = &kDisk}, &sound), kBadFile) << s_FailingRead;
    }
}

/// Waits until the thread of that name sleeps. Returns how often it has fallen asleep.
static int CountSleeps(const std::string& thread)
{
    // Looks again until it finds the thread asleep, so it never returns if no thread has that
    // name. Linux lists a process's threads here, each with a status file.
    for (;;)
        for (const auto& task : std::filesystem::directory_iterator("/proc/self/task"))
        {
            std::ifstream file(task.path() / "status");
            const std::string status(std::istreambuf_iterator<char>(file), {});
            // An S stands for a thread that sleeps until something wakes it. The line break in the
            // search text keeps nonvoluntary_ctxt_switches from matching, and 25 is the length of
            // that text, so the number follows.
            if (status.starts_with("Name:\t" + thread) && status.find("State:\tS") != std::string::npos)
                return std::stoi(status.substr(status.find("\nvoluntary_ctxt_switches:") + 25));
        }
}

TEST_F(SoundKitTest, NobodyIsWokenToStreamNothing)
{
    const int sleeps = CountSleeps("Sound streams");
    for (int i = 0; i < 20; ++i)
    {
        Render(1);
        // Waits for the thread to sleep again, so that several wakes cannot merge into one. If
        // each of the 20 blocks woke it, the count would grow by at least 20 and miss the limit of
        // 10.
        CountSleeps("Sound streams");
    }
    EXPECT_LT(CountSleeps("Sound streams"), sleeps + 10);
}

#include "Modules/Audio/Clip/AudioClip.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Modules/WebRequest/IWWWStream.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Serialize/PersistentManager.h"

#include <atomic>
#include <chrono>
#include <fstream>
#include <mutex>
#include <thread>

namespace
{
struct AudioClipTest : testing::Test, AudioSystem
{
    /// Once it is there, if it is loaded beside the game.
    float MeasureClip(AudioClip& clip, float hertz)
    {
        AudioSource& source = AddSource();
        source.SetClip(&clip);
        source.SetLoop(true);
        source.Play();
        float level = 0; // the best: streams may be late
        for (int i = 0; i < 1000 && level < 0.3F; ++i)
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            level = std::max(level, MeasureStereo(PlayFrames(2), hertz).first);
        }
        for (int i = 0; i < 5; ++i)
            level = std::max(level, MeasureStereo(PlayFrames(2), hertz).first);
        source.Stop();
        return level;
    }

    /// Reads a clip whose sound is that file.
    AudioClip& ReadTone(const std::string& file, int32_t loadType, bool inBackground, bool preloads)
    {
        folder.Write("tone.resource", file);
        GameData::StoredObject stored =
            GameData::AudioClip("Tone", {.source = "tone.resource", .size = file.size(), .loadType = loadType});
        stored["m_LoadInBackground"] = inBackground;
        stored["m_PreloadAudioData"] = preloads;
        AudioClip& clip = *MakeObject<AudioClip>();
        ReadStored(clip, stored);
        clip.AwakeFromLoad(kAwakeDefault);
        return clip;
    }
};

/// A download of which some bytes have arrived.
struct FakeDownload final : IWWWStream
{
    explicit FakeDownload(std::string contents) : file(std::move(contents)) {}

    void AddRef() override { ++references; }
    void Release() override { --references; }
    void Lock() override
    {
        if (stalls && std::this_thread::get_id() != gameThread)
        {
            ++stalled;
            stalls.wait(true);
        }
        mutex.lock();
    }
    void Unlock() override { mutex.unlock(); }
    bool HasFailed() override { return false; }
    bool IsDone() override { return received == file.size(); }
    bool HasReceivedHeaders() override { return true; }
    bool IsTotalSizeKnown() override { return true; }
    uint32_t GetTotalSize() override { return uint32_t(file.size()); }
    uint32_t GetBytesReceived() override { return received; }
    float GetProgress() override { return float(received) / float(file.size()); }
    const uint8_t* GetData() override { return reinterpret_cast<const uint8_t*>(file.data()); }

    std::string file;
    std::atomic<uint32_t> received = 0;
    std::atomic<int> references = 1;
    std::atomic<bool> stalls = false; // for others than the game
    std::atomic<int> stalled = 0;
    const std::thread::id gameThread = std::this_thread::get_id();
    std::mutex mutex;
};
} // namespace

TEST_F(AudioClipTest, IsStored)
{
    GameData::StoredObject stored = GameData::AudioClip("Tone", {.source = "a.resource", .size = 1000});
    AudioClip& clip = *MakeObject<AudioClip>();
    EXPECT_EQ(DescribeLayout(clip), DescribeLayout(stored));
    FillWithDistinctValues(stored);
    ReadStored(clip, stored);
    EXPECT_EQ(WriteStored(clip), StoredBytes(stored));
}

TEST_F(AudioClipTest, PlaysHoweverItIsHeld)
{
    const std::pair<const char*, std::string> files[] = {{"wav", WriteWAV(MakeTone(600, kRate))},
                                                         {"ogg", WriteSoundFile(MakeTone(600, kRate), "ogg")}};
    for (const auto& [type, file] : files)
        for (const int32_t loadType : {kDecompressOnLoad, kCompressedInMemory, kStreaming})
            for (const bool inBackground : {false, true})
            {
                SCOPED_TRACE(type + std::to_string(loadType) + (inBackground ? " in background" : ""));
                AudioClip& clip = ReadTone(file, loadType, inBackground, inBackground);
                EXPECT_NEAR(MeasureClip(clip, 600), 0.3535F, 0.01F);
                EXPECT_EQ(clip.GetSampleCount(), kRate);
                uint32_t size;
                EXPECT_EQ(clip.GetSound().GetBankData(size) != nullptr,
                          file[0] == 'O' && loadType == kCompressedInMemory)
                    << "only what is decoded later keeps its file";
                DeleteObjectInternal(&clip);
            }
    EXPECT_EQ(log.GetText(), "");
}

/// Games keep all sounds of a scene in one file.
TEST_F(AudioClipTest, PlaysWhatLiesBeyondFourGigabytes)
{
    constexpr uint64_t kPlace = 5ULL << 30;
    const std::string file = WriteWAV(MakeTone(600, kRate));
    std::ofstream speech(folder / "speech.resource", std::ios::binary);
    speech.seekp(kPlace); // disks keep no room for what is before
    speech << file;
    speech.close();
    for (const int32_t loadType : {kDecompressOnLoad, kCompressedInMemory, kStreaming})
    {
        SCOPED_TRACE(loadType);
        AudioClip& clip = *MakeObject<AudioClip>();
        ReadStored(
            clip,
            GameData::AudioClip(
                "Tone", {.source = "speech.resource", .size = file.size(), .offset = kPlace, .loadType = loadType}));
        clip.AwakeFromLoad(kAwakeDefault);
        EXPECT_NEAR(MeasureClip(clip, 600), 0.3535F, 0.01F);
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioClipTest, TheSystemMayBeginAnewWhileClipsAreOnTheirWay)
{
    const std::string file = WriteSoundFile(MakeTone(600, kRate), "ogg");
    folder.Write("tone.resource", file);
    GameData::StoredObject stored = GameData::AudioClip("Tone", {.source = "tone.resource", .size = file.size()});
    stored["m_PreloadAudioData"] = true;
    for (const bool inBackground : {false, true})
    {
        stored["m_LoadInBackground"] = inBackground;
        std::vector<AudioClip*> clips; // which nobody else knows yet
        for (int i = 0; i < 20; ++i)
        {
            clips.push_back(NewWithLabel<AudioClip>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault));
            ReadStored(*clips.back(), stored);
        }
        std::atomic<bool> isDone{false};
        std::thread loading(
            [&]
            {
                for (AudioClip* clip : clips)
                    clip->AwakeFromLoadThreaded();
                isDone = true;
            });
        while (!isDone)
            manager.SetConfiguration(manager.GetConfiguration());
        loading.join();
        for (AudioClip* clip : clips)
        {
            clip->AllocateAndAssignInstanceID();
            clip->AwakeFromLoad(kAwakeFromFile);
        }
        for (AudioClip* clip : clips)
        {
            for (int i = 0; i < 1000 && clip->GetSound().GetLoadState() < SoundHandle::kReady; ++i)
            {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                GetSoundManager()->Update();
            }
            EXPECT_EQ(clip->GetSound().GetLoadState(), SoundHandle::kReady);
            DeleteObjectInternal(clip);
        }
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioClipTest, LoadsGoOnThoughScriptsAskAgain)
{
    const std::string file = WriteWAV(MakeTone(600, kRate));
    for (const int32_t loadType : {kDecompressOnLoad, kCompressedInMemory, kStreaming})
    {
        AudioClip& clip = ReadTone(file, loadType, true, false);
        clip.LoadAudioData();
        const SoundHandle sound = clip.GetSound();
        EXPECT_EQ(sound.GetLoadState(), SoundHandle::kBankLoading);
        clip.LoadAudioData();
        EXPECT_TRUE(clip.GetSound() == sound);
    }
}

TEST_F(AudioClipTest, ASoundIsLoadedOnce)
{
    AudioClip& first = MakeClip(500);
    const int32_t objects = manager.GetFMODSystem()->GetNumObjects();
    AudioClip& second = MakeClip(500);
    EXPECT_TRUE(first.GetSound() == second.GetSound());
    EXPECT_EQ(manager.GetFMODSystem()->GetNumObjects(), objects);
    AudioSource& playing = AddSource();
    playing.SetClip(&second);
    playing.Play();
    PlayFrames(2);
    DeleteObjectInternal(&first);
    EXPECT_NEAR(MeasureStereo(PlayFrames(10), 500).first, 0.3535F, 0.001F);
    second.UnloadAudioData();
    EXPECT_FALSE(playing.IsPlaying());
    EXPECT_NEAR(MeasureClip(second, 500), 0.3535F, 0.001F);

    // Streams play but once at a time: two sources have two.
    AudioClip& stream = MakeClip(700, kRate, kStreaming);
    for (int i = 0; i < 2; ++i)
    {
        AudioSource& source = AddSource();
        source.SetClip(&stream);
        source.Play();
    }
    for (int i = 0; i < 10; ++i)
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        PlayFrames(1);
    }
    EXPECT_NEAR(MeasureStereo(PlayFrames(10), 700).first, 0.707F, 0.01F);
}

TEST_F(AudioClipTest, SamplesCanBeReadAndWritten)
{
    AudioClip& clip = MakeClip(1000, 480, kDecompressOnLoad, 2);
    std::vector<float> samples(200, 5.0F);
    EXPECT_TRUE(clip.GetData(samples.data(), 96, 12));
    EXPECT_NEAR(samples[0], 0.5F, 0.001F);
    EXPECT_NEAR(samples[1], 0.5F, 0.001F);
    EXPECT_EQ(samples[192], 5);

    samples.assign(200, 0.25F);
    EXPECT_TRUE(clip.SetData(samples.data(), 100, 100));
    EXPECT_TRUE(clip.GetData(samples.data(), 100, 150));
    EXPECT_NEAR(samples[99], 0.25F, 0.001F);
    EXPECT_NEAR(samples[100], 0.433F, 0.001F) << "behind what was written";
    EXPECT_EQ(log.TakeText(), "");

    samples.assign(1000, 5.0F);
    EXPECT_TRUE(clip.GetData(samples.data(), 500, 0));
    EXPECT_EQ(samples[960], 5);
    EXPECT_EQ(log.TakeText(), "Data longer than the AudioClip: Tone. 480 sample(s) copied\n");
    EXPECT_FALSE(MakeClip(1000, kRate, kStreaming).GetData(samples.data(), 10, 0));
    EXPECT_TRUE(log.TakeText().starts_with("Can't get data from streamed samples for audio clip \"Tone\"."));
}

/// Also in copies of the clip, which share its sound.
TEST_F(AudioClipTest, WhatAScriptWritesIsHeardWhileItPlaysAndStays)
{
    const std::string file = WriteWAV(MakeTone(600, kRate));
    const std::vector<float> silence(kRate);
    for (const bool inBackground : {false, true})
    {
        AudioClip& original = ReadTone(file, kDecompressOnLoad, inBackground, true);
        EXPECT_NEAR(MeasureClip(original, 600), 0.3535F, 0.01F);
        AudioClip& copy = ReadTone(file, kDecompressOnLoad, inBackground, true);
        AudioSource& source = AddSource();
        source.SetClip(&copy);
        source.SetLoop(true);
        source.Play();
        EXPECT_NEAR(MeasureStereo(PlayFrames(10), 600).first, 0.3535F, 0.01F);
        EXPECT_TRUE(copy.SetData(silence.data(), kRate, 0));
        PlayFrames(2);
        EXPECT_NEAR(MeasureStereo(PlayFrames(10), 600).first, 0, 0.001F);

        manager.GetRenderer().Stop();
        manager.ResetSoundSystem();
        manager.GetRenderer().Start();
        AudioClip& newCopy = ReadTone(file, kDecompressOnLoad, inBackground, true);
        for (AudioClip* clip : {&original, &copy, &newCopy})
        {
            std::vector<float> samples(kRate, 1.0F);
            EXPECT_TRUE(clip->GetData(samples.data(), kRate, 0));
            EXPECT_EQ(samples, silence) << "the sound system has restarted";
        }
        DeleteObjectInternal(&original);
        DeleteObjectInternal(&newCopy);
        copy.UnloadAudioData();
        EXPECT_NEAR(MeasureClip(copy, 600), 0.3535F, 0.01F) << "that of its file again";
        DeleteObjectInternal(&copy);
    }
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(AudioClipTest, SamplesOfScriptsAndMicrophonesOutliveTheSoundSystem)
{
    AudioClip& made = *AudioClip::Create();
    made.CreateUserSound("made", 1000, 2, 44100, false);
    AudioClip& recorded = *manager.GetMicrophone().StartRecord(0, false, 1, 22050);
    manager.GetMicrophone().EndRecord(0);
    std::vector<float> samples(2000);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = float(i) / 4096;
    made.SetData(samples.data(), 1000, 0);
    recorded.SetData(samples.data(), 2000, 0);

    for (int i = 0; i < 2; ++i)
    {
        manager.GetRenderer().Stop();
        manager.ResetSoundSystem();
        manager.GetRenderer().Start();
        std::vector<float> kept(2000);
        EXPECT_TRUE(made.GetData(kept.data(), 1000, 0));
        EXPECT_EQ(kept, samples);
        EXPECT_TRUE(recorded.GetData(kept.data(), 2000, 0));
        EXPECT_EQ(kept, samples);
        EXPECT_EQ(recorded.GetSampleCount(), 22050);
        EXPECT_EQ(recorded.GetFrequency(), 22050);
    }
    EXPECT_EQ(log.TakeText(), "");
}

/// However busy its file is when a stream begins somewhere else, nothing of its beginning is heard.
TEST_F(AudioClipTest, StreamsAreHeardFromTheirPlaceOn)
{
    TestSamples samples{1, kRate, std::vector<float>(10 * kRate, -0.5F)};
    std::fill(samples.samples.begin() + 5 * kRate, samples.samples.end(), 0.5F);
    FakeDownload download(WriteWAV(samples));
    download.received = download.GetTotalSize();
    download.stalls = true;
    AudioSource& source = AddSource();
    source.SetClip(GetAudioModuleInterface()->CreateAudioClip(download, "http://a.wav", {.streamsInRealtime = true}));
    while (download.stalled == 0)
        std::this_thread::yield();
    source.SetTime(6);
    source.Play();
    GetAudioModuleInterface()->Update();
    download.stalls = false;
    download.stalls.notify_all();
    float heard = 0;
    while (heard == 0)
        heard = PlayFrames(1).back();
    EXPECT_GT(heard, 0);
    source.Stop();
    DeleteObjectInternal(source.GetClip());
    PlayFrames(3);
}

TEST_F(AudioClipTest, DownloadsPlayWhileTheyArrive)
{
    AudioModuleInterface& audio = *GetAudioModuleInterface();
    FakeDownload download(WriteWAV(MakeTone(800, kRate)));
    download.received = 40000;
    EXPECT_EQ(audio.CreateAudioClip(download, "http://music/tone.txt", {}), nullptr);
    EXPECT_EQ(log.TakeText(),
              "Unable to determine the audio type from the URL (http://music/tone.txt). Please specify the type.\n");
    AudioClip* clip = audio.CreateAudioClip(download, "http://music/tone.wav", {.streamsInRealtime = true});
    ASSERT_TRUE(clip);
    std::thread network(
        [&]
        {
            while (!download.IsDone())
            {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                download.received = std::min(download.received + 3000, download.GetTotalSize());
            }
        });
    EXPECT_NEAR(MeasureClip(*clip, 800), 0.3535F, 0.01F);
    DeleteObjectInternal(clip);
    PlayFrames(3);
    EXPECT_EQ(download.references, 1);
    network.join();

    clip = audio.CreateAudioClip(download, "http://music/tone.wav", {});
    EXPECT_EQ(download.references, 1) << "all has been read";
    EXPECT_NEAR(MeasureClip(*clip, 800), 0.3535F, 0.001F);
    AudioClip* compressed = audio.CreateAudioClip(download, "http://music/tone.wav", {.isCompressed = true});
    manager.ResetSoundSystem();
    manager.GetRenderer().Start();
    EXPECT_NEAR(MeasureClip(*clip, 800), 0.3535F, 0.001F);
    EXPECT_NEAR(MeasureClip(*compressed, 800), 0.3535F, 0.001F);
    DeleteObjectInternal(compressed);
    EXPECT_EQ(download.references, 1);
}

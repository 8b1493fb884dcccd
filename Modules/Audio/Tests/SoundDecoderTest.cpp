/*
 * Makes sample providers from clips of three load types and checks how much they deliver, how loud
 * it is and when they end. A provider is known by an id: the fixture creates it from a clip and
 * acquires a reference by that id, then a test reads it directly or hears it through a channel.
 * Removal goes by the id too, even while references are held.
 */
#include "Modules/Audio/Providers/SoundDecoder.h"

#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Providers/AudioSampleProviderChannel.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Tests/Support/JobThreads.h"

#include <numeric>
#include <thread>

namespace
{
struct SoundDecoderTest : testing::Test, JobThreads, AudioSystem
{
    SharedObjectRef<AudioSampleProvider> CreateProvider(AudioClip& clip, const SoundStretch& stretch)
    {
        ScriptingObjectPtr exception = nullptr;
        const uint32_t id = clip.CreateAudioClipSampleProvider(stretch, &exception);
        EXPECT_EQ(exception, nullptr);
        return AudioSampleProvider::Acquire(id);
    }

    /// Consumes samples until the provider has no more, or until there are enough.
    static std::vector<float> ConsumeAll(AudioSampleProvider& provider, size_t most)
    {
        // Only three empty blocks in a row count as the end, and a block with samples resets the
        // count. One float is kept per frame, so this suits mono providers only. The limit is
        // tested before each read, so the result may exceed it by up to 479 floats.
        std::vector<float> all;
        for (int empty = 0; empty < 3 && all.size() < most;)
        {
            float block[480];
            const uint32_t frames = provider.ConsumeSampleFrames(block);
            all.insert(all.end(), block, block + frames);
            empty = frames == 0 ? empty + 1 : 0;
        }
        return all;
    }
};
} // namespace

TEST_F(SoundDecoderTest, ClipsOfAllKindsAreDecoded)
{
    // The clip has 9600 frames. A start of 960 and an end of -1920, counted back from the clip's
    // end, leave 6720; an end past the clip stops at 9600. Loops don't end, so they fill the 48000
    // that are asked for.
    const struct
    {
        SoundStretch stretch;
        size_t frames;
    } cases[] = {{{}, 9600},
                 {{.startFrame = 4800}, 4800},
                 {{.startFrame = 960, .endFrame = -1920}, 9600 - 1920 - 960},
                 {{.endFrame = 1000000}, 9600},
                 {{.startFrame = 4800, .loops = true}, 48000},
                 {{.startFrame = 4800, .loops = true, .loopsToZero = true}, 48000}};
    for (const int32_t loadType : {kDecompressOnLoad, kCompressedInMemory, kStreaming})
        for (const auto& [stretch, frames] : cases)
        {
            AudioClip& clip = MakeClip(1000, 9600, loadType);
            if (loadType != kStreaming)
            {
                clip.EnsureLoaded();
                PlayFrames(5);
            }
            const SharedObjectRef<AudioSampleProvider> provider = CreateProvider(clip, stretch);
            ASSERT_TRUE(provider);
            const std::vector<float> samples = ConsumeAll(*provider, 48000);
            EXPECT_NEAR(float(samples.size()), float(frames), 700) << loadType << ", " << &stretch - &cases[0].stretch;
            // A sine of amplitude 0.5 has a mean square of 0.5 * 0.5 / 2 = 0.125; gaps of silence
            // would lower it.
            const float power = std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0F);
            EXPECT_NEAR(power / float(samples.size()), 0.125F, 0.02F); // of half a sine wave
            AudioSampleProvider::Remove(provider->GetID());
        }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(SoundDecoderTest, ProvidersEndWithTheirClips)
{
    for (const int32_t loadType : {kDecompressOnLoad, kStreaming})
    {
        AudioClip& clip = MakeClip(1000, kRate, loadType);
        clip.EnsureLoaded();
        PlayFrames(5);
        const SharedObjectRef<AudioSampleProvider> provider = CreateProvider(clip, {.loops = true});
        ASSERT_TRUE(provider);
        auto channel = AudioSampleProviderChannel::Create(provider->GetID(), AudioSampleProviderChannel::kDirect);
        PlayFrames(5);
        EXPECT_NEAR(MeasureStereo(PlayFrames(10), 1000).first, 0.3535F, 0.16F);
        DestroyObjectHighLevel(&clip);
        PlayFrames(5);
        // The local reference is still held, so what has to be gone is the id, not the object.
        EXPECT_FALSE(AudioSampleProvider::Exists(provider->GetID()));
        PlayFrames(110);
        EXPECT_EQ(MeasureStereo(PlayFrames(10), 1000).first, 0) << "the rest has been played";
    }
    EXPECT_EQ(log.GetText(), "");
}

/// Films and scripts may begin before their loudspeaker is switched on.
TEST_F(SoundDecoderTest, ProvidersWaitForTheirSource)
{
    AudioClip& clip = MakeClip(1000, kRate, kDecompressOnLoad);
    clip.EnsureLoaded();
    PlayFrames(5);
    AudioSource& source = AddSource();
    const auto hear = [&]
    {
        PlayFrames(5);
        return MeasureStereo(PlayFrames(10), 1000).first;
    };
    for (const bool isWhole : {false, true})
    {
        SCOPED_TRACE(isWhole);
        const auto turn = [&](bool on) { isWhole ? source.GetGameObject().SetActive(on) : source.SetEnabled(on); };
        // Switched off before the channel is registered, so the first silence shows that
        // registering alone starts nothing.
        turn(false);
        const SharedObjectRef<AudioSampleProvider> provider = CreateProvider(clip, {.loops = true});
        const auto channel =
            AudioSampleProviderChannel::Create(provider->GetID(), AudioSampleProviderChannel::kPositioned);
        source.RegisterSampleProviderChannel(channel->GetChannel());
        EXPECT_EQ(hear(), 0);
        turn(true);
        EXPECT_GT(hear(), 0.1F);
        turn(false);
        EXPECT_EQ(hear(), 0);
        turn(true);
        EXPECT_GT(hear(), 0.1F);
        source.UnregisterSampleProviderChannel(channel->GetChannel());
        AudioSampleProvider::Remove(provider->GetID());
    }
}

/// The jobs that fill them may still run.
TEST_F(SoundDecoderTest, ProvidersMayGoAtAnyTime)
{
    AudioClip& clip = MakeClip(1000, kRate, kStreaming);
    for (int i = 0; i < 100; ++i)
    {
        const uint32_t id = CreateProvider(clip, {.loops = true, .alwaysOnJob = true})->GetID();
        // If the removal comes first, Acquire gives null and nothing is read. Otherwise the
        // consumer's own reference holds the provider during the read.
        std::thread consumer(
            [id]
            {
                float block[480];
                if (const auto provider = AudioSampleProvider::Acquire(id))
                    provider->ConsumeSampleFrames(block);
            });
        // Yielding in every second round varies which thread comes first.
        if (i % 2)
            std::this_thread::yield();
        AudioSampleProvider::Remove(id);
        consumer.join();
    }
}

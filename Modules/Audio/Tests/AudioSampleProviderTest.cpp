/*
 * Feeds a queue of audio frames with numbered frames and checks which numbers come out, how many
 * and how loud. Queue counts upwards through the member next and Consume returns what was played,
 * so an expected sample follows from its position alone. The fixture's provider is full at 1000
 * stereo frames, and large requests get their samples kFade frames late, which the expected values
 * subtract. The pitch test makes mono providers of its own.
 */
#include "Modules/Audio/Providers/AudioSampleProvider.h"

#include "Modules/Audio/Tests/AudioSystem.h"

#include <algorithm>
#include <cmath>
#include <thread>

namespace
{
struct AudioSampleProviderTest : testing::Test, AudioSystem
{
    static constexpr uint32_t kFade = SampleFader::kFadeFrames;

    // The reference from Acquire ends with this initialiser. The provider lives on because it
    // stays registered under id until the destructor removes it.
    explicit AudioSampleProviderTest(uint16_t channels = 2, uint32_t rate = 1000)
        : id(AudioSampleProvider::Create(channels, rate)), provider(*AudioSampleProvider::Acquire(id))
    {
    }
    ~AudioSampleProviderTest() { AudioSampleProvider::Remove(id); }

    /// Frame n has the value n in both channels.
    uint32_t Queue(uint32_t frames)
    {
        std::vector<float> samples;
        for (uint32_t i = 0; i < frames; ++i)
            samples.insert(samples.end(), 2, float(next + i));
        // Only accepted frames move next on, so numbers that a full buffer refused come again with
        // the following call.
        const uint32_t queued = provider.QueueSampleFrames(samples.data(), frames);
        next += queued;
        return queued;
    }

    std::vector<float> Consume(uint32_t frames)
    {
        // No queued frame has the value -1, so a frame that is counted but not written stands out.
        std::vector<float> samples(size_t(frames) * 2, -1);
        samples.resize(size_t(provider.ConsumeSampleFrames(samples)) * 2);
        return samples;
    }

    // Must be declared before provider, which is initialised from it.
    const uint32_t id;
    AudioSampleProvider& provider;
    uint32_t next = 1;
};

/// Writes down who was told of what.
std::string s_Told;
// As a template argument, the name needs no capture, so the lambda can be a plain function
// pointer.
template <char kName>
AudioSampleProvider::Handler WriteDown()
{
    return {[](void*, uint32_t, uint32_t frames) { s_Told += kName + std::to_string(frames) + " "; }};
}
} // namespace

TEST_F(AudioSampleProviderTest, SamplesFadeWhereTheyBeginAndEnd)
{
    EXPECT_TRUE(Consume(100).empty());
    Queue(500);
    std::vector<float> samples = Consume(300);
    ASSERT_EQ(samples.size(), 600);
    // These are kFade silent frames of two samples each. Frame 1 follows, but quieter than its
    // value 1, and from output frame 2 * kFade on the values are exact.
    EXPECT_EQ(std::count(samples.begin(), samples.begin() + 2 * kFade, 0.0F), 2 * kFade);
    EXPECT_LT(samples[2 * kFade + 1], 1);
    for (uint32_t i = 2 * kFade; i < 300; ++i)
        ASSERT_EQ(samples[i * 2 + 1], float(i - kFade + 1)) << i;

    samples = Consume(400); // more than there are
    // The first request spent kFade of its 300 frames on silence, so 200 + kFade are left.
    ASSERT_EQ(samples.size(), (500 - 300 + kFade) * 2);
    EXPECT_EQ(samples.back(), 0);
    EXPECT_EQ(samples[0], float(300 - kFade + 1));

    provider.SetEnableSilencePadding(true);
    samples = Consume(100);
    EXPECT_EQ(samples, std::vector<float>(200, 0.0F));
    Queue(50);
    EXPECT_EQ(Consume(20).size(), 40);
    EXPECT_GT(Consume(20)[0], 500) << "small requests come to their samples, too";
}

TEST_F(AudioSampleProviderTest, SomebodyIsTold)
{
    s_Told.clear();
    provider.SetHandler(AudioSampleProvider::kSampleFramesAvailable, WriteDown<'a'>());
    provider.SetHandler(AudioSampleProvider::kSampleFramesRequired, WriteDown<'r'>());
    provider.SetHandler(AudioSampleProvider::kSampleFramesOverflow, WriteDown<'o'>());
    EXPECT_EQ(Queue(900), 900);
    EXPECT_EQ(Queue(101), 100); // full
    provider.SetFreeSampleFrameCountLowThreshold(200);
    Consume(kFade + 300);
    // After the request, 700 - kFade frames are available and 300 are free. 99 more leave 201
    // free, the next one reaches the threshold of 200 and is told as 800 - kFade = 736, and the
    // last one is not told again.
    Queue(99);
    Queue(1);
    Queue(1);
    EXPECT_EQ(s_Told, "a1000 o1 r300 a736 ");
    EXPECT_EQ(log.TakeText(), "AudioSampleProvider buffer overflow. 1 sample frames discarded.\n");
    provider.SetProducerEnabled(false);
    EXPECT_EQ(Queue(10), 0);
}

TEST_F(AudioSampleProviderTest, DroppedFramesAreNotPlayed)
{
    Queue(500);
    Consume(200);
    provider.DropAllQueuedFrames();
    EXPECT_EQ(provider.GetAvailableSampleFrameCount(), 0);
    Queue(300);
    EXPECT_EQ(provider.GetAvailableSampleFrameCount(), 300);
    std::vector<float> samples = Consume(16); // they fade out within what is asked for
    EXPECT_EQ(samples.size(), 32);
    samples = Consume(200);
    // 216 of the new frames, which begin at 501, have been taken, and the output is kFade behind
    // them.
    EXPECT_EQ(samples.back(), float(500 + 16 + 200 - kFade)); // those that fade out aren't dropped
}

TEST_F(AudioSampleProviderTest, PitchStaysAtAnySpeed)
{
    for (const float speed : {0.3F, 0.5F, 0.9F, 1.1F, 2.0F, 4.0F})
    {
        const uint32_t rate = 48000;
        const uint32_t toneID = AudioSampleProvider::Create(1, rate);
        const SharedObjectRef<AudioSampleProvider> tone = AudioSampleProvider::Acquire(toneID);
        // The reference alone keeps the provider alive from here on.
        AudioSampleProvider::Remove(toneID);
        tone->SetSpeed(speed);
        tone->SetSpeed(-1);
        EXPECT_EQ(tone->GetSpeed(), speed);
        uint32_t queued = 0;
        std::vector<float> played;
        while (played.size() < rate)
        {
            std::vector<float> samples(tone->GetFreeSampleFrameCount());
            for (float& sample : samples)
                sample = std::sin(float(queued++ % 48) / 48 * 6.2831853F);
            tone->QueueSampleFrames(samples.data(), uint32_t(samples.size()));
            float block[480];
            ASSERT_EQ(tone->ConsumeSampleFrames(block), 480);
            played.insert(played.end(), block, block + 480);
        }
        // At speed 2, about 96000 frames go in for 48000 played, yet the tone must still cross
        // zero about 1000 times.
        const float consumed = float(queued - tone->GetAvailableSampleFrameCount());
        EXPECT_NEAR(consumed / float(played.size()), speed, 0.01F);
        int crossings = 0;
        float loudest = 0;
        for (size_t i = 1; i < played.size(); ++i)
        {
            crossings += played[i - 1] < 0 && played[i] >= 0;
            loudest = std::max(loudest, std::fabs(played[i]));
        }
        EXPECT_NEAR(crossings, 1000, 150) << speed;
        EXPECT_LE(loudest, 1.001F);
    }
}

TEST_F(AudioSampleProviderTest, AnySpeedComesToAnEnd)
{
    for (const float speed : {0.0005F, 1.0F, 0.0F, 0.0001F, 3.0e38F, INFINITY, 0.7F, 0.002F})
        for (const uint32_t frames : {1u, 7u, 64u, 300u})
        {
            provider.SetSpeed(speed);
            Queue(provider.GetFreeSampleFrameCount());
            EXPECT_LE(Consume(frames).size(), frames * 2);
        }
}

/// One thread fills it while another one plays it. Nothing may be lost, or come twice.
TEST_F(AudioSampleProviderTest, TwoThreadsShareIt)
{
    constexpr uint32_t kCount = 200000;
    std::thread producer(
        [&]
        {
            while (next <= kCount)
                Queue(std::min({provider.GetFreeSampleFrameCount(), kCount + 1 - next, 37u}));
        });
    // Frame n has the value n, or less where it fades.
    uint32_t consumed = 0, wrong = 0, exact = 0;
    while (consumed < kCount)
    {
        const std::vector<float> samples = Consume(50);
        for (size_t i = 0; i < samples.size(); i += 2)
        {
            ++consumed;
            // A value above the count means that a frame was lost. A repeated one would leave
            // frames queued at the end, which the last check finds.
            wrong += samples[i] > float(consumed) || samples[i] != samples[i + 1];
            exact += samples[i] == float(consumed);
        }
    }
    // No ASSERT may return before this line, as destroying a thread that is not joined ends the
    // program.
    producer.join();
    EXPECT_EQ(wrong, 0);
    EXPECT_GT(exact, 0);
    EXPECT_EQ(provider.GetAvailableSampleFrameCount(), 0);
}

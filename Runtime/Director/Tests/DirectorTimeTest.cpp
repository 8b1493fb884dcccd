#include "Runtime/Director/Tests/DirectorSystem.h"
#include "Tests/Support/FakeModules.h"

#include <gtest/gtest.h>
#include <random>

struct DirectorTimeTest : testing::Test, DirectorSystem
{
};

TEST_F(DirectorTimeTest, FollowsTheSoundWithoutItsJumps)
{
    struct Audio : FakeAudio
    {
        uint64_t GetDSPClock() override { return uint64_t(seconds * 48000) / 1024 * 1024; }
        int32_t GetOutputSampleRate() override { return 48000; }
        uint32_t GetDSPBufferSize() override { return 1024; }
        double seconds = 0.1;
    } audio;

    DirectorTimeBlock time;
    time.unscaledDeltaTime = 0;
    time.SampleDspTime(&audio);
    const uint64_t start = time.smoothedPosition;
    std::mt19937 random(5);
    double sum = 0;
    for (int frame = 0; frame < 36000; ++frame) // ten minutes
    {
        time.unscaledDeltaTime =
            frame % 1000 == 999 ? 0.5F : std::uniform_real_distribution<float>(0.01, 0.024)(random);
        audio.seconds += time.unscaledDeltaTime * 1.0005; // the sound card has a clock of its own
        const uint64_t before = time.smoothedPosition;
        time.SampleDspTime(&audio);
        sum += time.dspDeltaTime;
        ASSERT_GE(time.dspDeltaTime, 0);
        ASSERT_GE(time.smoothedPosition, before);
        ASSERT_LE(std::abs(double(int64_t(time.smoothedPosition - audio.GetDSPClock()))), 2 * 1024) << frame;
    }
    EXPECT_NEAR(sum, double(time.smoothedPosition - start) / 48000, 0.01);
}

/// However long the machine takes for each.
TEST_F(DirectorTimeTest, FollowsSoundThatIsRecordedFrameByFrame)
{
    static constexpr float kFrame = 0.03125F;
    struct Audio : FakeAudio
    {
        uint64_t GetDSPClock() override { return clock; }
        int32_t GetOutputSampleRate() override { return 48000; }
        uint32_t GetDSPBufferSize() override { return 1024; }
        float GetDSPDeltaTime(float) override { return kFrame; }
        uint64_t clock = 4800;
    } audio;

    for (const float realSeconds : {0.001F, 0.3F})
    {
        DirectorTimeBlock time;
        time.SampleDspTime(&audio);
        const uint64_t start = audio.clock;
        time.unscaledDeltaTime = realSeconds;
        double sum = 0;
        for (int frame = 1; frame <= 500; ++frame)
        {
            const uint64_t passed = uint64_t(kFrame * 48000) * frame;
            audio.clock = start + passed / 1024 * 1024;
            time.SampleDspTime(&audio);
            sum += time.dspDeltaTime;
            EXPECT_EQ(time.expectedClock, start + passed) << frame;
        }
        EXPECT_NEAR(sum, 500 * kFrame, 0.03);
    }
}

TEST_F(DirectorTimeTest, MatchesFrameRatesByWholeFrames)
{
    DirectorTimeBlock time;
    time.unscaledDeltaTime = 0.02F;
    graph.SetTimeUpdateMode(kUnscaledGameTime);
    const auto advance = [&]
    {
        const DirectorTimeBlock::Delta delta = time.ComputeGraphDeltaTime(graph);
        graph.SetTickRemainder(delta.tickRemainder);
        return delta.seconds;
    };
    graph.EnableMatchFrameRate({30});
    EXPECT_EQ(advance(), 0);
    EXPECT_DOUBLE_EQ(advance(), 1.0 / 30);
    EXPECT_NEAR(double(graph.GetTickRemainder()), 0.04 * 141120000 - 141120000 / 30, 10);

    const std::pair<int32_t, double> kCases[] = {
        {-30, 10 * 1001.0 / 30000}, {0, 0}, {2000000000, 0.35F}, {INT32_MIN, 0.35F}};
    time.unscaledDeltaTime = 0.35F;
    for (const auto& [rate, seconds] : kCases)
    {
        graph.SetTickRemainder(0);
        graph.EnableMatchFrameRate({rate});
        EXPECT_NEAR(advance(), seconds, 1e-9) << rate;
    }

    EXPECT_DOUBLE_EQ(SnapTimeToFrame({30}, 1.0499), 31.0 / 30);
    EXPECT_DOUBLE_EQ(SnapTimeToFrame({-30}, 1), 29 * 1001.0 / 30000);
    EXPECT_EQ(SnapTimeToFrame({0}, 1), 0);
}

TEST_F(DirectorTimeTest, WithoutATimeScaleOnlyUnscaledGraphsMoveOn)
{
    DirectorTimeBlock time;
    time.unscaledDeltaTime = 0.1F;
    time.dspDeltaTime = 0.2F;
    time.timeScale = 0;
    const std::pair<DirectorUpdateMode, float> kCases[] = {
        {kDSPClock, 0.2F}, {kGameTime, 0}, {kUnscaledGameTime, 0.1F}, {kManual, 0}};
    for (const auto& [mode, seconds] : kCases)
    {
        graph.SetTimeUpdateMode(mode);
        EXPECT_EQ(time.ComputeGraphDeltaTime(graph).seconds, seconds);
    }
}

#include "Runtime/Player/TimeManager.h"
#include "GameData/Managers.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>

namespace
{
struct TimeManagerTest : testing::Test, ObjectSystem
{
    /// A frame that comes `seconds` after the one before; answers how many fixed steps it has.
    int Frame(double seconds)
    {
        now += seconds;
        time.Update(now);
        int steps = 0;
        while (time.StepFixedTime())
            ++steps;
        return steps;
    }

    TimeManager& time = *MakeObject<TimeManager>();
    double now = time.GetRealtimeSinceStartup() + 100;
    CapturedLog log;
};
} // namespace

TEST_F(TimeManagerTest, GameTimeFollowsTheClock)
{
    struct Case
    {
        double seconds;
        float timeScale;
        double gameTime;
        int fixedSteps;
    };
    int frame = 0;
    constexpr double kEnd = 0.27 + 1.0F / 3 + 0.2F + 1e-5F;
    for (const Case& test : {
             Case{0.1, 1, 0, 1},                       // only counted; the first fixed step takes no time
             Case{0.1, 1, 0.02F, 1},                   // the default length
             Case{0.25, 1, 0.27, 12},                  // as long as it really was
             Case{5, 1, 0.27 + 1.0F / 3, 17},          // a stall is cut short
             Case{0.1, 0, 0.27 + 1.0F / 3, 0},         // time stands still
             Case{0.1, INFINITY, 0.27 + 1.0F / 3, 0},  // as it does when it has no length
             Case{0.1, 2, 0.27 + 1.0F / 3 + 0.2F, 10}, // and runs
             Case{-1, 1, kEnd},                        // the clock went back
             Case{0.1, 1e30F, kEnd, 0},                // too late for any clock
         })
    {
        SCOPED_TRACE(++frame);
        time.SetTimeScale(test.timeScale);
        EXPECT_EQ(Frame(test.seconds), test.fixedSteps);
        EXPECT_NEAR(time.GetCurTime(), test.gameTime, 1e-6);
        EXPECT_EQ(time.GetFrameCount(), frame);
    }

    time.SetTimeScale(1e9F);
    EXPECT_NEAR(Frame(0.1), 100'000, 1); // no frame lasts for ever
    time.SetTimeScale(1);
    EXPECT_LE(Frame(0.1), 6);

    time.DidLoadLevel();
    Frame(3);
    EXPECT_EQ(time.GetTimeSinceLevelLoad(), 0);
    time.SetCaptureDeltaTime(0.5F);
    time.SetTimeScale(2);
    Frame(0.001);
    EXPECT_FLOAT_EQ(time.GetDeltaTime(), 1);
}

TEST_F(TimeManagerTest, ScriptsHearHowLongAPauseWasButNothingMakesUpForIt)
{
    constexpr double kPause = 0.05, kFrame = 0.01;
    const auto wait = [&](double until)
    {
        while (time.GetRealtimeSinceStartup() < until)
            ;
    };
    wait(0.001);
    double last = GetTimeSinceStartup();
    for (int frame = 0; frame < 3; ++frame)
        time.Update(last += 0.0001);
    while (time.StepFixedTime())
        ;
    const TimeHolder before = time.GetActiveTime();
    time.ResetDeltaAfterPause();
    wait(before.m_UnscaledTime + kPause);
    last = GetTimeSinceStartup();
    time.ResetDeltaAfterPause();
    EXPECT_EQ(time.GetActiveTime().m_UnscaledTime, before.m_UnscaledTime) << "the next frame tells";

    time.Update(last += kFrame);
    ASSERT_TRUE(time.StepFixedTime());
    for (const TimeHolder& clock : {time.GetDynamicTime(), time.GetFixedTime()})
    {
        EXPECT_GE(clock.m_UnscaledDeltaTime, kPause);
        EXPECT_LT(clock.GetUnpausedDeltaTime(), kFrame + 0.001);
        EXPECT_LT(clock.GetUnpausedTime(), before.m_UnscaledTime + kFrame + 0.001);
    }
    time.Update(last += kFrame);
    EXPECT_NEAR(time.GetDynamicTime().GetUnpausedDeltaTime(), kFrame, 1e-6);
}

TEST_F(TimeManagerTest, FixedStepsFollowTheRealClockThroughSlowMotion)
{
    constexpr double kFrame = 1.0 / 30;
    double stepped = 0;
    const auto runFrame = [&](auto change)
    {
        time.Update(now += kFrame);
        while (time.StepFixedTime())
        {
            EXPECT_GE(time.GetFixedTime().m_UnscaledDeltaTime, 0);
            stepped += time.GetFixedTime().m_UnscaledDeltaTime;
            EXPECT_NEAR(stepped, time.GetFixedTime().m_UnscaledTime, 1e-4);
            change();
        }
        EXPECT_LE(stepped, time.GetDynamicTime().m_UnscaledTime + 1e-4);
    };
    for (int frame = 0; frame < 30; ++frame)
    {
        time.SetTimeScale(1);
        runFrame([&] { time.SetTimeScale(0.05F); }); // somebody is hit
    }
    time.SetFixedDeltaTime(0.001F); // some steps now belong to the frame before
    runFrame([] {});
}

TEST_F(TimeManagerTest, NoStepsRunWhileTheGameStands)
{
    const auto pause = [&](bool isPaused)
    {
        time.SetTimeScale(isPaused ? 0 : 1);
        time.SetFixedDeltaTime(isPaused ? 0 : 0.02F); // as games do
    };
    for (int i = 0; i < 10; ++i)
        Frame(0.033);
    pause(true);
    EXPECT_EQ(Frame(0.02), 0);
    pause(false);
    EXPECT_EQ(Frame(0.02), 1);

    time.Update(now += 0.05);
    ASSERT_TRUE(time.StepFixedTime());
    pause(true); // a collision has ended the game
    EXPECT_FALSE(time.StepFixedTime());
    EXPECT_EQ(Frame(0.02), 0);
    pause(false);
    EXPECT_EQ(Frame(0.02), 2);
}

TEST_F(TimeManagerTest, SettingsStayInBounds)
{
    time.SetTimeScale(std::nanf(""));
    time.SetTimeScale(-1);
    EXPECT_EQ(time.GetTimeScale(), 1);
    EXPECT_EQ(log.GetText(), "Time.timeScale cannot be NaN\n"
                             "Time.timeScale is out of range. The value cannot be less than 0.0\n");
    time.SetFixedDeltaTime(20);
    EXPECT_EQ(time.GetFixedDeltaTime(), 10);
    EXPECT_EQ(time.GetMaximumDeltaTime(), 10);
    time.SetFixedDeltaTime(0);
    EXPECT_EQ(time.GetFixedDeltaTime(), 0.0001F);

    GameData::StoredObject stored = GameData::DefaultTimeManager();
    stored["Fixed Timestep"] = 0.5F;
    stored["Maximum Allowed Timestep"] = 0.1F;
    stored["m_TimeScale"] = INFINITY; // 1 with a turned bit
    ReadStored(time, stored);
    EXPECT_EQ(WriteStored(time), StoredBytes(stored));
    EXPECT_EQ(DescribeLayout(time), DescribeLayout(stored));
    time.CheckConsistency();
    EXPECT_EQ(time.GetMaximumDeltaTime(), 0.5F);
    EXPECT_EQ(time.GetTimeScale(), 1);
}

TEST_F(TimeManagerTest, ClusterNodesTakeOverTheClock)
{
    for (int i = 0; i < 3; ++i)
        Frame(0.1);
    time.SetTimeScale(3);
    dynamic_array<uint8_t> state;
    MemoryCacheWriter sink(state);
    StreamedBinaryWrite write(0);
    write.GetWriter().InitWrite(sink);
    time.TransferRuntimeState(write);
    write.GetWriter().CompleteWriting();

    const auto at = [&]<class T>(size_t offset, T value)
    {
        memcpy(&value, &state[offset], sizeof(value));
        return value;
    };
    ASSERT_EQ(state.size(), 201u);
    EXPECT_EQ(at(3, int64_t()), 3);
    EXPECT_EQ(at(49, float()), 3);
    EXPECT_EQ(at(69, double()), time.GetDynamicTime().m_CurFrameTime);
    EXPECT_EQ(at(113 + 24, float()), 0.02F) << "the fixed timestep";
    EXPECT_EQ(at(157 + 40, float()), time.GetActiveTime().m_InvDeltaTime);

    TimeManager& other = *MakeObject<TimeManager>();
    MemoryCacheReader source(state.data(), state.size());
    StreamedBinaryRead read(0);
    read.GetReader().InitRead(source, 0, state.size());
    other.TransferRuntimeState(read);
    now += 0.1;
    time.Update(now);
    other.Update(now);
    EXPECT_EQ(other.GetCurTime(), time.GetCurTime());
}

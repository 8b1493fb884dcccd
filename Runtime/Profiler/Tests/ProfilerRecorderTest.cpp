/*
 * Checks what recorders keep of counters and markers: which samples stay when the buffer is full,
 * how raw values are read by type, how times are summed for a frame, and how references are
 * shared. Recorders made by the fixture's helper start at once. The tests then change a counter or
 * sample the marker, and move the frame on by hand, since summed samples appear when a frame
 * closes.
 */
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Profiler/ProfilerManager.h"

#include <gtest/gtest.h>

#include <bit>
#include <string>
#include <thread>

namespace
{
ProfilerMarker s_Work("RecorderTest.Work", kProfilerOther, kMarkerInPlayer);

struct ProfilerRecorderTest : testing::Test
{
    ProfilerRecorderTest() { InitializeCleanupRecord::InitializeAll(); }
    ~ProfilerRecorderTest() { InitializeCleanupRecord::CleanupAll(); }

    ProfilerCounters& GetCounters() { return ProfilerManager::Get()->GetCounters(); }
    ProfilerRecorder* Record(ProfilerMarker* marker, int32_t capacity, uint32_t options)
    {
        return ProfilerManager::Get()->GetRecorders().Create(marker, capacity, options | kRecorderStartAtOnce);
    }
    ProfilerCounter* MakeCounter(const char* name, uint8_t dataType = kProfilerInt64, uint8_t size = 8,
                                 uint16_t flags = kCounterFlushEachFrame)
    {
        return GetCounters().Create(
            {.name = name, .category = kProfilerAi, .dataType = dataType, .valueSize = size, .flags = flags});
    }
};

// Writes each sample as value, "x" and count, in the order of the buffer's slots rather than by
// age. Copies at most 8 and leaves the recorder as it was.
std::string Samples(ProfilerRecorder& recorder)
{
    ProfilerRecorder::Value values[8];
    std::string text;
    const uint64_t count = recorder.CopySamples(values, std::size(values), false);
    for (uint64_t i = 0; i < count; ++i)
        text += std::to_string(values[i].value) + "x" + std::to_string(values[i].count) + " ";
    return text;
}
} // namespace

TEST_F(ProfilerRecorderTest, KeepsTheOldestOrTheNewestSamplesOfACounter)
{
    ProfilerCounter* counter = MakeCounter("Enemies");
    // An existing name returns the first counter, even when another type is asked for.
    EXPECT_EQ(MakeCounter("Enemies", kProfilerFloat), counter);
    EXPECT_FALSE(GetCounters().Create({.name = "Large", .category = kProfilerAi, .valueSize = 16}));

    ProfilerRecorder* oldest = Record(counter->marker, 3, 0);
    ProfilerRecorder* newest = Record(counter->marker, 3, kRecorderWrapAround);
    ProfilerRecorder* single = Record(counter->marker, 1, kRecorderWrapAround);
    // A negative capacity gives a recorder that runs but holds nothing.
    ProfilerRecorder* nothing = Record(counter->marker, -1, kRecorderWrapAround);
    EXPECT_EQ(oldest->GetLastValue(), 0);
    // Each frame stores one sample. With three slots, the newest recorder writes 4 over 1 and 5
    // over 2, which leaves 4, 5, 3, while the oldest drops 4 and 5. The loop ends with the counter
    // at 6, the current value checked last.
    for (counter->value = 1; counter->value <= 5; ++counter->value)
        EndProfilerFrame();
    EXPECT_EQ(Samples(*oldest), "1x1 2x1 3x1 ");
    EXPECT_EQ(oldest->GetLastValue(), 3);
    EXPECT_FALSE(oldest->HasWrapped());
    EXPECT_EQ(Samples(*newest), "4x1 5x1 3x1 ");
    EXPECT_EQ(newest->GetLastValue(), 5);
    EXPECT_TRUE(newest->HasWrapped());
    EXPECT_EQ(single->GetLastValue(), 5);
    EXPECT_EQ(nothing->GetCount(), 0u);
    EXPECT_EQ(nothing->GetLastValue(), 0);
    EXPECT_EQ(newest->GetCurrentValue(), 6);
}

TEST_F(ProfilerRecorderTest, ReadsValuesByTheirType)
{
    ProfilerCounter* temperature =
        MakeCounter("Temperature", kProfilerInt32, 4, kCounterInlineValue | kCounterResetWhenFlushed);
    ProfilerCounter* speed = MakeCounter("Speed", kProfilerFloat, 4, 0);
    ProfilerRecorder* cold = Record(temperature->marker, 2, 0);
    ProfilerRecorder* fast = Record(speed->marker, 2, kRecorderSumFrame);

    // The bits are 0xFFFFFFFFFFFFFFF9, whose lower half is -7 as a 32-bit integer.
    temperature->value = 0xFFFFFFFF00000000 | uint32_t(-7);
    // The counter holds raw bits, so a float is stored by its pattern and not converted.
    speed->value = std::bit_cast<uint32_t>(2.5F);
    temperature->Flush();
    // This counter is not flushed with the frame. Two flushes of 2.5 make one sample of 5 with a
    // count of 2 when the frame starts.
    speed->Flush();
    speed->Flush();
    StartProfilerFrame();
    EXPECT_EQ(cold->GetLastValue(), -7);
    EXPECT_EQ(temperature->value, 0u);
    EXPECT_EQ(fast->GetLastValueAsDouble(), 5.0);
    EXPECT_EQ(Samples(*fast), "5x2 ");
}

TEST_F(ProfilerRecorderTest, MeasuresMarkers)
{
    // Refused: samples of a marker need either the sum of a frame or a single thread.
    EXPECT_FALSE(Record(&s_Work, 4, kRecorderWrapAround));
    ProfilerRecorder* calls = Record(&s_Work, 4, kRecorderOnlyThisThread);
    ProfilerRecorder* frames = Record(&s_Work, 4, kRecorderSumFrame);

    const auto work = []
    {
        // The outer sample ends last and covers the inner one, so one call gives two times of at
        // least 1 ms each.
        ProfilerMarker::AutoSample outer(s_Work);
        ProfilerMarker::AutoSample inner(s_Work);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    work();
    // Joined before the frame starts, so that both threads' samples fall into the same sum.
    std::thread(work).join();
    StartProfilerFrame();
    EXPECT_EQ(calls->GetCount(), 1u); // from the outermost pair, of this thread
    EXPECT_GE(calls->GetLastValue(), 1'000'000);
    // Two threads with two samples each make 4. Nested time counts twice, hence at least 4 ms.
    EXPECT_EQ(frames->GetSample(0).count, 4);
    EXPECT_GE(frames->GetLastValue(), 4'000'000);

    // What crosses the border of a frame counts up to there, and no further.
    s_Work.BeginSample();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    StartProfilerFrame();
    EXPECT_GE(frames->GetLastValue(), 1'000'000);
    s_Work.EndSample();
    // Closes the third frame, at index 2. The sample that ended in it began before the border and
    // adds no time here.
    StartProfilerFrame();
    EXPECT_EQ(frames->GetSample(2).value, 0);
}

TEST_F(ProfilerRecorderTest, AreSharedAndReleased)
{
    // Static, because the callbacks capture nothing and could not reach a local variable. It is
    // cleared in case the test runs more than once.
    static std::string calls;
    calls.clear();
    ProfilerCounter* counter = GetCounters().Create({.name = "Costly",
                                                     .category = kProfilerAi,
                                                     .firstListenerAdded = [](void*) { calls += "on "; },
                                                     .lastListenerRemoved = [](void*) { calls += "off "; }});
    ProfilerRecorder* first = Record(counter->marker, 3, kRecorderMayShare);
    // The same request returns the same recorder with one more reference, so each needs its own
    // release.
    ProfilerRecorder* second = Record(counter->marker, 3, kRecorderMayShare);
    ProfilerRecorder* kept = Record(counter->marker, 3, kRecorderKeepAlive);
    EXPECT_EQ(first, second);
    EXPECT_NE(first, kept);
    first->Release();
    EXPECT_TRUE(second->IsRunning());

    ProfilerManager::Get()->GetRecorders().StopForUnloading();
    EXPECT_FALSE(second->IsRunning()); // but there, for whoever still has it
    EXPECT_TRUE(kept->IsRunning());
    // A stopped recorder is not shared again; the request makes a new one.
    EXPECT_NE(Record(counter->marker, 3, kRecorderMayShare), second);
    second->Release();
    // Released recorders are deleted at the start of a later frame, so a few frames must pass.
    for (int i = 0; i < 3; ++i)
        StartProfilerFrame();
    // The kept recorder listens throughout, so the counter never loses its last listener and "off"
    // does not come.
    EXPECT_EQ(calls, "on ");
}

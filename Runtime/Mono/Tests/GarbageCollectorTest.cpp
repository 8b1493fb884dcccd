/*
 * Checks how garbage collection is spread over frames, against a fake runtime that only records
 * its calls. The fixture swaps the runtime's function pointers for lambdas that write into a
 * shared trace and puts the real ones back afterwards. Tests set how many steps are left and
 * compare the trace with the steps that the time given allows.
 */
#include "Runtime/Mono/GarbageCollector.h"

#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
std::string s_Calls;
int64_t s_TimeSlice;
// A step reports more work while this stays above zero after counting down: 3 gives yes, yes, no.
int s_StepsLeft;

/// With a runtime that collects in small steps.
struct GarbageCollectorTest : testing::Test, ScriptingSystem
{
    GarbageCollectorTest()
    {
        s_TimeSlice = 5'000'000;
        s_Calls.clear();
        trenox_gc_is_incremental = [] { return true; };
        trenox_gc_get_max_time_slice_ns = [] { return s_TimeSlice; };
        trenox_gc_set_max_time_slice_ns = [](int64_t nanoseconds) { s_TimeSlice = nanoseconds; };
        trenox_gc_start_incremental_collection = [] { s_Calls += "start "; };
        trenox_gc_set_mode = [](int mode) { s_Calls += "mode " + std::to_string(mode) + " "; };
        trenox_gc_collect_a_little = []
        {
            s_Calls += "step ";
            return int32_t(--s_StepsLeft > 0);
        };
    }
    ~GarbageCollectorTest()
    {
        trenox_gc_is_incremental = isIncremental;
        trenox_gc_get_max_time_slice_ns = getTimeSlice;
        trenox_gc_set_max_time_slice_ns = setTimeSlice;
        trenox_gc_start_incremental_collection = start;
        trenox_gc_set_mode = setMode;
        trenox_gc_collect_a_little = step;
    }

    // Members are initialized before the constructor's body runs, so these hold the real
    // functions.
    decltype(trenox_gc_is_incremental) isIncremental = trenox_gc_is_incremental;
    decltype(trenox_gc_get_max_time_slice_ns) getTimeSlice = trenox_gc_get_max_time_slice_ns;
    decltype(trenox_gc_set_max_time_slice_ns) setTimeSlice = trenox_gc_set_max_time_slice_ns;
    decltype(trenox_gc_start_incremental_collection) start = trenox_gc_start_incremental_collection;
    decltype(trenox_gc_set_mode) setMode = trenox_gc_set_mode;
    decltype(trenox_gc_collect_a_little) step = trenox_gc_collect_a_little;
};
} // namespace

TEST_F(GarbageCollectorTest, CollectsInStepsWhileThereIsTime)
{
    constexpr int64_t kHour = 3'600'000'000'000;
    s_StepsLeft = 3;
    EXPECT_FALSE(GarbageCollectorCollectIncremental(kHour)) << "nothing is left to do";
    EXPECT_TRUE(CollectIncrementalFor(0));
    s_StepsLeft = 100;
    EXPECT_TRUE(CollectIncrementalFor(1)) << "the first step took longer";
    // The first call starts and takes three steps, the one without time takes none, and the last
    // takes one of its hundred: four in all.
    EXPECT_EQ(s_Calls, "start step step step step ");
    EXPECT_EQ(s_TimeSlice, 5'000'000);

    s_Calls.clear();
    s_StepsLeft = 1;
    EXPECT_FALSE(GarbageCollectorFrameStep());
    SetGarbageCollectorMode(0);
    EXPECT_FALSE(GarbageCollectorFrameStep());
    {
        // Two pauses at once switch the mode only once, and the mode set meanwhile takes effect
        // when both have ended.
        GarbageCollectorPause pause, another;
        SetGarbageCollectorMode(1); // counts from the end of both
    }
    EXPECT_EQ(s_Calls, "step mode 0 mode 0 mode 1 ");
}

TEST_F(GarbageCollectorTest, CollectsOnceInEachFrame)
{
    for (const int frameRate : {200, 5000})
    {
        SetTargetFrameRate(frameRate);
        s_Calls.clear();
        s_StepsLeft = 1;
        GetTimeManager().NotifyFramePhase(FramePhase::LoopEnd);
        GetTimeManager().NotifyFramePhase(FramePhase::TimeUpdate);
        // Both phases are announced, but only one of them may step, at either frame rate.
        EXPECT_EQ(s_Calls, "step ") << frameRate;
    }
    // The frame rate is global and would carry over into other tests.
    SetTargetFrameRate(-1);
}

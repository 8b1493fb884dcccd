/*
 * Switches the runtime's collector on and off and gives it time in small steps. The wanted mode is
 * kept apart from the runtime's own, so that pauses, which are counted, can hold the runtime at 0
 * while a new mode is only noted.
 */
#include "Runtime/Mono/GarbageCollector.h"

#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Threads/SimpleLock.h"

#include <atomic>

// The runtime does not tell when it collects by itself: this one is there for those who look for it.
static ProfilerMarker s_Collect("GC.Collect", kProfilerGC, kMarkerInPlayer);
static ProfilerMarker s_CollectIncremental("GarbageCollector.CollectIncremental", kProfilerGC);
static SimpleLock s_ModeLock; // guards what follows, and the runtime's own mode
// Atomic because it is also read without the lock, by the getter and the frame step.
static std::atomic<int32_t> s_Mode = 1;
static int32_t s_PauseCount = 0;

void SetGarbageCollectorMode(int32_t mode)
{
    SimpleLock::AutoLock lock(s_ModeLock);
    s_Mode = mode;
    if (s_PauseCount == 0)
        scripting_gc_set_mode(mode);
}

GarbageCollectorPause::GarbageCollectorPause()
{
    SimpleLock::AutoLock lock(s_ModeLock);
    if (s_PauseCount++ == 0)
        scripting_gc_set_mode(0);
}

GarbageCollectorPause::~GarbageCollectorPause()
{
    SimpleLock::AutoLock lock(s_ModeLock);
    // Applies the latest wanted mode, which may have changed during the pause.
    if (--s_PauseCount == 0)
        scripting_gc_set_mode(s_Mode);
}

int32_t GetGarbageCollectorMode()
{
    return s_Mode;
}

bool IsGarbageCollectorIncremental()
{
    return IsScriptingRuntimeRunning() && scripting_gc_is_incremental();
}

bool CollectIncrementalFor(int64_t nanoseconds)
{
    if (!IsGarbageCollectorIncremental())
        return false;
    ProfilerMarker::AutoSample sample(s_CollectIncremental);
    const int64_t timeSlice = scripting_gc_get_max_time_slice_ns();
    bool isWorkLeft = true;
    // Example: with 3 ms to spend and a first step of 1 ms, the second step gets a slice of 2 ms.
    // A step may overrun, which makes the rest negative and ends the loop. With no time given, the
    // result is true without a step.
    while (nanoseconds > 0 && isWorkLeft)
    {
        const double start = GetTimeSinceStartup();
        scripting_gc_set_max_time_slice_ns(nanoseconds);
        isWorkLeft = scripting_gc_collect_a_little() != 0;
        nanoseconds -= int64_t((GetTimeSinceStartup() - start) * 1e9);
    }
    scripting_gc_set_max_time_slice_ns(timeSlice);
    return isWorkLeft;
}

bool GarbageCollectorCollectIncremental(int64_t nanoseconds)
{
    scripting_gc_start_incremental_collection();
    return CollectIncrementalFor(nanoseconds);
}

bool GarbageCollectorFrameStep()
{
    return s_Mode != 0 && IsGarbageCollectorIncremental() &&
           CollectIncrementalFor(scripting_gc_get_max_time_slice_ns());
}

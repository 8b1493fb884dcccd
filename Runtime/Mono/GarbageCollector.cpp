#include "Runtime/Mono/GarbageCollector.h"

#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

static ProfilerMarker s_CollectIncremental("GarbageCollector.CollectIncremental", kProfilerGC);
static int32_t s_Mode = 1;

void SetGarbageCollectorMode(int32_t mode)
{
    scripting_gc_set_mode(mode);
    s_Mode = mode;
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

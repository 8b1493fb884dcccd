/*
 * Binds the script class GarbageCollector to the native functions that set the collector's mode,
 * report on it and run incremental steps.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/GarbageCollector.h"

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&SetGarbageCollectorMode>("QuarnEngine.Scripting.GarbageCollector::SetMode");
        BindInternalCall<&GetGarbageCollectorMode>("QuarnEngine.Scripting.GarbageCollector::GetMode");
        BindInternalCall<&IsGarbageCollectorIncremental>("QuarnEngine.Scripting.GarbageCollector::get_isIncremental");
        // The time slice is read and set in the runtime directly. Scripts see it unsigned while
        // the runtime's side is signed, hence the casts.
        BindInternalCall("QuarnEngine.Scripting.GarbageCollector::get_incrementalTimeSliceNanoseconds",
                         [] { return uint64_t(scripting_gc_get_max_time_slice_ns()); });
        BindInternalCall("QuarnEngine.Scripting.GarbageCollector::set_incrementalTimeSliceNanoseconds",
                         [](uint64_t nanoseconds) { scripting_gc_set_max_time_slice_ns(int64_t(nanoseconds)); });
        BindInternalCall<&GarbageCollectorCollectIncremental>(
            "QuarnEngine.Scripting.GarbageCollector::CollectIncremental");
    });

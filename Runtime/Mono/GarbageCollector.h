#pragma once

#include <cstdint>

// Decides when the scripting runtime collects script objects that nobody uses any more. A runtime that can collect in
// small steps gets the time that frames have left. Main thread only, unless a comment says otherwise.

/// 0 turns the collector off. The other modes are the runtime's own.
void SetGarbageCollectorMode(int32_t mode);
int32_t GetGarbageCollectorMode();

/// While one of these exists, nothing is collected, so that native memory may hold the only reference to a script
/// object. A mode that is set meanwhile takes effect when the last one is gone. Any thread may have one.
class GarbageCollectorPause
{
public:
    GarbageCollectorPause();
    GarbageCollectorPause(const GarbageCollectorPause&) = delete;
    ~GarbageCollectorPause();
};

bool IsGarbageCollectorIncremental();

/// Returns false when there was nothing left to do, or the runtime knows no small steps; true when the time was up
/// first.
bool CollectIncrementalFor(int64_t nanoseconds);

/// The same, but begins a new collection.
bool GarbageCollectorCollectIncremental(int64_t nanoseconds);

/// For frames that don't wait: collects for as long as the runtime's own time slice.
bool GarbageCollectorFrameStep();

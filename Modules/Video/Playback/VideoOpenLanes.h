#pragma once

#include "Runtime/Jobs/JobFence.h"

/// Divides the background jobs that open films among lanes. Films in the network block their jobs for long, so that
/// they queue up there: half of the workers remain free. Main thread only.
class VideoOpenLanes
{
public:
    static JobFence Schedule(JobFunction open, void* userData, bool isRemote);
    static void Clear(); ///< before the job system ends
};

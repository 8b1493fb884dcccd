#pragma once

#include "Runtime/Jobs/JobFence.h"

/// Films are opened by background jobs. Those in the network block them for long, so that they queue up in lanes: half
/// of the workers remain free. Main thread only.
class VideoOpenLanes
{
public:
    static JobFence Schedule(JobFunction open, void* userData, bool isRemote);
    static void Clear(); ///< before the job system ends
};

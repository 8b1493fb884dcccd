#pragma once

#include "Runtime/Jobs/JobFence.h"

/// A job before it is scheduled.
struct JobDescription
{
    JobFunction function = nullptr; ///< for a plain job. Without any function the job just combines others
    JobForEachFunction forEachFunction = nullptr; ///< for a parallel-for job
    void* userData = nullptr;
    JobFunction readyFunction = nullptr; ///< called once, when all dependencies are done and before the job may start
    JobFunction completion = nullptr;    ///< called once, after the last participant has finished
    uint32_t iterationCount = 0;
    uint32_t minimumBlockSize = 1;
    JobRanges* ranges = nullptr; ///< the caller's: the function is called for each participant
};

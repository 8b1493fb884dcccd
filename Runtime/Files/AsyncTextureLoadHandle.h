#pragma once

#include "Runtime/Files/AsyncUploadHandle.h"
#include "Runtime/Jobs/JobFence.h"

/// A texture's reference to the load that brings its data to the graphics device. See AsyncTextureLoad.h
struct AsyncTextureLoadHandle
{
    // Work that the texture has others do before the upload counts. A new load has none.
    JobFence backgroundJob; ///< in the background job queue
    JobFence job;

    AsyncUploadHandle upload;

    /// Returns true until the texture clears the handle, even when all is done.
    bool IsLoading() const { return HasPendingJobs() || upload.request; }
    bool HasPendingJobs() const { return !backgroundJob.IsEmpty() || !job.IsEmpty(); }
    bool IsDone() const;
};

#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/SharedObject.h"

#include <algorithm>

/// Divides draws among the device's jobs, and runs them. Each Job is made with the first of its draws, the one behind
/// its last, and the further arguments; it may outlast the call, and `shared` with it:
///
///     RunDeviceJobs<CasterJob>(uint32_t(casters.size()), 128, *this, part);
///
/// Jobs have a static Run(job, shared). Main thread.
template <class Job, class... Arguments>
void RunDeviceJobs(uint32_t count, uint32_t leastPerJob, SharedObject& shared, const Arguments&... arguments)
{
    if (count == 0)
        return;
    GfxDevice& device = *GetGfxDevice();
    const uint32_t perJob = std::max(leastPerJob, count / std::max(device.GetGraphicsJobWorkerCount(), 1U) + 1);
    dynamic_array<SharedObject*> jobs(kMemTempAlloc);
    for (uint32_t first = 0; first < count; first += perJob)
        jobs.push_back(NewWithLabel<Job>(kMemTempJobAlloc, first, std::min(first + perJob, count), arguments...));
    device.ExecuteDeviceJobs(int32_t(jobs.size()), &Job::Run, jobs.data(), &shared, nullptr);
    for (SharedObject* job : jobs)
        job->Release();
}

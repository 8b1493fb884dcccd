#pragma once

#include "Runtime/Jobs/JobBatchDispatcher.h"

#include <atomic>

/// The jobs of one film, each after the one before, so that only one reads it. The main thread adds them:
///
///     job->generation = chain.GetGeneration();
///     chain.Add(dispatcher, &DecodeFrame, job);
///     ...                                             // and in the job
///     if (job->generation == job->chain->GetGeneration())
///         ...                                         // else nobody wants it any more
class VideoJobChain
{
public:
    void Add(JobBatchDispatcher& dispatcher, JobFunction function, void* userData)
    {
        const JobFence previous = m_Last;
        ClearFenceWithoutSync(m_Last);
        dispatcher.ScheduleJobDepends(m_Last, function, userData, previous);
    }
    const JobFence& GetLast() const { return m_Last; }

    /// Marks all jobs up to now as out of date.
    void Invalidate() { ++m_Generation; }
    uint32_t GetGeneration() const { return m_Generation; }

private:
    JobFence m_Last;
    std::atomic<uint32_t> m_Generation{0};
};

#pragma once

#include "Runtime/Jobs/Scheduler/FreeRecords.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Threads/Thread.h"

class JobScheduler;

/// The ready jobs of one thread. The owner adds and takes at the bottom, everybody else takes at the top.
///
/// An entry is the group of a job. It only says where to look: whether the job may still be joined is for its record to
/// decide, so an entry may be met twice or outlive its job without harm. It must not get lost, though. Positions grow
/// for ever; a place is used again only after the top has passed it.
struct ReadyJobs
{
    static constexpr uint32_t kCapacity = kJobRecordCount;
    static constexpr uint64_t kHasSeveralParticipants = 0x80000000; ///< a flag of entries

    alignas(64) std::atomic<uint64_t> top{0};
    alignas(64) std::atomic<uint64_t> bottom{0};
    uint64_t topSeenByOwner = 0;
    std::atomic<uint64_t> entries[kCapacity];

    bool IsEmpty() const { return GetCount() == 0; }
    uint64_t GetCount() const
    {
        const uint64_t first = top.load();
        return std::max<int64_t>(int64_t(bottom.load() - first), 0);
    }

    uint64_t GetGroup(uint64_t position) const { return GetEntry(position) & ~kHasSeveralParticipants; }
    uint64_t GetEntry(uint64_t position) const { return entries[position % kCapacity].load(std::memory_order_relaxed); }
};

/// The data of a thread that runs jobs of one scheduler: see JobScheduler. At any time it belongs to one thread at
/// most.
struct alignas(64) JobThreadContext
{
    JobThreadContext(JobScheduler& scheduler, uint16_t index, const FreeRecords& freeRecords)
        : scheduler(&scheduler), index(index), freeRecords(freeRecords)
    {
    }

    ReadyJobs readyJobs;

    alignas(64) JobScheduler* const scheduler;
    const uint16_t index;
    FreeRecords freeRecords;
    std::atomic<uint64_t> releasedJobs{0};  ///< how many jobs this thread has released,
    std::atomic<uint64_t> completedJobs{0}; ///< and completed: ever, so that no thread writes another's count
    std::atomic<uint16_t> hint{0};          ///< the context where work was found last, or whose thread woke this one
    int32_t runDepth = 0;                   ///< nested calls of JobScheduler::RunQueuedJobs
    uint32_t runningJobs = 0;               ///< one within the other, when a job waits for others
    Semaphore wakeSemaphore;
    Thread thread; ///< of a worker
};

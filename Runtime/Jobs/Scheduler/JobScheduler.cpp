#include "Runtime/Jobs/Scheduler/JobScheduler.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/FormatIndexed.h"
#include "Runtime/Jobs/JobRanges.h"
#include "Runtime/Threads/SpinWait.h"
#include "Stavlex/Timer.h"

#include <algorithm>
#include <span>

namespace
{
BootConfigParameter<bool> s_NoMainThreadJobStealing("no-main-thread-job-stealing", false);
BootConfigParameter<uint64_t> s_WaitSpinTime("job-system-wait-spin-time-ns", 500000);

constexpr int kPassesBeforeWorkerSleeps = 64; // some 30 us: the next job of a frame mostly comes before it could wake
constexpr int kPausesBetweenPasses = 32;
constexpr int kSearchers = 2;
constexpr uint64_t kShortestJobWorthHelping = 500; // nanoseconds, as is the next one
constexpr uint64_t kRestAfterShorterJob = 40000;
constexpr int kPassesBeforeMainThreadTiming = 11;
constexpr int kDeepestRun = 64;

/// The context in which this thread runs jobs at the moment, of whatever scheduler.
thread_local JobThreadContext* t_Context = nullptr;

uint64_t MakeGroup(uint32_t slot, uint64_t state)
{
    return uint64_t(JobRecord::GetVersion(state)) << 32 | slot;
}

uint32_t GetVersionOfGroup(uint64_t group)
{
    return uint32_t(group >> 32);
}

/// Only for counts that the calling thread alone writes.
void Increment(std::atomic<uint64_t>& count)
{
    count.store(count.load(std::memory_order_relaxed) + 1, std::memory_order_release);
}

JobRanges* MakeRanges(uint32_t iterationCount, uint32_t minimumBlockSize, uint32_t participantCount)
{
    JobRanges ranges;
    JobRanges* stored;
    BatchAllocator batch;
    batch.Add(&stored, 1);
    ranges.Prepare(batch, int32_t(iterationCount), int32_t(minimumBlockSize), int32_t(participantCount));
    batch.Commit(kMemTempJobAsync, true);
    *stored = ranges;
    stored->InitPhases();
    return stored;
}
} // namespace

/// The calling thread's context for the length of a call. Inside of a job it is the one that the job runs in.
class JobScheduler::ContextScope
{
public:
    explicit ContextScope(JobScheduler& scheduler) : ContextScope(scheduler, true) {}

    /// Doesn't wait for a foreign context, so that there may be none.
    static ContextScope Try(JobScheduler& scheduler) { return ContextScope(scheduler, false); }

    ContextScope(const ContextScope&) = delete;
    ~ContextScope()
    {
        t_Context = m_Previous;
        if (m_BorrowedSlot)
            m_Scheduler.m_FreeForeignSlots.fetch_or(m_BorrowedSlot);
    }

    explicit operator bool() const { return m_Context; }
    JobThreadContext& Get() const { return *m_Context; }

private:
    ContextScope(JobScheduler& scheduler, bool wait) : m_Scheduler(scheduler), m_Previous(t_Context)
    {
        if (t_Context && t_Context->scheduler == &scheduler)
            m_Context = t_Context;
        else if (CurrentThread::IsCurrent(scheduler.m_MainThread))
            m_Context = &scheduler.m_Contexts[0];
        else
            Borrow(wait);
        if (m_Context)
            t_Context = m_Context;
    }

    void Borrow(bool wait)
    {
        SpinWait spin;
        uint64_t free = m_Scheduler.m_FreeForeignSlots.load();
        while (!free || !m_Scheduler.m_FreeForeignSlots.compare_exchange_weak(free, free & (free - 1)))
        {
            if (free)
                continue;
            if (!wait)
                return;
            spin.Wait();
            free = m_Scheduler.m_FreeForeignSlots.load();
        }
        m_BorrowedSlot = free & -free;
        m_Context = &m_Scheduler.m_Contexts[m_Scheduler.m_ContextCount - kForeignContextCount + __builtin_ctzll(free)];
    }

    JobScheduler& m_Scheduler;
    JobThreadContext* m_Previous;
    JobThreadContext* m_Context = nullptr;
    uint64_t m_BorrowedSlot = 0;
};

JobScheduler::JobScheduler(core::string_ref name, uint32_t workerCount, uint64_t tempAllocatorSize, int32_t priority)
    : m_MaxWorkerCount(std::min(workerCount, kMaximumWorkerCount))
    , m_MainThread(CurrentThread::GetID())
    , m_MainThreadMayHelp(!s_NoMainThreadJobStealing.Get())
    , m_ActiveWorkerCount(m_MaxWorkerCount)
{
    m_ContextCount = 1 + m_MaxWorkerCount + kForeignContextCount;
    m_DependentsBitmaps = static_cast<DependentsBitmap*>(
        AllocateWithLabel(kJobRecordCount * sizeof(DependentsBitmap), alignof(JobRecord), kMemJobScheduler));
    m_Contexts = static_cast<JobThreadContext*>(
        AllocateWithLabel(m_ContextCount * sizeof(JobThreadContext), alignof(JobThreadContext), kMemJobScheduler));
    FreeRecords freeRecords(m_Records, m_FreeRecords, FreeRecords::GetChainLength(m_ContextCount));
    for (uint32_t i = 0; i < m_ContextCount; ++i)
        new (&m_Contexts[i]) JobThreadContext(*this, uint16_t(i), freeRecords);
    static std::atomic<uint32_t> s_SchedulerCount{0}; // fences of the last scheduler name no job of this one
    const uint32_t firstVersion = (s_SchedulerCount++ << 20) + 1;
    for (uint32_t i = 0; i < kJobRecordCount; ++i)
    {
        m_Records[i].state = firstVersion;
        freeRecords.Return(i);
    }
    freeRecords.ShareAll();

    for (uint32_t i = 0; i < m_MaxWorkerCount; ++i)
    {
        JobThreadContext& context = m_Contexts[1 + i];
        context.thread.SetName(core::FormatIndexed("{0}.{1} {2}", name, "worker", i));
        context.thread.SetTempAllocatorSize(tempAllocatorSize);
        context.thread.SetPriority(priority);
        context.thread.Run(&JobScheduler::WorkerLoop, &context);
    }
}

JobScheduler::~JobScheduler()
{
    m_ShuttingDown = true;
    for (uint32_t i = 1; i <= m_MaxWorkerCount; ++i)
        m_Contexts[i].wakeSemaphore.Signal();
    for (uint32_t i = 1; i <= m_MaxWorkerCount; ++i)
        m_Contexts[i].thread.WaitForExit();

    for (uint32_t i = 0; i < m_ContextCount; ++i)
        m_Contexts[i].~JobThreadContext();
    FreeWithLabel(m_Contexts, kMemJobScheduler);
    FreeWithLabel(m_DependentsBitmaps, kMemJobScheduler);
}

uint32_t JobScheduler::GetCurrentContextIndex()
{
    return t_Context ? t_Context->index : 0;
}

bool JobScheduler::IsWithinJob()
{
    return t_Context && t_Context->runningJobs > 0;
}

// --- Workers ---

void* JobScheduler::WorkerLoop(void* argument)
{
    JobThreadContext& context = *static_cast<JobThreadContext*>(argument);
    JobScheduler& scheduler = *context.scheduler;
    t_Context = &context;
    while (!scheduler.m_ShuttingDown)
        if (!scheduler.ExecuteOneJob(context, false, kCallerRunsOwnJobs) && !scheduler.HelpOthers(context))
            scheduler.SearchForJob(context);
    t_Context = nullptr;
    return nullptr;
}

/// Work stealing: runs a job of another thread, if there is one.
///
/// Fetching a job costs both threads more time than an almost empty one takes. After such a one the worker rests, so
/// that the other thread gets on with them alone.
bool JobScheduler::HelpOthers(JobThreadContext& context)
{
    Share share;
    if (!IsActive(context) || !StealJob(context, share))
        return false;
    const uint64_t start = Stavlex_Timer_GetHighPrecisionTimerTicks();
    ExecuteJob(context, share, kCallerRunsOwnJobs);
    const uint64_t end = Stavlex_Timer_GetHighPrecisionTimerTicks();
    if (end - start < kShortestJobWorthHelping)
        while (Stavlex_Timer_GetHighPrecisionTimerTicks() - end < kRestAfterShorterJob && !m_ShuttingDown)
            ProcessorPause();
    return true;
}

/// Looks for a job until there is one, mostly asleep, and runs it.
///
/// A new job is left to the threads that search already, and wakes one only when there is none. So the last to stop
/// searching has to look round once more: for jobs that were added while it still counted.
void JobScheduler::SearchForJob(JobThreadContext& context)
{
    m_SearchingWorkerCount.fetch_add(1);
    Share share;
    for (int emptyPasses = 0; !TakeJob(context, IsActive(context), share);)
    {
        if (m_ShuttingDown)
            return;
        for (int i = 0; i < kPausesBetweenPasses; ++i) // looking more often would slow down threads that add jobs
            ProcessorPause();
        if (++emptyPasses < kPassesBeforeWorkerSleeps)
            continue;
        Sleep(context);
        emptyPasses = 0;
    }
    if (m_SearchingWorkerCount.fetch_sub(1) == 1 && HasReadyJobs())
        WakeWorkers(context, 1);
    ExecuteJob(context, share, kCallerRunsOwnJobs);
}

/// Returns as a searching worker, which it also was before.
void JobScheduler::Sleep(JobThreadContext& context)
{
    const uint32_t worker = context.index - 1;
    const uint64_t bit = uint64_t(1) << worker % 64;
    std::atomic<uint64_t>& sleeping = m_SleepingWorkers[worker / 64];

    context.freeRecords.ShareAll();
    sleeping.fetch_or(bit);
    m_SearchingWorkerCount.fetch_sub(1);
    const bool isActive = IsActive(context);
    const bool hasWork = !context.readyJobs.IsEmpty() || m_ShuttingDown || (isActive && HasReadyJobs());
    if (hasWork && (sleeping.fetch_and(~bit) & bit))
    {
        m_SearchingWorkerCount.fetch_add(1);
        return;
    }
    if (!isActive && HasReadyJobs())
        WakeWorkers(context, 1); // a job may have been left to this thread, which must not take it
    // The thread that clears the bit counts this one as searching and signals, so that every signal has its wait.
    context.wakeSemaphore.WaitForSignal();
}

bool JobScheduler::HasReadyJobs() const
{
    for (uint32_t i = 0; i < m_ContextCount; ++i)
        if (!m_Contexts[i].readyJobs.IsEmpty())
            return true;
    return false;
}

/// Wakes workers until `count` of them search for jobs, or all are awake. No more than that: where processors are busy,
/// each may have had its job and be asleep again before the next one is woken.
void JobScheduler::WakeWorkers(JobThreadContext& context, int32_t count)
{
    const uint32_t active = m_ActiveWorkerCount.load();
    int32_t wokenCount = 0;
    for (uint32_t first = 0; first < active; first += 64)
    {
        std::atomic<uint64_t>& sleeping = m_SleepingWorkers[first / 64];
        const uint64_t mask = active - first >= 64 ? ~uint64_t(0) : (uint64_t(1) << (active - first)) - 1;
        while (wokenCount < count && m_SearchingWorkerCount.load() < count)
        {
            const uint64_t candidates = sleeping.load() & mask;
            if (candidates == 0)
                break;
            const uint64_t bit = candidates & -candidates;
            if (!(sleeping.fetch_and(~bit) & bit))
                continue;
            ++wokenCount;
            m_SearchingWorkerCount.fetch_add(1);
            JobThreadContext& worker = m_Contexts[1 + first + __builtin_ctzll(bit)];
            worker.hint.store(context.index, std::memory_order_relaxed);
            worker.wakeSemaphore.Signal();
        }
    }
}

void JobScheduler::SetActiveWorkerCount(uint32_t count)
{
    m_ActiveWorkerCount = std::min(count, m_MaxWorkerCount);
    const ContextScope scope(*this);
    JobThreadContext& context = scope.Get();
    if (count == 0)
        while (HasReadyJobs()) // nobody else will run them
            ExecuteOneJob(context, true, kCallerRunsOwnJobs);
    else
        WakeWorkers(context, int32_t(m_ActiveWorkerCount));
}

void JobScheduler::SetWorkerThreadPriority(CurrentThread::ThreadID worker, int32_t priority)
{
    for (uint32_t i = 1; i <= m_MaxWorkerCount; ++i)
        if (m_Contexts[i].thread.GetID() == worker)
            return m_Contexts[i].thread.SetPriority(priority);
}

// --- Scheduling ---

uint64_t JobScheduler::GetGroup(uint32_t slot) const
{
    return MakeGroup(slot, m_Records[slot].state.load(std::memory_order_relaxed));
}

uint64_t JobScheduler::ScheduleJob(const JobDescription& job, const uint64_t* dependencies, size_t dependencyCount)
{
    const ContextScope scope(*this);
    JobThreadContext& context = scope.Get();
    uint32_t alreadyDone;
    const uint32_t slot = CreateJob(context, job, dependencies, dependencyCount, JobRecord::kReleased, 1, alreadyDone);

    // Once the guard is gone another thread may run and complete the job.
    const uint64_t group = GetGroup(slot);
    Increment(context.releasedJobs);
    const uint32_t guard = alreadyDone + 1;
    if (alreadyDone == dependencyCount)
        StartJob(context, slot, kOnlyCaller);
    else if (m_Records[slot].remainingDependencies.fetch_sub(guard) == guard)
        StartJob(context, slot, kAnyThread);
    return group;
}

uint64_t JobScheduler::CreateHeldJob(const JobDescription& job, const uint64_t* dependencies, size_t dependencyCount,
                                     bool manual)
{
    const ContextScope scope(*this);
    JobThreadContext& context = scope.Get();
    uint32_t alreadyDone;
    const uint32_t slot = CreateJob(context, job, dependencies, dependencyCount, manual ? JobRecord::kManual : 0,
                                    JobRecord::kHeld, alreadyDone);
    m_Records[slot].remainingDependencies.fetch_sub(alreadyDone);
    return GetGroup(slot);
}

/// Sets up a record that waits for its dependencies and for `guard` more. Some dependencies may turn out to be done:
/// the caller takes them off together with its guard.
uint32_t JobScheduler::CreateJob(JobThreadContext& context, const JobDescription& job, const uint64_t* dependencies,
                                 size_t dependencyCount, uint64_t flags, uint32_t guard, uint32_t& alreadyDone)
{
    const uint32_t slot = TakeFreeRecord(context);
    JobRecord& record = m_Records[slot];
    record.remainingDependencies.store(uint32_t(dependencyCount) + guard, std::memory_order_relaxed);
    record.userData = job.userData;
    record.readyFunction = job.readyFunction;
    record.completion = job.completion;
    record.ranges = job.ranges;
    record.ownsRanges = false;
    if (!job.forEachFunction)
    {
        record.function = job.function;
    }
    else if (job.iterationCount == 0 && !job.ranges)
    {
        record.function = job.completion; // all that is left to do
        record.completion = nullptr;
    }
    else
    {
        flags |= JobRecord::kParallelFor;
        record.forEachFunction = job.forEachFunction;
        if (!job.ranges && job.iterationCount > 1)
        {
            record.ranges = MakeRanges(job.iterationCount, job.minimumBlockSize, m_ActiveWorkerCount + 1);
            record.ownsRanges = true;
        }
    }
    record.state.store(record.state.load(std::memory_order_relaxed) | flags, std::memory_order_release);

    alreadyDone = 0;
    for (size_t i = 0; i < dependencyCount; ++i)
        alreadyDone += !AddDependent(dependencies[i], slot);
    return slot;
}

uint32_t JobScheduler::TakeFreeRecord(JobThreadContext& context)
{
    SpinWait spin;
    while (true)
    {
        const uint32_t slot = context.freeRecords.Take();
        if (slot != FreeRecordQueue::kNone)
            return slot;
        if (!ExecuteOneJob(context, true, kCallerReturns))
            spin.Wait();
    }
}

/// Returns false when the dependency is done, or knows the dependent already.
bool JobScheduler::AddDependent(uint64_t dependency, uint32_t slot)
{
    const uint32_t dependencySlot = uint32_t(dependency);
    const uint32_t version = GetVersionOfGroup(dependency);
    if (dependencySlot >= kJobRecordCount || version == 0)
        return false;

    JobRecord& record = m_Records[dependencySlot];
    SpinWait spin;
    uint64_t state = record.state.load();
    while (true)
    {
        if (JobRecord::GetVersion(state) != version)
            return false;
        if (!(state & JobRecord::kLocked) && record.state.compare_exchange_weak(state, state | JobRecord::kLocked))
            break;
        if (state & JobRecord::kLocked)
        {
            spin.Wait();
            state = record.state.load();
        }
    }

    DependentsBitmap& bitmap = m_DependentsBitmaps[dependencySlot];
    uint16_t* const dependents = record.dependents;
    const uint32_t count = record.dependentCount;
    bool added;
    if (count <= JobRecord::kInlineDependents)
    {
        added = !contains(std::span(dependents, count), slot);
        if (added && count < JobRecord::kInlineDependents)
            dependents[count] = uint16_t(slot);
        else if (added)
        {
            bitmap.Clear();
            bitmap.Add(slot);
            for (const uint16_t dependent : record.dependents)
                bitmap.Add(dependent);
        }
    }
    else
    {
        added = bitmap.Add(slot);
    }
    record.dependentCount += added;
    record.state.fetch_and(~JobRecord::kLocked);

    if (added && !(state & (JobRecord::kReleased | JobRecord::kManual)))
        KickJob(dependency); // nobody else might
    return added;
}

bool JobScheduler::KickJob(uint64_t group)
{
    const uint32_t slot = uint32_t(group);
    if (slot >= kJobRecordCount)
        return false;
    JobRecord& record = m_Records[slot];
    uint64_t state = record.state.load();
    do
        if (JobRecord::GetVersion(state) != GetVersionOfGroup(group) || (state & JobRecord::kReleased))
            return false;
    while (!record.state.compare_exchange_weak(state, state | JobRecord::kReleased));

    const ContextScope scope(*this);
    JobThreadContext& context = scope.Get();
    Increment(context.releasedJobs);
    return record.remainingDependencies.fetch_sub(JobRecord::kHeld) == JobRecord::kHeld &&
           StartJob(context, slot, kAnyThread);
}

/// Starts a job that has nothing left to wait for. Returns true when it had no function and so is complete.
bool JobScheduler::StartJob(JobThreadContext& context, uint32_t slot, RecordAccess access)
{
    if (!m_Records[slot].function)
    {
        CompleteJob(context, slot, kCallerReturns);
        return true;
    }
    const uint32_t participants = MakeReady(context, slot, access);
    FindRunners(context, participants, kCallerReturns);
    return false;
}

/// Queues the job on the calling thread. Returns how many participants it has room for.
uint32_t JobScheduler::MakeReady(JobThreadContext& context, uint32_t slot, RecordAccess access)
{
    JobRecord& record = m_Records[slot];
    const uint32_t participants = record.ranges ? std::clamp(record.ranges->participantCount, 1, 255) : 1;
    record.totalParticipants = uint8_t(participants);
    if (record.readyFunction)
        record.readyFunction(record.userData);

    // From here on any thread may join the job, and complete it.
    const uint64_t added = participants * (JobRecord::kOneOpenPlace + JobRecord::kOneParticipant);
    uint64_t state = record.state.load(std::memory_order_relaxed);
    if (access == kOnlyCaller)
        record.state.store(state + added, std::memory_order_release);
    else
        state = record.state.fetch_add(added);
    PushReadyJob(context, MakeGroup(slot, state) | (participants > 1 ? ReadyJobs::kHasSeveralParticipants : 0));
    return participants;
}

void JobScheduler::PushReadyJob(JobThreadContext& context, uint64_t entry)
{
    ReadyJobs& jobs = context.readyJobs;
    while (jobs.bottom.load(std::memory_order_relaxed) - jobs.topSeenByOwner >= ReadyJobs::kCapacity)
    {
        jobs.topSeenByOwner = jobs.top.load();
        if (jobs.bottom.load(std::memory_order_relaxed) - jobs.topSeenByOwner < ReadyJobs::kCapacity)
            break;
        if (Share share; TakeOldestJob(jobs, share)) // this also drops the entries of jobs that are done
            ExecuteJob(context, share, kCallerReturns);
    }

    const uint64_t bottom = jobs.bottom.load(std::memory_order_relaxed);
    jobs.entries[bottom % ReadyJobs::kCapacity].store(entry, std::memory_order_relaxed);
    jobs.bottom.store(bottom + 1); // sequentially consistent: must be visible before sleepers are looked for
}

/// Sees to it that somebody runs the jobs that the calling thread has just queued.
void JobScheduler::FindRunners(JobThreadContext& context, uint32_t count, Afterwards afterwards)
{
    if (count == 0)
        return;
    if (m_ActiveWorkerCount.load() > 0)
        WakeWorkers(context, std::min<int32_t>(afterwards == kCallerRunsOwnJobs ? count - 1 : count, kSearchers));
    else if (afterwards == kCallerReturns)
        RunQueuedJobs(context);
}

// --- Finding jobs ---

/// The only way into a job. Its record decides, so that a job starts as often as it has participants, and no more.
bool JobScheduler::JoinJob(uint64_t group, Share& share)
{
    const uint32_t slot = uint32_t(group);
    JobRecord& record = m_Records[slot];
    uint64_t state = record.state.load();
    while (JobRecord::GetVersion(state) == GetVersionOfGroup(group) && JobRecord::GetOpenPlaces(state) > 0)
        if (record.state.compare_exchange_weak(state, state - JobRecord::kOneOpenPlace))
        {
            const uint32_t openPlaces = JobRecord::GetOpenPlaces(state);
            share = {slot, record.totalParticipants - openPlaces, openPlaces - 1};
            return true;
        }
    return false;
}

/// Joins the newest job of the calling thread.
bool JobScheduler::TakeOwnJob(ReadyJobs& jobs, Share& share)
{
    while (true)
    {
        const uint64_t bottom = jobs.bottom.load(std::memory_order_relaxed);
        if (jobs.top.load() == bottom)
            return false;
        const bool joined = JoinJob(jobs.GetGroup(bottom - 1), share);
        if (!joined || share.placesLeft == 0)
            RemoveLastEntry(jobs);
        if (joined)
            return true;
    }
}

/// Forgets the entry of a job that the calling thread has taken by its name. Most are the newest or the oldest one; any
/// other is left to those who meet it.
void JobScheduler::RemoveEntry(ReadyJobs& jobs, uint64_t group)
{
    uint64_t top = jobs.top.load();
    const uint64_t bottom = jobs.bottom.load(std::memory_order_relaxed);
    if (top == bottom)
        return;
    if (jobs.GetGroup(bottom - 1) == group)
        RemoveLastEntry(jobs);
    else if (jobs.GetGroup(top) == group)
        jobs.top.compare_exchange_strong(top, top + 1);
}

void JobScheduler::RemoveLastEntry(ReadyJobs& jobs)
{
    const uint64_t bottom = jobs.bottom.load(std::memory_order_relaxed);
    const uint64_t last = bottom - 1;
    uint64_t top = jobs.top.load();
    if (top < last)
    {
        jobs.bottom.store(last);
        top = jobs.top.load();
        if (top < last)
            return;
        jobs.bottom.store(bottom, std::memory_order_release);
    }
    // Others may be looking at this very place. It must not be used again before the top has passed it.
    if (top == last)
        jobs.top.compare_exchange_strong(top, bottom);
}

/// Joins the oldest job of any thread. Returns false when there is none, or when another thread is about to take it.
bool JobScheduler::TakeOldestJob(ReadyJobs& jobs, Share& share)
{
    uint64_t top = jobs.top.load();
    while (int64_t(jobs.bottom.load() - top) > 0)
    {
        const uint64_t entry = jobs.GetEntry(top);
        const uint64_t group = entry & ~ReadyJobs::kHasSeveralParticipants;
        bool joined = false;
        if (entry & ReadyJobs::kHasSeveralParticipants)
        {
            joined = JoinJob(group, share);
            if (joined && share.placesLeft > 0)
                return true; // the entry stays for the others
        }
        // The thread that moves the top on has the entry to itself. So several that come together don't fight for the
        // job, too.
        const bool isOurs = jobs.top.compare_exchange_strong(top, top + 1);
        if (joined || (isOurs && JoinJob(group, share)))
            return true;
        if (!isOurs)
            return false; // another thread is at it: come back later
        ++top;
    }
    return false;
}

bool JobScheduler::TakeJob(JobThreadContext& context, bool maySteal, Share& share)
{
    return TakeOwnJob(context.readyJobs, share) || (maySteal && StealJob(context, share));
}

bool JobScheduler::StealJob(JobThreadContext& context, Share& share)
{
    const uint32_t first = context.hint.load(std::memory_order_relaxed);
    for (uint32_t i = 0; i < m_ContextCount; ++i)
    {
        const uint32_t victim = first + i < m_ContextCount ? first + i : first + i - m_ContextCount;
        if (victim == context.index || !TakeOldestJob(m_Contexts[victim].readyJobs, share))
            continue;
        context.hint.store(uint16_t(victim), std::memory_order_relaxed);
        return true;
    }
    return false;
}

// --- Running jobs ---

bool JobScheduler::ExecuteOneJob(JobThreadContext& context, bool maySteal, Afterwards afterwards)
{
    Share share;
    if (!TakeJob(context, maySteal, share))
        return false;
    ExecuteJob(context, share, afterwards);
    return true;
}

namespace
{
class RunningJobScope
{
public:
    explicit RunningJobScope(JobThreadContext& context) : m_Context(context) { ++m_Context.runningJobs; }
    ~RunningJobScope() { --m_Context.runningJobs; }

private:
    JobThreadContext& m_Context;
};
} // namespace

void JobScheduler::ExecuteJob(JobThreadContext& context, const Share& share, Afterwards afterwards)
{
    JobRecord& record = m_Records[share.slot];
    const RunningJobScope scope(context);
    if (!(record.state.load(std::memory_order_relaxed) & JobRecord::kParallelFor))
    {
        record.function(record.userData);
    }
    else
    {
        if (share.placesLeft > 0)
            WakeWorkers(context, std::min<int32_t>(int32_t(share.placesLeft), kSearchers)); // each wakes the next ones
        if (!record.ownsRanges)
            record.forEachFunction(record.userData, share.participant);
        else
            for (int32_t begin, end; GetWorkStealingRange(*record.ranges, int32_t(share.participant), begin, end);)
                for (int32_t i = begin; i < end; ++i)
                    record.forEachFunction(record.userData, uint32_t(i));

        // Nothing is left, so threads that have not joined yet needn't come.
        uint64_t state = record.state.load(), rest;
        do
        {
            const uint64_t openPlaces = JobRecord::GetOpenPlaces(state);
            rest = state - openPlaces * JobRecord::kOneOpenPlace - (openPlaces + 1) * JobRecord::kOneParticipant;
        } while (!record.state.compare_exchange_weak(state, rest));
        if (JobRecord::GetParticipants(rest) > 0)
            return;
    }
    if (record.completion)
        record.completion(record.userData);
    CompleteJob(context, share.slot, afterwards);
}

void JobScheduler::CompleteJob(JobThreadContext& context, uint32_t slot, Afterwards afterwards)
{
    // Jobs without a function complete together with their last dependency. They wait in a list, linked through their
    // counts of dependencies, since any number of them may follow one another.
    constexpr uint32_t kEndOfList = 0xFFFFFFFF;
    uint32_t participants = 0;
    m_Records[slot].remainingDependencies.store(kEndOfList, std::memory_order_relaxed);
    while (slot != kEndOfList)
    {
        JobRecord& record = m_Records[slot];
        uint32_t next = record.remainingDependencies.load(std::memory_order_relaxed);

        // The new version makes the job done, and the record ours alone.
        SpinWait spin;
        uint64_t state = record.state.load() & ~JobRecord::kLocked;
        while (!record.state.compare_exchange_weak(state, std::max(JobRecord::GetVersion(state) + 1, 1u)))
        {
            state &= ~JobRecord::kLocked;
            spin.Wait();
        }
        if (m_MainWaitGroup.load() == MakeGroup(slot, state))
            m_Contexts[0].wakeSemaphore.Signal();

        const auto release = [&](uint32_t dependent)
        {
            JobRecord& waiting = m_Records[dependent];
            if (waiting.remainingDependencies.fetch_sub(1) != 1)
                return;
            if (waiting.function)
                participants += MakeReady(context, dependent, kAnyThread);
            else
                waiting.remainingDependencies.store(std::exchange(next, dependent), std::memory_order_relaxed);
        };
        if (record.dependentCount <= JobRecord::kInlineDependents)
            std::for_each_n(record.dependents, record.dependentCount, release);
        else
            m_DependentsBitmaps[slot].TakeAll(release);
        record.dependentCount = 0;

        if (record.ownsRanges)
            FreeWithLabel(record.ranges, kMemTempJobAsync);
        context.freeRecords.Return(slot);
        Increment(context.completedJobs);
        slot = next;
    }
    FindRunners(context, participants, afterwards);
}

/// Runs the calling thread's jobs, oldest first.
void JobScheduler::RunQueuedJobs(JobThreadContext& context)
{
    // A job may schedule the next, and so on: from some depth on the calls further out run what is queued.
    if (context.runDepth == kDeepestRun)
        return;
    ++context.runDepth;
    while (!context.readyJobs.IsEmpty())
        if (Share share; TakeOldestJob(context.readyJobs, share))
            ExecuteJob(context, share, kCallerRunsOwnJobs);
    --context.runDepth;
}

/// Jobs that have been released and are not complete. Exact when it is 0: the completed ones are counted first.
uint64_t JobScheduler::CountActiveJobs() const
{
    uint64_t completed = 0, released = 0;
    for (uint32_t i = 0; i < m_ContextCount; ++i)
        completed += m_Contexts[i].completedJobs.load();
    for (uint32_t i = 0; i < m_ContextCount; ++i)
        released += m_Contexts[i].releasedJobs.load();
    return released - completed;
}

void JobScheduler::CompleteAllJobs(bool maySteal)
{
    const ContextScope scope(*this);
    JobThreadContext& context = scope.Get();
    SpinWait spin;
    while (CountActiveJobs() > 0)
        if (!ExecuteOneJob(context, maySteal || m_ActiveWorkerCount.load() == 0, kCallerRunsOwnJobs))
            spin.Wait();
}

// --- Waiting ---

void JobScheduler::WaitForJobGroup(uint64_t group, bool maySteal)
{
    if (IsJobGroupDone(group))
        return;
    if (!(m_Records[uint32_t(group)].state.load() & (JobRecord::kReleased | JobRecord::kManual)))
        KickJob(group); // nobody else might

    const bool isMainThread = CurrentThread::IsCurrent(m_MainThread);
    SpinWait spin;
    uint64_t deadline = 0;
    for (int emptyPasses = 0; !IsJobGroupDone(group);)
    {
        if (HelpWith(group, isMainThread, maySteal))
        {
            emptyPasses = 0;
            deadline = 0;
            continue;
        }
        spin.Wait();
        if (!isMainThread || m_ActiveWorkerCount.load() == 0 || ++emptyPasses < kPassesBeforeMainThreadTiming)
            continue;
        const uint64_t now = Stavlex_Timer_GetHighPrecisionTimerTicks();
        if (deadline == 0)
            deadline = now + s_WaitSpinTime.Get();
        if (now >= deadline)
            SleepUntilDone(group);
    }
}

/// Runs a share of the awaited job, or else another job. Returns false when there was nothing to do.
bool JobScheduler::HelpWith(uint64_t group, bool isMainThread, bool maySteal)
{
    // A thread that just waits keeps no context, since there are few for many threads.
    const ContextScope scope = ContextScope::Try(*this);
    if (!scope)
        return false;
    JobThreadContext& context = scope.Get();

    const uint32_t workers = m_ActiveWorkerCount.load();
    if (isMainThread && !m_MainThreadMayHelp && workers > 0)
        return false;
    if (Share share; JoinJob(group, share))
    {
        if (share.placesLeft == 0)
            RemoveEntry(context.readyJobs, group);
        ExecuteJob(context, share, kCallerReturns);
        return true;
    }
    // While the workers can cope, the main thread is ready to go on as soon as its own job is done. To count all jobs
    // takes a while, and is needless when many wait in this very context.
    if (isMainThread && context.readyJobs.GetCount() <= workers && CountActiveJobs() <= workers)
        return false;
    // Jobs in a borrowed context are not the calling thread's own.
    if (!maySteal && IsForeign(context))
        return false;
    return ExecuteOneJob(context, maySteal, kCallerReturns);
}

void JobScheduler::SleepUntilDone(uint64_t group)
{
    m_MainWaitGroup.store(group);
    if (!IsJobGroupDone(group))
        m_Contexts[0].wakeSemaphore.WaitForSignal();
    m_MainWaitGroup.store(0);
}

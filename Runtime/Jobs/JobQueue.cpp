/*
 * Stands between fences and a JobScheduler: it packs arguments into a JobDescription, passes the
 * groups of the fences on as dependencies, and wraps the resulting group in a new fence. Shutdown
 * finishes the jobs and leaves m_Scheduler null; from then on a job runs inside the call that
 * schedules it, and its fence is empty. Different jobs scheduled together are copied into reusable
 * lists, which their completion gives back. Batched jobs sit in a ring of atomic slots, numbered
 * by a running index, until a kick claims a stretch of it.
 */
#include "Runtime/Jobs/JobQueue.h"

#include "Host/SystemInformation.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobRanges.h"
#include "Runtime/Jobs/Scheduler/JobScheduler.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

namespace
{
BootConfigParameter<uint64_t> s_WorkerTempAllocatorSize("memorysetup-temp-allocator-size-job-worker", 262144);

constexpr int32_t kMostWorkersOfMainQueue = 112;
constexpr int32_t kMostWorkersOfOtherQueues = 128;

/// Runs a job for a queue without workers.
void RunAtOnce(const JobDescription& job)
{
    if (job.readyFunction)
        job.readyFunction(job.userData);
    if (job.function)
        job.function(job.userData);
    if (job.forEachFunction)
    {
        // With ranges the index is a participant's number, and this thread plays each participant
        // in turn.
        const uint32_t count = job.ranges ? uint32_t(job.ranges->participantCount) : job.iterationCount;
        for (uint32_t i = 0; i < count; ++i)
            job.forEachFunction(job.userData, i);
    }
    if (job.completion)
        job.completion(job.userData);
}
} // namespace

/// The copied jobs of a call of ScheduleDifferentJobsConcurrent.
struct JobQueue::JobList : AtomicNode
{
    static constexpr size_t kInlineJobs = 128;

    // ReturnJobList gets nothing but the list, and finds the free lists through this.
    JobQueue* queue;
    JobFunctionAndData* jobs; // the ones below, or a block of their own
    JobFunctionAndData inlineJobs[kInlineJobs];
};

JobQueue::JobQueue(int32_t workerCount, uint64_t tempAllocatorSize, core::string_ref name, int32_t workerPriority)
    : m_Scheduler(NewWithLabel<JobScheduler>(kMemJobScheduler, name, uint32_t(std::max(workerCount, 0)),
                                             tempAllocatorSize, workerPriority))
{
    // Just a first stock: TakeJobList makes more when it runs out.
    constexpr int kFirstJobLists = 64;
    for (int i = 0; i < kFirstJobLists; ++i)
        m_FreeJobLists.Push(NewWithLabel<JobList>(kMemJobScheduler));
}

JobQueue::~JobQueue()
{
    // Comes before the free lists are emptied, since jobs that finish here still push their lists
    // back.
    Shutdown(kHelpWorkers);
    while (AtomicNode* list = m_FreeJobLists.Pop())
        DeleteWithLabel(static_cast<JobList*>(list), kMemJobScheduler);
}

JobQueue* JobQueue::Create(core::string_ref name, int32_t workerCount, bool isMainQueue)
{
    CurrentThread::SetAffinity(0);
    // -1 means one worker fewer than processors: 7 for 8. With a single processor, or an unknown
    // number, there is still 1 worker.
    if (workerCount == -1)
        workerCount = std::max(Host::SystemInformation::Get().GetProcessorCount().value_or(1), 2) - 1;
    workerCount = std::clamp(workerCount, 0, isMainQueue ? kMostWorkersOfMainQueue : kMostWorkersOfOtherQueues);
    return NewWithLabel<JobQueue>(kMemJobScheduler, workerCount, s_WorkerTempAllocatorSize.Get(), name,
                                  Thread::kNormalPriority);
}

void JobQueue::Destroy(JobQueue* queue)
{
    DeleteWithLabel(queue, kMemJobScheduler);
}

void JobQueue::Shutdown(ShutdownMode mode)
{
    // The destructor calls this again after an explicit shutdown.
    if (!m_Scheduler)
        return;
    // Has to finish before the scheduler is deleted, as the jobs still need it.
    m_Scheduler->CompleteAllJobs(mode == kHelpWorkers);
    DeleteWithLabel(std::exchange(m_Scheduler, nullptr), kMemJobScheduler);
}

JobFence JobQueue::Schedule(const JobDescription& job, const JobFence* dependsOn, size_t dependencyCount)
{
    // The dependencies can be ignored: earlier jobs have finished, either in Shutdown or within
    // the call that scheduled them.
    if (!m_Scheduler)
    {
        RunAtOnce(job);
        return JobFence();
    }

    // The common case needs no array of groups. An empty fence becomes a count of 0.
    if (dependencyCount == 1)
        return {m_Scheduler->ScheduleJob(job, &dependsOn->group, dependsOn->IsEmpty() ? 0 : 1), 0};

    // Up to 249 groups fit on the stack; from 250 on they take a temporary allocation. Either
    // array lasts only until this function returns.
    constexpr size_t kInlineDependencies = 249;
    uint64_t inlineGroups[kInlineDependencies];
    dynamic_array<uint64_t> allocatedGroups(kMemTempAlloc);
    uint64_t* groups = inlineGroups;
    if (dependencyCount > kInlineDependencies)
    {
        allocatedGroups.resize_uninitialized(dependencyCount);
        groups = allocatedGroups.data();
    }
    for (size_t i = 0; i < dependencyCount; ++i)
        groups[i] = dependsOn[i].group;
    return {m_Scheduler->ScheduleJob(job, groups, dependencyCount), 0};
}

JobFence JobQueue::ScheduleJob(JobFunction function, void* userData, const JobFence& dependsOn)
{
    JobDescription job;
    job.function = function;
    job.userData = userData;
    return Schedule(job, &dependsOn, 1);
}

JobFence JobQueue::ScheduleJobForEach(JobForEachFunction function, void* userData, uint32_t iterationCount,
                                      JobFunction completion, const JobFence& dependsOn, JobFunction readyFunction,
                                      uint32_t minimumBlockSize, JobRanges* ranges)
{
    JobDescription job;
    job.forEachFunction = function;
    job.userData = userData;
    job.readyFunction = readyFunction;
    job.completion = completion;
    job.iterationCount = iterationCount;
    job.minimumBlockSize = minimumBlockSize;
    job.ranges = ranges;
    return Schedule(job, &dependsOn, 1);
}

JobFence JobQueue::ScheduleJobMultipleDependencies(JobFunction function, void* userData, const JobFence* dependsOn,
                                                   size_t dependencyCount)
{
    JobDescription job;
    job.function = function;
    job.userData = userData;
    return Schedule(job, dependsOn, dependencyCount);
}

JobFence JobQueue::ScheduleDifferentJobsConcurrent(const JobFunctionAndData* jobs, size_t count,
                                                   const JobFence& dependsOn)
{
    // The list belongs to the job from here on. Its completion returns it after the last function
    // has finished, and RunAtOnce calls the completion too, so it also comes back without a
    // scheduler.
    JobList* list = TakeJobList(count);
    std::copy_n(jobs, count, list->jobs);
    const auto runOne = [](void* userData, uint32_t index)
    {
        const JobFunctionAndData& job = static_cast<JobList*>(userData)->jobs[index];
        job.function(job.userData);
    };
    return ScheduleJobForEach(runOne, list, uint32_t(count), &JobQueue::ReturnJobList, dependsOn);
}

JobQueue::JobList* JobQueue::TakeJobList(size_t count)
{
    JobList* list = static_cast<JobList*>(m_FreeJobLists.Pop());
    if (!list)
        list = NewWithLabel<JobList>(kMemJobScheduler);
    list->queue = this;
    list->jobs = list->inlineJobs;
    // 128 jobs still fit into the list itself; 129 get a block that ReturnJobList frees.
    if (count > JobList::kInlineJobs)
        list->jobs = static_cast<JobFunctionAndData*>(
            AllocateWithLabel(count * sizeof(JobFunctionAndData), alignof(JobFunctionAndData), kMemJobScheduler));
    return list;
}

void JobQueue::ReturnJobList(void* userData)
{
    JobList* list = static_cast<JobList*>(userData);
    // Must be done before the push, after which another thread may take the list and set `jobs`
    // anew.
    if (list->jobs != list->inlineJobs)
        FreeWithLabel(list->jobs, kMemJobScheduler);
    list->queue->m_FreeJobLists.Push(list);
}

void JobQueue::WaitForJobGroup(const JobFence& fence, bool noSteal)
{
    if (m_Scheduler)
        m_Scheduler->WaitForJobGroup(fence.group, !noSteal);
}

bool JobQueue::IsJobGroupDone(const JobFence& fence) const
{
    return !m_Scheduler || m_Scheduler->IsJobGroupDone(fence.group);
}

JobFence JobQueue::CreateManualJobFenceGroup()
{
    // The empty fence counts as done, so nothing waits for a completion. Completing it returns
    // false without an error.
    if (!m_Scheduler)
        return JobFence();
    // A held job without dependencies is done only once it is kicked. The 1 marks the fence as
    // manual.
    return {m_Scheduler->CreateHeldJob(JobDescription(), nullptr, 0, true), 1};
}

bool JobQueue::CompleteManualJobFenceGroup(const JobFence& fence)
{
    if (fence.IsEmpty())
        return false;
    // Keeps a caller from kicking an ordinary job, such as one that is held in a batch.
    if (!fence.manual)
    {
        LogError("JobQueue::CompleteManualJobFenceGroup was called on a non-manual JobFence");
        return false;
    }
    if (m_Scheduler && m_Scheduler->KickJob(fence.group))
        return true;
    LogError("JobQueue::CompleteManualJobFenceGroup was called on a fence that has already completed");
    return false;
}

JobFence JobQueue::CreateBatchedJob(const JobDescription& job, const JobFence& previous, const JobFence& dependsOn)
{
    // Without a scheduler this runs the job at once, so there is nothing to hold.
    if (!m_Scheduler)
        return Schedule(job, nullptr, 0);

    const uint64_t dependencies[] = {previous.group, dependsOn.group};
    const uint64_t group = m_Scheduler->CreateHeldJob(job, dependencies, 2);
    // Taking an index and filling its slot are two steps, and a kick may come in between. Index 5
    // and index 5 + kBatchedJobCount share a slot, so a long batch pushes out its oldest jobs.
    const uint32_t index = m_NextBatchedJob.fetch_add(1);
    const uint64_t displaced = m_BatchedJobs[index % kBatchedJobCount].exchange(group);
    if (displaced != 0)
        m_Scheduler->KickJob(displaced); // nobody would start it any more
    // The signed difference still works when the indices wrap around: a first held index of 2 is 3
    // past index 4294967295.
    if (int32_t(m_FirstHeldJob.load() - index) > 0)
        KickBatchedJob(index); // a kick has passed the index before the job was there
    return {group, 0};
}

void JobQueue::KickBatchedJob(uint32_t index)
{
    // The exchange hands a group to just one caller, even if a kick and CreateBatchedJob reach the
    // slot together.
    const uint64_t group = m_BatchedJobs[index % kBatchedJobCount].exchange(0);
    if (group != 0)
        m_Scheduler->KickJob(group);
}

void JobQueue::KickBatchedJobs()
{
    if (!m_Scheduler)
        return;
    // Claims the indices from `first` up to `end` for this thread. When the exchange fails,
    // `first` is read anew and the test repeated, so a thread gives up once another has claimed as
    // far, and m_FirstHeldJob never moves back.
    const uint32_t end = m_NextBatchedJob.load();
    uint32_t first = m_FirstHeldJob.load();
    do
        if (int32_t(end - first) <= 0)
            return;
    while (!m_FirstHeldJob.compare_exchange_weak(first, end));

    // Goes back at most one round of the ring. Any older index shares its slot with one in this
    // stretch, so its job is either displaced and kicked already or found here.
    for (uint32_t index = end - std::min(end - first, kBatchedJobCount); index != end; ++index)
        KickBatchedJob(index);
}

void JobQueue::CompleteAllJobs()
{
    // Unlike after Shutdown, the scheduler stays and takes further jobs.
    if (m_Scheduler)
        m_Scheduler->CompleteAllJobs(true);
}

int32_t JobQueue::GetWorkerCount() const
{
    return m_Scheduler ? int32_t(m_Scheduler->GetActiveWorkerCount()) : 0;
}

int32_t JobQueue::GetMaximumWorkerCount() const
{
    return m_Scheduler ? int32_t(m_Scheduler->GetMaximumWorkerCount()) : 0;
}

void JobQueue::SetActiveWorkerCount(int32_t count)
{
    // A negative count would turn into a huge one when made unsigned.
    if (m_Scheduler)
        m_Scheduler->SetActiveWorkerCount(uint32_t(std::max(count, 0)));
}

void JobQueue::SetWorkerThreadPriority(CurrentThread::ThreadID worker, int32_t priority)
{
    if (m_Scheduler)
        m_Scheduler->SetWorkerThreadPriority(worker, priority);
}

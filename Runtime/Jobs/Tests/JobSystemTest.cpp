/*
 * Starts the global job system with chosen boot settings and a pretended number of processors,
 * then checks scheduling, fences, batching, background tasks, the splitting of loops and parallel
 * sorting. In nearly all tests a RunningJobSystem sets up the configuration and the system and
 * takes them down at the end of its scope. Jobs mostly count in atomics that the test compares
 * after a fence is done. Several tests poll a fence instead of waiting for it, to see that jobs
 * start without help.
 */
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Jobs/JobRanges.h"
#include "Runtime/Jobs/ParallelSortInstanceIDs.h"
#include "Runtime/Threads/ProcessorPause.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeSystemInformation.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <thread>
#include <vector>

namespace
{
/// The job system as the engine starts it, with settings of the boot configuration. There are no more workers than
/// processors: the machine seems to have enough.
class RunningJobSystem
{
public:
    explicit RunningJobSystem(std::vector<const char*> arguments = {}, int processors = 8)
    {
        // Processor count and arguments must be in place before the job system starts, because its
        // worker count comes from them.
        m_Machine.processorCount = processors;
        BootConfig::GetGlobalData()->Parse(arguments.data(), arguments.size(), "");
        InitializeJobSystem();
    }
    ~RunningJobSystem()
    {
        ShutdownJobSystem();
        DestroyJobSystem();
        // Parses an empty list, so that the settings of this test don't reach the next one.
        BootConfig::GetGlobalData()->Parse(nullptr, 0, "");
    }

private:
    FakeSystemInformation m_Machine;
};

void Increment(void* number)
{
    // The data must point to a std::atomic<int>, since jobs on several threads may count in the
    // same one.
    ++*static_cast<std::atomic<int>*>(number);
}
} // namespace

TEST(JobSystem, TakesItsWorkerCountFromTheConfiguration)
{
    // Without a setting, or with -1, there is one worker fewer than processors, but at least 1 and
    // at most 112: 8 give 7, and 200 give 112. Other values are taken from 0 to that number; 300
    // on 4 processors becomes 3, and so does -5, both with a message.
    const struct
    {
        int processors;
        const char* setting;
        int workers;
        const char* log;
    } cases[] = {
        {8, nullptr, 7, ""},
        {1, "-1", 1, ""},
        {200, "-1", 112, ""},
        {8, "3", 3, "JobSystem: Creating JobQueue using job-worker-count value 3\n\n"},
        {4, "0", 0, "JobSystem: Creating JobQueue using job-worker-count value 0\n\n"},
        {4, "300", 3,
         "JobSystem: Invalid job-worker-count value 300 must be between 0->3\n\n"
         "JobSystem: Clamping job-worker-count value 300 to 3\n\n"},
        {4, "-5", 3, "JobSystem: Invalid job-worker-count value -5 must be between 0->3\n\n"},
    };
    for (const auto& [processors, setting, workers, text] : cases)
    {
        // Declared before the job system, to catch what that logs while it starts.
        CapturedLog log;
        std::vector<const char*> arguments = {"-background-job-worker-count", "1"};
        if (setting)
            arguments.insert(arguments.end(), {"-job-worker-count", setting});
        RunningJobSystem jobs(arguments, processors);
        EXPECT_EQ(GetJobWorkerMaximumCount(), workers);
        EXPECT_EQ(log.GetText(), text);
    }
}

TEST(JobSystem, RunsJobsWithAnyNumberOfActiveWorkers)
{
    RunningJobSystem jobs({"-job-worker-count", "3"});
    // Goes down to no workers and up again, so a queue that has run without them must wake one.
    for (const int active : {3, 0, 1})
    {
        SCOPED_TRACE(active);
        SetJobQueueMaximumActiveThreadCount(active);
        EXPECT_EQ(GetJobQueueWorkerCount(), active);

        std::atomic<int> count{0};
        const JobFence fence = ScheduleJob(&Increment, &count);
        EXPECT_TRUE(active > 0 || count == 1); // without workers within the call
        WaitForFence(fence);
        EXPECT_EQ(count, 1);

        // Each thread index is some thread's own while its job runs.
        std::vector<std::atomic<int>> runs(GetJobThreadIndexCount());
        JobFence parallel;
        ScheduleJobForEach(
            parallel,
            [](void* runs, uint32_t)
            {
                std::atomic<int>& mine =
                    (*static_cast<std::vector<std::atomic<int>>*>(runs))[GetCurrentJobThreadIndex()];
                // Two jobs that run at the same time with the same index would see 2 here.
                EXPECT_EQ(++mine, 1);
                --mine;
            },
            &runs, 1000);
        // Must come before the end of the round, where runs is destroyed. It also empties the
        // fence, as the next line checks.
        SyncFence(parallel);
        EXPECT_TRUE(parallel.IsEmpty());
    }
    // Goes back to the 3 workers of the configuration, from the 1 set in the last round.
    ResetJobWorkerCount();
    EXPECT_EQ(GetJobQueueWorkerCount(), 3);
}

// A job must start although nobody waits for it, whatever the workers were just about to do.
TEST(JobSystem, LeavesNoJobBehind)
{
    RunningJobSystem jobs({"-job-worker-count", "5"});
    std::atomic<int> count{0};
    for (int i = 1; i <= 300; ++i)
    {
        // Stays between 1 and 5: round 4 sets 2, round 16 sets 5 and round 20 sets 1.
        if (i % 4 == 0)
            SetJobQueueMaximumActiveThreadCount(1 + i / 4 % 5);
        const JobFence fence = ScheduleJob(&Increment, &count);
        // From no pause in round 64 to 2016 pauses in round 63.
        for (int pause = i % 64 * 32; pause > 0; --pause) // meets the workers at every step on their way to sleep
            ProcessorPause();
        // Asks instead of waiting, as a waiting thread could help the job along and hide that no
        // worker woke up.
        while (!IsFenceDone(fence))
            std::this_thread::yield();
        ASSERT_EQ(count, i);
    }
}

// Without workers every job runs within some call, and none of them may go ever deeper.
TEST(JobSystem, SurvivesLongChainsWithoutWorkers)
{
    RunningJobSystem jobs({"-job-worker-count", "0"});
    // Static because the member function of a local class can't use the other variables of the
    // test.
    static std::atomic<int> s_Left;
    struct Chain
    {
        static void Run(void*)
        {
            if (--s_Left > 0)
                ScheduleJob(&Run, nullptr);
        }
    };
    s_Left = 200000;
    // Waits for the first job alone, yet the whole chain must be done when the call returns. Run
    // inside of each other, 200000 jobs would use up the stack.
    WaitForFence(ScheduleJob(&Chain::Run, nullptr));
    EXPECT_EQ(s_Left, 0);

    std::atomic<int> count{0};
    JobFence start = CreateManualJobFence();
    // Each job depends on the one before and, through the combined fence, on start as well. So
    // start has both a long chain and thousands of direct dependents, and nothing may run until it
    // is completed.
    JobFence last = start;
    for (int i = 0; i < 2000; ++i)
    {
        JobFence job;
        ScheduleJobDepends(job, &Increment, &count, last);
        const JobFence both[] = {job, start};
        CombineDependencies(last, both, 2);
    }
    EXPECT_EQ(count, 0);
    // With no workers, this one call has to run all 2000 jobs before it returns.
    CompleteManualJobFence(start);
    EXPECT_EQ(count, 2000);
    EXPECT_TRUE(IsFenceDone(last));
}

TEST(JobSystem, RunsJobsAtOnceWhileThereIsNone)
{
    std::atomic<int> count{0};
    JobFence fence;
    ScheduleJobForEach(
        fence, [](void* count, uint32_t) { Increment(count); }, &count, 5, &Increment);
    // Five iterations and the completion function, all within the call.
    EXPECT_EQ(count, 6);
    EXPECT_TRUE(IsFenceDone(fence));
    SyncFence(fence);
}

/// Some fences are kept for as long as the process lives.
TEST(JobSystem, KnowsThatJobsOfTheLastOneAreDone)
{
    std::atomic<int> count{0};
    JobFence fence;
    {
        RunningJobSystem jobs;
        // Nobody waits for this job, so count is declared outside of the scope: the job may run as
        // late as the shutdown.
        fence = ScheduleJob(&Increment, &count);
    }
    RunningJobSystem jobs;
    // The fence comes from the first system, and the second must not take it for a group of its
    // own that is pending.
    EXPECT_TRUE(IsFenceDone(fence));
}

TEST(JobFence, ManualFencesHoldTheirDependents)
{
    RunningJobSystem jobs({"-job-worker-count", "2"});
    CapturedLog log;
    std::atomic<int> count{0};
    JobFence manual = CreateManualJobFence();
    // Completing a fence clears the variable passed in. The copy still names the group, so
    // completing it again below logs a message, while the cleared one fails silently.
    JobFence copy = manual, dependent;
    ScheduleJobDepends(dependent, &Increment, &count, manual);
    EXPECT_FALSE(IsFenceDone(dependent));

    std::thread other([&] { EXPECT_TRUE(CompleteManualJobFence(manual)); });
    WaitForFence(dependent);
    EXPECT_EQ(count, 1);
    // The other thread writes to manual, so it must be joined before manual is read again.
    other.join();
    EXPECT_FALSE(CompleteManualJobFence(manual)); // cleared: silently
    EXPECT_FALSE(CompleteManualJobFence(copy));
    EXPECT_FALSE(CompleteManualJobFence(dependent));
    EXPECT_EQ(log.GetText(), "JobQueue::CompleteManualJobFenceGroup was called on a fence that has already completed\n"
                             "JobQueue::CompleteManualJobFenceGroup was called on a non-manual JobFence\n");

    // The same fence three times needs no new group, and a combination of none empties the result
    // even if it held a fence before.
    const JobFence same[] = {dependent, dependent, dependent};
    JobFence combined;
    CombineDependencies(combined, same, 3);
    EXPECT_EQ(combined.group, dependent.group);
    CombineDependencies(combined, same, 0);
    EXPECT_TRUE(combined.IsEmpty());
}

TEST(JobFence, DifferentJobsRunOnceEach)
{
    RunningJobSystem jobs({"-job-worker-count", "2"});
    for (const size_t count : {1, 128, 129, 1000})
    {
        std::vector<std::atomic<int>> runs(count);
        std::vector<JobFunctionAndData> list;
        // Each job has a counter of its own, so a job left out and a job run twice can't cancel
        // each other out.
        for (std::atomic<int>& number : runs)
            list.push_back({&Increment, &number});
        JobFence fence;
        ScheduleDifferentJobsConcurrent(fence, list.data(), count);
        SyncFence(fence);
        EXPECT_EQ(std::count(runs.begin(), runs.end(), 1), ptrdiff_t(count));
    }
}

// The dispatchers share one ring, with fewer places than there are jobs. Nobody waits, as scripts do that just ask.
TEST(JobBatchDispatcher, ReleasesWhatItHoldsBack)
{
    RunningJobSystem jobs({"-job-worker-count", "2", "-job-batching", "1"});
    constexpr int kThreads = 3, kJobs = 3000;
    std::atomic<int> count{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i)
        threads.emplace_back(
            [&, i]
            {
                JobBatchDispatcher& dispatcher = GetThreadJobBatchDispatcher();
                JobFence last;
                for (int job = 0; job < kJobs; ++job)
                {
                    last = JobFence();
                    dispatcher.ScheduleJobDepends(last, &Increment, &count, JobFence());
                    // Thread 0 kicks at jobs 0, 1000 and 2000, thread 1 at 1, 1001 and 2001, so
                    // their batches end at different places.
                    if (job % 1000 == i)
                        dispatcher.KickJobs();
                }
                // Releases the jobs still held back, without which the loop below might not end.
                dispatcher.KickJobs();
                while (!IsFenceDone(last))
                    std::this_thread::yield();
            });
    for (std::thread& thread : threads)
        thread.join();
    // The jobs don't depend on each other, so the last one being done says nothing about the rest.
    // The count needs them all.
    GetJobQueue()->CompleteAllJobs();
    EXPECT_EQ(count, kThreads * kJobs);

    JobBatchDispatcher dispatcher(JobBatchDispatcher::kAsManyAsWorkers);
    JobFence first, second;
    dispatcher.ScheduleJobDepends(first, &Increment, &count, JobFence());
    EXPECT_FALSE(IsFenceDone(first));
    dispatcher.ScheduleJobDepends(second, &Increment, &count, JobFence()); // the second of two: all may go
    while (!IsFenceDone(second))
        std::this_thread::yield();
    EXPECT_EQ(count, kThreads * kJobs + 2);
}

TEST(BackgroundJobQueue, HandsTasksToTheMainThreadInOrder)
{
    RunningJobSystem jobs({"-job-worker-count", "1"});
    BackgroundJobQueue& queue = *GetBackgroundJobQueue();
    EXPECT_EQ(queue.GetWorkerCount(), 16);

    static std::vector<int> s_Order;
    s_Order.clear();
    struct Task
    {
        int number;
        static void FromJob(void* task) { GetBackgroundJobQueue()->ScheduleTask(&Run, task); }
        static void Run(void* userData)
        {
            Task& task = *static_cast<Task*>(userData);
            s_Order.push_back(task.number);
            // Number 1 becomes 11 and is scheduled again; 11 becomes 21 and is not. Repeated tasks
            // go behind those already queued, hence 1, 2, 3, 11, 12, 13.
            if ((task.number += 10) < 20) // and once more, within the same call
                GetBackgroundJobQueue()->ScheduleTask(&Run, &task);
        }
    };
    Task tasks[] = {{1}, {2}, {3}, {4}};
    BackgroundJobWithPriority urgent(&Task::FromJob, &tasks[2]);
    urgent.SetPriority(4);
    JobFence fence = queue.ScheduleJob(&Task::FromJob, &tasks[0]);
    // Each job depends on the one before, which fixes the order in which the tasks are handed
    // over, whatever the number of workers.
    fence = queue.ScheduleJob(&Task::FromJob, &tasks[1], fence);
    fence = queue.ScheduleJobWithPriority(urgent, fence);
    queue.WaitForFence(fence);
    // The jobs are done, but their tasks wait until the main thread asks for them.
    EXPECT_TRUE(s_Order.empty());
    queue.ExecuteMainThreadTasks();
    EXPECT_EQ(s_Order, (std::vector<int>{1, 2, 3, 11, 12, 13}));
    queue.ScheduleTask(&Task::Run, &tasks[3]); // dropped at the end
}

TEST(JobBlocks, CoverAllIterations)
{
    RunningJobSystem jobs({"-job-worker-count", "3"});
    JobBlock blocks[kMaximumJobBlocks];
    // Eight blocks of 13, the last one cut short: seven make 91, which leaves 9, and block 6
    // starts at 6 * 13 = 78.
    EXPECT_EQ(SplitIntoJobBlocks(blocks, 100, 10), 8u);
    EXPECT_EQ(blocks[6].first, 78u);
    EXPECT_EQ(blocks[6].count, 13u);
    EXPECT_EQ(blocks[7].count, 9u);
    EXPECT_EQ(CalculateJobBlockCountForWorkers(100, 10), 3u);
    EXPECT_EQ(CalculateJobBlockCountWithMainThread(100, 10), 4u);
    // With no active worker, splitting gains nothing and one block takes all 100.
    SetJobQueueMaximumActiveThreadCount(0);
    EXPECT_EQ(SplitIntoJobBlocks(blocks, 100, 10), 1u);
    EXPECT_EQ(blocks[0].count, 100u);
}

TEST(JobRanges, AreTakenOverByHalves)
{
    JobRanges::Phase phases[2];
    JobRanges ranges = {4, 2, 10, 0, phases, nullptr};
    ranges.InitPhases(); // three blocks: one for the first participant, two for the second
    std::vector<int> taken;
    for (int32_t begin, end; GetWorkStealingRange(ranges, 0, begin, end);)
        taken.insert(taken.end(), {begin, end});
    // Pairs of begin and end. Participant 0 takes its own block, 0 to 4, then those of participant
    // 1 from the back: 8 to 10, then 4 to 8. No other thread takes part, so the order is fixed.
    EXPECT_EQ(taken, (std::vector<int>{0, 4, 8, 10, 4, 8}));
}

TEST(ParallelSortInstanceIDs, SortsWhatItsDependencyLeaves)
{
    RunningJobSystem jobs({"-job-worker-count", "3"});
    const struct
    {
        size_t count;
        int32_t different; // values
    } cases[] = {{0, 1}, {1, 1}, {255, 100}, {256, 1000000}, {257, 2}, {5000, 1}, {100000, 1000000000}};
    for (const auto& [count, different] : cases)
    {
        std::vector<int32_t> ids(count), expected(count);
        uint32_t number = 1;
        // The unsigned product wraps around, and the remainder keeps its sign, so there are
        // negative values too: 2 gives -1, 0 and 1.
        for (int32_t& id : expected)
            id = int32_t(number = number * 1664525 + 1013904223) % different;

        std::pair<std::vector<int32_t>*, std::vector<int32_t>*> copy(&expected, &ids);
        // Until this job has run, ids holds zeros, so a sort that doesn't wait for it ends with a
        // wrong result.
        const JobFence filled = ScheduleJob(
            [](void* userData)
            {
                const auto& [source, destination] = *static_cast<decltype(copy)*>(userData);
                std::copy(source->begin(), source->end(), destination->begin());
            },
            &copy);
        JobFence fence;
        ParallelSortInstanceIDs(fence, ids.data(), ids.data() + count, filled);
        SyncFence(fence);
        // Only now, because the job above reads expected until the fence is done.
        std::sort(expected.begin(), expected.end());
        EXPECT_TRUE(ids == expected) << count;
    }
}

/*
 * Schedules a random graph of jobs on one queue and counts the jobs that don't run exactly once or
 * that start before their dependencies are done. Threads and running jobs alike claim the next
 * index through ScheduleNext, which links it to earlier jobs and then publishes its fence. Run
 * checks the dependencies from inside of the job. Check may follow once the scheduling threads are
 * joined.
 */
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Threads/Thread.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>
#include <vector>

namespace
{
/// Jobs with random dependencies, scheduled from several threads and from inside of other jobs.
class JobGraph
{
public:
    JobGraph(JobQueue& queue, int size) : m_Queue(queue), m_Jobs(size) {}

    void ScheduleSome(unsigned seed)
    {
        std::mt19937 random(seed);
        while (const Job* job = ScheduleNext(random))
            if (random() % 32 == 0)
                m_Queue.WaitForJobGroup(job->GetFence(), random() % 2);
    }

    void Check()
    {
        // The ascending order matters, as a job may still be scheduling another one. If job 5
        // claims index 9 while it runs, the wait for 5 ends after the group of 9 is set, so 9 is
        // not read too early.
        for (const Job& job : m_Jobs)
            m_Queue.WaitForJobGroup(job.GetFence());
        int wrongRuns = 0, wrongIndices = 0;
        for (const Job& job : m_Jobs)
        {
            wrongRuns += job.runs != 1;
            for (uint32_t i = 0; i < job.iterations; ++i)
                wrongIndices += job.indexRuns[i] != 1;
        }
        EXPECT_EQ(wrongRuns, 0);
        EXPECT_EQ(wrongIndices, 0);
        EXPECT_EQ(m_EarlyRuns, 0);
    }

private:
    struct Job
    {
        JobFence GetFence() const { return {group.load(), 0}; }

        JobGraph* graph;
        // 0 until the job is scheduled. Atomic, because other threads look at it to see whether
        // they can depend on the job.
        std::atomic<uint64_t> group{0};
        std::vector<int> dependencies;
        int runs = 0; // plain, so that the thread sanitizer sees a job that starts before its dependencies are done
        uint32_t iterations = 0;
        uint8_t indexRuns[20] = {};
    };

    const Job* ScheduleNext(std::mt19937& random)
    {
        // Gives each index to one caller. The counter may run past the end, where callers get
        // null.
        const int index = m_NextJob.fetch_add(1);
        if (index >= int(m_Jobs.size()))
            return nullptr;
        Job& job = m_Jobs[index];
        job.graph = this;

        // Mostly on recent jobs, which are not done yet.
        std::vector<JobFence> fences;
        const int wanted = random() % 16 == 0 ? 40 : random() % 4;
        for (int i = 0; i < wanted && index > 0; ++i)
        {
            // Picks one of the up to 100 jobs before this one: index 5 gets 0 to 4. Dependencies
            // point to lower indices, so there can't be a cycle.
            const int dependency = index - 1 - int(random() % std::min(index, 100));
            if (m_Jobs[dependency].group == 0)
                continue; // another thread is just scheduling it
            job.dependencies.push_back(dependency);
            fences.push_back(m_Jobs[dependency].GetFence());
        }
        JobFence fence = fences.empty() ? JobFence() : fences[0];
        if (random() % 4 == 0)
        {
            job.iterations = random() % (sizeof(job.indexRuns) + 1);
            // The loop job takes a single fence, so several are first joined by a group without a
            // function.
            if (fences.size() > 1)
                fence = m_Queue.ScheduleJobMultipleDependencies(nullptr, nullptr, fences.data(), fences.size());
            // Run is the completion function here, so it counts once for the whole loop, even with
            // 0 iterations.
            fence = m_Queue.ScheduleJobForEach(&JobGraph::RunIndex, &job, job.iterations, &JobGraph::Run, fence,
                                               nullptr, 1 + random() % 3);
        }
        else
        {
            fence = m_Queue.ScheduleJobMultipleDependencies(&JobGraph::Run, &job, fences.data(), fences.size());
        }
        // The job may already be running by now, which is fine because Run doesn't read its own
        // group.
        job.group = fence.group;
        return &job;
    }

    static void RunIndex(void* userData, uint32_t index) { ++static_cast<Job*>(userData)->indexRuns[index]; }

    static void Run(void* userData)
    {
        Job& job = *static_cast<Job*>(userData);
        JobGraph& graph = *job.graph;
        ++job.runs;
        for (const int dependency : job.dependencies)
            graph.m_EarlyRuns += graph.m_Jobs[dependency].runs != 1;
        // Seeded with the job's index, so its choices don't depend on the thread that runs it.
        std::mt19937 random(unsigned(&job - graph.m_Jobs.data()));
        if (random() % 8 == 0)
            graph.ScheduleNext(random);
        if (random() % 8 == 0)
        {
            int sum = 0;
            const auto add = [](void* number) { ++*static_cast<int*>(number); };
            // A wait within a job. It must end before this function returns, since the inner job
            // writes to a local variable.
            graph.m_Queue.WaitForJobGroup(graph.m_Queue.ScheduleJob(add, &sum));
            graph.m_EarlyRuns += sum != 1;
        }
    }

    JobQueue& m_Queue;
    std::vector<Job> m_Jobs;
    std::atomic<int> m_NextJob{0};
    std::atomic<int> m_EarlyRuns{0};
};
} // namespace

TEST(JobGraph, RunsEachJobOnceAndAfterItsDependencies)
{
    constexpr int kJobs = 10000;
    for (const int workers : {0, 1, 7})
    {
        SCOPED_TRACE(workers);
        JobQueue queue(workers, 65536, "Test", Thread::kNormalPriority);
        JobGraph graph(queue, kJobs);
        std::vector<std::thread> threads;
        for (unsigned i = 1; i < 6; ++i) // more than there are foreign contexts
            threads.emplace_back([&graph, i] { graph.ScheduleSome(i); });
        graph.ScheduleSome(0);
        for (std::thread& thread : threads)
            thread.join();
        graph.Check();
    }
}

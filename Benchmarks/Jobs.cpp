/*
 * Times the job system beside TBB: one job and a wait, a thousand small jobs, and a loop over a
 * million floats. GatherWorkers has no counterpart and measures how long all workers take to meet.
 * JobBenchmark starts the job system for its own runs and ends it afterwards, so it isn't up while
 * TBB is timed.
 */
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Threads/ProcessorPause.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <tbb/parallel_for.h>
#include <tbb/task_group.h>
#include <vector>

struct JobBenchmark : benchmark::Fixture
{
    void SetUp(benchmark::State&) override { InitializeJobSystem(); }
    void TearDown(benchmark::State&) override
    {
        ShutdownJobSystem();
        DestroyJobSystem();
    }
};

// Only gives the small jobs an effect; its value is never used, so relaxed order is enough.
static std::atomic<int> s_Ran = 0;

BENCHMARK_F(JobBenchmark, ScheduleAndWait)(benchmark::State& state)
{
    for (auto _ : state)
    {
        JobFence fence = ScheduleJob([](void*) { s_Ran.fetch_add(1, std::memory_order_relaxed); }, nullptr);
        SyncFence(fence);
    }
}

static void ScheduleAndWait_TBB(benchmark::State& state)
{
    tbb::task_group group;
    for (auto _ : state)
    {
        group.run([] { s_Ran.fetch_add(1, std::memory_order_relaxed); }); // run_and_wait would offer it to nobody
        group.wait();
    }
}
BENCHMARK(ScheduleAndWait_TBB);

constexpr int kSmallJobs = 1000;

BENCHMARK_F(JobBenchmark, ThousandSmallJobs)(benchmark::State& state)
{
    std::vector<JobFence> fences(kSmallJobs);
    for (auto _ : state)
    {
        for (JobFence& fence : fences)
            fence = ScheduleJob([](void*) { s_Ran.fetch_add(1, std::memory_order_relaxed); }, nullptr);
        for (JobFence& fence : fences)
            SyncFence(fence);
    }
    state.SetItemsProcessed(state.iterations() * kSmallJobs);
}

static void ThousandSmallJobs_TBB(benchmark::State& state)
{
    tbb::task_group group;
    for (auto _ : state)
    {
        for (int i = 0; i < kSmallJobs; ++i)
            group.run([] { s_Ran.fetch_add(1, std::memory_order_relaxed); });
        group.wait();
    }
    state.SetItemsProcessed(state.iterations() * kSmallJobs);
}
BENCHMARK(ThousandSmallJobs_TBB);

/// How soon all workers are there when a small job was the last they heard of.
BENCHMARK_F(JobBenchmark, GatherWorkers)(benchmark::State& state)
{
    const int workers = GetJobQueueWorkerCount();
    std::vector<JobFence> fences(workers);
    // Static, because meet has to become a plain function pointer and so can't capture it.
    static std::atomic<int> s_Missing;
    for (auto _ : state)
    {
        ScheduleJob([](void*) { s_Ran.fetch_add(1, std::memory_order_relaxed); }, nullptr);
        // Set before the first meet is scheduled, or an early job would count down from the old
        // value.
        s_Missing = workers;
        const auto meet = [](void*)
        {
            // No job ends before all have begun, so each holds a thread of its own. With 3 workers
            // the count goes 3, 2, 1, 0, and only then do they leave.
            for (--s_Missing; s_Missing > 0;)
                ProcessorPause();
        };
        for (JobFence& fence : fences)
            fence = ScheduleJob(meet, nullptr);
        while (s_Missing > 0) // the main thread has other things to do
            ProcessorPause();
        // All jobs have to be done before the next round raises s_Missing again, or one that still
        // spins would be caught in it.
        for (JobFence& fence : fences)
            SyncFence(fence);
    }
}

static std::vector<float> s_Values(1 << 20, 2.0F);
constexpr uint32_t kBlock = 4096;

// Block 3 covers the values 12,288 to 16,383; no two of the 256 blocks overlap, so they need no
// lock. A value grows slowly from round to round (2, 2.236, 2.449), far from any overflow.
static void WorkOnBlock(void*, uint32_t block)
{
    for (uint32_t i = 0; i < kBlock; ++i)
    {
        float& value = s_Values[block * kBlock + i];
        value = std::sqrt(value * value + 1);
    }
}

BENCHMARK_F(JobBenchmark, ParallelLoop)(benchmark::State& state)
{
    for (auto _ : state)
    {
        JobFence fence;
        ScheduleJobForEach(fence, &WorkOnBlock, nullptr, s_Values.size() / kBlock);
        SyncFence(fence);
    }
}

static void ParallelLoop_TBB(benchmark::State& state)
{
    for (auto _ : state)
        tbb::parallel_for(uint32_t(0), uint32_t(s_Values.size() / kBlock), [](uint32_t i) { WorkOnBlock(nullptr, i); });
}
BENCHMARK(ParallelLoop_TBB);

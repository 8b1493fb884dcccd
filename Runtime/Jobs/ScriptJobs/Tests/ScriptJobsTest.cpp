/*
 * Checks script jobs from two sides: by calling script methods that schedule jobs, and by
 * scheduling from native code with functions registered as compiled. The fixture sets up the
 * scripting and job systems for each of its tests and takes them down again. Refusals are checked
 * through the captured log, effects through a counter and a result array. The last test does
 * without the fixture, since it looks only at the order in which DeferredJobScope passes on its
 * calls.
 */
#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Jobs/ScriptJobs/DeferredJobScope.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Mono/KrallCompilerService.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

#include <atomic>
#include <unistd.h>
#include <vector>

struct ScriptJobsTest : testing::Test, ScriptingSystem
{
    ScriptJobsTest() { InitializeJobSystem(); }
    ~ScriptJobsTest() override
    {
        // Comes first, before the job system goes down. The ScriptingSystem base outlives these
        // calls, because base classes are destroyed after this body.
        JobReflectionData::ReleaseAll();
        ShutdownJobSystem();
        DestroyJobSystem();
    }
};

TEST_F(ScriptJobsTest, ScriptsScheduleTheirJobs)
{
    RunScript("Game.JobCalls", "CheckJobs");
    // Once more without active workers, so the jobs have to get done by the thread that waits for
    // them.
    SetJobQueueMaximumActiveThreadCount(0);
    RunScript("Game.JobCalls", "CheckJobs");
}

TEST_F(ScriptJobsTest, JobsMoveTransforms)
{
    RunScript("Game.JobCalls", "CheckTransformJobs");
}

TEST_F(ScriptJobsTest, JobsThatBreakTheRulesAreRefused)
{
    CapturedLog log;
    // The order of the methods is the order of the messages expected below.
    for (const char* method : {"ScheduleWithReference", "ScheduleConfused", "GetMissingTransform"})
        ScriptingInvocation(FindGameClass("Game.JobCalls"), method).Invoke();
    EXPECT_EQ(log.GetText(),
              "InvalidOperationException: JobWithReference is not a value type. Job structs may not contain "
              "any reference types.\n"
              "InvalidOperationException: ConfusedJob can not be marked with both [ReadOnly] and "
              "[WriteOnly].\n"
              "IndexOutOfRangeException: Index (-1) is out of range TransformAccessArray.Length (0)\n");
}

// The mark is reported in the log but is no error in the layout, so jobs of this type can still be
// scheduled.
TEST_F(ScriptJobsTest, MarksOnPlainStructsSayNothing)
{
    CapturedLog log;
    const ScriptingClassPtr jobClass = FindGameClass("Game.JobWithPair");
    JobReflectionData* reflectionData = JobReflectionData::Create(jobClass, jobClass, {});
    reflectionData->EnsureReady();
    EXPECT_EQ(reflectionData->GetLayout().error, "");
    EXPECT_TRUE(reflectionData->GetLayout().ownedBuffers.empty());
    EXPECT_EQ(log.GetText(), "JobWithPair.pair uses [DeallocateOnJobCompletion] but is no native container. What it "
                             "holds is not deallocated.\n");
}

namespace
{
// Has to match the fields of Game.LastJob byte for byte. The number carries the address of the
// test's counter.
struct LastJob
{
    int64_t number;
    struct
    {
        int32_t* buffer;
        int32_t length;
        int32_t deferredLength;
        int32_t allocatorLabel;
    } counts;
};

// The index tells the calls apart: -1 is the prepare function and adds 100, a participant adds 1.
// The counter is atomic because workers may call this.
void CountCompiled(void* jobStruct, void*, void*, JobRanges*, int32_t index)
{
    *reinterpret_cast<std::atomic<int>*>(static_cast<LastJob*>(jobStruct)->number) += index == -1 ? 100 : 1;
}
} // namespace

// The array belongs to the job: the address sanitizer would report what it left behind.
TEST_F(ScriptJobsTest, CompiledFunctionsRunInsteadOfScripts)
{
    const ScriptingClassPtr jobClass = FindGameClass("Game.LastJob");
    JobReflectionData* reflectionData = JobReflectionData::Create(jobClass, jobClass, {});
    reflectionData->EnsureReady();
    ASSERT_EQ(reflectionData->GetLayout().ownedBuffers.size(), 1u);
    EXPECT_EQ(reflectionData->GetLayout().ownedBuffers[0].allocatorLabel, offsetof(LastJob, counts.allocatorLabel));
    // Registers the same function twice: entry point 0 is the body, 1 prepares.
    for (int entryPoint = 0; entryPoint < 2; ++entryPoint)
        JobReflectionData::OnCompiledEntryPointReady(reflectionData->GetKey() + entryPoint,
                                                     KrallCompilerService::kCompiled,
                                                     reinterpret_cast<void*>(&CountCompiled));

    // The number for which FreeOwnedBuffers frees with kMemNativeArray, the label that the buffer
    // below is allocated with.
    constexpr int kPersistent = 4;
    std::atomic<int> count{0};
    LastJob job = {reinterpret_cast<int64_t>(&count), {nullptr, 1, 1, kPersistent}};
    const ScriptJobParameters parameters = {JobFence(), ScriptJobParameters::ScheduleMode(1), reflectionData, &job};
    ScriptingExceptionPtr exception = nullptr;
    // Length 0 still gives a job, because the struct owns a buffer: the prepare function adds 100
    // and the participants return early. Length 1 adds another 100 and 1, hence 201.
    for (const int length : {0, 1})
    {
        // A new buffer for each round, since the job frees it.
        job.counts.buffer = static_cast<int32_t*>(AllocateWithLabel(4, 4, kMemNativeArray));
        WaitForFence(ScheduleScriptJobParallelFor(parameters, length, 1, &exception));
        EXPECT_EQ(count, length == 0 ? 100 : 201); // prepared once, then one participant
    }
    EXPECT_EQ(exception, nullptr);
}

using ScriptJobsDeathTest = ScriptJobsTest;

TEST_F(ScriptJobsDeathTest, CompiledFunctionsCannotBeLeftByExceptions)
{
    // Runs the child as a fresh process, because a plain fork would not carry over the worker
    // threads.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto raise = [this]
    {
        // EXPECT_DEATH matches its pattern against standard error.
        dup2(STDERR_FILENO, STDOUT_FILENO); // where the log goes
        const ScriptingClassPtr jobClass = FindGameClass("Game.LastJob");
        JobReflectionData* reflectionData = JobReflectionData::Create(jobClass, jobClass, {});
        reflectionData->EnsureReady();
        // The plus turns the lambda into a plain function pointer, which the cast to void* needs.
        const auto function = +[](void*, void*, void*, JobRanges*, int32_t)
        { scripting_raise_exception(CreateArgumentException("Too %s.", "deep")); };
        JobReflectionData::OnCompiledEntryPointReady(reflectionData->GetKey(), KrallCompilerService::kCompiled,
                                                     reinterpret_cast<void*>(function));
        LastJob job = {};
        ScriptingExceptionPtr exception = nullptr;
        WaitForFence(
            ScheduleScriptJob({JobFence(), ScriptJobParameters::ScheduleMode(1), reflectionData, &job}, &exception));
    };
    EXPECT_DEATH(raise(), "System::ArgumentException: Too deep.\n.*limited exception support");
}

TEST_F(ScriptJobsTest, QueriesCoverTheirCommands)
{
    // No struct is passed, as a batch query takes nothing but the type from the job.
    const ScriptingClassPtr jobClass = FindGameClass("Game.LastJob");
    const ScriptJobParameters parameters = {JobFence(), ScriptJobParameters::ScheduleMode(1),
                                            JobReflectionData::Create(jobClass, jobClass, {}), nullptr};
    // The commands are zero, so with a value of 7 each of the 500 results has to be 7. A range
    // that was skipped would leave zeros.
    std::vector<int> commands(500), results(500);
    const auto query = [](void* userData, uint32_t participant)
    {
        BatchQueryJobData& data = *static_cast<BatchQueryJobData*>(userData);
        // A participant draws ranges until none is left for it.
        for (int32_t begin, end; GetWorkStealingRange(data.ranges, int32_t(participant), begin, end);)
            for (int32_t i = begin; i < end; ++i)
                static_cast<int*>(data.results)[i] = static_cast<int*>(data.commands)[i] + int(data.value);
    };
    ScriptingExceptionPtr exception = nullptr;
    WaitForFence(ScheduleBatchQueryJob(parameters, commands.data(), 500, results.data(), 7, 8, query, &exception));
    EXPECT_EQ(results, std::vector<int>(500, 7));
}

TEST(DeferredJobScope, SchedulesWhenItIsFlushed)
{
    // Static, so that the lambda can use it without a capture. It is cleared because it would keep
    // its numbers if the test is repeated.
    static std::vector<int> s_Order;
    s_Order.clear();
    int numbers[] = {1, 2, 3};
    const auto schedule = [](JobBatchDispatcher&, void* number) { s_Order.push_back(*static_cast<int*>(number)); };
    DeferredJobScope scope(kMemTest);
    DeferredJobScope* previous = DeferredJobScope::Push(&scope);
    ScheduleOrDefer(schedule, &numbers[0]);
    ScheduleOrDefer(schedule, &numbers[1]);
    // From here on calls are no longer deferred: 3 goes out at once, while 1 and 2 wait for Flush.
    DeferredJobScope::Pop(previous);
    ScheduleOrDefer(schedule, &numbers[2]);
    scope.Flush();
    EXPECT_EQ(s_Order, (std::vector<int>{3, 1, 2}));
}

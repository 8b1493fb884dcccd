#pragma once

#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Jobs/JobRanges.h"
#include "Runtime/Mono/ScriptingException.h"

class JobReflectionData;
class TransformAccessArray;

// Jobs that scripts write: structs that the engine copies and runs on its workers. Each schedule call goes through the
// calling thread's JobBatchDispatcher. A type of jobs that breaks the rules gives an exception, and an empty fence.

/// The parameters that scripts pass when they schedule a job.
struct ScriptJobParameters
{
    enum ScheduleMode : int32_t
    {
        kRunAtOnce = 0 ///< on the calling thread; every other value schedules the job
    };

    JobFence dependsOn;
    ScheduleMode mode;
    JobReflectionData* reflectionData;
    const void* jobStruct; ///< is copied
};
static_assert(sizeof(ScriptJobParameters) == 40);

JobFence ScheduleScriptJob(const ScriptJobParameters& parameters, ScriptingExceptionPtr* exception);
/// Also hands the job the address of additional data, which must stay until the job is done.
JobFence ScheduleScriptJobWithData(const ScriptJobParameters& parameters, void* additionalData,
                                   ScriptingExceptionPtr* exception);
JobFence ScheduleScriptJobParallelFor(const ScriptJobParameters& parameters, int32_t length, int32_t batchSize,
                                      ScriptingExceptionPtr* exception);

/// Runs as many iterations as the list has elements when the dependency is done. The list begins with a pointer to its
/// elements and their number, an int.
JobFence ScheduleScriptJobParallelForDeferArraySize(const ScriptJobParameters& parameters, int32_t batchSize,
                                                    void* list, ScriptingExceptionPtr* exception);

// These jobs run over the transforms of the array. Any use of one of them on the main thread waits for the job from now
// on.

/// The job may change its transforms: those of one hierarchy never go to two threads.
JobFence ScheduleScriptJobParallelForTransform(const ScriptJobParameters& parameters, TransformAccessArray& transforms,
                                               ScriptingExceptionPtr* exception);
JobFence ScheduleScriptJobParallelForTransformReadOnly(const ScriptJobParameters& parameters,
                                                       TransformAccessArray& transforms, int32_t batchSize,
                                                       ScriptingExceptionPtr* exception);

/// An empty handle depends on nothing.
JobFence CombineScriptJobHandles(const JobFence* handles, size_t count);

/// A native job over commands that a script prepared. Without commands the dependency is returned.
struct BatchQueryJobData
{
    JobRanges ranges; ///< to be shared by GetWorkStealingRange
    void* commands;
    void* results;
    uint64_t value; ///< the caller's
};
JobFence ScheduleBatchQueryJob(const ScriptJobParameters& parameters, void* commands, int32_t commandCount,
                               void* results, uint64_t value, int32_t minimumCommandsPerJob,
                               JobForEachFunction function, ScriptingExceptionPtr* exception);

/// Runs a function of the first job's type on the calling thread, with the structs of up to three jobs.
struct ScriptJobStruct
{
    void* data;
    JobReflectionData* reflectionData;
};
void ExecuteScriptJobEntryPoint(const ScriptJobStruct* structs, int structCount, int entryPoint, uint64_t a, uint64_t b,
                                bool isJob);

/// Whether jobs run the functions that were compiled for them, instead of the scripts' own.
bool IsJobCompilerEnabled();
void SetJobCompilerEnabled(bool enabled);

/// The calling thread as script jobs see it.
bool IsExecutingScriptJob();
bool IsExecutingCompiledJob(); ///< which knows no script exceptions
int32_t GetScriptJobThreadIndex();

/// Compiled code calls it for an exception that it cannot handle. Ends the process.
[[noreturn]] void ReportKrallJobException(const char* name, const char* message);

#include "Host/ScriptClasses/Script.h"

#include <algorithm>
#include <atomic>
#include <vector>

// Scripts that schedule jobs of their own.

using namespace QuarnEngine;

namespace
{

constexpr const char* kCoreModule = "QuarnEngine.CoreModule.dll";

struct NativeContainer : System::Attribute
{
};
struct SupportsDeferredList : System::Attribute
{
};
struct SupportsDeallocation : System::Attribute
{
};
struct NeedsThreadIndex : System::Attribute
{
};
struct DeallocateOnJobCompletion : System::Attribute
{
};
struct SetThreadIndex : System::Attribute
{
};
struct SetToNullOnSchedule : System::Attribute
{
};
struct ReadOnly : System::Attribute
{
};
struct WriteOnly : System::Attribute
{
};

#define UNSAFE "Quarn.Collections.LowLevel.Unsafe."
const auto s_NativeContainer =
    Class<NativeContainer, System::Attribute>(UNSAFE "NativeContainerAttribute", kCoreModule);
const auto s_SupportsDeferredList = Class<SupportsDeferredList, System::Attribute>(
    UNSAFE "NativeContainerSupportsDeferredConvertListToArray", kCoreModule);
const auto s_SupportsDeallocation = Class<SupportsDeallocation, System::Attribute>(
    UNSAFE "NativeContainerSupportsDeallocateOnJobCompletionAttribute", kCoreModule);
const auto s_NeedsThreadIndex =
    Class<NeedsThreadIndex, System::Attribute>(UNSAFE "NativeContainerNeedsThreadIndexAttribute", kCoreModule);
const auto s_SetThreadIndex =
    Class<SetThreadIndex, System::Attribute>(UNSAFE "NativeSetThreadIndexAttribute", kCoreModule);
const auto s_SetToNullOnSchedule =
    Class<SetToNullOnSchedule, System::Attribute>(UNSAFE "NativeSetClassTypeToNullOnScheduleAttribute", kCoreModule);
const auto s_DeallocateOnJobCompletion = Class<DeallocateOnJobCompletion, System::Attribute>(
    "Quarn.Collections.DeallocateOnJobCompletionAttribute", kCoreModule);
const auto s_ReadOnly = Class<ReadOnly, System::Attribute>("Quarn.Collections.ReadOnlyAttribute", kCoreModule);
const auto s_WriteOnly = Class<WriteOnly, System::Attribute>("Quarn.Collections.WriteOnlyAttribute", kCoreModule);

struct NativeArray
{
    int32_t* m_Buffer;
    int32_t m_Length;
    int32_t m_DeferredLength;
    int32_t m_AllocatorLabel;
};
const auto s_NativeArray =
    Class<NativeArray>("Game.NativeArray")
        .With<NativeContainer>()
        .With<SupportsDeferredList>()
        .With<SupportsDeallocation>()
        .Field<NativeArray, void*>("m_Buffer", reinterpret_cast<void * NativeArray::*>(&NativeArray::m_Buffer))
        .Field("m_Length", &NativeArray::m_Length)
        .Field("m_DeferredLength", &NativeArray::m_DeferredLength)
        .Field("m_AllocatorLabel", &NativeArray::m_AllocatorLabel);

struct JobRanges
{
    int32_t words[4];
    void* pointers[2];
};
const auto s_JobRanges = Class<JobRanges>("Game.JobRanges");

struct JobHandle
{
    uint64_t group = 0;
    uint64_t version = 0;
};

struct ScheduleParameters
{
    JobHandle dependency;
    int32_t mode;
    void* reflectionData;
    void* job;
};

/// Counts how often it meets each element.
struct CountJob
{
    NativeArray counts;
    void* seenThreads;
    int32_t threadIndex;
    System::Object* forgotten;
};
const auto s_CountJob = Class<CountJob>("Game.CountJob")
                            .Field("counts", &CountJob::counts)
                            .Field("seenThreads", &CountJob::seenThreads)
                            .Field("threadIndex", &CountJob::threadIndex)
                            .With<SetThreadIndex>()
                            .Field("forgotten", &CountJob::forgotten)
                            .With<SetToNullOnSchedule>();

/// The same, and the array goes with the job.
struct LastJob
{
    int64_t number;
    NativeArray counts;
};
const auto s_LastJob = Class<LastJob>("Game.LastJob")
                           .Field("number", &LastJob::number)
                           .Field("counts", &LastJob::counts)
                           .With<DeallocateOnJobCompletion>();

struct JobWithReference
{
    System::Object* object;
};
const auto s_JobWithReference =
    Class<JobWithReference>("Game.JobWithReference").Field("object", &JobWithReference::object);

struct ConfusedJob
{
    NativeArray counts;
};
const auto s_ConfusedJob =
    Class<ConfusedJob>("Game.ConfusedJob").Field("counts", &ConfusedJob::counts).With<ReadOnly>().With<WriteOnly>();

/// Marks on a plain struct don't reach the arrays inside.
struct ArrayPair
{
    NativeArray counts;
};
const auto s_ArrayPair = Class<ArrayPair>("Game.ArrayPair").Field("counts", &ArrayPair::counts).With<WriteOnly>();
struct JobWithPair
{
    ArrayPair pair;
};
const auto s_JobWithPair = Class<JobWithPair>("Game.JobWithPair")
                               .Field("pair", &JobWithPair::pair)
                               .With<ReadOnly>()
                               .With<DeallocateOnJobCompletion>();

InternalCall<bool(JobRanges*, int32_t, int32_t*, int32_t*)>
    s_GetWorkStealingRange("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::GetWorkStealingRange");
InternalCall<uint8_t()> s_IsExecutingJob("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::get_IsExecutingJob");
InternalCall<int32_t()> s_GetThreadIndex("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::get_ThreadIndex");

struct CountFunction : System::Delegate
{
    void Invoke(CountJob& job, int64_t additionalData, int64_t data, JobRanges& ranges, int32_t index)
    {
        if (!s_IsExecutingJob() || s_GetThreadIndex() != job.threadIndex || job.forgotten)
            return;
        int32_t begin = 0, end = job.counts.m_Length;
        if (index < 0)
            std::for_each(job.counts.m_Buffer, job.counts.m_Buffer + end, [](int32_t& count) { ++count; });
        else
            while (s_GetWorkStealingRange(&ranges, index, &begin, &end))
                std::for_each(job.counts.m_Buffer + begin, job.counts.m_Buffer + end, [](int32_t& count) { ++count; });
    }
};
const auto s_CountFunction =
    Class<CountFunction, System::Delegate>("Game.CountFunction").Method("Invoke", &CountFunction::Invoke);

void Expect(bool condition, const char* what)
{
    if (!condition)
        Throw<System::InvalidOperationException>(what);
}

using CreateCall = void*(System::Type*, System::Type*, System::Object*, System::Object*, System::Object*);
InternalCall<CreateCall> s_Create("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::CreateJobReflectionData");
InternalCall<void(ScheduleParameters*, JobHandle*)>
    s_Schedule("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::Schedule_Injected");

void CheckJobs()
{
    static InternalCall<void(ScheduleParameters*, int32_t, int32_t, JobHandle*)> s_ScheduleParallelFor(
        "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelFor_Injected");
    static InternalCall<void(ScheduleParameters*, int32_t, void*, void*, JobHandle*)> s_ScheduleDeferred(
        "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForDeferArraySize_Injected");
    static InternalCall<void(JobHandle*)> s_Complete("Quarn.Jobs.JobHandle::ScheduleBatchedJobsAndComplete");

    auto* function = New<CountFunction>();
    void* reflectionData =
        s_Create(System::Type::Of<CountJob>(), System::Type::Of<CountJob>(), function, nullptr, nullptr);
    Expect(reflectionData, "no reflection data");

    std::vector<int32_t> counts(1000);
    CountJob job = {{counts.data(), int32_t(counts.size()), 1, 0}, nullptr, -1, function};
    ScheduleParameters parameters = {{}, 1, reflectionData, &job};
    JobHandle handle;
    s_Schedule(&parameters, &handle);
    parameters.dependency = handle;
    s_ScheduleParallelFor(&parameters, int32_t(counts.size()), 7, &handle);
    parameters.dependency = handle;

    // A list that says how long it is when its turn comes.
    struct List
    {
        int32_t* elements;
        int32_t length;
        int32_t capacity;
        int32_t deferredLength;
    } list = {counts.data(), int32_t(counts.size()), 0, 1};
    job.counts = {reinterpret_cast<int32_t*>(reinterpret_cast<char*>(&list) + 1), 0, 0, 0};
    s_ScheduleDeferred(&parameters, 16, &list, nullptr, &handle);
    s_Complete(&handle);
    Expect(handle.group == 0, "not cleared");
    Expect(std::count(counts.begin(), counts.end(), 3) == 1000, "not every element was met three times");

    parameters.mode = 0; // at once
    parameters.dependency = {};
    job.counts = {counts.data(), 1000, 1, 0};
    s_Schedule(&parameters, &handle);
    Expect(counts[999] == 4 && handle.group == 0 && !s_IsExecutingJob(), "did not run at once");
}

/// Moves transforms, or counts those that it finds moved.
struct MoveJob
{
    float step;
    int32_t* moved;
};
const auto s_MoveJob = Class<MoveJob>("Game.MoveJob")
                           .Field("step", &MoveJob::step)
                           .Field<MoveJob, void*>("moved", reinterpret_cast<void * MoveJob::*>(&MoveJob::moved));

#define JOBS "QuarnEngine.Jobs."
struct TransformAccess
{
    void* hierarchy;
    int32_t index;
};
InternalCall<TransformAccess*(void*)> s_GetAccess(JOBS "TransformAccessArray::GetSortedTransformAccess");
InternalCall<int32_t*(void*)> s_GetUserIndex(JOBS "TransformAccessArray::GetSortedToUserIndex");
InternalCall<void(TransformAccess*, Vector3*)> s_GetPosition(JOBS "TransformAccess::GetPosition");
InternalCall<void(TransformAccess*, Vector3*)> s_SetPosition(JOBS "TransformAccess::SetPosition");

struct MoveFunction : System::Delegate
{
    struct Additional
    {
        void* transforms;
        int32_t isReadOnly;
    };

    void Invoke(MoveJob& job, int64_t additionalData, int64_t data, JobRanges& ranges, int32_t index)
    {
        const auto& additional = *reinterpret_cast<const Additional*>(additionalData);
        TransformAccess* transforms = s_GetAccess(additional.transforms);
        int32_t begin, end;
        if (!additional.isReadOnly)
        {
            const auto* ends = static_cast<const int32_t*>(ranges.pointers[0]);
            for (int32_t i = ends[2 * index]; i < ends[2 * index + 1]; ++i)
            {
                Vector3 position;
                s_GetPosition(&transforms[i], &position);
                position.x += job.step;
                s_SetPosition(&transforms[i], &position);
            }
            return;
        }
        while (s_GetWorkStealingRange(&ranges, index, &begin, &end))
        {
            for (int32_t i = begin; i < end; ++i)
            {
                Vector3 position;
                if (transforms[i].hierarchy)
                    s_GetPosition(&transforms[i], &position);
                job.moved[s_GetUserIndex(additional.transforms)[i]] = int32_t(position.x);
            }
        }
    }
};
const auto s_MoveFunction =
    Class<MoveFunction, System::Delegate>("Game.MoveFunction").Method("Invoke", &MoveFunction::Invoke);

void CheckTransformJobs()
{
    static InternalCall<void*(int32_t, int32_t)> s_CreateArray(JOBS "TransformAccessArray::Create");
    static InternalCall<void(void*)> s_DestroyArray(JOBS "TransformAccessArray::DestroyTransformAccessArray");
    static InternalCall<void(void*, Array<Transform*>*)> s_SetTransforms(JOBS "TransformAccessArray::SetTransforms");
    static InternalCall<Transform*(void*, int32_t)> s_GetTransform(JOBS "TransformAccessArray::GetTransform");
    static InternalCall<void(ScheduleParameters*, void*, JobHandle*)> s_ScheduleMove(
        "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForTransform_Injected");
    static InternalCall<void(ScheduleParameters*, void*, int32_t, JobHandle*)> s_ScheduleLook(
        "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForTransformReadOnly_Injected");
    static InternalCall<void(JobHandle*)> s_Complete("Quarn.Jobs.JobHandle::ScheduleBatchedJobsAndComplete");

    constexpr int32_t kCount = 100;
    auto* transforms = Array<Transform*>::New(kCount);
    for (int32_t i = 1; i < kCount; ++i) // the first one stays empty
    {
        (*transforms)[i] = New<GameObject>("Bird")->GetTransform();
        (*transforms)[i]->SetPosition({float(i), 0, 0});
    }
    void* array = s_CreateArray(0, -1);
    s_SetTransforms(array, transforms);
    Expect(!s_GetTransform(array, 0) && s_GetTransform(array, 7) == (*transforms)[7], "not in the array");

    int32_t moved[kCount];
    MoveJob job = {1000, moved};
    System::Type* type = System::Type::Of<MoveJob>();
    ScheduleParameters parameters = {{}, 1, s_Create(type, type, New<MoveFunction>(), nullptr, nullptr), &job};
    JobHandle handle;
    s_ScheduleMove(&parameters, array, &handle);
    s_ScheduleMove(&parameters, array, &handle); // waits for the first one by itself
    Expect((*transforms)[7]->GetPosition().x == 2007, "not moved twice");
    s_ScheduleLook(&parameters, array, 8, &handle);
    s_Complete(&handle);
    for (int32_t i = 1; i < kCount; ++i)
        Expect(moved[i] == 2000 + i, "not seen where it is");

    s_SetTransforms(array, nullptr);
    s_ScheduleMove(&parameters, array, &handle);
    s_DestroyArray(array);
    for (int32_t i = 1; i < kCount; ++i)
        Object::DestroyImmediate((*transforms)[i]->GetGameObject());
}

/// For an exception.
void GetMissingTransform()
{
    static InternalCall<void*(int32_t, int32_t)> s_CreateArray(JOBS "TransformAccessArray::Create");
    static InternalCall<Transform*(void*, int32_t)> s_GetTransform(JOBS "TransformAccessArray::GetTransform");
    static void* s_Array = s_CreateArray(4, 1);
    s_GetTransform(s_Array, -1);
}

/// Schedules a job of the type, which breaks a rule.
template <class T>
void ScheduleRefused()
{
    T job = {};
    ScheduleParameters parameters = {
        {}, 1, s_Create(System::Type::Of<T>(), System::Type::Of<T>(), nullptr, nullptr, nullptr), &job};
    JobHandle handle;
    s_Schedule(&parameters, &handle);
}

const auto s_JobCalls = Class<void, System::Object>("Game.JobCalls")
                            .StaticMethod("CheckJobs", &CheckJobs)
                            .StaticMethod("CheckTransformJobs", &CheckTransformJobs)
                            .StaticMethod("GetMissingTransform", &GetMissingTransform)
                            .StaticMethod("ScheduleWithReference", &ScheduleRefused<JobWithReference>)
                            .StaticMethod("ScheduleConfused", &ScheduleRefused<ConfusedJob>);

} // namespace

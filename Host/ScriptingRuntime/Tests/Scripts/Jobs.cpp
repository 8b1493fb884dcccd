#include "ScriptClasses/Jobs.h"
#include "ScriptClasses/Script.h"

#include <algorithm>
#include <numeric>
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

/// A job like the one above. It also disposes of its array.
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
            while (GetWorkStealingRange(ranges, index, &begin, &end))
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
InternalCall<void(JobScheduleParameters*, JobHandle*)>
    s_Schedule("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::Schedule_Injected");

void CheckJobs()
{
    static InternalCall<void(JobScheduleParameters*, int32_t, int32_t, JobHandle*)> s_ScheduleParallelFor(
        "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelFor_Injected");
    static InternalCall<void(JobScheduleParameters*, int32_t, void*, void*, JobHandle*)> s_ScheduleDeferred(
        "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForDeferArraySize_Injected");

    auto* function = New<CountFunction>();
    void* reflectionData =
        s_Create(System::Type::Of<CountJob>(), System::Type::Of<CountJob>(), function, nullptr, nullptr);
    Expect(reflectionData, "no reflection data");

    std::vector<int32_t> counts(1000);
    CountJob job = {{counts.data(), int32_t(counts.size()), 1, 0}, nullptr, -1, function};
    JobScheduleParameters parameters = {{}, 1, reflectionData, &job};
    JobHandle handle;
    s_Schedule(&parameters, &handle);
    parameters.dependsOn = handle;
    s_ScheduleParallelFor(&parameters, int32_t(counts.size()), 7, &handle);
    parameters.dependsOn = handle;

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
    handle.Complete();
    Expect(handle.group == 0, "not cleared");
    Expect(std::count(counts.begin(), counts.end(), 3) == 1000, "not every element was met three times");

    parameters.mode = 0; // at once
    parameters.dependsOn = {};
    job.counts = {counts.data(), 1000, 1, 0};
    s_Schedule(&parameters, &handle);
    Expect(counts[999] == 4 && handle.group == 0 && !s_IsExecutingJob(), "did not run at once");
}

/// Moves transforms.
struct MoveJob
{
    void Execute(int32_t, TransformAccess transform)
    {
        Vector3 position = transform.GetPosition();
        position.x += step;
        transform.SetPosition(position);
    }

    float step;
};
const auto s_MoveJob = Job<MoveJob>("Game.MoveJob");

struct LookJob
{
    void Execute(int32_t index, TransformAccess transform) { places[index] = int32_t(transform.GetPosition().x); }

    int32_t* places;
};
const auto s_LookJob = Job<LookJob>("Game.LookJob");

struct DoubleJob
{
    void Execute(int32_t index) { numbers[index] *= 2; }

    int32_t* numbers;
};
const auto s_DoubleJob = Job<DoubleJob>("Game.DoubleJob");

struct SumJob
{
    void Execute() { *sum = std::accumulate(numbers, numbers + count, 0); }

    const int32_t* numbers;
    int32_t count;
    int32_t* sum;
};
const auto s_SumJob = Job<SumJob>("Game.SumJob");

void CheckTransformJobs()
{
    constexpr int32_t kCount = 100;
    auto* transforms = Array<Transform*>::New(kCount);
    for (int32_t i = 1; i < kCount; ++i) // the first one stays empty
    {
        (*transforms)[i] = New<GameObject>("Bird")->GetTransform();
        (*transforms)[i]->SetPosition({float(i), 0, 0});
    }
    TransformAccessArray birds;
    birds.SetTransforms(transforms);
    Expect(!birds.Get(0) && birds.Get(7) == (*transforms)[7], "not in the array");

    Schedule(MoveJob{1000}, birds);
    Schedule(MoveJob{1000}, birds); // waits for the first one by itself
    Expect((*transforms)[7]->GetPosition().x == 2007, "not moved twice");

    int32_t places[kCount] = {}, sum = 0;
    JobHandle look = ScheduleReadOnly(LookJob{places}, birds, 8);
    JobHandle doubled = ScheduleFor(DoubleJob{places}, kCount, 8, look);
    JobHandle all = Schedule(SumJob{places, kCount, &sum}, JobHandle::Combine(look, doubled));
    all.Complete();
    Expect(sum == 2 * (99 * 2000 + 4950), "not seen where they are");

    birds.SetTransforms(nullptr);
    Schedule(MoveJob{1000}, birds);
    for (int32_t i = 1; i < kCount; ++i)
        Object::DestroyImmediate((*transforms)[i]->GetGameObject());
}

/// Asks for a transform that isn't there, which throws an exception.
void GetMissingTransform()
{
    TransformAccessArray(4).Get(-1);
}

/// Schedules a job of the type, which breaks a rule.
template <class T>
void ScheduleRefused()
{
    T job = {};
    JobScheduleParameters parameters = {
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

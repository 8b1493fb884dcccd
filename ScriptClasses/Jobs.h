#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

/// Work on other threads, which goes on while the game runs. A job is a struct with all that it needs, and a function:
///
///     struct Fall
///     {
///         void Execute(int32_t index) { places[index].y -= speed; }
///
///         Vector3* places;
///         float speed;
///     };
///     static const auto s_Fall = Job<Fall>("Game.Fall");
///     ...
///     JobHandle fall = ScheduleFor(Fall{places.data(), 0.1F}, places.size());
///     JobHandle draw = Schedule(Draw{places.data()}, fall);          // begins when the other is done
///     ...
///     draw.Complete();                                               // in one of the next frames
///
/// The function is `Execute()` for a job in one piece, `Execute(int32_t index)` for one that is shared among threads,
/// or `Execute(int32_t index, TransformAccess transform)` for one that moves transforms.
///
/// - The struct is copied. What its pointers lead to is the job's until Complete: call that before the memory goes,
///   also in OnDestroy.
/// - Jobs see no objects, and call nothing of the player but what is said here.
/// - An exception is logged, and ends its share of the job. Those that depend on it begin all the same.
/// - A search of many seconds has a thread to itself: leave some of GetWorkerCount. The game ends when all jobs have,
///   so tell it to stop.
namespace QuarnEngine
{

/// Names work that goes on beside the scripts. An empty handle is done.
struct JobHandle
{
    /// Waits until the work is done. Afterwards the handle is empty.
    void Complete() { CallEngine<"Quarn.Jobs.JobHandle::ScheduleBatchedJobsAndComplete">(this); }
    bool IsCompleted() const
    {
        return CallEngine<"Quarn.Jobs.JobHandle::ScheduleBatchedJobsAndIsCompleted", bool>(this);
    }

    /// Returns a handle that is done when both are.
    static JobHandle Combine(JobHandle a, JobHandle b)
    {
        return CallEngine<"Quarn.Jobs.JobHandle::CombineDependenciesInternal2_Injected", JobHandle>(a, b);
    }

    uint64_t group = 0;
    uint64_t version = 0;
};

/// The player gets these with each job.
struct JobScheduleParameters
{
    JobHandle dependsOn;
    int32_t mode;
    void* reflectionData;
    const void* job;
};

#define CALL "QuarnEngine.Jobs.TransformAccess::"
/// A transform in the hands of a job, which may change it.
struct TransformAccess
{
    bool IsValid() const { return hierarchy; } ///< false once the transform is destroyed

    Vector3 GetPosition() const { return CallEngine<CALL "GetPosition", Vector3>(*this); }
    void SetPosition(const Vector3& position) const { CallEngine<CALL "SetPosition">(*this, position); }
    Quaternion GetRotation() const { return CallEngine<CALL "GetRotation", Quaternion>(*this); }
    void SetRotation(const Quaternion& rotation) const { CallEngine<CALL "SetRotation">(*this, rotation); }
    Vector3 GetLocalPosition() const { return CallEngine<CALL "GetLocalPosition", Vector3>(*this); }
    void SetLocalPosition(const Vector3& position) const { CallEngine<CALL "SetLocalPosition">(*this, position); }
    Quaternion GetLocalRotation() const { return CallEngine<CALL "GetLocalRotation", Quaternion>(*this); }
    void SetLocalRotation(const Quaternion& rotation) const { CallEngine<CALL "SetLocalRotation">(*this, rotation); }
    Vector3 GetLocalScale() const { return CallEngine<CALL "GetLocalScale", Vector3>(*this); }
    void SetLocalScale(const Vector3& scale) const { CallEngine<CALL "SetLocalScale">(*this, scale); }

    void* hierarchy;
    int32_t index;
};
#undef CALL

#define CALL "QuarnEngine.Jobs.TransformAccessArray::"
/// The transforms of a job. One that is destroyed leaves an empty place. Main thread only.
class TransformAccessArray
{
public:
    explicit TransformAccessArray(int32_t capacity = 0) : m_Array(CallEngine<CALL "Create", void*>(capacity, -1)) {}
    TransformAccessArray(const TransformAccessArray&) = delete;
    ~TransformAccessArray() { CallEngine<CALL "DestroyTransformAccessArray">(m_Array); }

    void Add(Transform* transform) { CallEngine<CALL "Add">(m_Array, transform); }
    /// Removes a transform. The last one takes its place.
    void RemoveAtSwapBack(int32_t index) { CallEngine<CALL "RemoveAtSwapBack">(m_Array, index); }
    void SetTransforms(Array<Transform*>* transforms) { CallEngine<CALL "SetTransforms">(m_Array, transforms); }
    int32_t GetLength() const { return CallEngine<CALL "GetLength", int32_t>(m_Array); }
    Transform* Get(int32_t index) const { return CallEngine<CALL "GetTransform", Transform*>(m_Array, index); }
    void Set(int32_t index, Transform* transform) { CallEngine<CALL "SetTransform">(m_Array, index, transform); }
    void* GetPointer() const { return m_Array; }

private:
    void* m_Array;
};
#undef CALL

/// Returns how many threads there are besides the main one.
inline int32_t GetWorkerCount()
{
    return CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::GetJobQueueWorkerThreadCount", int32_t>();
}

// --- The kinds of jobs ---

template <class T>
concept SingleJob = requires(T job)
{
    job.Execute();
};
template <class T>
concept IndexJob = requires(T job, int32_t index)
{
    job.Execute(index);
};
template <class T>
concept TransformJob = requires(T job, int32_t index, TransformAccess transform)
{
    job.Execute(index, transform);
};

// --- How the player calls jobs ---

struct JobRanges
{
    int32_t numbers[4];
    void* pointers[2];
};

/// Takes the participant's next indices. Returns false if there are none left for anybody.
inline bool GetWorkStealingRange(JobRanges& ranges, int32_t participant, int32_t* begin, int32_t* end)
{
    return CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::GetWorkStealingRange", bool>(&ranges, participant, begin,
                                                                                            end);
}

template <class T>
struct JobFunction : System::Delegate
{
    void Invoke(T& job, int64_t additional, int64_t, JobRanges& ranges, int32_t participant)
    {
        if constexpr (SingleJob<T>)
            job.Execute();
        else if constexpr (IndexJob<T>)
            ForEachRange(ranges, participant, [&](int32_t index) { job.Execute(index); });
        else
            ExecuteOnTransforms(job, *reinterpret_cast<const Transforms*>(additional), ranges, participant);
    }

private:
    struct Transforms
    {
        void* array;
        int32_t isReadOnly;
    };

    static void ForEachRange(JobRanges& ranges, int32_t participant, auto&& execute)
    {
        int32_t begin, end;
        while (GetWorkStealingRange(ranges, participant, &begin, &end))
            for (int32_t i = begin; i < end; ++i)
                execute(i);
    }

    static void ExecuteOnTransforms(T& job, const Transforms& transforms, JobRanges& ranges, int32_t participant)
    {
        const auto* access = static_cast<const TransformAccess*>(
            CallEngine<"QuarnEngine.Jobs.TransformAccessArray::GetSortedTransformAccess", void*>(transforms.array));
        const auto* userIndices = static_cast<const int32_t*>(
            CallEngine<"QuarnEngine.Jobs.TransformAccessArray::GetSortedToUserIndex", void*>(transforms.array));
        const auto execute = [&](int32_t i)
        {
            if (access[i].IsValid())
                job.Execute(userIndices[i], access[i]);
        };
        if (transforms.isReadOnly)
            return ForEachRange(ranges, participant, execute);
        const auto* ends = static_cast<const int32_t*>(ranges.pointers[0]) + 2 * participant;
        for (int32_t i = ends[0]; i < ends[1]; ++i)
            execute(i);
    }
};

/// Declares a job to the player: see Class.
template <class T>
Class<T> Job(const std::string& name)
{
    static_assert(std::is_trivially_copyable_v<T>, "the player copies a job's bytes: give it pointers, no containers");
    Class<JobFunction<T>, System::Delegate>(name + "/Function").Method("Invoke", &JobFunction<T>::Invoke);
    return Class<T>(name);
}

template <class T>
JobScheduleParameters GetJobParameters(const T& job, JobHandle dependsOn)
{
    static void* const s_ReflectionData =
        CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::CreateJobReflectionData", void*>(
            Type::Of<T>(), Type::Of<T>(), static_cast<System::Object*>(New<JobFunction<T>>()),
            static_cast<System::Object*>(nullptr), static_cast<System::Object*>(nullptr));
    constexpr int32_t kOnOtherThreads = 1;
    return {dependsOn, kOnOtherThreads, s_ReflectionData, &job};
}

// --- Scheduling ---

template <SingleJob T>
JobHandle Schedule(const T& job, JobHandle dependsOn = {})
{
    return CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::Schedule_Injected", JobHandle>(
        GetJobParameters(job, dependsOn));
}

/// Runs the job for all indices from 0 on. A thread takes `batchSize` of them at a time: take many if each is little
/// work.
template <IndexJob T>
JobHandle ScheduleFor(const T& job, int32_t count, int32_t batchSize = 32, JobHandle dependsOn = {})
{
    return CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelFor_Injected", JobHandle>(
        GetJobParameters(job, dependsOn), count, batchSize);
}

/// Runs the job for all transforms. Those below the same root go to one thread. Scripts that ask for one of them wait
/// for the job.
template <TransformJob T>
JobHandle Schedule(const T& job, const TransformAccessArray& transforms, JobHandle dependsOn = {})
{
    return CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForTransform_Injected", JobHandle>(
        GetJobParameters(job, dependsOn), transforms.GetPointer());
}

/// Does the same on all threads, for jobs that change no transform.
template <TransformJob T>
JobHandle ScheduleReadOnly(const T& job, const TransformAccessArray& transforms, int32_t batchSize = 32,
                           JobHandle dependsOn = {})
{
    return CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForTransformReadOnly_Injected",
                      JobHandle>(GetJobParameters(job, dependsOn), transforms.GetPointer(), batchSize);
}

} // namespace QuarnEngine

#pragma once

#include "ScriptClasses/Animators.h"

/// Jobs that change what an animator shows, between its clips and its transforms:
///
///     struct NodJob
///     {
///         void ProcessRootMotion(AnimationStream& stream) {}
///         void ProcessAnimation(AnimationStream& stream) { head.SetLocalRotation(stream, rotation); }
///
///         TransformStreamHandle head;
///         Quaternion rotation;
///     };
///     const auto s_NodJob = AnimationJob<NodJob>("Game.NodJob");
///     ...
///     NodJob job = {BindStreamTransform(animator, head)};
///     AnimationScriptPlayable nod = AnimationScriptPlayable::Create(graph, job);
///     AnimationPlayableOutput::Create(graph, "nod", animator).SetSourcePlayable(nod);
///
/// They run on any thread, and may use nothing but what is in the struct. Streams are good as long as the function
/// runs.
namespace QuarnEngine
{

struct AnimationHumanStream;

#define CALL "QuarnEngine.Animations.AnimationStream::"
struct AnimationStream
{
    bool IsValid() const { return version >= 2; }
    float GetDeltaTime() const { return CallEngine<CALL "GetDeltaTime_Injected", float>(*this); }
    bool IsHumanStream() const { return CallEngine<CALL "GetIsHumanStream_Injected", bool>(*this); }
    AnimationHumanStream AsHuman() const;

    Vector3 GetVelocity() const { return CallEngine<CALL "GetVelocity_Injected", Vector3>(*this); }
    void SetVelocity(const Vector3& velocity) const { CallEngine<CALL "SetVelocity_Injected">(*this, velocity); }
    /// Returns the angular velocity, in radians per second.
    Vector3 GetAngularVelocity() const { return CallEngine<CALL "GetAngularVelocity_Injected", Vector3>(*this); }
    void SetAngularVelocity(const Vector3& velocity) const
    {
        CallEngine<CALL "SetAngularVelocity_Injected">(*this, velocity);
    }
    Vector3 GetRootMotionPosition() const { return CallEngine<CALL "GetRootMotionPosition_Injected", Vector3>(*this); }
    Quaternion GetRootMotionRotation() const
    {
        return CallEngine<CALL "GetRootMotionRotation_Injected", Quaternion>(*this);
    }
    void CopyMotion(const AnimationStream& source) const
    {
        CallEngine<CALL "CopyAnimationStreamMotionInternal_Injected">(*this, source);
    }

    int32_t GetInputStreamCount() const { return CallEngine<CALL "GetInputStreamCount_Injected", int32_t>(*this); }
    AnimationStream GetInputStream(int32_t index) const
    {
        return CallEngine<CALL "InternalGetInputStream_Injected", AnimationStream>(*this, index);
    }
    float GetInputWeight(int32_t index) const
    {
        return CallEngine<CALL "InternalGetInputWeight_Injected", float>(*this, index);
    }

    // These belong to the player.
    uint32_t version = 0;
    void* data[6] = {};
};
#undef CALL

/// The calls of a handle to a transform that the animator moves.
#define CALL "QuarnEngine.Animations.TransformStreamHandle::"
#define TRANSFORM_PROPERTY(type, name)                                                                                 \
    type Get##name(const AnimationStream& stream)                                                                      \
    {                                                                                                                  \
        Resolve(stream);                                                                                               \
        return CallEngine<CALL "Get" #name "Internal_Injected", type>(*this, stream);                                  \
    }                                                                                                                  \
    void Set##name(const AnimationStream& stream, const type& value)                                                   \
    {                                                                                                                  \
        Resolve(stream);                                                                                               \
        CallEngine<CALL "Set" #name "Internal_Injected">(*this, stream, value);                                        \
    }
struct TransformStreamHandle
{
    bool IsResolved(const AnimationStream& stream) const { return version == stream.version && node != -1; }
    void Resolve(const AnimationStream& stream)
    {
        if (!IsResolved(stream))
            CallEngine<CALL "ResolveInternal_Injected">(*this, stream);
    }

    TRANSFORM_PROPERTY(Vector3, Position)
    TRANSFORM_PROPERTY(Quaternion, Rotation)
    TRANSFORM_PROPERTY(Vector3, LocalPosition)
    TRANSFORM_PROPERTY(Quaternion, LocalRotation)
    TRANSFORM_PROPERTY(Vector3, LocalScale)
    /// With `useMask`, parts that somebody has already written in this pass stay as they are.
    void SetGlobalTR(const AnimationStream& stream, const Vector3& position, const Quaternion& rotation, bool useMask)
    {
        Resolve(stream);
        CallEngine<CALL "SetGlobalTRInternal_Injected">(*this, stream, position, rotation, useMask);
    }
    Matrix4x4 GetLocalToWorldMatrix(const AnimationStream& stream)
    {
        Resolve(stream);
        return CallEngine<CALL "GetLocalToWorldMatrixInternal_Injected", Matrix4x4>(*this, stream);
    }
    bool IsPositionWritten(const AnimationStream& stream)
    {
        Resolve(stream);
        return CallEngine<CALL "GetPositionReadMaskInternal_Injected", bool>(*this, stream);
    }

    // These belong to the player.
    uint32_t version = 0;
    int32_t binding = -1;
    int32_t node = -1;
};
#undef TRANSFORM_PROPERTY
#undef CALL

/// The calls of a handle to a property that the animator drives, or that jobs hand on to others.
#define CALL "QuarnEngine.Animations.PropertyStreamHandle::"
#define PROPERTY_VALUE(type, name)                                                                                     \
    type Get##name(const AnimationStream& stream)                                                                      \
    {                                                                                                                  \
        Resolve(stream);                                                                                               \
        return CallEngine<CALL "Get" #name "Internal_Injected", type>(*this, stream);                                  \
    }                                                                                                                  \
    void Set##name(const AnimationStream& stream, type value)                                                          \
    {                                                                                                                  \
        Resolve(stream);                                                                                               \
        CallEngine<CALL "Set" #name "Internal_Injected">(*this, stream, value);                                        \
    }
struct PropertyStreamHandle
{
    enum Kind
    {
        kFloat = 5,
        kBool = 6,
        kInt = 10
    };

    bool IsResolved(const AnimationStream& stream) const { return version == stream.version && value != -1; }
    void Resolve(const AnimationStream& stream)
    {
        if (!IsResolved(stream))
            CallEngine<CALL "ResolveInternal_Injected">(*this, stream);
    }

    PROPERTY_VALUE(float, Float)
    PROPERTY_VALUE(int32_t, Int)
    PROPERTY_VALUE(bool, Bool)

    // These belong to the player.
    uint32_t version = 0;
    int32_t binding = -1;
    int32_t value = -1;
    uint32_t kind = 0;
};
#undef PROPERTY_VALUE
#undef CALL

/// The calls of a handle to any other transform.
#define CALL "QuarnEngine.Animations.TransformSceneHandle::"
struct TransformSceneHandle
{
    bool IsValid(const AnimationStream& stream) const
    {
        return CallEngine<CALL "HasValidTransform_Injected", bool>(*this, stream);
    }
    Vector3 GetPosition(const AnimationStream& stream) const
    {
        return CallEngine<CALL "GetPositionInternal_Injected", Vector3>(*this, stream);
    }
    Quaternion GetRotation(const AnimationStream& stream) const
    {
        return CallEngine<CALL "GetRotationInternal_Injected", Quaternion>(*this, stream);
    }
    Matrix4x4 GetLocalToWorldMatrix(const AnimationStream& stream) const
    {
        return CallEngine<CALL "GetLocalToWorldMatrixInternal_Injected", Matrix4x4>(*this, stream);
    }

    // These belong to the player.
    uint32_t isBound = 0;
    int32_t binding = -1;
};
#undef CALL

/// The calls of a handle to any other component's property, as it was when the pass began.
#define CALL "QuarnEngine.Animations.PropertySceneHandle::"
struct PropertySceneHandle
{
    bool IsValid(const AnimationStream& stream) const
    {
        return CallEngine<CALL "HasValidTransform_Injected", bool>(*this, stream) &&
               CallEngine<CALL "IsBound_Injected", bool>(*this, stream);
    }
    float GetFloat(const AnimationStream& stream) const
    {
        return CallEngine<CALL "GetFloatInternal_Injected", float>(*this, stream);
    }
    int32_t GetInt(const AnimationStream& stream) const
    {
        return CallEngine<CALL "GetIntInternal_Injected", int32_t>(*this, stream);
    }

    // These belong to the player.
    uint32_t isBound = 0;
    int32_t binding = -1;
};
#undef CALL

struct MuscleHandle
{
    int32_t part = 0;
    int32_t index = 0;
};

/// The calls of a stream for humans. Goals are the left and the right foot, then the hands; hints the knees and elbows.
#define CALL "QuarnEngine.Animations.AnimationHumanStream::"
struct AnimationHumanStream
{
    float GetHumanScale() const { return CallEngine<CALL "GetHumanScale_Injected", float>(*this); }
    void ResetToStancePose() const { CallEngine<CALL "InternalResetToStancePose_Injected">(*this); }
    void SolveIK() const { CallEngine<CALL "InternalSolveIK_Injected">(*this); }

    Vector3 GetBodyPosition() const { return CallEngine<CALL "InternalGetBodyPosition_Injected", Vector3>(*this); }
    void SetBodyPosition(const Vector3& position) const
    {
        CallEngine<CALL "InternalSetBodyPosition_Injected">(*this, position);
    }
    float GetMuscle(MuscleHandle muscle) const
    {
        return CallEngine<CALL "InternalGetMuscle_Injected", float>(*this, muscle);
    }
    void SetMuscle(MuscleHandle muscle, float value) const
    {
        CallEngine<CALL "InternalSetMuscle_Injected">(*this, muscle, value);
    }

    Vector3 GetGoalPositionFromPose(int32_t goal) const
    {
        return CallEngine<CALL "InternalGetGoalPositionFromPose_Injected", Vector3>(*this, goal);
    }
    Vector3 GetGoalPosition(int32_t goal) const
    {
        return CallEngine<CALL "InternalGetGoalPosition_Injected", Vector3>(*this, goal);
    }
    void SetGoalPosition(int32_t goal, const Vector3& position) const
    {
        CallEngine<CALL "InternalSetGoalPosition_Injected">(*this, goal, position);
    }
    Quaternion GetGoalLocalRotation(int32_t goal) const
    {
        return CallEngine<CALL "InternalGetGoalLocalRotation_Injected", Quaternion>(*this, goal);
    }
    void SetGoalLocalRotation(int32_t goal, const Quaternion& rotation) const
    {
        CallEngine<CALL "InternalSetGoalLocalRotation_Injected">(*this, goal, rotation);
    }
    void SetGoalWeightPosition(int32_t goal, float weight) const
    {
        CallEngine<CALL "InternalSetGoalWeightPosition_Injected">(*this, goal, weight);
    }

    void* stream = nullptr; ///< null if the figure isn't human
};
#undef CALL

inline AnimationHumanStream AnimationStream::AsHuman() const
{
    return CallEngine<"QuarnEngine.Animations.AnimationStream::GetHumanStream_Injected", AnimationHumanStream>(*this);
}

// --- Binding. The animator binds again before it goes on ---

#define CALL "QuarnEngine.Animations.AnimatorJobExtensions::"
/// Makes a handle to a transform, which has to lie below the animator.
inline TransformStreamHandle BindStreamTransform(Animator* animator, Transform* transform)
{
    return CallEngine<CALL "InternalBindStreamTransform", TransformStreamHandle>(animator, transform);
}
template <class T>
PropertyStreamHandle BindStreamProperty(Animator* animator, Transform* transform, std::string_view property)
{
    return CallEngine<CALL "InternalBindStreamProperty", PropertyStreamHandle>(animator, transform, Type::Of<T>(),
                                                                               property, false);
}
inline PropertyStreamHandle BindCustomStreamProperty(Animator* animator, std::string_view property,
                                                     PropertyStreamHandle::Kind kind)
{
    return CallEngine<CALL "InternalBindCustomStreamProperty", PropertyStreamHandle>(animator, property, kind);
}
inline TransformSceneHandle BindSceneTransform(Animator* animator, Transform* transform)
{
    return CallEngine<CALL "InternalBindSceneTransform", TransformSceneHandle>(animator, transform);
}
template <class T>
PropertySceneHandle BindSceneProperty(Animator* animator, Transform* transform, std::string_view property)
{
    return CallEngine<CALL "InternalBindSceneProperty", PropertySceneHandle>(animator, transform, Type::Of<T>(),
                                                                             property, false);
}
inline void UnbindAllStreamHandles(Animator* animator)
{
    CallEngine<CALL "InternalUnbindAllStreamHandles">(animator);
}
/// Opens the stream outside of a frame. What is written to transforms is lost.
inline bool OpenAnimationStream(Animator* animator, AnimationStream& stream)
{
    return CallEngine<CALL "InternalOpenAnimationStream", bool>(animator, stream);
}
inline void CloseAnimationStream(Animator* animator, AnimationStream& stream)
{
    CallEngine<CALL "InternalCloseAnimationStream">(animator, stream);
}
#undef CALL

// --- Playing ---

template <class Job, void (Job::*kFunction)(AnimationStream&)>
struct AnimationJobFunction : System::Delegate
{
    void Invoke(Job& job, int64_t stream) { (job.*kFunction)(*reinterpret_cast<AnimationStream*>(stream)); }
};

/// Declares a job to the player: see Class. It has both functions.
template <class Job>
Class<Job> AnimationJob(const std::string& name)
{
    using RootMotion = AnimationJobFunction<Job, &Job::ProcessRootMotion>;
    using Animation = AnimationJobFunction<Job, &Job::ProcessAnimation>;
    Class<RootMotion, System::Delegate>(name + "/RootMotion").Method("Invoke", &RootMotion::Invoke);
    Class<Animation, System::Delegate>(name + "/Animation").Method("Invoke", &Animation::Invoke);
    return Class<Job>(name);
}

struct AnimationScriptPlayable : PlayableHandle
{
    template <class Job>
    static AnimationScriptPlayable Create(PlayableGraph graph, const Job& job, int32_t inputCount = 0)
    {
        static void* const s_Reflection =
            CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::CreateJobReflectionData", void*>(
                Type::Of<Job>(), Type::Of<Job>(),
                static_cast<System::Object*>(New<AnimationJobFunction<Job, &Job::ProcessRootMotion>>()),
                static_cast<System::Object*>(New<AnimationJobFunction<Job, &Job::ProcessAnimation>>()),
                static_cast<System::Object*>(nullptr));
        AnimationScriptPlayable playable;
        CallEngine<"QuarnEngine.Animations.AnimationScriptPlayable::CreateHandleInternal_Injected", bool>(
            graph, &playable, s_Reflection);
        playable.SetInputCount(inputCount);
        playable.GetJob<Job>() = job;
        return playable;
    }

    /// Returns the playable's own copy of the job. It is for the main thread, between frames.
    template <class Job>
    Job& GetJob() const
    {
        return *static_cast<Job*>(
            CallEngine<"QuarnEngine.Playables.PlayableHandle::GetJobData_Injected", void*>(*this));
    }
    /// When this is off, an input is evaluated only when the job asks for its stream.
    void SetProcessInputs(bool process) const
    {
        CallEngine<"QuarnEngine.Animations.AnimationScriptPlayable::SetProcessInputsInternal_Injected">(*this, process);
    }
};

} // namespace QuarnEngine

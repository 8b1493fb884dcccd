#pragma once

#include "Modules/Animation/Playables/AnimatorEvaluationContext.h"
#include "Modules/Animation/Streams/StreamWorkspace.h"

class AnimationScriptPlayable;
class AnimatorHandleBindings;

/// The passes of an animator that jobs take part in. Also the numbers of the jobs' functions.
enum StreamPass : int32_t
{
    kRootMotionPass = 0,
    kAnimationPass = 1
};

/// What a stream has if its playable has inputs.
struct StreamInputs
{
    AnimationScriptPlayable& playable;
    StreamPass pass;
};

/// What a script's job sees of an animator while that is evaluated: the pose so far, which the job may change, and how
/// the whole object moves. It reaches transforms and properties through handles, see StreamHandles.h, and humans
/// through AnimationHumanStream.
///
///     AnimationStream stream(context, input, output, workspace, &inputs);
///     ...                                              // the job runs
///     stream.Commit();
///
/// Scripts have it by value, and may keep it until the animator binds again. Calls on a stream that isn't open return a
/// neutral value and change nothing. One thread at a time.
struct AnimationStream
{
    static constexpr uint32_t kNoVersion = 1; ///< belongs to no animator

    AnimationStream() = default;
    /// Opens the stream. The output's pose is read only when somebody asks for it.
    AnimationStream(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                    AnimationNodeOutput& output, StreamWorkspace& workspace, StreamInputs* inputs);
    /// Writes the pose into the output, and closes the stream.
    void Commit();

    bool IsOpen() const { return workspace && workspace->input == input && workspace->output == output; }
    bool IsHuman() const { return IsOpen() && workspace->human; }
    float GetDeltaTime() const { return IsOpen() ? input->deltaTime : 0; }

    // --- How the object moves. A warning, unless somebody wants to know it or the object is a human ---

    Float4 GetVelocity() const;
    void SetVelocity(Float4 velocity);
    Float4 GetAngularVelocity() const; ///< Euler angles, in radians per second
    void SetAngularVelocity(Float4 velocity);
    Float4 GetRootMotionPosition() const; ///< of the object's own transform, if it is animated
    Float4 GetRootMotionRotation() const;
    void CopyMotion(const AnimationStream& source);

    // --- Inputs of the playable ---

    int32_t GetInputStreamCount() const;
    /// Evaluates the input, each time. Returns a closed stream when there is none.
    AnimationStream GetInputStream(int32_t index) const;
    float GetInputWeight(int32_t index) const;

    // --- The pose, for handles and humans. Only while it is open ---

    /// Brings the workspace's pose up to date.
    void EnsureSkeletonPose();
    xform GetLocal(int32_t node) const;                   ///< as its parent sees it, also the object itself
    xform ToPose(int32_t node, const xform& local) const; ///< the way back
    /// Does the same for the output's human pose.
    void EnsureHumanPose();
    void MarkWritten(int32_t node, uint32_t channels);

    // Scripts know the layout.
    uint32_t version = kNoVersion; ///< the context's; handles that have it are up to date
    const AnimatorEvaluationContext* context = nullptr;
    const AnimationPassInput* input = nullptr;
    AnimationNodeOutput* output = nullptr;
    StreamWorkspace* workspace = nullptr;
    StreamInputs* inputs = nullptr;
    const AnimatorHandleBindings* handles = nullptr; ///< null when the animator has none

private:
    bool HasRootMotion() const;
    void ReadPose();
    void WritePose();
    void WriteHumanSkeleton();
};
static_assert(sizeof(AnimationStream) == 56);

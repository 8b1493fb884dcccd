#pragma once

#include "Modules/Animation/Human/MuscleHandle.h"
#include "Modules/Animation/Streams/AnimationStream.h"

enum StreamSpace : uint8_t
{
    kHumanSpace, ///< as in a HumanPose: seen from the object, in lengths of its own
    kWorldSpace
};

/// The pose of a human in an AnimationStream, as its muscles, its body as a whole, and the goals of hands and feet.
///
///     AnimationHumanStream human{&stream};
///     human.SetGoal(kLeftHandGoal, &xform::t, handle, kWorldSpace);
///     human.FindGoal(kLeftHandGoal)->m_WeightT = 1;
///     human.SolveIK();
///
/// Without a human, and with numbers that don't exist, everything is 0 or the identity, and nothing changes. Scripts
/// have it by value: it is good as long as the variable that holds the stream.
struct AnimationHumanStream
{
    using Part = Float4 xform::*; ///< translation or rotation

    bool IsValid() const { return stream && stream->IsHuman(); }
    float GetScale() const;
    float GetFootHeight(bool left) const;
    Float4 GetFootVelocity(bool left) const;

    /// Takes the pose in which the avatar was set up.
    void ResetToStancePose();
    Float4 GetBody(Part part, StreamSpace space);
    void SetBody(Part part, Float4 value, StreamSpace space);
    float GetMuscle(const MuscleHandle& muscle);
    void SetMuscle(const MuscleHandle& muscle, float value);

    // Where hands and feet should be once SolveIK is called. Goals that nobody has set are where clips have them.

    Float4 GetGoal(int32_t goal, Part part, StreamSpace space);
    void SetGoal(int32_t goal, Part part, Float4 value, StreamSpace space);
    /// The place of a goal in the present pose.
    Float4 GetGoalFromPose(int32_t goal, Part part);
    /// The place to which a knee or an elbow points, in the world.
    Float4 GetHint(int32_t hint);
    void SetHint(int32_t hint, Float4 position);
    /// The goal, for changes of its weights. Null when there is none.
    HumanGoal* FindGoal(int32_t goal);
    /// The pose, for changes of where the human looks. Null without a human.
    HumanPose* FindPose() { return IsValid() ? stream->output->humanPose.get() : nullptr; }
    void SolveIK();

    AnimationStream* stream; ///< null when it is no human's

private:
    HumanPose& BeginWrite();
    xform GetGoalInPose(int32_t goal) const;
};
static_assert(sizeof(AnimationHumanStream) == 8); // scripts know the layout

#pragma once

#include "Modules/Animation/Avatar/AnimationNodeOutput.h"
#include "Modules/Animation/Avatar/AvatarConstant.h"

/// What scripts may ask where it will be, or send somewhere. Known to them by number.
enum TargetBodyPart : int32_t
{
    kNoTarget = -1,
    kTargetObject = 0,
    kTargetBody = 1,
    kFirstTargetGoal = 2, ///< hands and feet: see HumanGoalIndex
    kTargetBodyPartCount = kFirstTargetGoal + kHumanGoalCount
};

/// What an animator wants of a step.
struct AvatarInput
{
    float deltaTime = 0;                ///< in seconds
    int32_t targetBodyPart = kNoTarget; ///< of TargetBodyPart
    float targetTime = 1;               ///< of the state
    float feetPivotActive = 1;          ///< how much the feet that stand on the ground lead the motion
    bool stabilizeFeet = false;
    bool layersAffectMassCenter = false;
    bool linearVelocityBlending = false;
};

/// What is left of a step for the next one. A plain value, which can be recorded.
struct AvatarMemory
{
    xform avatarX; ///< the object in the world
    xform footX[2];
    xform rootOfFeet;              ///< where the object was then
    Float4 pivot{};                ///< the point between the feet that stands still
    float pivotWeight = 0.5F;      ///< how near it is to the right foot
    bool isFirstEvaluation = true; ///< until some time has passed
};

/// One animated object, seen as its avatar: turns what animations make of a step into a pose of its skeleton.
///
///     instance.ApplyFeetPivot();
///     instance.ApplyMotion();       // the object has moved
///     ...
///     instance.EvaluateHumanPose(true);
///     instance.EvaluateIK(false);
///     instance.ApplyHumanPose();    // the pose is in `pose`
///
/// One thread at a time.
class AvatarInstance
{
public:
    explicit AvatarInstance(const AvatarConstant& constant);
    ~AvatarInstance();
    AvatarInstance(const AvatarInstance&) = delete;

    /// Where values of this layout go. `output` is null before.
    void SetLayout(const ValueArrayConstant& layout);

    /// Where the object is now. Feet that stay where they stand do so on what has carried it there.
    void StandAt(const xform& root);
    /// By the motion of the step.
    void ApplyMotion();
    /// When somebody has put the object elsewhere since: it stands there, and the motion is to be applied again. False
    /// when nobody has.
    bool TakeBackMotion(const xform& root);

    // --- Nothing happens to others than humans ---

    /// Before ApplyMotion: changes the motion so that whichever foot stands on the ground doesn't slide.
    void ApplyFeetPivot();
    /// Unless `wholePose`, the body pose alone says where the body is. Goals weigh nothing afterwards, save for the
    /// feet.
    void EvaluateHumanPose(bool wholePose);
    /// Until the next EvaluateHumanPose. The node is one of the human's skeleton.
    void SetBoneRotation(int32_t node, Float4 rotation) { (*m_HumanLocal)[node].q = rotation; }
    /// Reaches for the goals of `placedPose`, which weigh nothing afterwards. Can be repeated.
    void EvaluateIK(bool computesHints);
    void ApplyHumanPose();
    /// What carries the object has moved on since its pose was made: the pose goes along.
    void CarryTo(const xform& root);

private:
    HeapRuntimeAllocator m_Allocator{kMemAnimation};

public:
    const AvatarConstant& constant;
    AvatarInput input;
    AvatarMemory memory;
    std::unique_ptr<AnimationNodeOutput> output;
    SkeletonPose& pose;   ///< of the avatar's skeleton, local
    HumanPose placedPose; ///< in the world, in lengths of its own

private:
    void SetFootGoal(int32_t foot);

    SkeletonPose* m_HumanLocal = nullptr; // of the human's skeleton
    SkeletonPose* m_HumanGlobal = nullptr;
    xform m_BodyX;       // where the step should have led the object
    xform m_MotionStart; // where it stood before the step
};

/// Brings a pose of the human's skeleton, in the world, into one of the avatar's, whose root stands there. The others
/// of its nodes are as the avatar was set up. The first pose is of no use afterwards.
void HumanSkeletonToAvatar(const AvatarConstant& avatar, const xform& root, SkeletonPose& human, SkeletonPose& pose);
/// The same, but the others of its nodes stay as they are.
void HumanBonesToAvatar(const AvatarConstant& avatar, const xform& root, SkeletonPose& human, SkeletonPose& pose);
/// The way back.
void HumanSkeletonFromAvatar(const AvatarConstant& avatar, const SkeletonPose& pose, SkeletonPose& human);

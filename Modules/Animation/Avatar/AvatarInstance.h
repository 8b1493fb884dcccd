#pragma once

#include "Modules/Animation/Avatar/AnimationNodeOutput.h"
#include "Modules/Animation/Avatar/AvatarConstant.h"

/// The parts of which scripts may ask where they will be, or send somewhere. Known to them by number.
enum TargetBodyPart : int32_t
{
    kNoTarget = -1,
    kTargetObject = 0,
    kTargetBody = 1,
    kFirstTargetGoal = 2, ///< hands and feet: see HumanGoalIndex
    kTargetBodyPartCount = kFirstTargetGoal + kHumanGoalCount
};

/// The settings of a step.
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

/// The state that a step leaves for the next one. It is a plain value, which can be recorded.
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

    /// Chooses the layout of the values that go into `output`, which is null before.
    void SetLayout(const ValueArrayConstant& layout);

    /// Tells where the object is now. Feet that stand still stay on whatever has carried the object there.
    void StandAt(const xform& root);
    /// Moves the object by the motion of the step.
    void ApplyMotion();

    // --- Nothing happens to others than humans ---

    /// Before ApplyMotion: changes the motion so that whichever foot stands on the ground doesn't slide.
    void ApplyFeetPivot();
    /// Without `wholePose`, the body pose alone says where the body is. Goals weigh nothing afterwards, save for the
    /// feet.
    void EvaluateHumanPose(bool wholePose);
    /// Turns a node of the human's skeleton, until the next EvaluateHumanPose.
    void SetBoneRotation(int32_t node, Float4 rotation) { (*m_HumanLocal)[node].q = rotation; }
    /// Reaches for the goals of `placedPose`, which weigh nothing afterwards. Can be repeated.
    void EvaluateIK(bool computesHints);
    void ApplyHumanPose();
    /// Moves the pose along with whatever carries the object, and has moved on since the pose was made.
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
    xform m_BodyX; // where the step should have led the object
};

/// Brings a pose of the human's skeleton, in the world, into one of the avatar's, whose root stands there. The others
/// of its nodes are as the avatar was set up. The first pose is of no use afterwards.
void HumanSkeletonToAvatar(const AvatarConstant& avatar, const xform& root, SkeletonPose& human, SkeletonPose& pose);
/// Poses only the avatar's nodes that have a bone. All others stay as they are.
void HumanBonesToAvatar(const AvatarConstant& avatar, const xform& root, SkeletonPose& human, SkeletonPose& pose);
/// The way back.
void HumanSkeletonFromAvatar(const AvatarConstant& avatar, const SkeletonPose& pose, SkeletonPose& human);

#pragma once

#include "Modules/Animation/Avatar/AnimationNodeOutput.h"
#include "Modules/Animation/Avatar/AvatarConstant.h"

/// The parts of the body whose future place scripts may ask for, or that they may send somewhere. They are known by
/// number.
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
    xform avatarX;                 ///< the object in the world
    xform footX[2];                ///< the feet after the last step
    xform rootOfFeet;              ///< where the object was when footX was set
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
    /// Accepts where somebody has put the object since. The motion is then to be applied again. Returns false if nobody
    /// has moved it.
    bool TakeBackMotion(const xform& root);

    // --- Nothing happens to others than humans ---

    /// Changes the motion so that whichever foot stands on the ground doesn't slide. Call it before ApplyMotion.
    void ApplyFeetPivot();
    /// Makes the pose of the human's skeleton. Without `wholePose`, the body pose alone says where the body is. The
    /// goals weigh nothing afterwards, except for those of the feet.
    void EvaluateHumanPose(bool wholePose);
    /// Turns a node of the human's skeleton, until the next EvaluateHumanPose.
    void SetBoneRotation(int32_t node, Float4 rotation) { (*m_HumanLocal)[node].q = rotation; }
    /// Moves the limbs towards the goals of `placedPose`, which weigh nothing afterwards. It can be called again for
    /// other goals.
    void EvaluateIK(bool computesHints);
    void ApplyHumanPose();
    /// Moves the pose along with an object that carries this one, and that has moved on since the pose was made.
    void CarryTo(const xform& root);

private:
    HeapRuntimeAllocator m_Allocator{kMemAnimation};

public:
    const AvatarConstant& constant;
    AvatarInput input;
    AvatarMemory memory;
    std::unique_ptr<AnimationNodeOutput> output;
    SkeletonPose& pose;   ///< of the avatar's skeleton, local
    HumanPose placedPose; ///< in the world; lengths are those of the human

private:
    void SetFootGoal(int32_t foot);

    SkeletonPose* m_HumanLocal = nullptr; // of the human's skeleton
    SkeletonPose* m_HumanGlobal = nullptr;
    xform m_BodyX;       // where the step would have led the object
    xform m_MotionStart; // where it stood before the step
};

/// Turns a pose of the human's skeleton, in the world, into one of the avatar's, whose root stands at `root`. Nodes
/// that aren't bones are as the avatar was set up. The first pose is of no use afterwards.
void HumanSkeletonToAvatar(const AvatarConstant& avatar, const xform& root, SkeletonPose& human, SkeletonPose& pose);
/// Poses only the avatar's nodes that have a bone. All others stay as they are.
void HumanBonesToAvatar(const AvatarConstant& avatar, const xform& root, SkeletonPose& human, SkeletonPose& pose);
/// Turns a pose of the avatar's skeleton into one of the human's.
void HumanSkeletonFromAvatar(const AvatarConstant& avatar, const SkeletonPose& pose, SkeletonPose& human);

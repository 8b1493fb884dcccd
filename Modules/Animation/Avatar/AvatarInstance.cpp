/*
 * Turns the motion and the human pose of a step into the object's place and a pose of the avatar's
 * skeleton. The root comes first: ApplyFeetPivot corrects the motion in `output`, and ApplyMotion
 * adds it to memory.avatarX. The human pose then passes through placedPose and m_HumanLocal, where
 * IK changes it, and ApplyHumanPose maps it onto `pose`. `memory` carries the feet, the pivot and
 * the object's place into the next step. SetLayout must have created `output` before a step
 * begins.
 */
#include "Modules/Animation/Avatar/AvatarInstance.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Human/HumanMuscles.h"
#include "Modules/Animation/Human/MuscleSpace.h"
#include "Modules/Animation/Retargeting/HumanIK.h"
#include "Modules/Animation/Retargeting/HumanRetargeting.h"
#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// m_Allocator is declared before `pose`, so it exists when the pose is allocated. `constant` is
// kept by reference and must outlive the instance.
AvatarInstance::AvatarInstance(const AvatarConstant& constant)
    : constant(constant), pose(*CreateSkeletonPose(constant.GetNodeCount(), m_Allocator))
{
    if (!constant.IsHuman())
        return;
    m_HumanLocal = CreateSkeletonPose(constant.m_Human->m_Skeleton->GetNodeCount(), m_Allocator);
    m_HumanGlobal = CreateSkeletonPose(constant.m_Human->m_Skeleton->GetNodeCount(), m_Allocator);
}

AvatarInstance::~AvatarInstance()
{
    DestroySkeletonPose(m_HumanGlobal, m_Allocator);
    DestroySkeletonPose(m_HumanLocal, m_Allocator);
    DestroySkeletonPose(&pose, m_Allocator);
}

void AvatarInstance::SetLayout(const ValueArrayConstant& layout)
{
    output = std::make_unique<AnimationNodeOutput>(layout, constant.IsHuman());
}

void AvatarInstance::ApplyMotion()
{
    xform delta = output->motion.GetDelta();
    // A human's motion is stored for a scale of 1: a way of 0.5 at a scale of 1.2 moves the object
    // by 0.6.
    if (constant.IsHuman())
        delta.t *= constant.m_Human->m_Scale;
    m_MotionStart = memory.avatarX;
    memory.avatarX = memory.avatarX * delta;
}

bool AvatarInstance::TakeBackMotion(const xform& root)
{
    if (std::memcmp(&m_MotionStart, &root, sizeof(xform)) == 0)
        return false;
    // StandAt measures the move from memory.avatarX, so the step is undone first; otherwise its
    // motion would count as part of the carrying.
    memory.avatarX = m_MotionStart;
    StandAt(root);
    return true;
}

// --- Feet ---

void AvatarInstance::ApplyFeetPivot()
{
    if (!constant.IsHuman())
        return;
    MotionOutput& motion = output->motion;
    const auto between = [](Float4 left, Float4 right, float weight) { return left + (right - left) * weight; };

    if (!memory.isFirstEvaluation)
    {
        xform delta = motion.GetDelta();
        // Where the feet were before the step, as it leads there.
        Float4 feet[2];
        for (int i = 0; i < 2; ++i)
        {
            const FootMotion& foot = motion.feet[i];
            // RelativeTo with the identity as its second argument gives the inverse of deltaX,
            // which takes back the foot's own motion.
            feet[i] = (delta * foot.x * RelativeTo(foot.deltaX, xform())).t;
        }
        const Float4 slip = memory.pivot - between(feet[0], feet[1], memory.pivotWeight);
        const Float4 overGround = {1, 0, 1, 0};
        // With both factors at 1, a slip of (0.02, 0.01, 0) adds 0.02 along x, turned by delta.q;
        // the height is masked out. If either factor is 0, the motion stays as it was.
        delta.t += QuatRotate(delta.q, slip * overGround * (input.feetPivotActive * motion.planarWeight));
        motion.SetDelta(delta);
    }
    if (motion.deltaTime != 0)
    {
        // The foot that moves less leads.
        const float left = Length3(motion.feet[0].deltaX.t), right = Length3(motion.feet[1].deltaX.t);
        // Ways of 0.03 on the left and 0.01 on the right give a share of 0.25 and, at a
        // planarWeight of 1, a pivotWeight of 0.75, nearer the right foot. If neither foot moves,
        // the weight is 0.5.
        const float share = left + right > 0 ? left / (left + right) - 0.5F : 0;
        memory.pivotWeight = share * motion.planarWeight + 0.5F;
    }
    memory.pivot = between(motion.feet[0].x.t, motion.feet[1].x.t, memory.pivotWeight);

    xform delta = motion.GetDelta();
    delta.t *= constant.m_Human->m_Scale;
    // This needs avatarX as it was before ApplyMotion. SetFootGoal later compares the result with
    // where the object really is.
    m_BodyX = memory.avatarX * delta;
}

/// How far a foot may go in one step: as far as what carries the body, and else it stands still while all is slow.
static float GetFootReach(float bodyWay, float footSpeed, float deltaTime, float slow, float fast)
{
    if (deltaTime == 0)
        return 2 * bodyWay;
    const float speed = bodyWay / deltaTime + footSpeed;
    // With limits of 0.1 and 1 and a deltaTime of 0.02, a speed of 0.08 allows just bodyWay, 0.7
    // allows 0.014, and 1.5 counts double and allows 0.06.
    return speed <= slow ? bodyWay : (speed > fast ? 2 * speed : speed) * deltaTime;
}

static Float4 LimitLength(Float4 way, float limit)
{
    const float length = Length3(way);
    return length > limit ? way * (limit / length) : way;
}

static float GetLargestScale(const xform& x)
{
    return std::max({std::fabs(x.s[0]), std::fabs(x.s[1]), std::fabs(x.s[2])});
}

// Between a rotation and its angles about the three axes, side by side.

static Float4 GetAngles(Float4 rotation)
{
    const Float4 tangents = GetHalfTangents(rotation);
    return Float4{std::atan(tangents[0]), std::atan(tangents[1]), std::atan(tangents[2]), 0} * 2.0F;
}

static Float4 FromAngles(Float4 angles)
{
    const Float4 half = angles * 0.5F; // less than a quarter turn
    // A quarter turn about x has a half angle of 45 degrees, whose tangent is 1: (1, 0, 0, 1)
    // normalized is about (0.707, 0, 0, 0.707).
    return QuatNormalizeFast(Float4{std::tan(half[0]), std::tan(half[1]), std::tan(half[2]), 1});
}

void AvatarInstance::SetFootGoal(int32_t foot)
{
    const bool isLeft = foot == kLeftFootGoal;
    HumanGoal& goal = placedPose.m_GoalArray[foot];
    goal.m_WeightT = goal.m_WeightR = 1;

    xform& x = memory.footX[foot];
    const bool wasSomewhere = std::isfinite(Length3(x.t) + Length3(x.q)); // the object may be nowhere for a moment
    if (input.stabilizeFeet && !memory.isFirstEvaluation && wasSomewhere)
    {
        const FootMotion& motion = output->motion.feet[foot];
        // Somebody may carry the object, or keep it from going where the step leads.
        const xform &now = memory.avatarX, &before = memory.rootOfFeet;
        const auto getTurn = [](const xform& from, const xform& to)
        { return Length3(GetAngles(QuatMul(QuatConjugate(from.q), to.q))); };
        // The larger way counts, so the feet can still step while the object is held: if it stays
        // put and m_BodyX is 0.03 ahead, bodyWay is 0.03.
        const float bodyWay = std::max(Length3(now.t - before.t), Length3(m_BodyX.t - now.t));
        const float bodyTurn = std::max(getTurn(before, now), getTurn(now, m_BodyX));
        const float deltaTime = std::fabs(input.deltaTime);
        // The way is divided by the size and the reach multiplied by it, so the speed limits fit
        // humans of different sizes. The lower bound prevents a division by zero when the object
        // is scaled to nothing.
        const float size = std::max(constant.m_Human->m_Scale * GetLargestScale(now), 1e-6F);
        const float reach = size * GetFootReach(bodyWay / size, motion.speed, deltaTime, 0.1F, 1);
        const float turnReach =
            GetFootReach(bodyTurn, motion.angularSpeed, deltaTime, 10 * kDegreesToRadians, 100 * kDegreesToRadians);

        const Float4 rotation = QuatMul(QuatConjugate(x.q), goal.m_X.q);
        x.t += LimitLength(goal.m_X.t - x.t, reach);
        x.q = QuatMul(x.q, FromAngles(LimitLength(GetAngles(rotation), turnReach)));
        goal.m_X = x;
    }
    x = goal.m_X; // without what is added from here on, or else each step would add it again

    const float spacing = constant.m_Human->m_Scale * constant.m_Human->m_FeetSpacing;
    const Float4 aside = QuatRotate(goal.m_X.q, Float4{0, 0, isLeft ? -spacing : spacing, 0});
    goal.m_X.t += memory.avatarX.s * aside * Float4{1, 0, 1, 0};
}

// --- The pose ---

static void ClearWeights(HumanPose& pose)
{
    for (HumanGoal& goal : pose.m_GoalArray)
        goal.m_WeightT = goal.m_WeightR = goal.m_HintWeightT = 0;
    pose.m_LookAtWeight = Float4{};
}

void AvatarInstance::EvaluateHumanPose(bool wholePose)
{
    if (!constant.IsHuman())
        return;
    const HumanPose& humanPose = *output->humanPose;
    HumanPoseToSkeletonPose(*constant.m_Human, wholePose ? humanPose : *output->bodyPose,
                            wholePose ? nullptr : &humanPose, memory.avatarX, placedPose, *m_HumanLocal, *m_HumanGlobal,
                            output->isUnadjusted);
    // The weights are cleared before the loop because SetFootGoal sets those of the feet to 1.
    ClearWeights(placedPose);
    for (const int32_t foot : {kLeftFootGoal, kRightFootGoal})
    {
        if (output->footIK)
            SetFootGoal(foot);
        else
            memory.footX[foot] = placedPose.m_GoalArray[foot].m_X;
    }
    // Set last, as SetFootGoal still needs the root that belongs to the old footX.
    memory.rootOfFeet = memory.avatarX;
}

static bool HasWeights(const HumanPose& pose)
{
    const Float4 lookAt = pose.m_LookAtWeight;
    bool hasWeights = lookAt[0] > 0 || lookAt[1] > 0 || lookAt[2] > 0 || lookAt[3] > 0;
    for (const HumanGoal& goal : pose.m_GoalArray)
        hasWeights |= goal.m_WeightT > 0 || goal.m_WeightR > 0 || goal.m_HintWeightT > 0;
    return hasWeights;
}

void AvatarInstance::EvaluateIK(bool computesHints)
{
    if (!constant.IsHuman())
        return;
    const Human& human = *constant.m_Human;
    const xform& object = memory.avatarX;
    const bool hasWeights = HasWeights(placedPose);
    // Node 0 of m_HumanLocal normally holds the root in the world. Here it is made relative to the
    // object for a while, so that the global pose and the goals given to the solver share one
    // space; the world root is put back below, even if nothing was solved.
    if (hasWeights || computesHints)
    {
        (*m_HumanLocal)[0] = RelativeTo(object, placedPose.m_RootX);
        SkeletonPoseComputeGlobal(*human.m_Skeleton, *m_HumanLocal, *m_HumanGlobal);
    }
    if (computesHints)
        for (int32_t i = 0; i < kHumanGoalCount; ++i)
            placedPose.m_GoalArray[i].m_HintT = (object * xform{HumanGetHintPosition(human, *m_HumanGlobal, i)}).t;
    if (hasWeights)
        HumanSolveIK(human, HumanPoseRelativeTo(object, placedPose), *m_HumanLocal, *m_HumanGlobal);
    (*m_HumanLocal)[0] = placedPose.m_RootX;
    ClearWeights(placedPose);
}

// Only the feet are carried along, and only when they are stabilized. rootOfFeet keeps its value,
// so SetFootGoal still counts this move as a way of the body.
void AvatarInstance::StandAt(const xform& root)
{
    const xform before = std::exchange(memory.avatarX, root);
    if (!input.stabilizeFeet || std::memcmp(&before, &root, sizeof(xform)) == 0)
        return;
    for (xform& foot : memory.footX)
        foot = root * RelativeTo(before, foot);
}

// Unlike StandAt, this also moves placedPose and rootOfFeet, so the next step doesn't take the
// ride for a way of the body. Node 0 of m_HumanLocal gets the new root only in EvaluateIK, which
// therefore has to run between this and ApplyHumanPose.
void AvatarInstance::CarryTo(const xform& root)
{
    const xform before = std::exchange(memory.avatarX, root);
    if (std::memcmp(&before, &root, sizeof(xform)) == 0)
        return;
    const auto carry = [&](const xform& x) { return root * RelativeTo(before, x); };
    placedPose.m_RootX = carry(placedPose.m_RootX);
    for (HumanGoal& goal : placedPose.m_GoalArray)
    {
        goal.m_X = carry(goal.m_X);
        goal.m_HintT = carry({goal.m_HintT}).t;
    }
    for (xform& foot : memory.footX)
        foot = carry(foot);
    memory.rootOfFeet = root;
}

void AvatarInstance::ApplyHumanPose()
{
    if (!constant.IsHuman())
        return;
    const Human& human = *constant.m_Human;
    // m_HumanGlobal serves as scratch space, since the steps below overwrite their input.
    // m_HumanLocal stays intact, and EvaluateIK computes the global pose anew before it reads it.
    SkeletonPose& local = *m_HumanGlobal;
    SkeletonPoseCopy(*m_HumanLocal, local);
    HumanFixTwist(human, local);

    HumanSkeletonToAvatar(constant, memory.avatarX, local, pose);
}

void HumanSkeletonToAvatar(const AvatarConstant& avatar, const xform& rootX, SkeletonPose& human, SkeletonPose& pose)
{
    SkeletonPoseCopy(*avatar.m_AvatarSkeletonPose, pose);
    HumanBonesToAvatar(avatar, rootX, human, pose);
}

void HumanBonesToAvatar(const AvatarConstant& avatar, const xform& rootX, SkeletonPose& human, SkeletonPose& pose)
{
    pose[0] = rootX;
    // The hips stay where they are in the world, though their parent is the avatar's.
    const int32_t root = std::max(avatar.m_HumanSkeletonIndexArray[0], 0);
    // Without rotation or scale, hips at a height of 1 in the world under an avatar node at 0.2
    // get a local height of 0.8. This must be read before human[0] is replaced.
    const xform hips = human[0] * human[1];
    human[1] = RelativeTo(SkeletonPoseGetGlobalX(*avatar.m_AvatarSkeleton, pose, root), hips);
    // The copy by index then writes this node's own value back to it, so the avatar's node doesn't
    // move.
    human[0] = pose[root];
    SkeletonPoseCopyByIndex(human, pose, avatar.m_HumanSkeletonIndexArray);
}

// Bones without a node keep what `human` held before. The hips gather the transforms from their
// mapped parent up to, but not including, node 0: if human node 0 maps to node 2, whose parent is
// 1, human[1] becomes pose[1] * pose[2] * human[1]. Node 0 itself goes into human[0] at the end.
void HumanSkeletonFromAvatar(const AvatarConstant& avatar, const SkeletonPose& pose, SkeletonPose& human)
{
    for (uint32_t i = 0; i < human.size(); ++i)
        if (const int32_t node = avatar.m_HumanSkeletonIndexArray[i]; node != -1)
            human[i] = pose[node];
    // The hips, as seen from the whole object.
    for (int32_t node = avatar.m_HumanSkeletonIndexArray[0]; node > 0; node = avatar.m_AvatarSkeleton->GetParent(node))
        human[1] = pose[node] * human[1];
    human[0] = pose[0];
}

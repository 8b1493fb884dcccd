#include "Modules/Animation/Retargeting/HumanRetargeting.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Human/HumanMuscles.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"
#include "Modules/Animation/Human/HumanTranslations.h"
#include "Modules/Animation/Retargeting/LimbSolvers.h"

/// The mass centre, and which way the body faces.
static xform GetBodyFrame(const Human& human, const SkeletonPose& global)
{
    return {HumanGetMassCenter(human, global), HumanComputeRootRotation(human, global)};
}

// --- To the skeleton ---

static void ApplyMuscles(const Human& human, HumanPose& pose, SkeletonPose& local, bool adjustsMissingBones)
{
    if (adjustsMissingBones)
        HumanPoseAdjustForMissingBones(human, pose);
    HumanMusclesToSkeletonPose(human, pose, local);
    if (human.m_HasTDoF)
        HumanSetTDoF(human, pose, *human.m_SkeletonPose, local);
}

void HumanPoseToSkeletonPose(const Human& human, const HumanPose& pose, const HumanPose* muscles,
                             const xform& placement, HumanPose& placed, SkeletonPose& local, SkeletonPose& global,
                             bool adjustsMissingBones)
{
    const auto place = [&](xform x)
    {
        x.t *= human.m_Scale;
        return placement * x;
    };
    HumanPoseCopy(placed, pose);
    placed.m_RootX = place(pose.m_RootX);
    for (int32_t i = 0; i < kHumanGoalCount; ++i)
    {
        const xform& goal = (muscles ? *muscles : pose).m_GoalArray[i].m_X;
        placed.m_GoalArray[i].m_X = place(HumanGoalToJoint(human, i, goal));
    }

    SkeletonPoseCopy(*human.m_SkeletonPose, local);
    ApplyMuscles(human, placed, local, adjustsMissingBones);
    SkeletonPoseComputeGlobal(*human.m_Skeleton, local, global);
    const xform body = GetBodyFrame(human, global);
    const int32_t hips = human.GetNode(kHips);
    local[hips] = {QuatRotate(QuatConjugate(body.q), global[hips].t - body.t),
                   QuatMul(QuatConjugate(body.q), global[hips].q), global[hips].s};
    if (muscles)
    {
        HumanPoseCopy(placed, *muscles, true);
        ApplyMuscles(human, placed, local, adjustsMissingBones);
    }
    local[0] = placed.m_RootX;
}

void HumanFixTwist(const Human& human, SkeletonPose& local)
{
    const auto fixLimb = [&](const GoalBones& limb, float lowerTwist, float upperTwist)
    {
        HumanTwistSolve(human, local, limb.middle, limb.end, lowerTwist);
        HumanTwistSolve(human, local, limb.upper, limb.middle, upperTwist);
    };
    for (const HumanGoalIndex goal : {kLeftHandGoal, kRightHandGoal})
        fixLimb(kGoalBones[goal], human.m_ForeArmTwist, human.m_ArmTwist);
    for (const HumanGoalIndex goal : {kLeftFootGoal, kRightFootGoal})
        fixLimb(kGoalBones[goal], human.m_LegTwist, human.m_UpperLegTwist);
}

// --- From the skeleton ---

/// The end of a limb as goals have it. A foot ends on the ground, not at the ankle.
static xform GetEndOfLimb(const Human& human, const SkeletonPose& global, int32_t goal)
{
    const HumanBoneIndex bone = kGoalBones[goal].end;
    const xform& end = global[human.GetNode(bone)];
    const Float4 rotation = QuatNormalizeFast(QuatMul(end.q, human.GetAxes(bone).m_PostQ));
    const float height = goal < kLeftHandGoal ? HumanGetFootHeight(human, goal == kLeftFootGoal) : 0;
    return {end.t + QuatRotate(rotation, Float4{height, 0, 0, 0}), rotation};
}

namespace
{
class HumanPoseReader
{
public:
    HumanPoseReader(const Human& human, const SkeletonPose& source, HumanPose& pose, const RetargetingScratch& scratch,
                    const Float4 (*offsets)[kHumanTDoFCount])
        : m_Human(human)
        , m_Skeleton(*human.m_Skeleton)
        , m_Pose(pose)
        , m_Source(scratch.global)
        , m_Global(scratch.global2)
        , m_Local(scratch.local)
        , m_Offsets(human.m_HasTDoF ? offsets : nullptr)
    {
        SkeletonPoseComputeGlobal(m_Skeleton, source, m_Source);
        SkeletonPoseCopy(m_Source, m_Global);
        SkeletonPoseCopy(source, m_Local);
    }

    void Run()
    {
        StraightenOtherNodes();
        if (m_Offsets)
        {
            m_Local[0] = {};
            m_Local[m_Human.GetNode(kHips)] = m_Source[m_Human.GetNode(kHips)];
        }
        ReadTranslations({5, 9, 0, 1, 2, 13, 17}); // from the hips outwards
        ClampLimbs();
        HumanSkeletonPoseToMuscles(m_Human, m_Local, m_Pose);
        HumanMusclesToSkeletonPose(m_Human, m_Pose, m_Local);
        ReadTranslations({7, 11, 16, 20});
        SkeletonPoseComputeGlobal(m_Skeleton, m_Local, m_Global);
        RestoreEnds();
        ReadTranslations({3, 4, 8, 12});
        HumanSkeletonPoseToMuscles(m_Human, m_Local, m_Pose);
        ReadRoot();
        ReadGoals();
        m_Pose.m_RootX.t /= m_Human.m_Scale;
    }

private:
    /// Whatever is no joint takes its reference rotation. The joints below it stay as they are in the world.
    void StraightenOtherNodes()
    {
        const SkeletonPose& reference = *m_Human.m_SkeletonPose;
        for (uint32_t i = 1; i < m_Skeleton.GetNodeCount(); ++i)
            if (!m_Skeleton.GetAxes(i))
                m_Global[i].q = QuatMul(m_Global[m_Skeleton.GetParent(i)].q, reference[i].q);
        SkeletonPoseComputeLocalQ(m_Skeleton, m_Global, m_Local);
    }

    void ReadTranslations(std::initializer_list<int32_t> indices)
    {
        if (m_Offsets)
            for (const int32_t index : indices)
                HumanGetTDoF(index, m_Human, m_Source, *m_Offsets, m_Pose, m_Local);
    }

    void ClampLimbs()
    {
        const auto clamp = [this](int32_t bone, int32_t stop)
        { HumanClampBoneToMuscles(m_Human, m_Source, m_Pose, m_Global, m_Local, bone, stop); };
        for (const HumanBoneIndex shoulder : {kLeftShoulder, kRightShoulder})
            if (m_Human.HasBone(shoulder))
                clamp(shoulder, shoulder);
        ReadTranslations({14, 18});
        clamp(kLeftUpperArm, m_Human.HasBone(kLeftShoulder) ? kLeftShoulder : kLeftUpperArm);
        clamp(kRightUpperArm, m_Human.HasBone(kRightShoulder) ? kRightShoulder : kRightUpperArm);
        clamp(kLeftUpperLeg, kLeftUpperLeg);
        clamp(kRightUpperLeg, kRightUpperLeg);
        ReadTranslations({6, 10, 15, 19});
        for (const GoalBones& limb : kGoalBones)
            clamp(limb.middle, limb.upper);
        for (const GoalBones& limb : kGoalBones)
            HumanLimbFixMiddle(m_Human, m_Local, limb.upper, limb.middle, 10, 0.1F);
    }

    void RestoreEnds()
    {
        for (const GoalBones& limb : kGoalBones)
        {
            const int32_t upper = m_Human.GetNode(limb.upper), end = m_Human.GetNode(limb.end);
            const Float4 start = m_Global[upper].t;
            const Float4 turn = ShortestArc(m_Global[end].t - start, m_Source[end].t - start);
            m_Global[upper].q = QuatMul(turn, m_Global[upper].q);
            SkeletonPoseComputeLocalChain(m_Skeleton, m_Global, m_Local, upper, upper);
            SkeletonPoseComputeGlobalNode(m_Skeleton, m_Local, m_Global, end, upper);
        }
        for (const HumanBoneIndex bone : {kLeftHand, kRightHand, kLeftFoot, kRightFoot, kHead})
        {
            const int32_t node = m_Human.GetNode(bone);
            m_Global[node].q = m_Source[node].q;
            SkeletonPoseComputeLocalQChain(m_Skeleton, m_Global, m_Local, node, node);
        }
        for (const GoalBones& limb : kGoalBones)
            HumanLimbFixEnd(m_Human, m_Local, limb.middle, limb.end, 5, 0.1F);
    }

    /// The muscles say how the body lies to the hips, and the hips are where the source has them.
    void ReadRoot()
    {
        SkeletonPoseCopy(*m_Human.m_SkeletonPose, m_Local);
        ApplyMuscles(m_Human, m_Pose, m_Local, false);
        SkeletonPoseComputeGlobal(m_Skeleton, m_Local, m_Global);
        const int32_t hips = m_Human.GetNode(kHips);
        m_Pose.m_RootX = m_Source[hips] * RelativeTo(m_Global[hips], GetBodyFrame(m_Human, m_Global));
        m_Pose.m_RootX.s = kUnitScale;
    }

    void ReadGoals()
    {
        const xform& root = m_Pose.m_RootX;
        const Float4 back = QuatConjugate(root.q);
        for (int32_t i = 0; i < kHumanGoalCount; ++i)
        {
            const xform end = GetEndOfLimb(m_Human, m_Source, i);
            m_Pose.m_GoalArray[i].m_X = {QuatRotate(back, end.t - root.t) / m_Human.m_Scale, QuatMul(back, end.q)};
        }
    }

    const Human& m_Human;
    const Skeleton& m_Skeleton;
    HumanPose& m_Pose;
    SkeletonPose& m_Source; // global
    SkeletonPose& m_Global; // of m_Local, as far as it is up to date
    SkeletonPose& m_Local;
    const Float4 (*m_Offsets)[kHumanTDoFCount];
};
} // namespace

void HumanPoseFromSkeletonPose(const Human& human, const SkeletonPose& skeletonPose, HumanPose& pose,
                               const RetargetingScratch& scratch, const Float4 (*offsets)[kHumanTDoFCount])
{
    HumanPoseReader(human, skeletonPose, pose, scratch, offsets).Run();
}

void HumanPoseSetGoalsFromMuscles(const Human& human, HumanPose& pose, SkeletonPose& local, SkeletonPose& global)
{
    HumanPose placed;
    HumanPoseToSkeletonPose(human, pose, nullptr, {}, placed, local, global, true);
    SkeletonPoseComputeGlobal(*human.m_Skeleton, local, global);
    for (int32_t i = 0; i < kHumanGoalCount; ++i)
    {
        pose.m_GoalArray[i].m_X = GetEndOfLimb(human, global, i);
        pose.m_GoalArray[i].m_X.t /= human.m_Scale;
    }
}

#include "Modules/Animation/Human/HumanMuscles.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"
#include "Modules/Animation/Human/HumanTranslations.h"
#include "Modules/Animation/Retargeting/HumanIK.h"
#include "Modules/Animation/Retargeting/HumanRetargeting.h"
#include "Modules/Animation/Retargeting/Tests/Figure.h"

#include <gtest/gtest.h>

namespace
{
/// The largest difference of any two numbers. Both ends of a quaternion mean the same.
struct Difference
{
    void operator()(float a, float b) { largest = std::max(largest, std::abs(a - b)); }
    void operator()(Float4 a, Float4 b) { largest = std::max(largest, Length3(a - b)); }
    void operator()(const xform& a, const xform& b)
    {
        (*this)(a.t, b.t);
        const Float4 q = QuatAlign(a.q, b.q) - a.q;
        (*this)(std::sqrt(DotLanes(q, q)[0]), 0);
    }
    template <class T, size_t size>
    void operator()(const T (&a)[size], const T (&b)[size])
    {
        for (size_t i = 0; i < size; ++i)
            (*this)(a[i], b[i]);
    }

    float largest = 0;
};

/// The difference between the parts of two poses on which operations work.
float GetDifference(const HumanPose& a, const HumanPose& b, bool withGoals = true)
{
    Difference difference;
    difference(a.m_RootX, b.m_RootX);
    for (int i = 0; withGoals && i < kHumanGoalCount; ++i)
        difference(a.m_GoalArray[i].m_X, b.m_GoalArray[i].m_X);
    difference(a.m_DoFArray, b.m_DoFArray);
    difference(a.m_LeftHandPose.m_DoFArray, b.m_LeftHandPose.m_DoFArray);
    difference(a.m_RightHandPose.m_DoFArray, b.m_RightHandPose.m_DoFArray);
    difference(a.m_TDoFArray, b.m_TDoFArray);
    return difference.largest;
}

struct HumanPoseTest : testing::Test
{
    float Pick(float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); }
    xform PickTransform()
    {
        return {Float4{Pick(-1, 1), Pick(-1, 1), Pick(-1, 1), 0},
                QuatNormalizeSafe(Float4{Pick(-1, 1), Pick(-1, 1), Pick(-1, 1), Pick(-1, 1)})};
    }

    /// Every joint somewhere within its limits.
    HumanPose PickPose(float reach = 0.9F)
    {
        HumanPose pose;
        pose.m_RootX = PickTransform();
        for (float& muscle : pose.m_DoFArray)
            muscle = Pick(-reach, reach);
        return pose;
    }
    HumanPose PickWholePose()
    {
        HumanPose pose = PickPose();
        for (HumanGoal& goal : pose.m_GoalArray)
            goal.m_X = PickTransform();
        for (int i = 0; i < kHandMuscleCount; ++i)
        {
            pose.m_LeftHandPose.m_DoFArray[i] = Pick(-1, 1);
            pose.m_RightHandPose.m_DoFArray[i] = Pick(-1, 1);
        }
        for (Float4& translation : pose.m_TDoFArray)
            translation = PickTransform().t;
        return pose;
    }

    /// Puts the figure into the pose. Returns where its bones are in the world.
    static SkeletonPose& TakePose(Figure& figure, const HumanPose& pose, SkeletonPose*& local)
    {
        HumanPose placed;
        SkeletonPose& global = *figure.MakePose();
        local = figure.MakePose();
        HumanPoseToSkeletonPose(*figure.human, pose, nullptr, {}, placed, *local, global, false);
        SkeletonPoseComputeGlobal(*figure.human->m_Skeleton, *local, global);
        return global;
    }
    static HumanPose ReadPose(Figure& figure, const SkeletonPose& local)
    {
        HumanPose pose;
        Float4 offsets[kHumanTDoFCount];
        HumanGetReferenceTDoF(*figure.human, offsets);
        HumanPoseFromSkeletonPose(*figure.human, local, pose,
                                  {*figure.MakePose(), *figure.MakePose(), *figure.MakePose()}, &offsets);
        return pose;
    }

    std::mt19937 random{5};
};
} // namespace

TEST_F(HumanPoseTest, IsTheSameForAnySkeleton)
{
    for (uint32_t i = 1; i <= 20; ++i)
    {
        Figure child, giant(3, i);
        const HumanPose pose = PickPose();
        SkeletonPose *local, *localOfGiant;
        const SkeletonPose& small = TakePose(child, pose, local);
        const SkeletonPose& large = TakePose(giant, pose, localOfGiant);
        for (uint32_t node = 1; node < small.size(); ++node)
            EXPECT_LT(Length3(large[node].t - 3 * small[node].t), 2e-4F) << "node " << node;
        const Float4 center = HumanGetMassCenter(*child.human, small) / child.human->m_Scale;
        EXPECT_LT(Length3(center - pose.m_RootX.t), 1e-4F);
        EXPECT_LT(GetDifference(ReadPose(child, *local), pose, false), 1e-3F);
        EXPECT_LT(GetDifference(ReadPose(giant, *localOfGiant), pose, false), 1e-3F);
    }
}

TEST_F(HumanPoseTest, ArmsStretchedOutAreAPoseWithFewMuscles)
{
    Figure figure;
    const HumanPose pose = ReadPose(figure, *figure.human->m_SkeletonPose);
    for (int32_t muscle = 0; muscle < kHumanMuscleCount; ++muscle)
    {
        const core::string_ref name = BodyMuscleName(muscle);
        const auto isOf = [&](const char* part) { return name.find(part) != core::string_ref::npos; };
        const float expected = isOf("Upper Leg Front-Back")                                                ? 0.6F
                               : isOf("Arm Down-Up")                                                       ? 0.4F
                               : isOf("Arm Front-Back")                                                    ? 0.3F
                               : isOf("Lower Leg Stretch") || isOf("Forearm Stretch") || isOf("Jaw Close") ? 1.0F
                                                                                                           : 0.0F;
        EXPECT_NEAR(pose.m_DoFArray[muscle], expected, 0.03F) << name.data();
    }
}

TEST_F(HumanPoseTest, BonesCanMoveInTheirJoints)
{
    Figure figure;
    figure.human->m_HasTDoF = true;
    HumanPose pose = PickPose(0.3F);
    for (Float4& translation : pose.m_TDoFArray)
        translation = Float4{Pick(-0.02F, 0.02F), Pick(-0.02F, 0.02F), Pick(-0.02F, 0.02F), 0};
    SkeletonPose* local;
    TakePose(figure, pose, local);
    const HumanPose read = ReadPose(figure, *local);
    Difference difference;
    difference(read.m_TDoFArray, pose.m_TDoFArray);
    EXPECT_LT(difference.largest, 2e-3F);
}

TEST_F(HumanPoseTest, ReachesForGoalsAndLooksAtThings)
{
    for (int i = 0; i < 20; ++i)
    {
        Figure figure(1, i, false);
        const Human& human = *figure.human;
        HumanPose pose = PickPose(0.4F);
        pose.m_RootX = {};
        SkeletonPose* local;
        SkeletonPose& global = TakePose(figure, pose, local);
        HumanPose wanted;
        for (int32_t goal = 0; goal < kHumanGoalCount; ++goal)
        {
            const Float4 top = global[human.GetNode(kGoalBones[goal].upper)].t;
            const Float4 end = global[human.GetNode(kGoalBones[goal].end)].t;
            wanted.m_GoalArray[goal].m_X = {top + (end - top) * 0.8F + PickTransform().t * 0.05F,
                                            HumanGetGoalRotation(human, *local, goal)};
            wanted.m_GoalArray[goal].m_WeightT = wanted.m_GoalArray[goal].m_WeightR = 1;
        }
        wanted.m_LookAtPosition = global[human.GetNode(kHead)].t + Float4{Pick(-0.3F, 0.3F), Pick(-0.3F, 0.3F), 1, 0};
        wanted.m_LookAtWeight = Float4{0, 0, 1, 0};
        HumanSolveIK(human, wanted, *local, global);
        SkeletonPoseComputeGlobal(*human.m_Skeleton, *local, global);
        for (int32_t goal = 0; goal < kHumanGoalCount; ++goal)
        {
            Difference difference;
            difference(xform{HumanGetGoalPosition(human, *local, goal), HumanGetGoalRotation(human, *local, goal)},
                       wanted.m_GoalArray[goal].m_X);
            EXPECT_LT(difference.largest, 1e-3F) << "goal " << goal;
        }
        const int32_t head = human.GetNode(kHead);
        const Float4 forward = QuatRotate(QuatMul(global[head].q, human.GetAxes(kHead).m_PostQ), Float4{0, -1, 0, 0});
        const Float4 eyes = (global[human.GetNode(kLeftEye)].t + global[human.GetNode(kRightEye)].t) * 0.5F;
        const Float4 toTarget = wanted.m_LookAtPosition - eyes;
        EXPECT_GT(DotLanes3(forward, toTarget)[0] / Length3(toTarget), 0.9999F);
    }
}

TEST_F(HumanPoseTest, LooksOfPeopleWithLongNecksAreTunedByTheirWeight)
{
    Figure figure;
    const Human& human = *figure.human;
    SkeletonPose* local;
    SkeletonPose& global = TakePose(figure, {}, local);
    const int32_t head = human.GetNode(kHead);
    const Float4 toTarget = {0.866F, 0, 0.5F, 0}; // 60 degrees to the side
    HumanPose wanted;
    wanted.m_LookAtPosition = global[head].t + toTarget * 10;
    wanted.m_LookAtWeight = Float4{0, 0, 0.6F, 0};
    HumanSolveIK(human, wanted, *local, global);
    SkeletonPoseComputeGlobal(*human.m_Skeleton, *local, global);
    const Float4 forward = QuatRotate(QuatMul(global[head].q, human.GetAxes(kHead).m_PostQ), Float4{0, -1, 0, 0});
    EXPECT_GT(DotLanes3(forward, toTarget)[0], 0.99F);
}

TEST_F(HumanPoseTest, LimbsStretchInAllTheirJoints)
{
    Figure figure;
    const Human& human = *figure.human;
    SkeletonPose* local;
    SkeletonPose& global = TakePose(figure, {}, local);
    const LimbNodes limb = {human.GetNode(kNeck), human.GetNode(kHead), human.GetNode(kLeftEye)}; // has two more
    const auto getLength = [&](int32_t from, int32_t to) { return Length3(global[to].t - global[from].t); };
    const float upper = getLength(limb.top, limb.middle), lower = getLength(limb.middle, limb.end);
    const Float4 target = global[limb.top].t + Float4{upper + lower, 0, 0, 0};
    LimbStretch(*human.m_Skeleton, global, limb, target, 0.2F, *local);
    SkeletonPoseComputeGlobal(*human.m_Skeleton, *local, global);
    EXPECT_NEAR(getLength(limb.top, limb.middle), 1.05F * upper, 1e-5F);
    EXPECT_NEAR(getLength(limb.middle, limb.end), 1.05F * lower, 1e-5F);
}

TEST_F(HumanPoseTest, CanBeCalculatedWith)
{
    for (int i = 0; i < 10; ++i)
    {
        const HumanPose a = PickWholePose(), b = PickWholePose();
        HumanPose result = a;
        HumanPoseMirror(result);
        EXPECT_GT(GetDifference(result, a), 0.1F);
        HumanPoseMirror(result);
        EXPECT_LT(GetDifference(result, a), 1e-5F);

        HumanPoseSub(result, a, b);
        HumanPoseAdd(result, b, result);
        EXPECT_LT(GetDifference(result, a), 1e-5F);

        HumanPoseWeight(result, a, 0);
        EXPECT_LT(GetDifference(result, {}), 1e-6F);
        HumanPoseWeight(result, a, 1);
        EXPECT_LT(GetDifference(result, a), 1e-5F);

        // An average is half of a blend, and the identity takes what is missing.
        HumanPose average, blend = a;
        HumanPoseZero(average);
        HumanPoseAccumulate(average, a, 0.5F);
        HumanPoseAccumulate(average, b, 0.5F);
        HumanPoseNormalizeAccumulated(average, 1);
        HumanPoseBlendMasked(blend, b, FullHumanPoseMask(), 0.5F);
        EXPECT_LT(GetDifference(average, blend), 1e-5F);
        HumanPoseZero(average);
        HumanPoseNormalizeAccumulated(average, 0);
        EXPECT_LT(GetDifference(average, {}), 1e-6F);

        HumanPoseMask mask;
        for (uint32_t bit = 0; bit < HumanPoseMask::kCount; ++bit)
            mask.Set(bit, random() & 1);
        HumanPose copied = b, masked = a, taken;
        HumanPoseCopyMasked(copied, a, mask);
        HumanPoseApplyMask(masked, mask);
        HumanPoseBlendMasked(taken, a, mask, 1);
        EXPECT_EQ(GetDifference(copied, masked), 0);
        EXPECT_EQ(GetDifference(taken, masked), 0);

        result = a;
        HumanPoseAddMasked(result, b, mask, __builtin_nanf(""));
        EXPECT_EQ(GetDifference(result, a), 0);
        HumanPose sum;
        HumanPoseAdd(sum, a, b);
        HumanPoseAddMasked(result, b, FullHumanPoseMask(), 1);
        EXPECT_LT(GetDifference(result, sum), 1e-5F);
    }
}

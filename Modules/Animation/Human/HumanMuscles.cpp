/*
 * Carries muscle values between a HumanPose and the joints of a skeleton, and works out where the
 * goals of hands and feet lie. Both directions of the muscle conversion go through ForEachJoint,
 * so they agree on which muscle turns which axis of which node. HumanPoseAdjustForMissingBones
 * changes only the pose: it moves muscle values from bones that the skeleton lacks to their
 * neighbours, which has to happen before the pose is turned into joints. The goal functions read
 * joints from a skeleton pose, or shift a foot's goal by the height of the foot.
 */
#include "Modules/Animation/Human/HumanMuscles.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Human/MuscleSpace.h"

/// Calls visit(node, the muscles about its axes) for each joint.
template <class Visit, class Pose>
static void ForEachJoint(const Human& human, Pose& pose, Visit visit)
{
    using Number = std::remove_reference_t<decltype(pose.m_DoFArray[0])>;
    // Number is const float for a constant pose and float otherwise, so one template serves
    // reading and writing.
    const auto visitBone = [&](int32_t node, Number* muscles, auto getMuscle)
    {
        Number* joint[3];
        for (int32_t axis = 0; axis < 3; ++axis)
        {
            const int32_t muscle = getMuscle(axis);
            // A null pointer marks an axis without a muscle. Visitors must test it.
            joint[axis] = muscle >= 0 ? muscles + muscle : nullptr;
        }
        if (node >= 0)
            visit(node, joint);
    };
    // Starts after the hips, which have no muscles.
    for (int32_t bone = kLeftUpperLeg; bone < kHumanBoneCount; ++bone)
        visitBone(human.GetNode(bone), pose.m_DoFArray, [&](int32_t axis) { return BodyMuscleFromBone(bone, axis); });
    const auto visitHand = [&](bool hasHand, const Hand* hand, auto& handPose)
    {
        // hasHand is tested first, so the hand isn't touched when the human has none.
        for (int32_t bone = 0; hasHand && bone < kHandBoneCount; ++bone)
            visitBone(hand->m_HandBoneIndex[bone], handPose.m_DoFArray,
                      [&](int32_t axis) { return HandMuscleFromBone(bone, axis); });
    };
    visitHand(human.m_HasLeftHand, human.m_LeftHand, pose.m_LeftHandPose);
    visitHand(human.m_HasRightHand, human.m_RightHand, pose.m_RightHandPose);
}

void HumanMusclesToSkeletonPose(const Human& human, const HumanPose& pose, SkeletonPose& local)
{
    const auto read = [](const float* muscle) { return muscle ? *muscle : 0; };
    ForEachJoint(human, pose,
                 [&](int32_t node, const float* const(&muscles)[3])
                 {
                     // An axis without a muscle is set to 0, so the joint gets all three values
                     // anew.
                     const Float4 dof = {read(muscles[0]), read(muscles[1]), read(muscles[2]), 0};
                     SkeletonNodeSetDoF(*human.m_Skeleton, local, dof, node);
                 });
}

void HumanSkeletonPoseToMuscles(const Human& human, const SkeletonPose& local, HumanPose& pose)
{
    ForEachJoint(human, pose,
                 [&](int32_t node, float* const(&muscles)[3])
                 {
                     const Float4 dof = SkeletonNodeGetDoF(*human.m_Skeleton, local, node);
                     for (int32_t axis = 0; axis < 3; ++axis)
                         if (muscles[axis])
                             *muscles[axis] = dof[axis];
                 });
}

void HumanPoseAdjustForMissingBones(const Human& human, HumanPose& pose)
{
    // Another bone turns instead, by a share about each axis: z, y and x.
    const auto replace = [&](int32_t missing, int32_t other, std::initializer_list<float> shares)
    {
        int32_t axis = 2;
        for (const float share : shares)
        {
            if (!human.HasBone(missing))
                pose.m_DoFArray[BodyMuscleFromBone(other, axis)] +=
                    std::exchange(pose.m_DoFArray[BodyMuscleFromBone(missing, axis)], 0.0F) * share;
            --axis;
        }
    };
    replace(kNeck, kHead, {1, 1, 1});
    // Has to come before the chest's line, so that a value can go on to the spine. With both bones
    // missing, 0.8 on the upper chest and 0.2 on the chest make 0.2 + 0.4 = 0.6, all of which the
    // spine gets.
    replace(kUpperChest, kChest, {0.5F, 0.5F, 0.5F}); // half of it is lost: clips were made with that
    replace(kChest, kSpine, {1, 1, 1});
    replace(kLeftShoulder, kLeftUpperArm, {0.15F, 0.28125F});
    replace(kRightShoulder, kRightUpperArm, {0.15F, 0.28125F});
}

// --- Goals ---

float HumanGetFootHeight(const Human& human, bool left)
{
    return human.GetAxes(left ? kLeftFoot : kRightFoot).m_Length;
}

// Shifts a foot's goal along its own x axis; a hand's goal is returned as it is. Rotation and
// scale don't change, so directions 1 and -1 undo each other.
static xform MoveGoal(const Human& human, int32_t goal, xform x, float direction)
{
    if (goal < kLeftHandGoal)
    {
        // The length is the skeleton's. Dividing by the scale brings it to the pose's units: 0.09
        // at scale 0.9 becomes 0.1.
        const float height = direction * HumanGetFootHeight(human, goal == kLeftFootGoal) / human.m_Scale;
        x.t += QuatRotate(x.q, x.s * Float4{height, 0, 0, 0});
    }
    return x;
}

xform HumanGoalToJoint(const Human& human, int32_t goal, const xform& x)
{
    return MoveGoal(human, goal, x, -1);
}

xform HumanGoalFromJoint(const Human& human, int32_t goal, const xform& x)
{
    return MoveGoal(human, goal, x, 1);
}

Float4 HumanGetGoalAxisRotation(int32_t goal)
{
    constexpr float kHalfRoot = 0.707107F;
    // Unit quaternions in the order of HumanGoalIndex. Both feet share one; the hands differ.
    constexpr Float4 kRotations[kHumanGoalCount] = {{0.5F, -0.5F, 0.5F, 0.5F},
                                                    {0.5F, -0.5F, 0.5F, 0.5F},
                                                    {kHalfRoot, 0, kHalfRoot, 0},
                                                    {0, kHalfRoot, 0, kHalfRoot}};
    return kRotations[goal];
}

Float4 HumanGetHintPosition(const Human& human, const SkeletonPose& global, int32_t goal)
{
    const Float4 middle = global[human.GetNode(kGoalBones[goal].middle)].t;
    if (goal >= kLeftHandGoal)
        return middle;
    const HumanBoneIndex end = kGoalBones[goal].end;
    const Float4 joint = QuatNormalizeFast(QuatMul(global[human.GetNode(end)].q, human.GetAxes(end).m_PostQ));
    // For a leg, the hint lies off the knee, against the y axis of the foot's joint, by a quarter
    // of the human's scale. For an arm it is the elbow itself.
    return middle - human.m_Scale * 0.25F * QuatRotate(joint, Float4{0, 1, 0, 0});
}

Float4 HumanGetGoalPosition(const Human& human, const SkeletonPose& local, int32_t goal)
{
    // For a foot it is the ankle, without the foot's height.
    return SkeletonPoseGetGlobalX(*human.m_Skeleton, local, human.GetNode(kGoalBones[goal].end)).t;
}

Float4 HumanGetGoalRotation(const Human& human, const SkeletonPose& local, int32_t goal)
{
    const HumanBoneIndex end = kGoalBones[goal].end;
    // The post-rotation is multiplied on the right, which leads from the node's own frame to that
    // of its muscle axes.
    return QuatNormalizeFast(
        QuatMul(SkeletonPoseGetGlobalQ(*human.m_Skeleton, local, human.GetNode(end)), human.GetAxes(end).m_PostQ));
}

#pragma once

#include "Modules/Animation/Human/Human.h"
#include "Modules/Animation/Human/HumanPose.h"

// These convert between the muscles of a HumanPose and the joints of a human's skeleton.

/// Turns all bones but the hips.
void HumanMusclesToSkeletonPose(const Human& human, const HumanPose& pose, SkeletonPose& local);
/// Reads the muscles. Those of bones that the skeleton lacks stay as they are.
void HumanSkeletonPoseToMuscles(const Human& human, const SkeletonPose& local, HumanPose& pose);
/// Makes the muscles of optional bones that the skeleton lacks bend the next bones instead.
void HumanPoseAdjustForMissingBones(const Human& human, HumanPose& pose);

// These are about the goals of hands and feet. See HumanGoalIndex.

float HumanGetFootHeight(const Human& human, bool left);
// Converts a goal to the joint at the limb's end: a foot's goal is on the ground, its joint is the ankle. Lengths are a
// HumanPose's.
xform HumanGoalToJoint(const Human& human, int32_t goal, const xform& x);
xform HumanGoalFromJoint(const Human& human, int32_t goal, const xform& x);
/// Turns from the goal's frame to that of the joint at the limb's end.
Float4 HumanGetGoalAxisRotation(int32_t goal);
/// The place to which the knee or the elbow points, in a global pose.
Float4 HumanGetHintPosition(const Human& human, const SkeletonPose& global, int32_t goal);
Float4 HumanGetGoalPosition(const Human& human, const SkeletonPose& local, int32_t goal);
Float4 HumanGetGoalRotation(const Human& human, const SkeletonPose& local, int32_t goal);

#pragma once

#include "Modules/Animation/Human/Human.h"
#include "Modules/Animation/Human/HumanPose.h"

/// Makes the skeleton look at something, and reach for its goals, as far as their weights in the pose say. The pose is
/// placed: see HumanPoseToSkeletonPose. `global` has the local pose's global form, but only some of it afterwards.
///
/// All is in the space of the object that is animated. Seen from outside, its scale may stretch limbs as they turn.
void HumanSolveIK(const Human& human, const HumanPose& pose, SkeletonPose& local, SkeletonPose& global);
/// A pose that is placed in the world, as the object sees it.
HumanPose HumanPoseRelativeTo(const xform& object, const HumanPose& pose);

// These work on any limb of three nodes.

struct LimbNodes
{
    int32_t top, middle, end;
};

/// Lengthens a limb that is nearly too short to reach the target, by up to twice `stretch`.
void LimbStretch(const Skeleton& skeleton, const SkeletonPose& global, const LimbNodes& limb, Float4 target,
                 float stretch, SkeletonPose& local);
/// Bends the limb so that its end comes to the target.
void LimbSolveIK(const Skeleton& skeleton, const LimbNodes& limb, Float4 target, float weight, SkeletonPose& local,
                 SkeletonPose& global);
/// Swings the limb about the line from its top to its end, so that the middle points towards the hint. A limb stays as
/// it is when its middle lies nearer to that line than `threshold`, a part of its length.
void LimbSolveHint(const Skeleton& skeleton, const LimbNodes& limb, Float4 hint, float weight, float threshold,
                   SkeletonPose& local, SkeletonPose& global);

#pragma once

#include "Modules/Animation/Human/Human.h"
#include "Modules/Animation/Human/HumanPose.h"

// These convert between a HumanPose and the pose of one human's own skeleton. In the skeleton, the hips are a child of
// node 0, which stands for the body as a whole.

/// Poses of the human's skeleton that conversions write over. They may be reused for the next.
struct RetargetingScratch
{
    SkeletonPose& global;
    SkeletonPose& global2;
    SkeletonPose& local;
};

/// Makes the skeleton take the pose, so that its mass centre is where the pose has it, seen from `placement`.
///
/// With `muscles`, these and the goals are taken from there; the pose alone still says how the body lies. `placed` gets
/// everything as the skeleton has it, in lengths of its own: see HumanSolveIK. `adjustsMissingBones`: the muscles of
/// bones that the skeleton lacks bend others.
void HumanPoseToSkeletonPose(const Human& human, const HumanPose& pose, const HumanPose* muscles,
                             const xform& placement, HumanPose& placed, SkeletonPose& local, SkeletonPose& global,
                             bool adjustsMissingBones);

/// Spreads the twist of the limbs over their bones, as the human says. Call it when the pose is complete.
void HumanFixTwist(const Human& human, SkeletonPose& local);

/// Reads the pose of the skeleton. What muscles cannot say is lost, but hands, feet and head stay where they are, as
/// far as that goes. `offsets` come from HumanGetReferenceTDoF; without them, movements of bones are not read. The
/// goals' weights and hints, and where the human looks, stay as they are.
void HumanPoseFromSkeletonPose(const Human& human, const SkeletonPose& skeletonPose, HumanPose& pose,
                               const RetargetingScratch& scratch, const Float4 (*offsets)[kHumanTDoFCount] = nullptr);

/// Puts the goals where the muscles bring hands and feet. The skeleton's poses are written over.
void HumanPoseSetGoalsFromMuscles(const Human& human, HumanPose& pose, SkeletonPose& local, SkeletonPose& global);

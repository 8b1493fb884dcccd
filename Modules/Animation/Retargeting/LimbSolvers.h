#pragma once

#include "Modules/Animation/Human/Human.h"
#include "Modules/Animation/Human/HumanPose.h"

// Limbs bend only as far as muscles can say: a knee doesn't swing sideways, and a hand's twist is the forearm's. These
// hand what a joint cannot do to the one above it. Where the lower bone ends up does not change, nor does the direction
// of the upper one; only local rotations are written.

/// Keeps a part of the upper bone's twist, and leaves the rest to the lower one.
void HumanTwistSolve(const Human& human, SkeletonPose& local, int32_t upper, int32_t lower, float factor);
/// Takes the swing to the side away from the knee or elbow. The threshold is in degrees.
void HumanLimbFixMiddle(const Human& human, SkeletonPose& local, int32_t upper, int32_t middle, int32_t iterations,
                        float threshold);
/// Takes the twist away from the hand or foot.
void HumanLimbFixEnd(const Human& human, SkeletonPose& local, int32_t lower, int32_t end, int32_t iterations,
                     float threshold);

/// Stores a bone's muscles, and turns it as they say; then back to where it points in the reference, a global pose.
/// `global` has the rotations above `stop`, and gets those from there down to the bone.
void HumanClampBoneToMuscles(const Human& human, const SkeletonPose& reference, HumanPose& pose, SkeletonPose& global,
                             SkeletonPose& local, int32_t bone, int32_t stop);

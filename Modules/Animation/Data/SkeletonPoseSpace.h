#pragma once

#include "Modules/Animation/Data/Skeleton.h"

// Poses between local space, where each transform is as its parent sees it, and global space, where the whole skeleton
// stands. The output is another pose than the input, except where a function says so.

void SkeletonPoseComputeGlobal(const Skeleton& skeleton, const SkeletonPose& local, SkeletonPose& global);
void AffinePoseComputeGlobal(const Skeleton& skeleton, const AffinePose& local, AffinePose& global);
void SkeletonPoseComputeLocal(const Skeleton& skeleton, const SkeletonPose& global, SkeletonPose& local);
/// Does the same for the rotations alone.
void SkeletonPoseComputeLocalQ(const Skeleton& skeleton, const SkeletonPose& global, SkeletonPose& local);

// From `node` up to `stop`, or to the root when that is no ancestor. Both poses may be the same.

/// Starts from the global transform that `stop`'s parent has.
void SkeletonPoseComputeGlobalNode(const Skeleton& skeleton, const SkeletonPose& local, SkeletonPose& global,
                                   int32_t node, int32_t stop);
void SkeletonPoseComputeGlobalQNode(const Skeleton& skeleton, const SkeletonPose& local, SkeletonPose& global,
                                    int32_t node, int32_t stop);
void SkeletonPoseComputeLocalChain(const Skeleton& skeleton, const SkeletonPose& global, SkeletonPose& local,
                                   int32_t node, int32_t stop);
void SkeletonPoseComputeLocalQChain(const Skeleton& skeleton, const SkeletonPose& global, SkeletonPose& local,
                                    int32_t node, int32_t stop);

// Where a node of a local pose stands globally.

/// The translation's lane 3 is 1.
AffineMatrix SkeletonPoseGetGlobalAffine(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node);
xform SkeletonPoseGetGlobalX(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node);
Float4 SkeletonPoseGetGlobalT(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node);
Float4 SkeletonPoseGetGlobalQ(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node);
void SkeletonPoseGetGlobalTQ(const Skeleton& skeleton, const SkeletonPose& pose, int32_t node, Float4& translation,
                             Float4& rotation);

// Changes the local transform so that the global one becomes the given one.

void SkeletonPoseSetGlobalT(const Skeleton& skeleton, SkeletonPose& pose, int32_t node, Float4 translation);
void SkeletonPoseSetGlobalQ(const Skeleton& skeleton, SkeletonPose& pose, int32_t node, Float4 rotation);
void SkeletonPoseSetGlobalS(const Skeleton& skeleton, SkeletonPose& pose, int32_t node, Float4 scale);

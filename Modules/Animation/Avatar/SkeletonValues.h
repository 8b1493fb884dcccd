#pragma once

#include "Modules/Animation/Avatar/AvatarConstant.h"
#include "Modules/Animation/Data/ValueArray.h"

#include <span>

// These convert between the poses of an avatar's skeleton and the values that animations drive. The map says for each
// node where its transform lies among the values.

/// Writes the parts of the pose's transforms that are among the values.
void SkeletonPoseToValues(const SkeletonPose& pose, std::span<const ValueTQS> map, ValueArray& values);

/// Writes the values into the pose. Bones of humans stay as they are: their pose comes from muscles.
void ValuesToSkeletonPose(const AvatarConstant& avatar, std::span<const ValueTQS> map, const ValueArray& values,
                          SkeletonPose& pose);

/// Call this after the motion has been taken from the bone that led it, and given to the whole object. The bone stays
/// where it is, though the root has moved. The transforms between the two go back to their defaults.
void ReparentRootMotionBone(const AvatarConstant& avatar, std::span<const ValueTQS> map, const xform& root,
                            ValueArray& values);

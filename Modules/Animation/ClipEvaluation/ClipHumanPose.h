#pragma once

#include "Modules/Animation/ClipEvaluation/RootMotion.h"

/// Reads the pose from the clip's evaluated curves. The goals' weights and hints, and where the human looks, stay as
/// they are.
void HumanPoseFromClipValues(const ClipMuscleConstant& constant, const float* values, HumanPose& pose);
/// Reads the pose that the human has where the clip starts.
void HumanPoseFromClipStartValues(const ClipMuscleConstant& constant, HumanPose& pose);

/// Reads the pose as it is played: mirrored if need be, bent into a loop, and standing where the root motion of the
/// same step has led it.
void HumanPoseFromClip(const ClipMuscleConstant& constant, const ClipMuscleInput& input, const float* values,
                       const RootMotionResult& root, HumanPose& pose, bool loop);

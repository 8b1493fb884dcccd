#pragma once

#include "Modules/Animation/Human/HumanPose.h"

// What is done with whole poses. A destination may be one of the sources. What the goals weigh, their hints, and where
// the human looks, stays as it is, unless a function says otherwise; so do the hands' grab values, always.
//
// A weighted average:
//
//     HumanPoseZero(sum);
//     HumanPoseAccumulate(sum, idle, 0.3F); ...
//     HumanPoseNormalizeAccumulated(sum, 0.3F + ...);

void HumanPoseReset(HumanPose& pose); ///< also where it looks
void HumanPoseZero(HumanPose& pose);
/// Copies everything, or only the muscles and the movements of bones.
void HumanPoseCopy(HumanPose& destination, const HumanPose& source, bool musclesOnly = false);
/// Parts that the mask leaves out are reset. The full mask copies everything.
void HumanPoseCopyMasked(HumanPose& destination, const HumanPose& source, const HumanPoseMask& mask);
void HumanPoseApplyMask(HumanPose& pose, const HumanPoseMask& mask);

/// Finds where `b` leads from `a`.
void HumanPoseAdd(HumanPose& destination, const HumanPose& a, const HumanPose& b);
/// Finds the pose that leads from `b` to `a`.
void HumanPoseSub(HumanPose& destination, const HumanPose& a, const HumanPose& b);
void HumanPoseWeight(HumanPose& destination, const HumanPose& source, float weight);
/// Swaps left and right.
void HumanPoseMirror(HumanPose& pose);

void HumanPoseAccumulate(HumanPose& destination, const HumanPose& source, float weight);
/// Normalizes the rotations of a sum. Where the weights don't add up to 1, the identity fills the rest.
void HumanPoseNormalizeAccumulated(HumanPose& pose, float weightSum);

/// Blends the destination towards the source, in the parts that the mask selects. At weight 0 it stays as it is; at 1
/// it becomes the source.
void HumanPoseBlendMasked(HumanPose& destination, const HumanPose& source, const HumanPoseMask& mask, float weight);
void HumanPoseAddMasked(HumanPose& destination, const HumanPose& source, const HumanPoseMask& mask, float weight);

#pragma once

#include "Modules/Animation/Human/Human.h"
#include "Modules/Animation/Human/HumanPose.h"

// Bones that move as well as turn: the TDoF values of a HumanPose say how far a bone is from where the reference pose
// has it, in the frame of the next bone towards the hips, in units of the human's scale. Only humans with m_HasTDoF
// have them. Bones that the skeleton lacks stay out of it.

/// Finds the places of the bones in the reference pose.
void HumanGetReferenceTDoF(const Human& human, Float4 (&offsets)[kHumanTDoFCount]);
/// Stores one value, and moves the bone in `local` to where the source, a global pose, has it.
void HumanGetTDoF(int32_t index, const Human& human, const SkeletonPose& source,
                  const Float4 (&offsets)[kHumanTDoFCount], HumanPose& pose, SkeletonPose& local);
/// Moves all of them from where the reference, a local pose, has them.
void HumanSetTDoF(const Human& human, const HumanPose& pose, const SkeletonPose& reference, SkeletonPose& local);

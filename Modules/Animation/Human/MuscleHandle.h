#pragma once

#include "Modules/Animation/Human/HumanTrait.h"

/// A muscle as scripts name it: by the part of the body, and its place there. The parts are trunk, head, legs and arms
/// (left first), then the left hand's fingers and the right hand's.
struct MuscleHandle
{
    int32_t part;
    int32_t index;
};

inline constexpr int32_t kHumanPartCount = 16;
/// The first muscle of each part, in the count of all muscles. The last entry is the end.
inline constexpr int32_t kFirstMuscleOfPart[kHumanPartCount + 1] = {0,  9,  21, 29, 37, 46, 55, 59, 63,
                                                                    67, 71, 75, 79, 83, 87, 91, 95};

MuscleHandle GetMuscleHandle(int32_t muscle);
int32_t GetMuscle(const MuscleHandle& handle); ///< -1 when there is none

#pragma once

#include "Modules/Animation/ClipEvaluation/ClipMuscleConstant.h"

// These complete a new clip constant once its curves and settings are there. Call them in this order.

/// Computes the values of all curves where the clip starts and stops. For humans, it also computes the pose that leads
/// from the last one back to the first.
void ComputeClipStartStopValues(ClipMuscleConstant& constant, bool humanoid);
/// Computes how fast the clip moves its object on average, measured in so many steps.
void ComputeClipAverageSpeed(ClipMuscleConstant& constant, int32_t stepCount);

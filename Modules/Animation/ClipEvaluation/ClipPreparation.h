#pragma once

#include "Modules/Animation/ClipEvaluation/ClipMuscleConstant.h"

// What a new clip constant knows of itself, once its curves and settings are there. In this order.

/// All curves where the clip starts and stops; of humans, also what leads from the last pose back to the first.
void ComputeClipStartStopValues(ClipMuscleConstant& constant, bool humanoid);
/// How the clip moves whoever plays it, on average over so many steps.
void ComputeClipAverageSpeed(ClipMuscleConstant& constant, int32_t stepCount);

#pragma once

#include "Modules/Animation/ClipEvaluation/ClipMuscleConstant.h"
#include "Runtime/Core/String.h"

// By these names, clips drive humans and root motion: "MotionT.x", "LeftFootQ.w", "Spine Front-Back",
// "LeftHand.Thumb.1 Stretched", "HeadTDOF.z".

/// The name of a HumanCurveIndex.
const core::string& GetHumanCurveName(int32_t curve);
/// Finds a curve by the CRC-32 of its name; -1 when there is none.
int32_t FindHumanCurveByHash(uint32_t hash);

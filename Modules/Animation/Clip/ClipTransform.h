#pragma once

#include "Modules/Animation/Clip/ClipCurveIndexMap.h"
#include "Modules/Animation/Clip/RootMotion.h"
#include "Modules/Animation/Data/ValueArray.h"

// The transform that leads an object which is no human: its bone's curves, in the forms that clip players need.

/// Writes the parts that the clip drives; the others become the defaults, and get the default flag.
void CopyClipTransformToValueArray(const ValueTQS& tqs, const ValueArray& defaults, const float* clipValues,
                                   const ClipCurveIndexMap& map, ValueArray& values, ValueArrayMask& mask,
                                   bool defaultFlag);

/// Where the clip starts and stops, and in the pose that additive clips are measured against. Parts that are not in the
/// mask are the identity.
void GetClipTransformStartStopReference(const ValueTQS& tqs, const ClipMuscleConstant& constant,
                                        const ClipCurveIndexMap& map, const ValueArrayMask& mask, xform& start,
                                        xform& stop, xform& reference);

/// For EvaluateClipRootMotion. The scale doesn't count.
RootMotionReference ComputeRootMotionReference(const ValueTQS& tqs, const ClipMuscleConstant& constant,
                                               const float* previousValues, const float* currentValues,
                                               const ClipCurveIndexMap& map);

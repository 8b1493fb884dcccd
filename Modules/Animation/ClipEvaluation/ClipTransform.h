#pragma once

#include "Modules/Animation/ClipEvaluation/ClipCurveIndexMap.h"
#include "Modules/Animation/ClipEvaluation/RootMotion.h"
#include "Modules/Animation/Data/ValueArray.h"
#include "Runtime/BaseClasses/PPtr.h"

// These turn a clip's curves into values of a layout.

/// Writes all that the clip drives; the other values become the defaults, and get the default flag. `objects` are what
/// its curves of references mean.
void CopyClipToValueArray(const ValueArray& defaults, const float* clipValues, const ClipCurveIndexMap& map,
                          const dynamic_array<PPtr<Object>>* objects, ValueArray& values, ValueArrayMask& mask,
                          bool defaultFlag);
/// Writes only the floats that `wanted` selects.
void CopyClipFloatsToValueArray(const ValueArray& defaults, const float* clipValues, const ClipCurveIndexMap& map,
                                const ValueArrayMask& wanted, ValueArray& values, ValueArrayMask& mask,
                                bool defaultFlag);
/// Writes the values that the clip drives where it starts and stops, and in the pose that additive clips are measured
/// against. Other values, and ints, stay as they are.
void GetClipStartStopReference(const ClipMuscleConstant& constant, const ClipCurveIndexMap& map, ValueArray& start,
                               ValueArray& stop, ValueArray& reference);

// These serve the bone that leads an object which is no human. They give its curves in the forms that clip players
// need.

/// Whether the clip drives the transform's position or rotation.
bool ClipDrivesTransform(const ValueTQS& tqs, const ClipCurveIndexMap& map);
/// Writes the parts that the clip drives; the others become the defaults, and get the default flag.
void CopyClipTransformToValueArray(const ValueTQS& tqs, const ValueArray& defaults, const float* clipValues,
                                   const ClipCurveIndexMap& map, ValueArray& values, ValueArrayMask& mask,
                                   bool defaultFlag);

/// Finds where the clip starts and stops, and its place in the pose that additive clips are measured against. Parts
/// that are not in the mask are the identity.
void GetClipTransformStartStopReference(const ValueTQS& tqs, const ClipMuscleConstant& constant,
                                        const ClipCurveIndexMap& map, const ValueArrayMask& mask, xform& start,
                                        xform& stop, xform& reference);

/// Makes the reference that EvaluateClipRootMotion needs. The scale doesn't count.
RootMotionReference ComputeRootMotionReference(const ValueTQS& tqs, const ClipMuscleConstant& constant,
                                               const float* previousValues, const float* currentValues,
                                               const ClipCurveIndexMap& map);

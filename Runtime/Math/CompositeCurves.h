#pragma once

#include "Runtime/Math/AnimationCurve.h"

// Functions of animation clips for their curves. T is Vector3f or Quaternionf where both kinds occur.

/// Makes a curve of numbers one component of another curve. Each of the two gets keys at the other's times, which leave
/// its shape as it is. Components that were not set yet have those of `defaultValue`.
template <class T>
void SetComponentCurve(const AnimationCurve& source, int component, AnimationCurveTpl<T>& target,
                       const T& defaultValue);

template <class T>
bool HasWeightedKeys(const AnimationCurveTpl<T>& curve);

/// Replaces weighted segments by unweighted keys, one for each frame, in a copy. Returns false when there is nothing to
/// replace: there is no copy then.
template <class T>
bool BakeWeightedKeys(const AnimationCurveTpl<T>& curve, AnimationCurveTpl<T>& result, float frameRate);

// A quaternion and its negative are the same rotation, but what lies between two keys depends on the signs.

/// Makes every key take the short way from the one before it, the first one from the last.
void MakeQuaternionSignsContinuous(AnimationCurveQuat& curve);
void FixLastQuaternionSign(AnimationCurveQuat& curve);

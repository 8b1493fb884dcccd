#pragma once

#include "Runtime/Math/AnimationCurve.h"

// These are curves over the distance to the listener, from 0 at the source to 1 at its maximum distance. A curve with a
// single key is the same everywhere.

void SetConstant(AnimationCurve& curve, float value);
/// Sets a curve, which is shortened if it is too long. Returns false when it is the same already.
bool SetDistanceCurve(AnimationCurve& curve, const AnimationCurve& value);

#pragma once

#include "Runtime/Math/AnimationCurve.h"

// Curves over the distance to the listener, from 0 at the source to 1 at its maximum distance. One with a single key is
// the same everywhere.

void SetConstant(AnimationCurve& curve, float value);
/// Shortens a curve that is too long. False when it is the same already.
bool SetDistanceCurve(AnimationCurve& curve, const AnimationCurve& value);

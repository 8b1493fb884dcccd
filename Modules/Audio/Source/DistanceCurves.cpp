#include "Modules/Audio/Source/DistanceCurves.h"

void SetConstant(AnimationCurve& curve, float value)
{
    const Keyframe key(0, value);
    curve.AssignKeys(&key, &key + 1);
}

bool SetDistanceCurve(AnimationCurve& curve, const AnimationCurve& value)
{
    if (curve == value)
        return false;
    curve = value;
    const float end = curve.TimeRange().second;
    if (end > 1)
        curve.ScaleTime(1 / end);
    return true;
}
